import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import type { ChatEnginePrd } from '../prd/chat-engine-prd.ts';
import type { PrdEngine } from '../prd/prd-engine.ts';
import { BrainstormAlignmentNotes } from './alignment-notes.ts';
import type { BrainstormEngine } from './brainstorm-engine.ts';
import type { PrototypePreviews } from './brainstorm-prototypes.ts';
import { ChatEngineBrainstormGenerate } from './chat-engine-brainstorm-generate.ts';
import { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import { ChatEngineBrainstorm } from './chat-engine-brainstorm.ts';
import type { InitialSpecs } from './chat-engine-brainstorm.ts';
import { InterviewTurns } from './interview-turns.ts';
import { ResearchConversations } from './research-conversation.ts';

export interface BrainstormParts {
  engine: BrainstormEngine;
  files: FeatureFiles;
  previews: PrototypePreviews;
  prds: PrdEngine;
  prd: Pick<ChatEnginePrd, 'generatePrd'>;
  specs: InitialSpecs;
}

/** Interviews people before anything is specified, and writes down what was agreed. */
export async function startBrainstorm(chatEngine: ChatEngine, parts: BrainstormParts): Promise<ChatEngineBrainstorm> {
  const { engine, files, previews, prds, prd, specs } = parts;
  const notes = new BrainstormAlignmentNotes(chatEngine.storage);
  const research = new ResearchConversations(chatEngine);
  const review = new ChatEngineBrainstormReview(chatEngine, { engine, notes, files });
  const generator = new ChatEngineBrainstormGenerate(chatEngine, { files, research, review, previews });
  const brainstorm = new ChatEngineBrainstorm(chatEngine, {
    engine,
    prds,
    specs,
    notes,
    files,
    research,
    review,
    generator,
    draftPrd: (projectId, threadId) =>
      void prd
        .generatePrd(projectId, threadId)
        .catch((error: unknown) =>
          chatEngine.log.error('The PRD after a Brainstorm was not written:', { threadId }, error),
        ),
  });
  chatEngine.addUnits({ brainstorm, 'brainstorm-review': review, 'brainstorm-generate': generator });
  chatEngine.state.documentTurnKinds.push(new InterviewTurns(chatEngine, engine, prds, review, brainstorm));
  // What the user stopped must not go on with the next turn.
  chatEngine.threadStopped.add((projectId, threadId) => notes.clearApproval({ projectId, threadId }));
  await brainstorm.recoverInterruptedBrainstormEntries();
  return brainstorm;
}
