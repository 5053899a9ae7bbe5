/*
 * Runs an audit by finding its auditor thread, building the request, letting `conductAudit` work
 * through the attempts and storing the judged report. Audits without an Assignment share one path
 * that tracks only the coordinator's audit state. An Assignment audit also moves the plan's audit
 * cycle, keeps its attempts on disk and writes out check evidence before the report is stored.
 * Ordinary failures put the audit state back to `offered`, while a run that was cut short leaves
 * its state untouched so that it can be picked up again. The order matters: a report must be
 * stored before a state or cycle can refer to it.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { AssignmentEngineError } from '../../../lib/assignment/assignment-error.ts';
import { errorText } from '../../../lib/error-text.ts';
import { AUDIT_SYSTEM_PROMPT, INDEPENDENT_AUDIT_SYSTEM_PROMPT } from '../../../lib/planning/audit-prompts.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { AuditReport, AuditReportOrigin } from '../../../lib/types/planning/audit-report.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { isUnderWay } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { assignmentAuditRepairPrompt } from '../../chat/chat-engine/pure/audit-evidence.ts';
import type { Planning } from '../planning.ts';
import type { AuditRequest, AuditRequests } from './audit-requests.ts';
import { type AttemptKeeper, conductAudit, type JudgedReport } from './audit-session.ts';
import type { AuditorThreads } from './auditor-threads.ts';
import { AuditCutShortError, type AuditorTurns, AuditStoppedError } from './auditor-turns.ts';
import type { AssignmentAuditRepairManifest, ChatEngineAuditReport } from './chat-engine-audit-report.ts';

export interface AuditRunServices extends Pick<Planning, 'assignments' | 'auditReports' | 'files'> {
  auditors: AuditorThreads;
  turns: AuditorTurns;
  requests: AuditRequests;
  reports: ChatEngineAuditReport;
}

interface Run {
  coordinator: Thread;
  auditor: Thread;
  settings: ThreadSettings;
  request: AuditRequest;
  /**
   * When absent, `#conduct` falls back to `AUDIT_SYSTEM_PROMPT`.
   */
  systemPrompt?: string;
  /**
   * Handed on to `conductAudit`; runs without one leave the option out altogether.
   */
  checkStop?: () => void;
}

export interface AssignmentAuditResult {
  report: AuditReport;
  auditorThread: Thread;
}

/** Carries audits out, each from its first prompt to the stored report. */
export class ChatEngineAuditRun extends EngineUnit {
  readonly #services: AuditRunServices;

  constructor(host: ChatEngine, services: AuditRunServices) {
    super(host);
    this.#services = services;
  }

