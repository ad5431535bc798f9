#pragma once

#include <QString>
#include <initializer_list>
#include <memory>
#include <type_traits>

// A driver library that may be missing: it is looked for at run time, and without it one facility is off.
class TRuntimeLibrary {
public:
    // The name of a function and the pointer that gets its address.
    class TEntryPoint {
    public:
        template <class F>
        TEntryPoint(F*& slot, const char* name) noexcept : Slot(&slot), Name(name) {
            static_assert(std::is_function_v<F>);
        }
        void* Slot;  // of the type F*
        const char* Name;
    };

    // Loads the library and finds all entry points; false when anything is missing, and all pointers are null then. The
    // pointers hold while this object lives. "Visa32.dll" and "rsnrpz_32.dll" stand for the libraries that offer the
    // same here; any other name or path is taken as it is.
    bool Bind(const QString& name, std::initializer_list<TEntryPoint> entryPoints);

private:
    struct TUnload {
        void operator()(void* library) const noexcept;
    };
    std::unique_ptr<void, TUnload> FLibrary;
};
