/*
 * Joins the drafting of product requirements to a chat engine: a single ChatEnginePrd is added as
 * a unit and also shared with the PrdTurns that the engine gets as a kind of document turn.
 */
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { ChatEnginePrd } from './chat-engine-prd.ts';
import type { Planning } from '../planning.ts';
import { PrdTurns } from './prd-turns.ts';

type StartedWith = Pick<Planning, 'prds' | 'brainstorms' | 'files'>;

/** Has agents write product requirements. */
export function startPrd(chatEngine: ChatEngine, { prds, brainstorms, files }: StartedWith): ChatEnginePrd {
  const prd = new ChatEnginePrd(chatEngine, { engine: prds, brainstorms, files });
  chatEngine.addUnits({ prd });
  chatEngine.state.documentTurnKinds.push(new PrdTurns(chatEngine, prds, prd));
  return prd;
}
