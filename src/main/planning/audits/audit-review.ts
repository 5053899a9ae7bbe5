/*
 * Turns an audit report and the user's feedback into a prompt for the coordinator thread that has
 * to correct the work. Input is checked first; the rest runs in a queue keyed by coordinator,
 * where the report and state are verified, the thread is set to reworking and the prompt is sent.
 * Work of an Assignment and work without one take separate routes, and a third passes on what an
 * Assignment's auditor answered. A mark inside the prompt's text is how a request is recognised
 * later, in stored messages or in the handoff queue, so its format matters.
 */
import { createHash } from 'node:crypto';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import { ACHIEVEMENT_IMPLEMENT_SYSTEM_PROMPT } from '../../../lib/planning/audit-prompts.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { AuditReport } from '../../../lib/types/planning/audit-report.ts';
import type { Thread, ThreadAuditState, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { PromptOptions } from '../../chat/chat-engine/turns/turn-preparation.ts';
import { brainstormFile } from '../brainstorm/brainstorm-engine.ts';
import { formatOpenAnnotations } from '../documents/annotations.ts';
import type { Planning } from '../planning.ts';
import { auditReportFile } from './audit-engine.ts';

/**
 * Counts for the user's feedback, which is validated against it, and for the auditor's directive,
 * which is only cut for display.
 */
const MAX_FEEDBACK = 20_000;

const REWORK_RULES =
  'Apply the corrections without another approval of the user. Use reopen-task for completed tasks that need correction, and add-followup-task only when a finding needs an additional task. Assign every ready worker task at once, and do senior-owned corrections in this thread. Call request-reaudit only after every correction and its focused check are complete. Never call propose-rework-assignment for audit findings or corrective rework.';

type Services = Pick<Planning, 'assignments' | 'assignmentRun' | 'auditReports' | 'files'>;

export interface AuditReviewContext {
  settings: ThreadSettings;
  achievement: boolean;
}

interface Submission {
  projectId: string;
  coordinatorThreadId: string;
  reportId: string;
  reportVersion: number;
  feedback: string;
}

/** Sends audited work back to whoever has to correct it. Each request reaches its coordinator once, also across restarts. */
export class AuditReview {
  readonly #host: ChatEngine;
  readonly #services: Services;
  /** Of one coordinator: the next request looks for the prompt of the one before. */
  readonly #requests = new KeyedQueue();

  constructor(host: ChatEngine, services: Services) {
    this.#host = host;
    this.#services = services;
  }

  /** A report stays open to review when Achievement was switched off meanwhile. */
  async #resolveAuditReviewContext(
    projectId: string,
    coordinatorThreadId: string,
    { settings, achievementRole, activeAuditId, auditState }: Thread,
    reviewableStates: readonly ThreadAuditState[],
  ): Promise<AuditReviewContext> {
    if (!settings) throw new Error('The coordinator thread has no settings to review against.');
    // With loopMode on, the audit state is not looked at here, so a caller that depends on it
    // checks it again.
    if (settings.loopMode) return { settings, achievement: true };
    if (!activeAuditId || !auditState || !reviewableStates.includes(auditState))
      throw new Error('No audit report is awaiting review on this thread.');
    // A thread that is no Achievement coordinator keeps its settings and gets the plain wording. A
    // coordinator with loopMode off has it switched on and stored, so the rework runs under
    // Achievement again.
    if (achievementRole !== 'coordinator') return { settings, achievement: false };
    const next = { ...settings, loopMode: true };
    await this.#host.threadManager.updateSettings(projectId, coordinatorThreadId, next);
    return { settings: next, achievement: true };
  }

  /** Of work that was no part of an Assignment: its thread corrects it itself. */
  submitAchievementAuditFeedback(...input: unknown[]): Promise<Thread> {
    // Checked before the queue is entered, so bad input throws at the call and does not wait
    // behind another request.
    const submission = submissionOf(...input);
    const { projectId, coordinatorThreadId, reportId, reportVersion, feedback } = submission;
    const { auditReports, files } = this.#services;
    // Looking for the mark and sending must not interleave with a second request for the same
    // coordinator, or both could find no mark and send twice.
    return this.#requests.run(coordinatorThreadId, async () => {
      // A report with an assignmentId belongs to the other route. A report that is not found
      // passes here and fails in #requireReport below.
      if (auditReports.getVersion(projectId, coordinatorThreadId, reportId, reportVersion)?.assignmentId)
        throw new Error('Assignment-backed Achievement uses Assignment audit feedback.');
      const coordinator = await this.#requireCoordinator(projectId, coordinatorThreadId);
      const { settings, achievement } = await this.#resolveAuditReviewContext(
        projectId,
        coordinatorThreadId,
        coordinator,
        ['report_ready', 'reworking'],
      );
      const { activeAuditId, activeAuditVersion, auditState } = coordinator;
      // Repeats the state check because loopMode skips it above, and ties the submission to the
      // exact version that the thread has open: feedback on v2 is refused once v3 is active.
      const isOpen = auditState === 'report_ready' || auditState === 'reworking';
      if (!isOpen || activeAuditId !== reportId || activeAuditVersion !== reportVersion)
        throw new Error('The selected audit report is not ready for feedback.');
      const report = this.#requireReport(submission, achievement ? 'Achievement audit report' : 'Audit report');
      const mark = `[achievement-audit-rework:${requestOf(submission, report)}]`;
      // Sent back a second time, the work is to be mended again.
      const isKnown = auditState === 'reworking' && (await this.#wasTold(coordinator, mark));
      // The local auditState still holds the value from before this change. If sending fails
      // before the prompt is stored, the thread is left reworking without a mark, and the same
      // request made again gets through.
      await this.#host.threadManager.setAuditState(projectId, coordinatorThreadId, 'reworking', report);
      if (!isKnown) {
        const { brainstormId, brainstormVersion } = report;
        const contract =
          brainstormId && brainstormVersion
            ? await files.pathFor(coordinator, brainstormFile(brainstormId, brainstormVersion))
            : undefined;
        const prompt = [
          mark,
          "The auditor's findings and the user's rework request require corrections of the implementation.",
          `Digest every actionable finding, open audit annotation and note of the user, implement the corrections in this Sr. Engineer thread and run focused verification. ${achievement ? 'Then let Achievement audit the work again.' : 'Then request a fresh audit when the work is ready.'}`,
          achievement && ACHIEVEMENT_IMPLEMENT_SYSTEM_PROMPT,
          contract && `Implementation contract: ${contract}. Use this finalized Brainstorm for the corrections.`,
          ...(await this.#findings(coordinator, report, feedback)),
        ];
        const action = `${achievement ? 'Apply Achievement audit' : 'Apply audit'} v${reportVersion}`;
        await this.#send(coordinator, settings, prompt, {
          specAction: 'implement',
          presentation: { action, body: feedback },
        });
      }
      // Read again, because the copy above predates the change of the audit state.
      return this.#requireCoordinator(projectId, coordinatorThreadId);
    });
  }

  /**
   * Puts the audit back to offered and the thread back to the spec status with read set to false.
   * The guard looks at the newest report, since no version is passed in, and a thread without a
   * report gets past it.
   */
  async returnAchievementAuditToOffer(projectId: string, coordinatorThreadId: string): Promise<Thread> {
    const ids = coordinatorIds(projectId, coordinatorThreadId);
    if (this.#services.auditReports.getActive(...ids)?.assignmentId)
      throw new Error('Assignment-backed Achievement uses the Assignment audit lifecycle.');
    const coordinator = await this.#requireCoordinator(...ids);
    await this.#resolveAuditReviewContext(...ids, coordinator, ['offered', 'report_ready', 'reworking']);
    await this.#host.threadManager.setAuditState(...ids, 'offered');
    return this.#host.threadManager.setStatus(...ids, 'spec', { read: false });
  }

  /** The Sr. Engineer opens tasks again, or adds some. */
  submitAssignmentAuditFeedback(...input: unknown[]): Promise<AssignmentPlan> {
    const submission = submissionOf(...input);
    const { projectId, coordinatorThreadId, reportId, reportVersion, feedback } = submission;
    const { assignments } = this.#services;
    return this.#requests.run(coordinatorThreadId, async () => {
      const plan = assignments.getActive(projectId, coordinatorThreadId);
      const cycle = plan?.auditCycle;
      // Both the plan and its cycle must fit, and the cycle must name this very report version. A
      // running plan is accepted besides a completed one.
      const isReady =
        (plan?.status === 'completed' || plan?.status === 'running') &&
        // A rework whose prompt could not be sent is asked for again.
        (cycle?.status === 'report_ready' || cycle?.status === 'planning_rework' || cycle?.status === 'reworking') &&
        cycle.reportId === reportId &&
        cycle.reportVersion === reportVersion;
      if (!isReady) throw new Error('The selected Assignment audit report is not ready for feedback.');
      const report = this.#requireReport(submission, 'Assignment audit report');
      // beginRework is called only for a cycle that is not yet reworking, so asking again does not
      // start a second rework.
      const reworked =
        cycle.status === 'reworking' ? plan : await assignments.auditCycle.beginRework(projectId, coordinatorThreadId);
      // Taken before the state is overwritten in the next step: afterwards it would read reworking
      // even for a first request, and a repeat could not be told from a new one.
      const { auditState } = await this.#requireCoordinator(projectId, coordinatorThreadId);
      await this.#host.threadManager.setAuditState(projectId, coordinatorThreadId, 'reworking', report);
      const coordinator = await this.#requireCoordinator(projectId, coordinatorThreadId);
      if (!coordinator.settings) throw new Error('Sr. Engineer settings are missing.');
      const mark = `[assignment-audit-rework:${requestOf(submission, report)}]`;
      // The prompt is skipped only if the thread was already reworking and the mark is found.
      // After a failed send the mark is missing and the prompt goes out; after the report was
      // ready again it goes out even with the same mark.
      if (auditState !== 'reworking' || !(await this.#wasTold(coordinator, mark))) {
        const prompt = [
          mark,
          `Audit report v${reportVersion} and the user's rework request are ready for your decision. No new Assignment version has been created.`,
          'You are the Sr. Engineer: first digest the findings, the open annotations and the user feedback, then explain the proposed response in this conversation.',
          REWORK_RULES,
          await this.#apiInstructions(reworked),
          `Assignment ${reworked.id} v${reworked.version}`,
          ...(await this.#findings(coordinator, report, feedback)),
        ];
        const presentation = { action: `Rework from audit report v${reportVersion}`, body: feedback };
        await this.#send(coordinator, coordinator.settings, prompt, { presentation });
      }
      return reworked;
    });
  }

  /** What the auditor of an Assignment says about the rework reaches its coordinator, unless the user's words did. */
  async notifyCoordinatorOfAssignmentAuditFeedback(auditor: Thread, response: AgentMessage | undefined): Promise<void> {
    const { projectId, assignmentId, assignmentRole, coordinatorThreadId } = auditor;
    if (!response || response.error || !assignmentId || !coordinatorThreadId || assignmentRole === 'worker') return;
    const plan = this.#services.assignments.getActive(projectId, coordinatorThreadId);
    // The thread must be the auditor that the active plan names, so a late answer from an earlier
    // auditor or for another plan is ignored.
    if (plan?.id !== assignmentId || plan.auditorThreadId !== auditor.id) return;
    const { status, auditCycle } = plan;
    if (status !== 'completed' || auditCycle?.status !== 'reworking') return;
    await this.#requests.run(coordinatorThreadId, async () => {
      const coordinator = await this.#host.threadManager.getThread(projectId, coordinatorThreadId);
      const auditorDirective = textOfParts(response.parts).trim();
      // A missing coordinator, missing settings or an empty directive end this silently, whereas
      // the submit methods throw when the thread or its settings are missing.
      if (!coordinator?.settings || auditorDirective === '') return;
      const { reportId, reportVersion } = auditCycle;
      // Bound to the response ID, so the same answer handled twice is sent once.
      const mark = `[assignment-audit-feedback:${response.id}]`;
      // The first mark is a prefix without the digest, so any feedback on this report version
      // counts. The closing colon matters: without it v1 would also match v12.
      if (
        (await this.#wasTold(coordinator, `[assignment-audit-rework:${reportId}:v${reportVersion}:`)) ||
        (await this.#wasTold(coordinator, mark))
      )
        return;
      const prompt = [
        mark,
        "The dedicated Assignment auditor reviewed the user's feedback and returned the directive below.",
        'Decide surgically whether each correction belongs to you, to an existing worker or to a new worker. Use reopen-task for completed tasks that need more work and add-followup-task only for new scope, and assign every ready worker task. You may do senior-owned tasks yourself. Keep the user informed in this conversation. The Assignment offers another audit by itself once every rework task passes review.',
        await this.#apiInstructions(plan),
        JSON.stringify({ assignmentId, auditCycle, auditorThreadId: auditor.id, auditorDirective }, null, 2),
      ];
      // Only the shown body is cut to 20,000 characters; the JSON in the prompt carries the
      // directive whole.
      const presentation = { action: 'Auditor requested rework', body: auditorDirective.slice(0, MAX_FEEDBACK) };
      await this.#send(coordinator, coordinator.settings, prompt, { presentation });
    });
  }

  async #send(
    { projectId, id }: Thread,
    settings: ThreadSettings,
    paragraphs: readonly (string | false | undefined)[],
    options: Pick<PromptOptions, 'presentation' | 'specAction'>,
  ): Promise<void> {
    await this.#host.sendInternalPrompt(projectId, id, settings, paragraphs.filter(Boolean).join('\n\n'), options);
  }

  async #wasTold({ projectId, id }: Thread, mark: string): Promise<boolean> {
    const messages = await this.#host.threadManager.loadMessageRecords(projectId, id);
    // Searches transportParts and falls back to parts when a message has none. A match anywhere in
    // a text part counts, which is why a prefix of a mark works too.
    const isStored = messages.some(({ parts, transportParts = parts }) =>
      transportParts.some((part) => part.type === 'text' && part.text.includes(mark)),
    );
    if (isStored) return true;
    // A busy coordinator hears of it later.
    const queue = await this.#host.units.assignment?.readCoordinatorHandoffQueue(projectId, id);
    // Without an assignment unit or a queue the mark counts as not told, and the caller sends.
    return queue?.items.some(({ text }) => text.includes(mark)) ?? false;
  }

  async #findings(coordinator: Thread, report: AuditReport, feedback: string): Promise<string[]> {
    return [
      `Audit report: ${await this.#services.files.pathFor(coordinator, auditReportFile(report.id, report.version))}`,
      `User feedback:\n${feedback}`,
      `Open audit annotations:\n${formatOpenAnnotations(report.annotations)}`,
    ];
  }

  /**
   * Awaits ensureAssignmentApi before it asks for the capability, which is made out for the
   * coordinator role, this Assignment and its coordinator thread.
   */
  async #apiInstructions({ id, coordinatorThreadId }: AssignmentPlan): Promise<string> {
    const { assignmentRun } = this.#services;
    await assignmentRun.ensureAssignmentApi();
    const capability = { role: 'coordinator', assignmentId: id, threadId: coordinatorThreadId } as const;
    return assignmentRun.assignmentApiInstructions(assignmentRun.assignmentApiCapability(capability), 'coordinator');
  }

  #requireReport({ projectId, coordinatorThreadId, reportId, reportVersion }: Submission, name: string): AuditReport {
    const report = this.#services.auditReports.getVersion(projectId, coordinatorThreadId, reportId, reportVersion);
    if (!report) throw new Error(`${name} not found.`);
    return report;
  }

  async #requireCoordinator(projectId: string, coordinatorThreadId: string): Promise<Thread> {
    const coordinator = await this.#host.threadManager.getThread(projectId, coordinatorThreadId);
    if (!coordinator) throw new Error('No coordinator thread exists for this audit.');
    return coordinator;
  }
}

