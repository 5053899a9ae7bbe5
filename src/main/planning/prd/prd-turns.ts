/*
 * Decides whether a turn of a thread belongs to the drafting of its product requirements, and
 * equips it if so. begin moves the thread into the stage where needed, registers the turn with
 * ChatEnginePrd, and answers the extra prompt and the tool by which the agent submits. Submissions
 * go through ChatEnginePrd under the session's id, and end asks it under the same id what came of
 * the turn. Thus begin has to run before the tool is invoked, and end after both.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import { PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME } from '../../../lib/planning/document-contracts.ts';
import { PRD_DOCUMENT_JSON_SCHEMA } from '../../../lib/planning/prd-content.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { DocumentTurn, DocumentTurnKind, StartingTurn } from '../../chat/chat-engine/workflows/document-turns.ts';
import { withUsersChanges } from '../documents/revisions.ts';
import { turnSkill } from '../documents/turn-skill.ts';
import type { ChatEnginePrd } from './chat-engine-prd.ts';
import type { PrdEngine } from './prd-engine.ts';
import { PRD_DISCUSSION_SYSTEM_PROMPT, PRD_UTILITY_ID } from './prd-prompts.ts';

/** The thread's own turns, while its product requirements are drafted: an interview that may end with the document. */
export class PrdTurns implements DocumentTurnKind {
  readonly #host: ChatEngine;
  readonly #engine: PrdEngine;
  readonly #prd: ChatEnginePrd;

  constructor(host: ChatEngine, engine: PrdEngine, prd: ChatEnginePrd) {
    this.#host = host;
    this.#engine = engine;
    this.#prd = prd;
  }

  /**
   * Answers undefined for a turn that is not about the PRD, which then gets neither the prompt nor
   * the tool.
   */
  async begin({ thread, sessionId, settings }: StartingTurn): Promise<DocumentTurn | undefined> {
    const { projectId, id: threadId } = thread;
    // Comes before the checks, so that it also happens for a turn that leaves with undefined
    // below.
    this.#prd.forgetPrdTurn(sessionId);
    this.#enterStage(projectId, threadId);
    const { activeStage, humanGate } = this.#host.engineeringLifecycle.get(projectId, threadId) ?? {};
    // The gate counts as well as the stage: while version 1 awaits the user's decision, a prompt
    // such as "Call it shared lists" must still be able to revise it.
    if (activeStage !== 'prd' && humanGate !== 'prd_finalization') return undefined;
    if (this.#engine.getWorkflowState(projectId, threadId)?.stage !== 'drafting') return undefined;
    const { harnessId = DEFAULT_AGENT_ID, providerId, modelId } = settings;
    await this.#prd.beginPrdTurn({
      sessionId,
      projectId,
      threadId,
      harnessId,
      ...(providerId && { providerId }),
      ...(modelId && { modelId }),
    });
    const context = this.#prd.documentContext(projectId, threadId);
    // Made once per turn, so all submissions of the turn share it. It takes a function rather than
    // a document, because the active version can change while the agent works.
    const revise = withUsersChanges(() => this.#engine.getActive(projectId, threadId));
    return {
      prompt: { prdDiscussionPrompt: `${PRD_DISCUSSION_SYSTEM_PROMPT}\n\n${context}` },
      utilities: [
        turnSkill(
          { harnessId, projectId, threadId },
          {
            id: PRD_UTILITY_ID,
            name: 'Product requirements',
            description:
              'Submit the complete product requirements document of this thread, or a complete revision of it.',
            instructions: `Invoke \`${PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME}\` with the whole document as input, never with a part of it.`,
            operation: {
              name: PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME,
              description: 'Submits a complete document. It becomes the next version that the user reviews.',
              inputSchema: PRD_DOCUMENT_JSON_SCHEMA,
            },
            invoke: async (document) => {
              await revise(() => this.#prd.submitPrd(sessionId, document));
              return 'Stored. The user reviews it when this turn ends.';
            },
          },
        ),
      ],
    };
  }

  /** The first prompt of a thread that chose the stage starts it. */
  #enterStage(projectId: string, threadId: string): void {
    const { engineeringLifecycle } = this.#host;
    const state = engineeringLifecycle.get(projectId, threadId);
    // Leaves a thread alone that selected something else, is already in a stage or waits at a
    // gate, so a later prompt does not start the stage again.
    if (state?.selection !== 'prd' || state.activeStage || state.humanGate) return;
    if (this.#engine.ensureWorkflow(projectId, threadId).stage === 'choice_pending')
      this.#engine.chooseEntry(projectId, threadId, 'start_prd');
    // A draft that already exists needs a decision first, so the stage then opens at its gate.
    // Without one it starts with no gate.
    const hasDraft = this.#engine.getActive(projectId, threadId)?.status === 'draft';
    engineeringLifecycle.start(projectId, threadId, 'prd', hasDraft ? 'prd_finalization' : undefined);
  }

  /**
   * False only where no PRD outcome was pending, that is, where runPendingPrdTurn answers null. A
   * refused document gives true as well, since the thread has been marked as failed here by then.
   */
  async end({ sessionId, projectId, threadId }: SessionRecord, messages: readonly AgentMessage[]): Promise<boolean> {
    try {
      return (await this.#prd.runPendingPrdTurn(sessionId, messages, { projectId, threadId })) !== null;
    } catch (error) {
      this.#host.log.error('A submitted PRD was refused:', { threadId }, error);
      await this.#host.threadManager.setStatus(projectId, threadId, 'failed', {
        read: false,
        error: `The submitted PRD was refused: ${errorText(error)}`,
      });
      return true;
    }
  }
}
