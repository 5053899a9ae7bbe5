/*
 * Lets a thread's ordinary chat turns produce an Assignment draft. `begin` notes the turn in
 * memory and on disk and gives the agent a prompt and a tool for handing in the draft;
 * `persistPending` later settles what the turn led to, and `end` turns that into the thread's
 * status. A draft arrives either through the tool, stored at once, or as the text of the last
 * answer. The maps are keyed by session and the file by thread, so the session ID in the record
 * decides whether the two belong together.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { ASSIGNMENT_PLAN_SCHEMA } from '../../../lib/assignment/assignment-plan-schema.ts';
import { errorText } from '../../../lib/error-text.ts';
import { ASSIGNMENT_PLAN_TOOL_NAME } from '../../../lib/planning/document-contracts.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { DocumentTurn, DocumentTurnKind, StartingTurn } from '../../chat/chat-engine/workflows/document-turns.ts';
import { parseGeneratedAssignmentContent } from '../assignments/generated-assignment.ts';
import { formatOpenAnnotations } from '../documents/annotations.ts';
import { withReadableAnswer } from '../documents/readable-answer.ts';
import { agentAuthor } from '../documents/authorship.ts';
import { withUsersChanges } from '../documents/revisions.ts';
import { turnSkill } from '../documents/turn-skill.ts';
import { readGeneratedOutput } from '../generation/generation-session.ts';
import type { Planning } from '../planning.ts';
import type { AssignmentDrafting } from './assignment-drafting.ts';
import { ASSIGNMENT_DISCUSSION_PROMPT, ASSIGNMENT_UTILITY_ID } from './draft-prompts.ts';
import type { AssignmentDraftRuns, DraftThread } from './draft-runs.ts';
import { submittedAssignment } from './generated-draft.ts';

/** A session whose running turn may end with an Assignment. */
interface PendingAssignmentTurn extends DraftThread {
  /**
   * Compared with the session that ended, because the stored copy is found by thread and may stem
   * from another session.
   */
  sessionId: string;
  harnessId: string;
  providerId?: string;
  modelId?: string;
}

/** The thread's own turns while its Assignment is planned: an interview that may end with the draft. */
export class AssignmentDiscussion implements DocumentTurnKind {
  readonly #host: ChatEngine;
  readonly #services: Pick<Planning, 'assignments' | 'assignmentRun'>;
  readonly #drafting: AssignmentDrafting;
  readonly #runs: AssignmentDraftRuns;
  /** By session. */
  readonly #pending = new Map<string, PendingAssignmentTurn>();
  /** By session: the draft that the running turn's agent handed in last. */
  readonly #submitted = new Map<string, AssignmentPlan>();
  /** By session: the version of the thread's draft when the turn began. */
  readonly #versions = new Map<string, number>();

