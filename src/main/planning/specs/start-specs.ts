/*
 * Builds the objects that write specifications, each after those it is given, and makes them known
 * to the host. Delivery, lifecycle and the returned unit share one set of services, and the latter
 * two also one record of rejections.
 */
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { ChatEngineSpecAuthoring } from './chat-engine-spec-authoring.ts';
import { ChatEngineSpecLifecycle } from './chat-engine-spec-lifecycle.ts';
import { ChatEngineSpec } from './chat-engine-spec.ts';
import { SpecDelivery } from './spec-delivery.ts';
import { SpecRejections } from './spec-rejections.ts';
import type { SpecServices } from './spec-services.ts';
import { SpecTurns } from './spec-turns.ts';

/** Has agents write and revise the specifications of threads. */
export function startSpecs(host: ChatEngine, services: SpecServices): ChatEngineSpec {
  const authoring = new ChatEngineSpecAuthoring(host);
  const rejections = new SpecRejections(host.storage, services.files, host.log);
  const delivery = new SpecDelivery(host, services, authoring);
  const lifecycle = new ChatEngineSpecLifecycle(host, services, authoring, delivery, rejections);
  const spec = new ChatEngineSpec(host, services, lifecycle, delivery, rejections);
  host.addUnits({ spec, 'spec-lifecycle': lifecycle, 'spec-authoring': authoring });
  // The turn kind is handed the very instances that were registered above, so turns and direct
  // calls to the units work on the same state.
  host.state.documentTurnKinds.push(new SpecTurns(host, services, { spec, lifecycle, authoring }));
  return spec;
}
