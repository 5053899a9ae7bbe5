/*
 * Produces the Assignment draft of a thread from an approved specification, from the conversation,
 * or from a graph that an agent hands in. A request is checked at once and then written by a
 * background job: it opens a generation session, lets the model answer and repair its answer, and
 * passes the content to `persist`, where the hand-in and the retry end as well. A retry takes over
 * the session of a failed run if one was kept for the same harness. The run tracker is shared
 * state: its revision is read before the writing and compared afterwards, so that a run overtaken
 * in the meantime drops its result. The specification is looked up again before saving, because it
 * can change while the model writes.
 */
import { posix } from 'node:path';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { ASSIGNMENT_PLAN_SCHEMA } from '../../../lib/assignment/assignment-plan-schema.ts';
import { formatConversationTranscript } from '../../../lib/conversation/history-recap.ts';
import { errorText } from '../../../lib/error-text.ts';
import { exportEngineeringSpecMarkdown } from '../../../lib/planning/spec-markdown.ts';
import type {
  AssignmentAuthor,
  AssignmentDraftAnswer,
  AssignmentPlan,
  AssignmentPlanContent,
} from '../../../lib/types/planning/assignment.ts';
import type { EngineeringSpec } from '../../../lib/types/planning/spec.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { composeBrainstormSystemPrompt } from '../../chat/chat-engine/prompts/system-prompt.ts';
import { AppClosingError } from '../../chat/chat-engine/turns/completion-waiters.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import { partingRemarks } from '../documents/annotations.ts';
import { saidSince } from '../documents/said-since.ts';
import { markThreadEngineeringEngaged } from '../documents/engineering-mark.ts';
import { agentAuthor } from '../documents/authorship.ts';
import type { AgentModel } from '../documents/authorship.ts';
import { decisionsBlock } from '../generation/conversation-blocks.ts';
import { generateDocument } from '../generation/generate-document.ts';
import { GenerationSession } from '../generation/generation-session.ts';
import type { GenerationPrompt } from '../generation/generation-session.ts';
import { saveRejectedOutput } from '../generation/rejected-output.ts';
import type { Planning } from '../planning.ts';
import {
  ASSIGNMENT_CONTINUATION_PROMPT,
  ASSIGNMENT_GENERATION_PROMPT,
  assignmentRepairPrompt,
} from './draft-prompts.ts';
import type { AssignmentDraftRuns, DraftRequest, DraftThread } from './draft-runs.ts';
import { readGeneratedAssignment } from './generated-draft.ts';

/**
 * Handed to `generateDocument` as the limit for one run. A retry is a run of its own and gets
 * three again.
 */
const ATTEMPTS = 3;
/**
 * Limits the transcript in characters, and matters only when there is no specification to write
 * from.
 */
const MAX_TRANSCRIPT = 80_000;
const MAX_INSTRUCTIONS = 20_000;
const APPROVE_SPEC_FIRST =
  'Approve the specification before generating an Assignment from it, or dismiss the specification to build the Assignment from this conversation.';

/** How drafts of Assignments come about: from a specification, from the conversation, or from the agent's own hand. */
export class AssignmentDrafting {
  readonly #host: ChatEngine;
  readonly #services: Pick<Planning, 'assignments' | 'specs' | 'files'>;
  /**
   * The same instance serves the discussion and the stop handling of the owning unit, so a run
   * begun here can be found and cancelled from there.
   */
  readonly #runs: AssignmentDraftRuns;

  constructor(
    host: ChatEngine,
    services: Pick<Planning, 'assignments' | 'specs' | 'files'>,
    runs: AssignmentDraftRuns,
  ) {
    this.#host = host;
    this.#services = services;
    this.#runs = runs;
  }

