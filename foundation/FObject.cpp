#include "foundation/FObject.h"

#include <algorithm>

void TFObject::operator delete(TFObject* object, std::destroying_delete_t) {
    object->BeforeDestruction();
    void* const memory = dynamic_cast<void*>(object);
    object->~TFObject();
    ::operator delete(memory);
}

void TFObject::BeforeDestruction() {
    if (auto* const container = dynamic_cast<TFContainer*>(FOwner)) container->Remove(this);
    FOwner = nullptr;
}

TFContainer::~TFContainer() {
    // Reached with items only by a container that is a plain member or local, which no delete expression announced.
    TFContainer::Clear();
}

void TFContainer::Add(TFObject* item) {
    FItems.push_back(item);
}

void TFContainer::Remove(TFObject* item) noexcept {
    // From the back: lists are emptied from there.
    const auto found = std::find(FItems.rbegin(), FItems.rend(), item);
    if (found != FItems.rend()) FItems.erase(std::next(found).base());
}

void TFContainer::Clear() {
    while (!FItems.empty()) {
        TFObject* const item = FItems.back();
        FItems.pop_back();
        item->FOwner = nullptr;
        if (FOwnsItems) delete item;
    }
}

void TFContainer::BeforeDestruction() {
    Clear();
    TFObject::BeforeDestruction();
}
