import type { Thread } from '../../../lib/types/thread.ts';
import type { Core } from '../../core/core.ts';
import type { ThreadManager } from '../../engines/thread-manager.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import type { AssignmentEngine } from '../assignments/assignment-engine.ts';

interface AuditChannels {
  ipc: Pick<Core['ipc'], 'handle'>;
  assignments: AssignmentEngine;
  threadManager: Pick<ThreadManager, 'getThread' | 'setStatus' | 'setAuditState'>;
  /** The report that the thread's user reviews or has accepted. Absent while nothing is audited. */
  activeReport?: (projectId: string, threadId: string) => { id: string; version: number } | null | undefined;
}

type Address = [projectId: string, threadId: string];

/** What the user makes of an audit: the offer, and the report that came of it. */
export function registerAuditHandlers({ ipc, assignments, threadManager, activeReport }: AuditChannels): void {
  const { auditCycle } = assignments;
  /** Its work is finished unless something else was going on. */
  const finish = async (...thread: Address): Promise<Thread> => {
    const settled = await threadManager.setAuditState(...thread, null);
    return settled.status === 'spec' ? threadManager.setStatus(...thread, 'completed') : settled;
  };

  ipc.handle('audit:complete', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = assignments.getActive(...thread);
    const status = plan?.status === 'completed' ? plan.auditCycle?.status : undefined;
    if (status !== 'report_ready' && status !== 'available') return finish(...thread);
    await auditCycle.complete(...thread);
    await threadManager.setStatus(...thread, 'completed');
    return threadManager.setAuditState(...thread, null);
  });

  ipc.handle('audit:retract', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = assignments.getActive(...thread);
    const report = activeReport?.(...thread);
    const isAccepted = plan?.status === 'completed' && plan.auditCycle?.status === 'completed';
    if (!report && !isAccepted && plan?.auditCycle?.status !== 'available')
      throw new Error('This thread has no accepted audit report to retract');
    if (isAccepted) await auditCycle.retract(...thread);
    if ((await threadManager.getThread(...thread))?.status === 'completed')
      await threadManager.setStatus(...thread, 'spec');
    return report
      ? threadManager.setAuditState(...thread, 'report_ready', { id: report.id, version: report.version })
      : threadManager.setAuditState(...thread, 'offered');
  });

  ipc.handle('audit:dismiss', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    if (assignments.getActive(...thread)?.auditCycle?.status === 'available') await auditCycle.dismissOffer(...thread);
    return finish(...thread);
  });

  ipc.handle('audit:restoreOffer', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = await auditCycle.restoreOffer(...thread);
    await threadManager.setAuditState(...thread, 'offered');
    return plan;
  });

  ipc.handle('audit:returnToOffer', async (_event, ...ids) => {
    const thread = threadIds(...ids);
    const plan = await auditCycle.makeAvailable(...thread);
    await threadManager.setStatus(...thread, 'spec');
    await threadManager.setAuditState(...thread, 'offered');
    return plan;
  });
}
