/*
 * Equips a thread's turn for the interview when its Brainstorm is still being drafted, and passes
 * the end of a turn on to the writing of an approved document. Beginning a turn first brings the
 * lifecycle up to date, since the decision whether to interview reads it.
 */
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { DocumentTurn, DocumentTurnKind, StartingTurn } from '../../chat/chat-engine/workflows/document-turns.ts';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { PrdEngine } from '../prd/prd-engine.ts';
import { BRAINSTORM_DISCUSSION_PROMPT } from '../../chat/chat-engine/prompts/system-prompt.ts';
import { brainstormAlignmentUtility } from './alignment-utility.ts';
import type { BrainstormEngine } from './brainstorm-engine.ts';
import type { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import type { ChatEngineBrainstorm } from './chat-engine-brainstorm.ts';

/** The thread's own turns, while it brainstorms: an interview that ends with the user's word for a document. */
export class InterviewTurns implements DocumentTurnKind {
  readonly #host: ChatEngine;
  readonly #engine: BrainstormEngine;
  readonly #prds: PrdEngine;
  readonly #review: ChatEngineBrainstormReview;
  readonly #brainstorm: ChatEngineBrainstorm;

  constructor(
    host: ChatEngine,
    engine: BrainstormEngine,
    prds: PrdEngine,
    review: ChatEngineBrainstormReview,
    brainstorm: ChatEngineBrainstorm,
  ) {
    this.#host = host;
    this.#engine = engine;
    this.#prds = prds;
    this.#review = review;
    this.#brainstorm = brainstorm;
  }

  async begin({ thread, sessionId, settings }: StartingTurn): Promise<DocumentTurn | undefined> {
    const { projectId, id: threadId } = thread;
    // Clears what an earlier turn of this session left, also when the new turn turns out to be no
    // interview.
    this.#review.endInterviewTurn(sessionId);
    this.#enterStage(projectId, threadId);
    if (!this.#isInterviewed(projectId, threadId)) return undefined;
    this.#review.beginInterviewTurn(projectId, threadId, sessionId);
    // Binds the notes to this thread and session, so the tool's caller supplies nothing but the
    // markdown.
    const utility = brainstormAlignmentUtility(
      settings.harnessId ?? DEFAULT_AGENT_ID,
      projectId,
      threadId,
      (markdown) => this.#review.saveBrainstormAlignmentNotes(projectId, threadId, sessionId, markdown),
    );
    return {
      prompt: {
        activeBrainstormTurn: true,
        brainstormDiscussionPrompt: [
          BRAINSTORM_DISCUSSION_PROMPT,
          await this.#review.brainstormAlignmentContext(projectId, threadId, true),
        ].join('\n\n'),
      },
      utilities: [utility],
    };
  }

  end({ projectId, threadId, sessionId }: SessionRecord): Promise<boolean> {
    // The interview turn is closed before the approval is looked at; the answer is true when
    // writing has been started.
    this.#review.endInterviewTurn(sessionId);
    return this.#brainstorm.continueApprovedInterview(projectId, threadId);
  }

  /** The first prompt of a thread that chose the stage starts it. */
  #enterStage(projectId: string, threadId: string): void {
    const { engineeringLifecycle } = this.#host;
    const state = engineeringLifecycle.get(projectId, threadId);
    // Leaves a run alone that has a stage under way or waits at a gate, so later prompts do not
    // start it again.
    if (state?.selection !== 'brainstorm' || state.activeStage || state.humanGate) return;
    if (this.#engine.ensureWorkflow(projectId, threadId).stage === 'choice_pending')
      this.#engine.chooseEntry(projectId, threadId, 'brainstorm');
    // A draft that is already there starts the stage at its finalization gate instead of at open
    // work.
    const hasDraft = this.#engine.getActive(projectId, threadId)?.status === 'draft';
    engineeringLifecycle.start(projectId, threadId, 'brainstorm', hasDraft ? 'brainstorm_finalization' : undefined);
  }

  /** A run that the user cancelled, or that has moved on, leaves its Brainstorm as it was. */
  #isInterviewed(projectId: string, threadId: string): boolean {
    if (!this.#engine.isDrafting(projectId, threadId)) return false;
    const run = this.#host.engineeringLifecycle.get(projectId, threadId);
    if (!run) return true;
    // In the 'prd' stage the interview goes on only while the PRD workflow itself is still at
    // 'brainstorming'.
    if (run.activeStage === 'prd') return this.#prds.getWorkflowState(projectId, threadId)?.stage === 'brainstorming';
    if (run.activeStage) return run.activeStage === 'brainstorm';
    // Reached with no active stage. A selection of 'none' with a start time gives false; 'none'
    // that never started still gives true.
    return run.selection !== 'none' || run.startedAt === undefined;
  }
}