  /**
   * The auditor and the request are prepared before the state turns to `running`, so a failure in
   * either leaves the audit state as it was. Settings held by the auditor's thread win over those
   * passed in.
   */
  async runImplementationAudit(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    isEligible: (thread: Thread) => Promise<boolean>,
  ): Promise<AuditReport> {
    const { auditors, requests } = this.#services;
    const auditor = await auditors.ensureImplementationAuditorThread(projectId, threadId, settings, isEligible);
    const coordinator = await this.#requireThread(projectId, threadId);
    return this.#reportOnThread({
      coordinator,
      auditor,
      settings: auditor.settings ?? settings,
      request: await requests.implementation(coordinator),
    });
  }

  /**
   * Differs from the implementation audit in its auditor thread and in having no eligibility test;
   * the request is built by the same `requests.implementation`.
   */
  async runAchievementAudit(projectId: string, threadId: string, settings: ThreadSettings): Promise<AuditReport> {
    const { auditors, requests } = this.#services;
    const auditor = await auditors.ensureAchievementAuditorThread(projectId, threadId, settings);
    const coordinator = await this.#requireThread(projectId, threadId);
    return this.#reportOnThread({
      coordinator,
      auditor,
      settings: auditor.settings ?? settings,
      request: await requests.implementation(coordinator),
    });
  }

  async runIndependentAudit(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    checkStop: () => void,
  ): Promise<AuditReport> {
    const { auditors, requests } = this.#services;
    const auditor = await auditors.ensureIndependentAuditorThread(projectId, threadId, settings);
    // The flag is stored before the audit runs and stays set if the audit fails. The updated
    // thread that comes back serves as coordinator, so no separate read is needed.
    const coordinator = await this.host.threadManager.updateThread(projectId, threadId, {
      independentAuditInitialized: true,
    });
    return this.#reportOnThread({
      coordinator,
      auditor,
      settings: auditor.settings ?? settings,
      request: await requests.independent(coordinator),
      systemPrompt: INDEPENDENT_AUDIT_SYSTEM_PROMPT,
      checkStop,
    });
  }

  /** The cycle of the Assignment follows the run, and does not stay behind it. */
  async runAssignmentAudit(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
    checkStop: () => void,
  ): Promise<AssignmentAuditResult> {
    const { auditors, requests, reports } = this.#services;
    const { threadManager } = this.host;
    // Stays outside the `try`: if the cycle cannot begin, there is no run to mark as failed.
    const plan = await this.#beginCycle(projectId, coordinatorThreadId);
    try {
      await threadManager.setAuditState(projectId, coordinatorThreadId, 'running');
      const auditor = await auditors.ensureAssignmentAuditorThread(projectId, coordinatorThreadId, settings);
      // Read after the auditor is ensured, so that the request is built from the thread as it
      // stands then.
      const coordinator = await this.#requireThread(projectId, coordinatorThreadId);
      const request = await requests.assignment(plan, coordinator);
      const auditorSettings = auditor.settings ?? settings;
      const run = { coordinator, auditor, settings: auditorSettings, request, checkStop };
      const judged = await this.#conduct(run, this.#attemptsOf(plan));
      // Must precede storing, because the stored report has to contain the evidence paths. If
      // evidence issues were found, a missing invocation is tolerated here; with none, it fails
      // the audit.
      const content = await reports.persistAssignmentAuditCheckEvidence({
        projectId,
        threadId: coordinatorThreadId,
        runId: judged.runId,
        content: judged.content,
        checkInvocations: judged.invocations,
        requireInvocations: judged.evidenceIssues.length === 0,
      });
      // The `await` keeps a rejection inside this `try`, so a failure while completing also
      // reaches the handler below.
      return await this.#completeAssignmentAudit({ ...run, plan, judged: { ...judged, content } });
    } catch (error) {
      // A cut-short run keeps its cycle at `running`, which `#beginCycle` accepts as it is when
      // the audit is started again.
      if (!(error instanceof AuditCutShortError)) await this.failAssignmentAudit(plan, error);
      throw error;
    }
  }

  async #completeAssignmentAudit({
    plan,
    coordinator,
    auditor,
    ...run
  }: Omit<Run, 'checkStop'> & { plan: AssignmentPlan; judged: JudgedReport }): Promise<AssignmentAuditResult> {
    const { threadManager } = this.host;
    const { projectId, id: coordinatorThreadId } = coordinator;
    // The cycle and the audit state below both refer to this report, so it has to exist first.
    const report = await this.#store(coordinator, run);
    await this.#services.assignments.auditCycle.report(projectId, coordinatorThreadId, report.id, report.version);
    await threadManager.setAuditState(projectId, plan.coordinatorThreadId, 'report_ready', report);
    await threadManager.setStatus(projectId, auditor.id, 'completed', { read: false });
    await this.#awaitReview(projectId, coordinatorThreadId);
    await this.#reloadMessages(auditor);
    // Fetched again so that the result shows the status just set; the earlier copy serves if the
    // thread is gone.
    return { report, auditorThread: (await threadManager.getThread(projectId, auditor.id)) ?? auditor };
  }

  /** The audit can be started again. Leaves a cycle alone that has left the run behind. */
  async failAssignmentAudit({ id, projectId, coordinatorThreadId }: AssignmentPlan, error: unknown): Promise<void> {
    const { assignments } = this.#services;
    const { threadManager, log } = this.host;
    // The plan passed in dates from the start of the run, so the current one decides. Another
    // active plan, a plan that is not `completed` or a cycle that is not `running` means there is
    // nothing left to fail. The auditor's id below also comes from the current plan.
    const current = assignments.getActive(projectId, coordinatorThreadId);
    if (current?.id !== id || current.status !== 'completed' || current.auditCycle?.status !== 'running') return;
    const reason = errorText(error) || 'Unknown failure';
    log.info('Assignment audit failed', { projectId, assignmentId: id, error: reason });
    await assignments.auditCycle.fail(projectId, coordinatorThreadId, reason);
    await threadManager.setAuditState(projectId, coordinatorThreadId, 'offered');
    await this.#awaitReview(projectId, coordinatorThreadId);
    // One that the user stopped shows that.
    if (current.auditorThreadId && !(error instanceof AuditStoppedError))
      await threadManager.setStatus(projectId, current.auditorThreadId, 'failed', { read: false, error: reason });
  }

  /** A run that a restart cut short finds its cycle running. */
  async #beginCycle(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { assignments, auditReports } = this.#services;
    const { auditCycle } = assignments;
    const thread = [projectId, coordinatorThreadId] as const;
    // `plan` is replaced after a retraction, so the status tested further down is the one that the
    // retraction left.
    let plan = assignments.getActive(...thread);
    if (!plan) throw new AssignmentEngineError('not_found', 'Assignment not found');
    if (plan.auditCycle?.status === 'running') return plan;
    // Another audit may follow one that was accepted, unless the thread has gone on to other work.
    if (plan.auditCycle?.status === 'completed' && auditReports.getActive(...thread)?.assignmentId === plan.id)
      plan = await auditCycle.retract(...thread);
    // A cycle with a report waiting or rework in progress is made available before it can begin
    // anew. Other statuses go straight to `begin`.
    const status = plan.auditCycle?.status;
    if (status === 'report_ready' || status === 'reworking') await auditCycle.makeAvailable(...thread);
    return auditCycle.begin(...thread);
  }

  /**
   * Gives `conductAudit` two callbacks that share `attemptPath`, so `keep` has to run before
   * `judge` for the same attempt. A plan without a spec is recorded with an empty id and version
   * 0.
   */
  #attemptsOf({
    id,
    projectId,
    coordinatorThreadId: threadId,
    specId = '',
    specVersion = 0,
  }: AssignmentPlan): AttemptKeeper {
    const { reports, files } = this.#services;
    let attemptPath = '';
    return {
      keep: async (runId, attempt, rawOutput) => {
        const address = { projectId, threadId, runId, attempt };
        const { relativePath, artifactPath } = await reports.persistAssignmentAuditAttempt({ ...address, rawOutput });
        // Set before validation, so that an attempt which fails to parse still has its path when
        // `judge` records the errors.
        attemptPath = artifactPath;
        return reports.validatePersistedAssignmentAuditAttempt(projectId, threadId, relativePath);
      },
      judge: async ({ runId, attempt, errors, previousErrors, content }) => {
        // Having `content` is what makes an attempt `valid`. Previous errors are added only if
        // given, so the key is absent from the JSON otherwise.
        const manifest: AssignmentAuditRepairManifest = {
          schemaVersion: 1,
          status: content ? 'valid' : 'invalid',
          projectId,
          threadId,
          assignmentId: id,
          specId,
          specVersion,
          runId,
          attempt,
          attemptPath,
          errors,
          ...(previousErrors && { previousErrors }),
          updatedAt: Date.now(),
        };
        // The manifest on disk keeps the path as `keep` returned it, while the prompt gets it
        // prefixed with the project's path. The text returned is the repair prompt for the
        // auditor.
        await reports.writeAssignmentAuditRepairManifest(manifest);
        const { path } = files.place(projectId, threadId).project;
        return assignmentAuditRepairPrompt({ ...manifest, attemptPath: `${path}/${attemptPath}` });
      },
    };
  }

  /** For work without an Assignment. */
  async #reportOnThread(run: Run): Promise<AuditReport> {
    const { threadManager } = this.host;
    const { projectId, id } = run.coordinator;
    // Comes before the `try`, so if this call fails the state is not set to `offered`.
    await threadManager.setAuditState(projectId, id, 'running');
    try {
      const judged = await this.#conduct(run);
      const report = await this.#store(run.coordinator, { ...run, judged });
      await threadManager.setAuditState(projectId, id, 'report_ready', report);
      await this.#awaitReview(projectId, id);
      await this.#reloadMessages(run.auditor);
      return report;
    } catch (error) {
      // Only the audit state is put back here; unlike the Assignment path, the auditor's thread is
      // not marked as failed.
      if (!(error instanceof AuditCutShortError)) await threadManager.setAuditState(projectId, id, 'offered');
      throw error;
    }
  }

  /** A loop reads its reports itself, and a thread at work shows that first. */
  async #awaitReview(projectId: string, threadId: string): Promise<void> {
    const { threadManager } = this.host;
    const thread = await threadManager.getThread(projectId, threadId);
    // Leaves the status alone for a missing thread, one in loop mode or one under way. Otherwise
    // the thread becomes unread with status `spec`, after a report and after a failed Assignment
    // audit alike.
    if (thread && !thread.settings?.loopMode && !isUnderWay(thread.status))
      await threadManager.setStatus(projectId, threadId, 'spec', { read: false });
  }

  #conduct(
    { coordinator, auditor, settings, request, systemPrompt = AUDIT_SYSTEM_PROMPT, checkStop }: Run,
    attempts?: AttemptKeeper,
  ): Promise<JudgedReport> {
    // The active report of the coordinator's thread, looked up before the new one is stored, goes
    // along as the previous report.
    const previous = this.#services.auditReports.getActive(coordinator.projectId, coordinator.id);
    return conductAudit(this.host, this.#services.turns, {
      coordinator,
      auditor,
      settings,
      previous,
      text: request.text,
      systemPrompt,
      presentation: { action: `Audit · ${coordinator.title}`.slice(0, 120) },
      ...(attempts && { attempts }),
      ...(checkStop && { checkStop }),
    });
  }

  #store(
    { projectId, id: threadId }: Thread,
    { request, judged, settings }: Pick<Run, 'request' | 'settings'> & { judged: JudgedReport },
  ): Promise<AuditReport> {
    // Defaults fill in only settings that are undefined, so the provenance always has all three
    // ids, though provider and model may be empty.
    const { harnessId = DEFAULT_AGENT_ID, providerId = '', modelId = '' } = settings;
    const provenance: AuditReportOrigin['provenance'] = {
      source: 'agent',
      actor: 'auditor',
      harnessId,
      providerId,
      modelId,
    };
    // A single evidence issue is enough to make the validation `partial`. The issues are stored
    // with the report, so it is kept rather than rejected.
    return this.#services.auditReports.create({
      projectId,
      threadId,
      ...request.origin,
      content: judged.content,
      evidenceValidation: judged.evidenceIssues.length > 0 ? 'partial' : 'complete',
      evidenceIssues: judged.evidenceIssues,
      provenance,
    });
  }

  /** The report is read where it is reviewed, so its JSON leaves the auditor's thread. */
  async #reloadMessages({ projectId, id }: Thread): Promise<void> {
    // A failed reload is only logged, because the report is already stored and must still be
    // returned.
    await this.host.units['messages-load'].loadMessages(projectId, id).catch((error: unknown) => {
      this.host.log.dev('The messages of an auditor could not be read again:', { threadId: id }, error);
    });
  }

  /**
   * Turns a missing thread into an error, so callers can rely on having a coordinator.
   */
  async #requireThread(projectId: string, threadId: string): Promise<Thread> {
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error('The audited thread no longer exists.');
    return thread;
  }
}
