/*
 * Handles what the user does with an audit, from the offer to the accepted report, and with the
 * report document itself. Two records have to stay in step: the audit cycle on the assignment plan
 * and the audit state and status of the thread. The handlers that change the cycle therefore do so
 * first and update the thread afterwards. A thread may also have a report without a plan, which is
 * why the plan is read as optional throughout.
 */
import { exportAuditReportMarkdown } from '../../../lib/planning/audit-markdown.ts';
import { validateAuditReportContent } from '../../../lib/planning/audit-report.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { assertRecord } from '../../../lib/validation.ts';
import { isUnderWay } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { awaitsReview } from '../../chat/chat-engine/turns/work-end.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { AssignmentEngine } from '../assignments/assignment-engine.ts';
import type { AuditEngine } from '../audits/audit-engine.ts';
import { type DocumentChannels, fileHandlers, versionHandlers } from './document-channels.ts';
import { validateAuditAnnotationInput } from './document-input.ts';

interface AuditChannels extends DocumentChannels {
  audits: AuditEngine;
  assignments: AssignmentEngine;
  threadManager: Pick<ThreadManager, 'getThread' | 'setStatus' | 'setAuditState'>;
  chatEngine: Pick<ChatEngine, 'engineeringLifecycle'>;
}

type Address = [projectId: string, threadId: string];

/** What the user makes of an audit: the offer, and the report that came of it. */
export function registerAuditHandlers(channels: AuditChannels): void {
  const { ipc, audits, assignments, threadManager, chatEngine } = channels;
  registerReportHandlers(channels);
  const { auditCycle } = assignments;
  /** Its work is finished unless something else was going on, or another document waits for the user. */
  const finish = async (...thread: Address): Promise<Thread> => {
    // The audit state is cleared first, and the decision uses the thread that this call returns.
    // Only a thread in spec status can become completed here; one with any other status is
    // returned as it is.
    const settled = await threadManager.setAuditState(...thread, null);
    return settled.status === 'spec' && !awaitsReview(chatEngine, settled)
      ? threadManager.setStatus(...thread, 'completed')
      : settled;
  };

  ipc.handle('audit:complete', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = assignments.getActive(...thread);
    // The cycle counts only when the plan itself is completed. In every other case the status is
    // undefined and the handler just finishes the thread, leaving the cycle alone.
    const status = plan?.status === 'completed' ? plan.auditCycle?.status : undefined;
    if (status !== 'report_ready' && status !== 'available') return finish(...thread);
    await auditCycle.complete(...thread);
    const lead = await threadManager.setAuditState(...thread, null);
    // Wider than the rule in finish: any status may turn into completed here, as long as no work
    // is under way and no other document waits for the user.
    return isUnderWay(lead.status) || awaitsReview(chatEngine, lead)
      ? lead
      : threadManager.setStatus(...thread, 'completed');
  });

  ipc.handle('audit:retract', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = assignments.getActive(...thread);
    const report = audits.getActive(...thread);
    // A missing completion time counts as 0, so it can't be later than the creation time of a real
    // report.
    const { status, completedAt = 0 } = plan?.auditCycle ?? {};
    // What was accepted before the report was written stays so.
    const isAccepted =
      plan?.status === 'completed' && status === 'completed' && completedAt >= (report?.createdAt ?? 0);
    // A report, an accepted cycle or an open offer is enough to go on. It throws only when all
    // three are missing, before anything has been changed. For acceptance the times decide: a
    // report created at 200 with a cycle completed at 150 was not accepted, with one completed at
    // 250 it was. Without a report the limit is 0, so a completed cycle counts.
    if (!report && !isAccepted && status !== 'available')
      throw new Error('This thread has no accepted audit report to retract');
    if (isAccepted) await auditCycle.retract(...thread);
    // The thread is read again here because the retraction above was awaited. Only a completed
    // thread is put back to spec; a thread with another status keeps it.
    if ((await threadManager.getThread(...thread))?.status === 'completed')
      await threadManager.setStatus(...thread, 'spec');
    // With a report the user returns to that exact version; without one only the offer can be
    // shown again.
    return report
      ? threadManager.setAuditState(...thread, 'report_ready', { id: report.id, version: report.version })
      : threadManager.setAuditState(...thread, 'offered');
  });

  ipc.handle('audit:dismiss', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    // Only an offer that is still open is dismissed in the cycle. The thread is finished either
    // way, so a thread without an assignment can be dismissed too.
    if (assignments.getActive(...thread)?.auditCycle?.status === 'available') await auditCycle.dismissOffer(...thread);
    return finish(...thread);
  });

  ipc.handle('audit:beginRework', (_event, ...ids) => auditCycle.beginRework(...threadIds(...ids)));

  ipc.handle('audit:restoreOffer', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    // The cycle changes first. If that is refused, the thread's audit state stays as it was.
    const plan = await auditCycle.restoreOffer(...thread);
    await threadManager.setAuditState(...thread, 'offered');
    return plan;
  });

  ipc.handle('audit:returnToOffer', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = await auditCycle.makeAvailable(...thread);
    // Unlike restoreOffer, this also moves the thread to spec, the status from which finish can
    // later complete it.
    await threadManager.setStatus(...thread, 'spec');
    await threadManager.setAuditState(...thread, 'offered');
    return plan;
  });
}

function registerReportHandlers({ ipc, audits, openInEditor }: AuditChannels): void {
  const { versionRef: ref, ...versions } = versionHandlers(audits, 'Audit report', 'Audit annotation');

  ipc.handle('audit:getActive', (_event, ...thread) => audits.getActive(...threadIds(...thread)));
  ipc.handle('audit:listVersions', versions.listVersions);
  ipc.handle('audit:save', (_event, shown, content) => {
    const { projectId, threadId, id, version } = assertRecord(shown, 'Audit report');
    // Just the four address fields are read from the shown report. Everything else comes from the
    // stored version, so the page can replace the content and nothing more.
    const report = audits.requireVersion(...ref(projectId, threadId, id, version));
    // An edit may drop a finding that a check still names.
    return audits.save({
      ...report,
      content: validateAuditReportContent(content, { tolerateCrossReferenceDrift: true }),
    });
  });

  ipc.handle('audit:addAnnotation', (_event, project, thread, id, version, input) =>
    audits.addAnnotation(...ref(project, thread, id, version), validateAuditAnnotationInput(input)),
  );
  ipc.handle('audit:updateAnnotation', versions.updateAnnotation);
  ipc.handle('audit:resolveAnnotation', versions.resolveAnnotation);

  const file = fileHandlers(openInEditor, (...address) => versions.writeFile(exportAuditReportMarkdown, ...address));
  ipc.handle('audit:openInEditor', file.openInEditor);
  ipc.handle('audit:revealInFiles', file.revealInFiles);
}