  /** Answers at once; the thread shows how the draft fares. */
  async request(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    instructions: string | undefined,
    sessionId: string,
  ): Promise<AssignmentDraftAnswer> {
    // The method is async, so a failed check reaches the caller as a rejection, before a run has
    // begun or the thread has been marked.
    const thread = requireThread(projectId, threadId);
    const request: DraftRequest = {
      ...thread,
      settings: validateThreadSettings(settings),
      ...(instructions !== undefined && {
        instructions: validateBoundedString(instructions, 'Assignment instructions', 1, MAX_INSTRUCTIONS),
      }),
      sessionId,
    };
    if (request.settings.assignmentMode !== true)
      throw new Error('Assignment mode must be enabled to generate an Assignment.');
    // Whatever Assignment is active is returned under the state `draft`, one that is already
    // signed off included. A new one is not written over it.
    const assignment = this.#services.assignments.getActive(projectId, threadId);
    if (assignment) return { state: 'draft', assignment };
    // Called for its error alone: an unapproved specification is reported to the caller directly
    // and not as a failed run. The job looks the specification up again.
    this.#approvedSpec(thread);
    // There is no `await` between this check and `begin`, so of two requests made together the
    // second already sees the first one's run.
    if (this.#runs.isRunning(thread)) return { state: 'formulating' };
    // A restart looks only into engineering threads.
    markThreadEngineeringEngaged(this.#host.database, projectId, threadId);
    // The job is not awaited. Its outcome reaches the user through the run tracker, not through
    // this call.
    this.#runs.begin(request, () => this.#createFromSource(request));
    return { state: 'formulating' };
  }

  /** Goes on with the session of the failed run, whose model has to give its answer only; another harness begins anew. */
  async retry(projectId: string, threadId: string): Promise<AssignmentDraftAnswer> {
    const thread = requireThread(projectId, threadId);
    // A missing thread gives an empty object and so ends in the same error as a thread without
    // settings.
    const { settings: stored, sessionId = '' } = (await this.#host.threadManager.getThread(projectId, threadId)) ?? {};
    if (!stored) throw new Error('Select a model for this thread before retrying the Assignment.');
    const settings = validateThreadSettings(stored);
    // Has to come before `takePreserved`, so that a second click does not take a session away
    // while a run is at work.
    if (this.#runs.isRunning(thread)) return { state: 'formulating' };
    const session = this.#runs.takePreserved(thread, settings.harnessId ?? DEFAULT_AGENT_ID);
    // The mode is set here because `request` insists on it and the stored settings may lack it.
    // The instructions of the failed request are not passed on.
    if (!session) return this.request(projectId, threadId, { ...settings, assignmentMode: true }, undefined, sessionId);
    // Read before the job starts. If the number differs when the model has finished, another draft
    // or a stop has overtaken this run.
    const revision = this.#runs.revision(thread);
    // The session already holds the source and the refused answers, so the job sends the short
    // continuation prompt instead of building the whole prompt again.
    this.#runs.begin(
      { ...thread, settings, sessionId },
      async () => {
        await this.#showPlanning(thread);
        const prompt = { text: ASSIGNMENT_CONTINUATION_PROMPT, settings };
        const content = await this.#runs.withSession(thread, revision, session, () =>
          this.#write(thread, settings, session, prompt),
        );
        // Other than a first run, a retry replaces a draft that exists by now, as long as its
        // revision still holds.
        return this.#persistCurrent(thread, revision, content, settings);
      },
      session,
    );
    return { state: 'formulating' };
  }

  /** A graph of the agent's own takes the place of whatever is written or was drafted. */
  async submit(
    projectId: string,
    threadId: string,
    content: AssignmentPlanContent,
    sessionId: string,
    model: AgentModel,
  ): Promise<AssignmentPlan> {
    const thread = requireThread(projectId, threadId);
    // The run has to be over before the agent's graph is stored, so that the two do not compete
    // for the same draft. The result tells whether there is a card to complete.
    const hadRun = await this.#runs.cancel(thread);
    const assignment = await this.persist(thread, content, agentAuthor(model, 'Agent'), true);
    await this.#runs.setStatus(thread, 'spec');
    if (hadRun)
      await this.#runs.showCompleted(thread, `Assignment draft v${assignment.version} was authored by the agent.`);
    // Comes last, when draft and status are in place for whoever reacts to the event. The session
    // id serves this event alone and is not stored with the Assignment here.
    this.#runs.announceReady(assignment, sessionId);
    return assignment;
  }

  /** The Assignment as it stands then. One that is signed off stays as it is, and so does a draft unless it is replaced. */
  async persist(
    { projectId, threadId }: DraftThread,
    content: AssignmentPlanContent,
    provenance: AssignmentAuthor,
    replaceDraft: boolean,
  ): Promise<AssignmentPlan> {
    const { assignments } = this.#services;
    // Checked on every way of saving, so an agent's own graph is also refused while a
    // specification awaits approval.
    const spec = this.#approvedSpec({ projectId, threadId });
    const active = assignments.getActive(projectId, threadId);
    if (active && active.status !== 'draft') return active;
    let assignment = active;
    if (!assignment)
      assignment = await assignments.createDraft({
        projectId,
        coordinatorThreadId: threadId,
        ...(spec && { specId: spec.id, specVersion: spec.version }),
        content,
        provenance,
      });
    else if (replaceDraft) {
      // Without a specification there is nothing to tie the draft to, and a plain save will do. A
      // draft made from version 1 while version 2 is approved gives false and is moved to version
      // 2 together with its new content.
      const isOfSpec = !spec || (assignment.specId === spec.id && assignment.specVersion === spec.version);
      assignment = isOfSpec
        ? await assignments.saveDraft(projectId, threadId, content, provenance)
        : await assignments.syncDraftToSpec(projectId, threadId, spec.id, spec.version, content, provenance);
    }
    const { engineeringLifecycle: lifecycle } = this.#host;
    // Other stages are left alone. The gate is also set when an existing draft was kept
    // unreplaced, since that one waits for approval just the same.
    if (lifecycle.get(projectId, threadId)?.activeStage === 'assignment')
      lifecycle.advance(projectId, threadId, { gate: 'assignment_approval' });
    return assignment;
  }

  async #createFromSource(request: DraftRequest): Promise<AssignmentPlan> {
    const { projectId, threadId, settings } = request;
    const { assignments } = this.#services;
    const revision = this.#runs.revision(request);
    try {
      // Kept for the comparison after the writing. Null means that the conversation is the source.
      const spec = this.#approvedSpec(request);
      await this.#showPlanning(request);
      const session = await GenerationSession.open(this.#host, {
        projectId,
        threadId,
        settings,
        title: 'Assignment generation',
      });
      // The prompt is put together inside the callback, when the run already holds the session,
      // since loading messages takes time too.
      const content = await this.#runs.withSession(request, revision, session, async () =>
        this.#write(request, settings, session, { text: await this.#prompt(request, spec) }),
      );
      // An overtaken run throws its content away and answers with the draft that took its place,
      // or fails if there is none.
      if (this.#runs.revision(request) !== revision) return this.#requireDraft(request);
      // A draft that came about in the meantime wins over the generated one.
      const meanwhile = assignments.getActive(projectId, threadId);
      if (meanwhile) return meanwhile;
      // Id and version both have to match: version 1 at the start and an approved version 2 now is
      // an error, since the text was written from the old one. With no specification at either
      // time both sides are undefined, and the draft goes through.
      const current = this.#approvedSpec(request);
      if (current?.id !== spec?.id || current?.version !== spec?.version)
        throw new Error(
          'The active specification changed while the Assignment was being generated. Review it and generate the Assignment again.',
        );
      // The `await` keeps a failed save inside this `try`, so that the lifecycle hears of it too.
      return await this.persist(request, content, agentAuthor(settings), false);
    } catch (error) {
      const { engineeringLifecycle: lifecycle } = this.#host;
      // Closing the app and being overtaken do not count as failures of the stage. The error is
      // thrown on in each case, for the run tracker to deal with.
      const isFailure = !(error instanceof AppClosingError) && this.#runs.revision(request) === revision;
      if (isFailure && lifecycle.get(projectId, threadId)) lifecycle.fail(projectId, threadId, errorText(error));
      throw error;
    }
  }

