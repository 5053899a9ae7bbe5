/*
 * Drives a thread towards its goal by alternating audits with rework. A round starts after a turn,
 * takes a report still waiting or runs a new audit, and then ends in success, in giving up or in a
 * rework prompt, whose turn leads to the next round. The loop's state lives on the thread
 * (`loopMode`, `auditState`, `loopIteration`, the goal), so that a restart can go on from it; only
 * the set of running rounds is held in memory. Because audits take long, the thread is read again
 * before their result is acted on.
 */
import { isDeepStrictEqual } from 'node:util';
import { isAssignmentOver, isAssignmentUnderWay } from '../../../lib/assignment/assignment-status.ts';
import { errorText } from '../../../lib/error-text.ts';
import { ACHIEVEMENT_IMPLEMENT_SYSTEM_PROMPT } from '../../../lib/planning/audit-prompts.ts';
import { auditRequiresRework } from '../../../lib/planning/audit-report.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { AuditReport, AuditReportContent } from '../../../lib/types/planning/audit-report.ts';
import { CRASHED_TURN_MESSAGE } from '../../../lib/types/checkpoint.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { isAuditorThread } from '../../../lib/workspace/thread-roles.ts';
import { isUnderWay } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { takeTry } from '../../chat/chat-engine/waits/tries.ts';
import { toTurnCheckpointSummary } from '../../database/checkpoint-summary.ts';
import { AppToasts } from '../../system/app-toasts.ts';
import { formatOpenAnnotations } from '../documents/annotations.ts';
import { goalFromConversation } from '../lifecycle/achievement-goal.ts';
import type { Planning } from '../planning.ts';
import { auditReportFile } from './audit-engine.ts';
import type { AuditorThreads } from './auditor-threads.ts';
import { AuditCutShortError, AuditStoppedError } from './auditor-turns.ts';
import type { ChatEngineAudit } from './chat-engine-audit.ts';

/**
 * The last audit still counts: if number 8 passes, the goal is met, and if it doesn't, no further
 * rework begins.
 */
const MAX_AUDITS = 8;
const GAVE_UP = `Achievement stopped after ${MAX_AUDITS} audits without satisfying the goal.`;
const GOT_NOWHERE = 'Achievement stopped: the rework changed no file, and the next audit found the same.';

interface Services extends Pick<Planning, 'assignments' | 'auditReports' | 'files' | 'specs'> {
  auditors: AuditorThreads;
  audit: ChatEngineAudit;
}

interface Round {
  report: AuditReport;
  /** Of this audit, counted from 1. */
  iteration: number;
}

/** Works until the goal is met: after each implementation an audit, and after its findings the rework. */
export class AchievementLoop {
  readonly #host: ChatEngine;
  readonly #services: Services;
  /** Threads whose round runs. */
  readonly #active = new Set<string>();

  constructor(host: ChatEngine, services: Services) {
    this.#host = host;
    this.#services = services;
  }

