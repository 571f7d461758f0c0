#include "recognizer/recognizer_with_parts.h"

#include "families/classifier_resource.h"
#include "families/front_operations.h"

namespace tavorine {

constinit const RecognizerBase::Methods RecognizerWithParts::table = {.object = objectMethods<RecognizerWithParts>()};
constinit const InterfaceEntry RecognizerWithParts::interfaces[] = {{SingleRunInterface::interfaceId, nullptr}, {}};

bool RecognizerWithParts::init(Context& ctx) {
  if (!owner_.init(ctx) || !port_.init(ctx) || !pipeline_.init(ctx)) return false;
  constexpr u32 firstWithInstances = 0x04000000;
  if (ctx.engineVersion >= firstWithInstances) statics<HostRecognizerRoot>(ctx).noteInstance(ctx, this, 1);
  return true;
}

void RecognizerWithParts::destroy(Context& ctx) {
  leaveProcessor(ctx);
  pipeline_.reset();  // before what its result reads from
}

bool RecognizerWithParts::findPartProperty(Context& ctx, u32 id, const PropertyRecord** record, void** owner) {
  return ctx.queries->findProperty(ctx, port_.get(), id, record, owner) != 0 ||
         findPipelineProperty(id, *pipeline_, record, owner);
}

bool RecognizerWithParts::resetRecognizerInput(Context& ctx, i32 keep) {
  // When this fails the host, who resets every recognizer before it delivers input to it, tries again.
  pipeline_->resetPipelineInput(ctx, keep);
  return true;
}

// ---- resources ----

bool RecognizerWithParts::addResource(Context& ctx, Object* resource) {
  if (!mayBeAdded(ctx, resource)) return false;
  if (!ctx.isInstanceOf(resource, AnalyzerOperations::typeId)) return owner_->add(ctx, resource);
  leaveProcessor(ctx);
  analyzer_ = Used(ctx, resource);
  return true;
}

bool RecognizerWithParts::removeResource(Context& ctx, Object* resource) {
  const bool isAnalyzer = resource && resource == analyzer_.get();
  if (!isAnalyzer && !owner_->resources().holds(ctx, resource)) return ctx.fail(ErrorArgumentMismatch, resource);
  if (!methodsOf<RecognizerBase>(*this).resetRecognizerInput(ctx, this, 0)) return false;
  if (!isAnalyzer) return owner_->remove(ctx, resource);
  leaveProcessor(ctx);
  analyzer_.reset();
  return true;
}

// ---- a run ----

CharacterRecognizer* RecognizerWithParts::front(Context& ctx) {
  return ctx.isInstanceOf(pipeline_->recognizer, FrontOperations::typeId) ? pipeline_->recognizer : nullptr;
}

bool RecognizerWithParts::enterProcessor(Context& ctx) {
  InkProcessor* processor = analyzedFront_ ? statics<FrontOperations>(ctx).inkProcessor(ctx, analyzedFront_) : nullptr;
  return !processor || statics<AnalyzerOperations>(ctx).attachToProcessor(ctx, analyzer_.get(), processor) != 0;
}

/// The analyzer no longer works in the front's ink processor.
void RecognizerWithParts::leaveProcessor(Context& ctx) {
  CharacterRecognizer* reader = std::exchange(analyzedFront_, nullptr);
  if (reader && statics<FrontOperations>(ctx).inkProcessor(ctx, reader)) {
    statics<AnalyzerOperations>(ctx).detachFromProcessor(ctx, analyzer_.get());
  }
}

bool RecognizerWithParts::makeCurrent(Context& ctx, CharacterRecognizer* recognizer) {
  const auto& root = statics<HostRecognizerRoot>(ctx);
  return (target == recognizer || root.setTarget(ctx, this, recognizer)) &&
         root.setFlag(ctx, this, pipeline_->flags & 1);
}

bool RecognizerWithParts::startAgain(Context& ctx) {
  return interfaceOf<ChangeNotification>(ctx, this)->changed(ctx, this, 1) != 0;
}

bool RecognizerWithParts::checkTwoPass(Context& ctx) {
  ClassifierResource* resource = port_->twoPass() ? pipeline_->recognizer->getClassifierResource(ctx) : nullptr;
  if (!resource || (front(ctx) && resource->getResourceKind(ctx) == ClassifierKind::Mixed)) return true;
  return ctx.fail(ErrorNotReady, this);
}

bool RecognizerWithParts::takeInk(Context& ctx) {
  if (!pipeline_->applyResourceDefaults(ctx) || !statics<HostRecognizerRoot>(ctx).deliver(ctx, this)) return false;
  CharacterRecognizer* reader = front(ctx);
  if (!analyzer_ || !reader) return true;
  if (!reader->prepareRecognition(ctx)) return false;
  analyzedFront_ = reader;
  return enterProcessor(ctx);
}

}  // namespace tavorine
