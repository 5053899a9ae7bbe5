import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { ChatEnginePrd } from './chat-engine-prd.ts';
import type { PrdServices } from './chat-engine-prd.ts';
import { PrdTurns } from './prd-turns.ts';

/** Has agents write product requirements. */
export function startPrd(chatEngine: ChatEngine, services: PrdServices): ChatEnginePrd {
  const prd = new ChatEnginePrd(chatEngine, services);
  chatEngine.addUnits({ prd });
  chatEngine.state.documentTurnKinds.push(new PrdTurns(chatEngine, services.engine, prd));
  return prd;
}