  /**
   * The retry's counterpart to the checks above. It does not compare specifications, but `persist`
   * still demands that an active one be approved or dismissed.
   */
  async #persistCurrent(
    thread: DraftThread,
    revision: number,
    content: AssignmentPlanContent,
    settings: ThreadSettings,
  ): Promise<AssignmentPlan> {
    if (this.#runs.revision(thread) !== revision) return this.#requireDraft(thread);
    return this.persist(thread, content, agentAuthor(settings), true);
  }

  /**
   * Shared by first runs and retries, which differ in the prompt text and the session. An answer
   * that cannot be read as an Assignment goes through `repair`, whose text becomes the next
   * prompt.
   */
  #write(
    { projectId, threadId }: DraftThread,
    settings: ThreadSettings,
    session: GenerationSession,
    prompt: GenerationPrompt,
  ): Promise<AssignmentPlanContent> {
    // The spread comes first, so the system prompt and the schema set here win over anything the
    // caller's prompt carries.
    return generateDocument(session, {
      prompt: {
        ...prompt,
        systemPrompt: composeBrainstormSystemPrompt({ assignmentDiscussionPrompt: ASSIGNMENT_GENERATION_PROMPT }),
        schema: ASSIGNMENT_PLAN_SCHEMA,
      },
      attempts: ATTEMPTS,
      read: readGeneratedAssignment,
      // The refused answer is saved to a file, and the repair prompt names its path beside the
      // diagnostic.
      repair: async (error, rejected) => {
        const refused = { ...rejected, projectId, threadId, settings, error };
        const path = await saveRejectedOutput(this.#services.files, 'err-assignment', refused);
        return assignmentRepairPrompt(error.diagnostic, path);
      },
    });
  }

  async #prompt({ projectId, threadId, instructions }: DraftRequest, spec: EngineeringSpec | null): Promise<string> {
    // The folder is derived from the path an `assignment.md` would have. That file is not read
    // here.
    const folder = posix.dirname(this.#services.files.relativePath(projectId, threadId, 'assignment.md'));
    const documents = `Other planning documents of this work, as far as there are any, lie in ${folder}/ (prd.md, brainstorm.md).`;
    const wishes = instructions && `The user's instructions for the Assignment:\n${instructions}`;
    // The specification stands in for the conversation up to its approval, so just what was said
    // after `approvedAt` is added. Empty parts fall out in the filter and leave no blank
    // paragraphs.
    if (spec)
      return [
        'Write the Assignment that implements this specification.',
        exportEngineeringSpecMarkdown(spec),
        partingRemarks(spec),
        await saidSince(this.#host.threadManager, projectId, threadId, spec.approvedAt),
        documents,
        wishes,
      ]
        .filter(Boolean)
        .join('\n\n');
    // The transcript is cut to its limit, while `decisionsBlock` is given the full list of
    // messages.
    const messages = await this.#host.threadManager.loadMessages(projectId, threadId);
    return [
      'Write the Assignment for the work that this conversation led to.',
      `<conversation>\n${formatConversationTranscript(messages, { maxCharacters: MAX_TRANSCRIPT })}\n</conversation>`,
      decisionsBlock(messages),
      documents,
      wishes,
    ]
      .filter(Boolean)
      .join('\n\n');
  }

  async #showPlanning(thread: DraftThread): Promise<void> {
    await this.#runs.setStatus(thread, 'planning');
  }

  /** Null for a thread that has none, or whose user set it aside. */
  #approvedSpec({ projectId, threadId }: DraftThread): EngineeringSpec | null {
    const spec = this.#services.specs.getActive(projectId, threadId);
    // No specification and an approved one are both returned as they are. Approval is tested
    // before dismissal, so approving a version that was set aside brings it back.
    if (!spec || spec.status === 'approved') return spec;
    // A dismissal holds for one version: setting version 2 aside does not cover a version 3, which
    // needs approval or a dismissal of its own.
    const isDismissed = this.#host.database.get(
      'SELECT 1 FROM threads WHERE id = ? AND dismissed_spec_id = ? AND dismissed_spec_version = ?',
      threadId,
      spec.id,
      spec.version,
    );
    if (!isDismissed) throw new Error(APPROVE_SPEC_FIRST);
    return null;
  }

  /**
   * For a run that was overtaken, the draft now active is its result.
   */
  #requireDraft({ projectId, threadId }: DraftThread): AssignmentPlan {
    const draft = this.#services.assignments.getActive(projectId, threadId);
    if (!draft) throw new Error('The Assignment draft was replaced before it was finished.');
    return draft;
  }
}

/**
 * Both ids are validated before anything is looked up or stored under them.
 */
function requireThread(projectId: string, threadId: string): DraftThread {
  return {
    projectId: validateEntityId(projectId, 'Project ID'),
    threadId: validateEntityId(threadId, 'Coordinator thread ID'),
  };
}
