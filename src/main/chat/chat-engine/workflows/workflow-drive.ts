import { isWorkflowCoordinatorThread } from '../../../../lib/workspace/thread-roles.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { resolveWorkflowCoordinatorThreadId, workflowGroupThreads } from '../../../threads/thread-manager-lineage.ts';
import type { ChatEngine } from '../chat-engine.ts';

/**
 * Whether this process may go on with the workflow that the thread belongs to; it drives it from then on. A workflow is driven
 * by one instance with all its threads.
 */
export async function claimWorkflowForDrive(
  host: ChatEngine,
  thread: Thread,
  reason: string,
  threads?: readonly Thread[],
): Promise<boolean> {
  const { workflowOwnership, instances } = host.state;
  const { projectId } = thread;
  const all = threads ?? (await workflowThreads(host, projectId));
  const coordinatorThreadId = workflowCoordinatorOf(thread, all);
  if (coordinatorThreadId === undefined) return !deferAutomaticResumeToLiveInstance(host, reason);
  const leaveTo = (ownerPid: number | null): false => {
    host.log.info('A workflow was left to the instance that drives it', { reason, coordinatorThreadId, ownerPid });
    return false;
  };
  const owner = workflowOwnership.ownerPid(projectId, coordinatorThreadId);
  if (owner === process.pid) return true;
  const isPeer = (pid: number | null): boolean => pid !== null && pid !== process.pid && instances.isRunOwnerAlive(pid);
  if (isPeer(owner)) return leaveTo(owner);
  const runners = await activeTurnOwners(host, workflowGroup(projectId, coordinatorThreadId, all));
  const peer = runners.find(isPeer);
  if (peer !== undefined) return leaveTo(peer);
  return (
    workflowOwnership.claimIfOwnerGone(projectId, coordinatorThreadId) ||
    leaveTo(workflowOwnership.ownerPid(projectId, coordinatorThreadId))
  );
}

/** Work that nobody's turn owns is begun only where no other instance can be at it. */
export function deferAutomaticResumeToLiveInstance({ state, log }: ChatEngine, reason: string): boolean {
  if (!state.instances.hasOtherLiveInstance()) return false;
  log.info('Automatic resume left to another live instance', { reason });
  return true;
}

/** This process is about to run a turn on a thread of a workflow. */
export async function claimWorkflowOwnershipForThread(
  host: ChatEngine,
  projectId: string,
  thread: Thread,
): Promise<void> {
  const isMember = thread.coordinatorThreadId !== undefined;
  const coordinatorThreadId = workflowCoordinatorOf(thread, isMember ? await workflowThreads(host, projectId) : []);
  if (coordinatorThreadId !== undefined) host.state.workflowOwnership.claim(projectId, coordinatorThreadId);
  // Its agent may go by what an earlier run of the app has told it.
  if (thread.assignmentId) await host.units['assignment-run']?.ensureAssignmentApi();
}

/** By the record, or by a turn that runs here. */
export async function ownsWorkflow(
  host: ChatEngine,
  projectId: string,
  coordinatorThreadId: string,
  group: readonly Thread[],
): Promise<boolean> {
  if (host.state.workflowOwnership.ownerPid(projectId, coordinatorThreadId) === process.pid) return true;
  return (await activeTurnOwners(host, group)).includes(process.pid);
}

/** An archived thread stays a member, and may stand between a worker and its coordinator. */
export function workflowThreads(host: ChatEngine, projectId: string): Promise<Thread[]> {
  return host.threadManager.listThreads(projectId, { includeArchived: true });
}

/** The coordinator first. */
export function workflowGroup(projectId: string, coordinatorThreadId: string, threads: readonly Thread[]): Thread[] {
  return workflowGroupThreads(
    threads.filter((thread) => thread.projectId === projectId),
    coordinatorThreadId,
  );
}

/** Without the list only a coordinator is recognised. */
export function workflowCoordinatorOf(thread: Thread, threads: readonly Thread[]): string | undefined {
  return isWorkflowCoordinatorThread(thread) ? thread.id : resolveWorkflowCoordinatorThreadId(threads, thread.id);
}

async function activeTurnOwners(
  { checkpointManager }: ChatEngine,
  group: readonly Thread[],
): Promise<(number | null)[]> {
  return Promise.all(group.map(async ({ projectId, id }) => await checkpointManager.activeTurnOwnerPid(projectId, id)));
}
