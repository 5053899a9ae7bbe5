/*
 * Wires the audit units onto a chat engine and opens them to the user over IPC. The order of
 * construction in joinAudits follows the dependencies: the runs need the auditor threads and their
 * helpers, the audit needs the runs, and the loop needs the audit. It then registers the audit and
 * the loop with the engine, and listens for settled turns so that an auditor's response reaches
 * the review. startAudits builds on the same wiring and adds handlers that validate the ids or
 * settings they read before they call the audit or the review.
 */
import { isDedicatedAssignmentAuditorThread } from '../../../lib/workspace/thread-roles.ts';
import { assertRecord } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Core } from '../../core/core.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import type { Planning } from '../planning.ts';
import { AchievementLoop } from './achievement-loop.ts';
import { AuditRequests } from './audit-requests.ts';
import { AuditReview } from './audit-review.ts';
import { AuditorThreads } from './auditor-threads.ts';
import { AuditorTurns } from './auditor-turns.ts';
import { ChatEngineAuditReport } from './chat-engine-audit-report.ts';
import { ChatEngineAuditRun } from './chat-engine-audit-run.ts';
import { ChatEngineAudit, type AuditServices } from './chat-engine-audit.ts';

export interface StartedAudits {
  audit: ChatEngineAudit;
  loop: AchievementLoop;
  review: AuditReview;
}

type Services = Pick<
  Planning,
  'assignments' | 'assignmentPartners' | 'assignmentRun' | 'auditReports' | 'brainstorms' | 'files' | 'specs'
>;

/** Judges finished work, hands findings back, and lets Achievements go on until nothing is left. */
export function joinAudits(
  host: ChatEngine,
  services: Services,
  notifications?: AuditServices['notifications'],
): StartedAudits {
  // One instance is shared by the turns, the runs, the audit and the loop, so they work with the
  // same view of the auditor threads.
  const auditors = new AuditorThreads(host, services);
  const runs = new ChatEngineAuditRun(host, {
    ...services,
    auditors,
    turns: new AuditorTurns(host, auditors),
    requests: new AuditRequests(host, services),
    reports: new ChatEngineAuditReport(host, services.files),
  });
  // Without notifications the key is left out altogether, not set to undefined.
  const audit = new ChatEngineAudit(host, {
    ...services,
    auditors,
    runs,
    ...(notifications && { notifications }),
  });
  const loop = new AchievementLoop(host, { ...services, auditors, audit });
  const review = new AuditReview(host, services);
  host.addUnits({ audit, misc: loop });
  host.turnSettled.add(async (thread) => {
    // Settled also covers turns that failed or were stopped; those hand nothing back, and neither
    // do threads that are not dedicated assignment auditors.
    if (thread.status !== 'completed' || !isDedicatedAssignmentAuditorThread(thread)) return;
    const { messages } = await host.threadManager.loadMessagePage(thread.projectId, thread.id, undefined, 1);
    // Stays undefined when the loaded page holds no message of the assistant; the review is called
    // all the same and has to cope with that.
    const response = messages.find(({ role }) => role === 'assistant');
    await review.notifyCoordinatorOfAssignmentAuditFeedback(thread, response);
  });
  return { audit, loop, review };
}

/** The same, and serves what the user asks of audits. */
export function startAudits(
  { chatEngine, ipc }: Core,
  planning: Planning,
  notifications?: AuditServices['notifications'],
): StartedAudits {
  const started = joinAudits(chatEngine, planning, notifications);
  const { audit, review } = started;
  // Throws when the request is no record or its settings are refused. Other fields that the caller
  // sent are dropped here.
  const requestOf = (value: unknown) => ({
    settings: validateThreadSettings(assertRecord(value, 'Audit request')['settings']),
  });
  // An audit that yields undefined is answered with null, here and for the fresh audit below.
  ipc.handle(
    'agent:generateAudit',
    async (_event, projectId, threadId, request) =>
      (await audit.generateAudit(...threadIds(projectId, threadId), requestOf(request))) ?? null,
  );
  ipc.handle(
    'agent:startFreshIndependentAudit',
    async (_event, projectId, threadId, request) =>
      (await audit.startFreshIndependentAudit(...threadIds(projectId, threadId), requestOf(request))) ?? null,
  );
  ipc.handle('agent:stopIndependentAudit', (_event, projectId, threadId) =>
    audit.stopIndependentAudit(...threadIds(projectId, threadId)),
  );
  ipc.handle('agent:submitAssignmentAuditFeedback', (_event, ...submission) =>
    review.submitAssignmentAuditFeedback(...submission),
  );
  ipc.handle('agent:submitAchievementAuditFeedback', (_event, ...submission) =>
    review.submitAchievementAuditFeedback(...submission),
  );
  ipc.handle('agent:returnAchievementAuditToOffer', (_event, projectId, threadId) =>
    review.returnAchievementAuditToOffer(...threadIds(projectId, threadId)),
  );
  return started;
}
