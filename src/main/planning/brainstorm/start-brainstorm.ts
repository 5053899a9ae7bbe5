/*
 * Builds the parts of the brainstorm feature for one chat engine and connects them to it.
 * Construction follows the dependencies: the notes and the research come first, the review takes
 * the notes, the generator takes the research and the review, and the main unit receives them all.
 * The units are then registered with the engine, a turn kind and a stop listener are added, and
 * recovery is awaited before the main unit is handed back.
 */
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Planning } from '../planning.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import { BrainstormAlignmentNotes } from './alignment-notes.ts';
import type { PrototypePreviews } from './brainstorm-prototypes.ts';
import { ChatEngineBrainstormGenerate } from './chat-engine-brainstorm-generate.ts';
import { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import { ChatEngineBrainstorm } from './chat-engine-brainstorm.ts';
import { InterviewTurns } from './interview-turns.ts';
import { ResearchConversations } from './research-conversation.ts';

type StartedWith = Pick<Planning, 'brainstorms' | 'files' | 'prds'> & { prototypePreviews: PrototypePreviews };

/** Interviews people before anything is specified, and writes down what was agreed. */
export async function startBrainstorm(
  chatEngine: ChatEngine,
  { brainstorms: engine, files, prds, prototypePreviews: previews }: StartedWith,
  prd: Pick<ChatEnginePrd, 'draftPrd'>,
): Promise<ChatEngineBrainstorm> {
  const { state, threadStopped } = chatEngine;
  // One notes object goes to the review, the main unit and the stop listener below, so clearing an
  // approval on a stop acts on the same object that both of them use.
  const notes = new BrainstormAlignmentNotes(chatEngine.storage);
  const research = new ResearchConversations(chatEngine);
  const review = new ChatEngineBrainstormReview(chatEngine, { engine, notes, files });
  const generator = new ChatEngineBrainstormGenerate(chatEngine, { files, research, review, previews });
  const services = { engine, prds, prd, notes, files, research, review, generator };
  const brainstorm = new ChatEngineBrainstorm(chatEngine, services);
  chatEngine.addUnits({ brainstorm, 'brainstorm-review': review, 'brainstorm-generate': generator });
  state.documentTurnKinds.push(new InterviewTurns(chatEngine, engine, prds, review, brainstorm));
  // What the user stopped must not go on with the next turn.
  threadStopped.add((projectId, threadId) => notes.clearApproval({ projectId, threadId }));
  // Comes last, when the units, the turn kind and the stop listener are already in place. If it
  // rejects, the whole start rejects and the caller gets no unit.
  await brainstorm.recoverInterruptedBrainstormEntries();
  return brainstorm;
}
