#pragma once

#include <new>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

class TFObject;

// Makes an object that `owner` owns. When the owner is a container, the object enters its list after the last of its
// constructors. Without an owner the caller owns the object. `delete` works at any time and leaves the list first.
template <class T, class... A>
T* New(TFObject* owner, A&&... arguments);

// Base of the model objects that have an owner.
class TFObject {
public:
    TFObject() = default;
    virtual ~TFObject() = default;
    TFObject(const TFObject&) = delete;
    TFObject& operator=(const TFObject&) = delete;

    TFObject* Owner() const noexcept { return FOwner; }

    // Runs BeforeDestruction while the object is still whole, then the destructors.
    void operator delete(TFObject* object, std::destroying_delete_t);

protected:
    // What an object does before any of its destructors. An override does its own work first, then calls this one.
    virtual void BeforeDestruction();

private:
    friend class TFContainer;
    template <class T, class... A>
    friend T* New(TFObject* owner, A&&... arguments);

    TFObject* FOwner = nullptr;
};

// An object that owns others: they die with it, the last first, and before any of its own destructors.
class TFContainer : public TFObject {
public:
    // With `ownsItems` false the items belong to somebody else: Clear() only parts from them.
    explicit TFContainer(bool ownsItems = true) noexcept : FOwnsItems(ownsItems) {}
    ~TFContainer() override;

    std::span<TFObject* const> Items() const noexcept { return FItems; }
    int Count() const noexcept { return static_cast<int>(FItems.size()); }
    TFObject* Item(int index) const noexcept {
        return index >= 0 && index < Count() ? FItems[static_cast<size_t>(index)] : nullptr;
    }
    template <class T>
    T* ItemAs(int index) const noexcept {
        return static_cast<T*>(Item(index));
    }

    // Called by New and by dying items. Overrides call the inherited operation.
    virtual void Add(TFObject* item);
    virtual void Remove(TFObject* item) noexcept;
    virtual void Clear();

protected:
    void BeforeDestruction() override;

private:
    std::vector<TFObject*> FItems;
    bool FOwnsItems;
};

template <class T, class... A>
T* New(TFObject* owner, A&&... arguments) {
    static_assert(std::is_base_of_v<TFObject, T>);
    T* const object = new T(std::forward<A>(arguments)...);
    TFObject* const base = object;
    base->FOwner = owner;
    if (auto* const container = dynamic_cast<TFContainer*>(owner)) {
        try {
            container->Add(object);
        } catch (...) {
            base->FOwner = nullptr;
            delete object;
            throw;
        }
    }
    return object;
}