  constructor(
    host: ChatEngine,
    services: Pick<Planning, 'assignments' | 'assignmentRun'>,
    drafting: AssignmentDrafting,
    runs: AssignmentDraftRuns,
  ) {
    this.#host = host;
    this.#services = services;
    this.#drafting = drafting;
    this.#runs = runs;
    // A retired session leaves nothing behind in the maps. Its file stays, since `#forget` touches
    // memory only.
    host.sessionRetired.add((sessionId) => this.#forget(sessionId));
  }

  /**
   * Undefined means that this turn takes no Assignment, either because one is already past its
   * draft or because the thread is not at this stage.
   */
  async begin({ thread, sessionId, settings }: StartingTurn): Promise<DocumentTurn | undefined> {
    const { projectId, id: threadId } = thread;
    this.#forget(sessionId);
    const draft = this.#services.assignments.getActive(projectId, threadId);
    // Noted even when the turn turns out to take no Assignment, so that `end` can still notice a
    // draft made some other way. Zero stands for no draft.
    this.#versions.set(sessionId, draft?.version ?? 0);
    // The order matters: `#enterStage` may start the stage, which must not happen for an
    // Assignment that has left its draft status.
    if ((draft && draft.status !== 'draft') || !this.#enterStage({ projectId, threadId }, draft !== undefined))
      return undefined;
    const { harnessId = DEFAULT_AGENT_ID, providerId, modelId } = settings;
    const pending: PendingAssignmentTurn = {
      sessionId,
      projectId,
      threadId,
      harnessId,
      ...(providerId && { providerId }),
      ...(modelId && { modelId }),
    };
    this.#pending.set(sessionId, pending);
    // Made once for the turn and not inside `invoke`, so that repeated submissions go through the
    // same function.
    const revise = withUsersChanges(() => this.#services.assignments.getActive(projectId, threadId));
    // The copy on disk lets `persistPending` recognise the turn when the map no longer has it, as
    // after a restart of the app.
    await this.#host.storage.write(pathOf(pending), pending);
    // `filter(Boolean)` drops the parts that do not apply, such as the draft's context when there
    // is no draft yet, so no blank paragraphs are left in the prompt.
    return {
      prompt: {
        assignmentDiscussionPrompt: [
          ASSIGNMENT_DISCUSSION_PROMPT,
          await this.#host.units.spec?.implementationPrompt(thread),
          draft && (await this.#draftContext(draft)),
        ]
          .filter(Boolean)
          .join('\n\n'),
      },
      utilities: [
        turnSkill(
          { harnessId, projectId, threadId },
          {
            id: ASSIGNMENT_UTILITY_ID,
            name: 'Assignment',
            description: 'Submit the complete Assignment of this thread, or a complete revision of it.',
            instructions: `Invoke \`${ASSIGNMENT_PLAN_TOOL_NAME}\` with the whole Assignment as input, never with a part of it.`,
            operation: {
              name: ASSIGNMENT_PLAN_TOOL_NAME,
              description: 'Submits a complete Assignment. It becomes the draft that the user signs off.',
              inputSchema: ASSIGNMENT_PLAN_SCHEMA,
            },
            invoke: async (input) => {
              // The entry is gone once the turn was settled or its session retired. A late call is
              // refused here, before it can store anything.
              if (!this.#pending.has(sessionId)) throw new Error('This turn takes no Assignment any more');
              // Parsed before anything is stored: input that is refused leaves an earlier
              // submission of the same turn in place. When several succeed, the last one counts.
              const content = parseGeneratedAssignmentContent(input);
              // At once: the turn may break off before its end.
              this.#submitted.set(
                sessionId,
                await revise(() => this.#drafting.persist(pending, content, agentAuthor(pending), true)),
              );
              return 'Stored. The user signs it off when this turn has ended.';
            },
          },
        ),
      ],
    };
  }

  /**
   * Returns true when it has set the thread's status, and false when the turn changed nothing
   * about the Assignment and the status was left alone.
   */
  async end({ sessionId, projectId, threadId }: SessionRecord, messages: readonly AgentMessage[]): Promise<boolean> {
    const thread = { projectId, threadId };
    // Read first, because `#forget` deletes this entry too when the pending turn is settled.
    const before = this.#versions.get(sessionId);
    this.#versions.delete(sessionId);
    try {
      const draft = await this.#services.assignmentRun.runPendingAssignmentTurn(sessionId, messages, thread);
      if (draft) {
        await this.#runs.setStatus(thread, draft.status === 'draft' ? 'spec' : 'completed');
        return true;
      }
    } catch (error) {
      this.#host.log.error('A submitted Assignment was refused:', { threadId }, error);
      // A refused draft still counts as handled. The thread shows the reason as a failure.
      await this.#runs.setStatus(thread, 'failed', `The submitted Assignment was refused: ${errorText(error)}`);
      return true;
    }
    // The agent may have asked for a draft with another tool.
    if (this.#runs.isRunning(thread)) {
      await this.#runs.setStatus(thread, 'planning');
      return true;
    }
    const active = this.#services.assignments.getActive(projectId, threadId);
    // Compares versions to find a draft that changed without a submission in this turn. With none
    // at the start, `before` is 0, so a new draft v1 leads to "spec"; a draft that was v3 and
    // still is v3 gives false.
    if (before === undefined || active?.status !== 'draft' || active.version === before) return false;
    await this.#runs.setStatus(thread, 'spec');
    return true;
  }

  /** The draft that the session's ended turn led to. Undefined when its agent asked or told something instead. */
  async persistPending(
    sessionId: string,
    messages: readonly AgentMessage[],
    thread: DraftThread,
  ): Promise<AssignmentPlan | undefined> {
    const pending = this.#pending.get(sessionId) ?? (await this.#readPending(thread));
    // Also ends here when there is no record at all. A record of another session is left on disk
    // untouched.
    if (pending?.sessionId !== sessionId) return undefined;
    // Must be read before `#forget`, which deletes it.
    const submitted = this.#submitted.get(sessionId);
    this.#forget(sessionId);
    // Removed before the answer is parsed, so a draft that is refused is not tried again: a second
    // call for this session finds no record and returns undefined.
    await this.#host.storage.remove(pathOf(pending));
    // What was handed in through the tool wins, and the answer's text is then not searched for a
    // draft.
    const draft = submitted ?? (await this.#draftIn(messages, pending));
    if (draft) this.#runs.announceReady(draft, sessionId);
    return draft;
  }

  /** An agent without the app's tools ends its turn with the draft. */
  async #draftIn(
    messages: readonly AgentMessage[],
    pending: PendingAssignmentTurn,
  ): Promise<AssignmentPlan | undefined> {
    const answer = messages.findLast(({ role }) => role === 'assistant');
    // Text is taken for a draft only while the thread is still at the Assignment stage, and only
    // from the last message of the assistant.
    const written = answer && this.#isStage(pending) ? submittedAssignment(readGeneratedOutput(answer)) : undefined;
    // No submission in the text is a normal end, as when the agent asked a question. Anything
    // found goes to the parser, whose error reaches the caller.
    if (!answer || written === undefined) return undefined;
    const content = parseGeneratedAssignmentContent(written);
    const draft = await this.#drafting.persist(pending, content, agentAuthor(pending), true);
    const text = `The Assignment draft v${draft.version} is ready. Sign it off to begin its tasks.`;
    const { projectId, threadId, sessionId } = pending;
    // Comes after storing because the readable text names the version that the draft was given.
    await this.#host.threadManager.upsertMessages(projectId, threadId, [withReadableAnswer(answer, text)], sessionId);
    return draft;
  }

  #forget(sessionId: string): void {
    this.#pending.delete(sessionId);
    this.#submitted.delete(sessionId);
    this.#versions.delete(sessionId);
  }

  /**
   * True while the draft is being worked on and also while it waits for the user's approval, since
   * it can still be revised then. A thread without any lifecycle state gives false.
   */
  #isStage({ projectId, threadId }: DraftThread): boolean {
    const state = this.#host.engineeringLifecycle.get(projectId, threadId);
    return state?.activeStage === 'assignment' || state?.humanGate === 'assignment_approval';
  }

  /** The first prompt of a thread that chose the stage starts it. */
  #enterStage(thread: DraftThread, hasDraft: boolean): boolean {
    const { projectId, threadId } = thread;
    const { engineeringLifecycle } = this.#host;
    const state = engineeringLifecycle.get(projectId, threadId);
    // Starts the stage only if the thread chose it and is neither in a stage nor at a gate, so
    // later prompts do not start it again. A draft that already exists puts the thread at the
    // approval gate.
    if (state?.selection === 'assignment' && !state.activeStage && !state.humanGate)
      engineeringLifecycle.start(projectId, threadId, 'assignment', hasDraft ? 'assignment_approval' : undefined);
    // Looks the state up afresh, as `start` may have changed it since it was read above.
    return this.#isStage(thread);
  }

  /**
   * Gives the agent the path of the draft and not its text, along with the annotations that are
   * still open.
   */
  async #draftContext({ projectId, coordinatorThreadId, version, annotations }: AssignmentPlan): Promise<string> {
    const path = await this.#services.assignments.artifacts.markdownPath(projectId, coordinatorThreadId);
    return `Current draft v${version} (read it first; a submission replaces it whole, so keep what does not change): ${path}\n\nOpen annotations:\n${formatOpenAnnotations(annotations)}`;
  }

  async #readPending(thread: DraftThread): Promise<PendingAssignmentTurn | undefined> {
    const stored = await this.#host.storage.read(pathOf(thread));
    // Content of an unexpected shape is treated like a missing record, so it cannot break the end
    // of a turn.
    return isPending(stored) ? stored : undefined;
  }
}

/**
 * One file for each thread: the next turn that takes an Assignment overwrites the record of the
 * one before.
 */
const pathOf = ({ projectId, threadId }: DraftThread): string =>
  `projects/${projectId}/threads/${threadId}/pending-assignment-turn.json`;

function isPending(value: unknown): value is PendingAssignmentTurn {
  return (
    isRecord(value) &&
    ['sessionId', 'projectId', 'threadId', 'harnessId'].every((name) => typeof value[name] === 'string')
  );
}