function submissionOf(...[project, thread, report, version, feedback]: unknown[]): Submission {
  const [projectId, coordinatorThreadId] = coordinatorIds(project, thread);
  const reportId = validateEntityId(report, 'Audit report ID');
  // Refuses numbers passed as strings, fractions, NaN, zero and negatives, and integers too large
  // to be exact.
  if (typeof version !== 'number' || !Number.isSafeInteger(version) || version < 1)
    throw new TypeError('Audit report version must be a positive integer');
  // The lower bound of 0 lets empty feedback pass.
  return {
    projectId,
    coordinatorThreadId,
    reportId,
    reportVersion: version,
    feedback: validateBoundedString(feedback, 'Audit feedback', 0, MAX_FEEDBACK),
  };
}

function coordinatorIds(projectId: unknown, threadId: unknown): [projectId: string, coordinatorThreadId: string] {
  return [validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Coordinator thread ID')];
}

/** Another note, or another annotation, is another request. */
function requestOf({ reportId, reportVersion, feedback }: Submission, { annotations }: AuditReport): string {
  // The annotations are hashed with their whole content, so editing or resolving one changes the
  // digest though the version stays the same.
  const request = JSON.stringify({ reportId, reportVersion, feedback, annotations });
  const digest = createHash('sha256').update(request).digest('hex').slice(0, 16);
  // For version 3 of report abc this gives abc:v3: followed by 16 hex digits.
  // notifyCoordinatorOfAssignmentAuditFeedback searches for the part up to the second colon, so
  // the order of the parts must stay.
  return `${reportId}:v${reportVersion}:${digest}`;
}
