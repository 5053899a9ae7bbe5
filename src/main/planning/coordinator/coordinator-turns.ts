import type { UserPresentation } from '../../../lib/types/agent-message.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { hasUsedUpTries } from '../../../lib/workspace/thread-tries.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { isAgentsWork } from '../../chat/chat-engine/turns/turn-boundaries.ts';
import { AppToasts } from '../../system/app-toasts.ts';
import type { Planning } from '../planning.ts';
import { wordsToWorkers } from '../workers/words-to-workers.ts';
import { coordinatorBrief, coordinatorDelegationPolicy, coordinatorDelta } from './coordinator-prompts.ts';

/** Opens the brief, so that a later run of the app can tell whether the coordinator holds it. */
const BRIEF_MARK = '# Assignment: ';

type Services = Pick<Planning, 'assignments' | 'assignmentRun' | 'specs'>;

/** The turns that the app begins on a coordinator by itself. */
export class CoordinatorTurns {
  readonly #host: ChatEngine;
  readonly #services: Services;
  /** By coordinator thread, the session that holds the brief. */
  readonly #briefed = new Map<string, string>();

  constructor(host: ChatEngine, services: Services) {
    this.#host = host;
    this.#services = services;
  }

  /** One state of the Assignment wakes its coordinator once, unless it is forced. False for one that has woken it before. */
  async send(
    assignment: AssignmentPlan,
    settings: ThreadSettings,
    prompt: string,
    presentation?: UserPresentation,
    force = false,
  ): Promise<boolean> {
    const { assignments } = this.#services;
    const { id, projectId, coordinatorThreadId: threadId } = assignment;
    // It may have seen to this by itself when its turn is over. What is left then wakes it.
    if (!force && this.#goesOnLater(threadId)) return true;
    // What is forced counts as seen, too.
    const claimed = await assignments.claimCoordinatorSnapshot(id);
    if (claimed === null && !force) return false;
    try {
      await this.#host.sendInternalPrompt(projectId, threadId, settings, prompt, presentation && { presentation });
    } catch (error) {
      if (claimed !== null) assignments.releaseCoordinatorSnapshot(id, claimed);
      throw error;
    }
    const { sessionId, status } = this.#host.threadManager.findThread(threadId) ?? {};
    // One that waits for its provider has yet to read it.
    if (sessionId && status !== 'working-paused' && prompt.startsWith(BRIEF_MARK))
      this.#briefed.set(threadId, sessionId);
    new AppToasts(this.#host.state.windows).dismissAppToast(assignmentStallNoticeId(id));
    return true;
  }

  /** For a coordinator that knows nothing of the Assignment yet. */
  async brief(assignment: AssignmentPlan): Promise<string> {
    const { assignments, assignmentRun, specs } = this.#services;
    const { projectId, coordinatorThreadId, specId, specVersion } = assignment;
    const token = await this.#token(assignment);
    const documents = [await assignments.artifacts.markdownPath(projectId, coordinatorThreadId)];
    if (specId !== undefined && specVersion !== undefined)
      documents.push(await specs.markdownPath(projectId, coordinatorThreadId, specId, specVersion));
    return coordinatorBrief(assignment, {
      api: assignmentRun.assignmentApiInstructions(token),
      documents,
      branch: assignments.tasks.branchOf(assignment),
    });
  }

  async #continuation(assignment: AssignmentPlan): Promise<string> {
    const token = await this.#token(assignment);
    return coordinatorDelta(assignment, this.#services.assignmentRun.assignmentApiReconnectInstructions(token));
  }

  /** As much as the coordinator's session needs to go on. */
  async resume(assignment: AssignmentPlan): Promise<string> {
    const { tasks } = assignment.content;
    // A task of its own builds on those that are done.
    const isAtOwn = tasks.some(({ owner, status }) => owner === 'senior' && status === 'running');
    const concerned = tasks.filter(({ status }) => isAtOwn || status !== 'completed');
    const words = await wordsToWorkers(this.#host, assignment, concerned);
    const prompt = (await this.#holdsBrief(assignment)) ? this.#continuation(assignment) : this.brief(assignment);
    return [await prompt, ...(words ? [words] : [])].join('\n\n');
  }

  /** What a user's turn on the thread is told; empty unless it coordinates an open Assignment. */
  async userTurnPolicy({ projectId, id, assignmentRole, assignmentId }: Thread): Promise<string> {
    if (assignmentRole !== 'coordinator' || !assignmentId) return '';
    const assignment = this.#services.assignments.getActive(projectId, id);
    if (assignment?.id !== assignmentId || assignment.status === 'completed') return '';
    const token = await this.#token(assignment);
    return coordinatorDelegationPolicy(assignment, this.#services.assignmentRun.assignmentApiInstructions(token));
  }

  async #token({ id, coordinatorThreadId }: AssignmentPlan): Promise<string> {
    const { assignmentRun } = this.#services;
    await assignmentRun.ensureAssignmentApi();
    return assignmentRun.assignmentApiCapability({
      role: 'coordinator',
      assignmentId: id,
      threadId: coordinatorThreadId,
    });
  }

  /** Its turn goes on when the provider answers again, or the user says so, and must not be begun anew before. */
  #goesOnLater(threadId: string): boolean {
    const thread = this.#host.threadManager.findThread(threadId);
    if (!thread) return false;
    return hasUsedUpTries(thread) || this.#host.sessionStatuses.get(thread.sessionId ?? '')?.state === 'waiting';
  }

  async #holdsBrief({ projectId, coordinatorThreadId: threadId }: AssignmentPlan): Promise<boolean> {
    const { threadManager } = this.#host;
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread?.sessionId) return false;
    const { sessionId, sessionHarnessId, settings } = thread;
    if (settings?.harnessId !== undefined && settings.harnessId !== sessionHarnessId) return false;
    const known = this.#briefed.get(threadId);
    if (known !== undefined) return known === sessionId;
    // An earlier run of the app told it, and the harness that answered has kept it.
    const messages = await threadManager.loadMessageRecords(projectId, threadId);
    const brief = messages.findLastIndex(
      ({ role, transportParts = [] }) =>
        role === 'user' && transportParts.some((part) => part.type === 'text' && part.text.startsWith(BRIEF_MARK)),
    );
    const answer = brief === -1 ? undefined : messages.slice(brief).find(isAgentsWork);
    if (!answer || (answer.harnessId ?? sessionHarnessId) !== sessionHarnessId) return false;
    this.#briefed.set(threadId, sessionId);
    return true;
  }
}

export const assignmentStallNoticeId = (assignmentId: string): string => `assignment-stall-${assignmentId}`;