  /** For a thread that reached its Achievement by itself, or tries it again: the implementation begins. */
  async begin(thread: Thread): Promise<void> {
    const { projectId, id } = thread;
    this.#toasts.dismissAppToast(noticeOf(id));
    const settings = { ...thread.settings, loopMode: true };
    const assignment = this.#assignmentOf(projectId, id);
    // A completed Assignment is not at work. It takes the path below, where the audit comes next
    // instead of an implementation.
    const isAtWork = assignment !== undefined && assignment.status !== 'completed';
    // The sign-off of an Assignment writes both modes itself, at this moment.
    if (!isAtWork || !settings.assignmentMode) await this.#host.threadManager.updateSettings(projectId, id, settings);
    // The end of its tasks continues the loop.
    if (isAtWork) return;
    // What the user stopped before goes on with this, also after a restart.
    await this.#host.threadManager.clearStoppedByUser(projectId, id);
    // The tasks are done, so there is nothing to implement before the first audit. The stop mark
    // had to be cleared first: `#step` goes no further than the audit while it is set.
    if (assignment) return this.continueLoop(projectId, id);
    const { specs } = this.#services;
    const spec = specs.getActive(projectId, id);
    const contract =
      spec?.status === 'approved'
        ? `Implement the approved specification: ${await specs.markdownPath(projectId, id, spec.id, spec.version)}`
        : 'Implement what this thread has decided on.';
    // `goalOf` gives undefined for a thread without a goal, and the filter then leaves out that
    // paragraph.
    const prompt = [contract, goalOf(thread), ACHIEVEMENT_IMPLEMENT_SYSTEM_PROMPT].filter(Boolean).join('\n\n');
    // Takes the new `settings`, as `thread` was read before `loopMode` was switched on.
    await this.#host.sendInternalPrompt(projectId, id, settings, prompt, {
      specAction: 'implement',
      presentation: { action: 'Start Achievement' },
    });
  }

  /** One round, after a turn of the thread. Never rejects. */
  async continueLoop(projectId: string, threadId: string): Promise<void> {
    // A second call for the same thread is dropped, not queued. Nothing is awaited between the
    // check and the add, so two calls can't both get through.
    const key = `${projectId}:${threadId}`;
    if (this.#active.has(key)) return;
    this.#active.add(key);
    try {
      await this.#step(projectId, threadId);
    } catch (error) {
      // Another process, or the next start, goes on with it.
      if (!(error instanceof AuditCutShortError)) await this.#fail(projectId, threadId, error);
    } finally {
      // Also after a failure, or the thread could not have another round until the app restarts.
      this.#active.delete(key);
    }
  }

  /**
   * Decides what a round does. The order of the checks matters: a pass is handled before the
   * limits, so that a goal met by the last audit allowed still counts as met.
   */
  async #step(projectId: string, threadId: string): Promise<void> {
    const thread = await this.#looping(projectId, threadId);
    if (!thread) return;
    const assignment = this.#assignmentOf(projectId, threadId);
    if (assignment && assignment.status !== 'completed') return;
    const finished = this.#finishedRound(thread);
    // For a new audit this is the time before it starts, so that messages sent while it runs count
    // as later. With a start at 1000, a message at 1500 and a report at 2000, a pass is outdated.
    const begunAt = finished?.report.createdAt ?? Date.now();
    const { report, iteration } = finished ?? (await this.#audit(thread, assignment !== undefined));

    // The audit may have taken long.
    const audited = await this.#looping(projectId, threadId);
    // The mode may have been switched off during the audit; its result is then left unused by this
    // round.
    if (!audited) return;
    const { threadManager } = this.#host;
    const hasPassed = !auditRequiresRework(report.content);
    // What was asked for since, nobody has looked at.
    const isOutdated = hasPassed && (await this.#hasGoneOn(audited, begunAt));
    // Must come before the next step: with `report_ready` still set, `#finishedRound` would hand
    // out the same outdated report again. It also precedes the return below, so that a later round
    // audits anew.
    if (isOutdated) await threadManager.setAuditState(projectId, threadId, null);
    // The end of that turn, or of the next after a stop, goes on from here.
    const { status = audited.status } = threadManager.findThread(threadId) ?? {};
    if (isUnderWay(status) || (await threadManager.wasStoppedByUser(projectId, threadId))) return;
    // Calls itself and not `continueLoop`, which would return at once because this round still
    // holds the key.
    if (isOutdated) return this.#step(projectId, threadId);
    if (hasPassed) return this.#succeed(audited, iteration);
    // Iteration 7 with findings still gets its rework; iteration 8 ends here.
    if (iteration >= MAX_AUDITS) return this.#giveUp(audited, GAVE_UP);
    // The first audit has no rework before it to judge, so the comparison starts with the second.
    if (iteration > 1 && (await this.#isStuck(audited, report))) return this.#giveUp(audited, GOT_NOWHERE);
    await this.#rework(audited, { report, iteration });
  }

  /** What the Achievement has to do with. */
  #assignmentOf(projectId: string, threadId: string): AssignmentPlan | undefined {
    // An Assignment that is over counts as none, and the thread is then audited against its own
    // goal or specification.
    const plan = this.#services.assignments.getActive(projectId, threadId);
    return plan && isAssignmentOver(plan, this.#host.engineeringLifecycle.get(projectId, threadId)) ? undefined : plan;
  }

  /** A report that nobody has acted on yet. */
  #finishedRound({ projectId, id, auditState, activeAuditId, activeAuditVersion, loopIteration }: Thread) {
    // Both the id and the version are needed to find the report. Where one is missing, or the
    // report can't be found, the round runs an audit instead.
    if (auditState !== 'report_ready' || !activeAuditId || !activeAuditVersion) return undefined;
    const report = this.#services.auditReports.getVersion(projectId, id, activeAuditId, activeAuditVersion);
    // A count that is missing or 0 is taken as 1, since a report means that at least one audit was
    // made.
    return report && { report, iteration: Math.max(loopIteration ?? 1, 1) };
  }

  async #audit(thread: Thread, hasAssignment: boolean): Promise<Round> {
    const { projectId, id, settings = {}, loopIteration = 0, auditState } = thread;
    const { auditors, audit } = this.#services;
    // One that the end of the app cut short is offered again, and goes on.
    const wasCutShort = auditState === 'offered';
    // A refused try throws, and `continueLoop` passes that on to `#fail`.
    if (wasCutShort && !(await takeTry(this.#host, thread))) throw new Error(CRASHED_TURN_MESSAGE);
    // An audit that is repeated keeps its number: with `loopIteration` 3, a cut-short one is 3
    // again and a new one is 4.
    const iteration = wasCutShort ? Math.max(loopIteration, 1) : loopIteration + 1;
    // Stored before the audit runs, so that a restart in the middle of it still finds the right
    // number.
    await this.#host.threadManager.setLoopIteration(projectId, id, iteration);
    const auditSettings = await auditors.loopAuditSettings(settings);
    if (hasAssignment)
      return { iteration, report: (await audit.generateAssignmentAudit(projectId, id, auditSettings)).report };
    // The goal has to be stored before the audit begins. An Assignment's audit has returned above
    // and needs neither this nor the scope.
    await this.#keepGoal(thread);
    await auditors.ensureAchievementScope(projectId, id);
    return { iteration, report: await audit.generateAchievementAudit(projectId, id, auditSettings) };
  }

  /** What the user asked for is the goal of a thread that has no other; a restart has to know it. */
  async #keepGoal(thread: Thread): Promise<void> {
    const { projectId, id, achievementGoal } = thread;
    const { threadManager } = this.#host;
    // A goal already set, or an approved specification, takes precedence over what the
    // conversation says.
    if (achievementGoal?.trim() || this.#services.specs.getActive(projectId, id)?.status === 'approved') return;
    const goal = await goalFromConversation(threadManager, thread);
    if (goal) await threadManager.updateThread(projectId, id, { achievementGoal: goal });
  }

  /**
   * Here `loopMode` goes off before the status is set to completed, and the goal is cleared so
   * that it doesn't carry over into a later Achievement.
   */
  async #succeed(thread: Thread, iteration: number): Promise<void> {
    const { projectId, id } = thread;
    const { threadManager } = this.#host;
    const { assignments } = this.#services;
    // Only a cycle whose report is waiting is completed; without an Assignment, or in another
    // state, this step is skipped.
    if (assignments.getActive(projectId, id)?.auditCycle?.status === 'report_ready')
      await assignments.auditCycle.complete(projectId, id);
    await threadManager.setAuditState(projectId, id, null);
    await this.#switchOff(thread);
    // It was met; the next Achievement of the thread has its own.
    await threadManager.updateThread(projectId, id, { achievementGoal: null });
    await threadManager.setStatus(projectId, id, 'completed', { read: false });
    this.#completeStage(thread);
    this.#toast(thread, `Achievement completed after ${iteration} ${iteration === 1 ? 'audit' : 'audits'}.`, 'info');
  }

  /**
   * Strictly later: a message from the very millisecond of `since` counts as known to the audit.
   */
  async #hasGoneOn({ projectId, id }: Thread, since: number): Promise<boolean> {
    const messages = await this.#host.threadManager.loadUserMessages(projectId, id);
    return messages.some(({ createdAt }) => createdAt > since);
  }

  /** Whether the audit found what the one before it did, and no file has changed since. Some findings are mended without that. */
  async #isStuck({ projectId, id }: Thread, { id: reportId, version, content }: AuditReport): Promise<boolean> {
    const { threadManager, checkpointManager } = this.#host;
    const before = this.#services.auditReports.getVersion(projectId, id, reportId, version - 1);
    // A first version has none before it to compare with, and different findings mean progress;
    // both let the rework go on.
    if (!before || !isDeepStrictEqual(toMend(content), toMend(before.content))) return false;
    // The thread itself and the workers it coordinates. Auditors are left out, as their turns are
    // no rework.
    const crew = (await threadManager.listThreads(projectId)).filter(
      (thread) => thread.id === id || (thread.coordinatorThreadId === id && !isAuditorThread(thread)),
    );
    const turns = await Promise.all(crew.map((thread) => checkpointManager.list(projectId, thread.id)));
    // A turn without an end counts as recent. Unless its status is completed, it then speaks
    // against being stuck.
    const since = turns
      .flat()
      .map(toTurnCheckpointSummary)
      .filter(({ completedAt = Infinity }) => completedAt >= before.createdAt);
    // Turns without a record of their files don't tell.
    return (
      since.length > 0 &&
      since.every(
        ({ status, changes, unattributedChanges, notKept = [], gitHeadMoved }) =>
          status === 'completed' && !changes.length && !unattributedChanges && !notKept.length && !gitHeadMoved,
      )
    );
  }

  async #giveUp(thread: Thread, reason: string): Promise<void> {
    await this.#markFailure(thread, reason);
    // Clears the report, so that a later round starts with a new audit and doesn't act on this one
    // again.
    await this.#host.threadManager.setAuditState(thread.projectId, thread.id, null);
    await this.#switchOff(thread);
    this.#toast(thread, reason);
  }

  async #rework(thread: Thread, round: Round): Promise<void> {
    const { projectId, id, settings = {} } = thread;
    const { assignments } = this.#services;
    if (assignments.getActive(projectId, id)?.auditCycle?.status === 'report_ready')
      await assignments.auditCycle.beginRework(projectId, id);
    // Set before the prompt is sent: were it still `report_ready`, the round after the rework
    // would take up the old report and not audit the changes.
    await this.#host.threadManager.setAuditState(projectId, id, 'reworking');
    await this.#host.sendInternalPrompt(projectId, id, settings, await this.#reworkPrompt(thread, round), {
      specAction: 'implement',
      presentation: { action: `Rework after Achievement audit ${round.iteration}` },
    });
  }

  /**
   * The goal is left out when the report belongs to a specification, and the filter removes that
   * empty place. The findings themselves are read from the report's file; open annotations go into
   * the prompt as text.
   */
  async #reworkPrompt(thread: Thread, { report, iteration }: Round): Promise<string> {
    return [
      `Achievement audit ${iteration} found required corrections.`,
      'Act as the primary implementation agent and address every actionable finding against the Achievement goal.',
      !report.specId && goalOf(thread),
      'Inspect the cited evidence, implement the corrections, run all relevant scoped checks and report concrete verification evidence. Do not stop at recommendations.',
      ACHIEVEMENT_IMPLEMENT_SYSTEM_PROMPT,
      `Audit report: ${await this.#services.files.pathFor(thread, auditReportFile(report.id, report.version))}`,
      `Open audit annotations:\n${formatOpenAnnotations(report.annotations)}`,
    ]
      .filter(Boolean)
      .join('\n\n');
  }

  /**
   * Ends the loop after an error. The return inside the `try` leaves the whole method, so a thread
   * whose Assignment is under way gets no notice; an error while ending is logged, and the notice
   * still goes out.
   */
  async #fail(projectId: string, threadId: string, error: unknown): Promise<void> {
    const { log, threadManager } = this.#host;
    const message = errorText(error);
    log.error('Achievement loop failed', { projectId, threadId, error: message });
    try {
      const thread = await threadManager.getThread(projectId, threadId);
      const assignment = this.#services.assignments.getActive(projectId, threadId);
      // A worker was told more meanwhile: the end of its task continues the loop.
      if (!thread || (assignment && isAssignmentUnderWay(assignment))) return;
      // A deliberate stop is recorded in the lifecycle, but the thread's status is not set to
      // failed.
      await this.#markFailure(thread, message, error instanceof AuditStoppedError);
      if (thread.settings?.loopMode) await this.#switchOff(thread);
      // A report that is ready stays, so that `#finishedRound` can find it once the loop is on
      // again.
      if (thread.auditState && thread.auditState !== 'report_ready')
        await threadManager.setAuditState(projectId, threadId, null);
    } catch (cause) {
      log.error('A failed Achievement loop could not be ended:', { projectId, threadId }, cause);
    }
    this.#toast({ projectId, id: threadId }, `Achievement stopped: ${message}`);
  }

  /**
   * Reads the thread anew and gives undefined when it is gone or `loopMode` is off, so that
   * callers test both at once.
   */
  async #looping(projectId: string, threadId: string): Promise<Thread | undefined> {
    const thread = await this.#host.threadManager.getThread(projectId, threadId);
    return thread?.settings?.loopMode ? thread : undefined;
  }

  async #switchOff({ projectId, id, settings }: Thread): Promise<void> {
    const next: ThreadSettings = { ...settings, loopMode: false };
    await this.#host.threadManager.updateSettings(projectId, id, next);
  }

  /** The goal is met, whatever comes of this. */
  #completeStage({ projectId, id }: Thread): void {
    const { engineeringLifecycle: lifecycle, log } = this.#host;
    try {
      // Another active stage is left alone. An error is only logged, as the thread has been marked
      // completed by now.
      if (lifecycle.get(projectId, id)?.activeStage === 'achievement')
        lifecycle.completeStage(projectId, id, 'achievement');
    } catch (error) {
      log.dev('Achievement stage completion failed:', error);
    }
  }

  /** Before the mode is switched off: from then on the thread's work is over, and would be told as done. */
  async #markFailure({ projectId, id }: Thread, message: string, isStop = false): Promise<void> {
    const { engineeringLifecycle: lifecycle, threadManager } = this.#host;
    // A thread without a lifecycle gets only the status; one with it gets the message in both
    // places.
    if (lifecycle.get(projectId, id)) lifecycle.fail(projectId, id, message);
    if (!isStop) await threadManager.setStatus(projectId, id, 'failed', { read: false, error: message });
  }

  /** What was last told of the thread's Achievement is true no longer. */
  #toast(
    { projectId, id: threadId }: Pick<Thread, 'projectId' | 'id'>,
    message: string,
    type: 'info' | 'error' = 'error',
  ): void {
    const action = { label: 'Open', projectId, threadId };
    this.#toasts.broadcastAppToast({ id: noticeOf(threadId), message, type, action });
  }

  get #toasts(): AppToasts {
    return new AppToasts(this.#host.state.windows);
  }
}

/**
 * What two audits are compared by. Info findings don't count, and case and order make no
 * difference: "Slow query" and "Broken link" become ["broken link", "slow query"]. Duplicates
 * stay, so the same title found twice differs from once.
 */
const toMend = ({ findings }: AuditReportContent): string[] =>
  findings.flatMap(({ severity, title }) => (severity === 'info' ? [] : title.toLowerCase())).toSorted();

const noticeOf = (threadId: string): string => `achievement-${threadId}`;

/**
 * A goal of blanks alone counts as none.
 */
function goalOf({ achievementGoal }: Thread): string | undefined {
  return achievementGoal?.trim() ? `Achievement goal:\n${achievementGoal.trim()}` : undefined;
}
