import { validateEntityId } from '../../../lib/validation.ts';
import type { Core } from '../../core/core.ts';
import type { Planning } from '../planning.ts';
import { ChatEngineAssignmentWorkers } from './chat-engine-assignment-workers.ts';

/** The workers of Assignments, and the pawns that agents spawn with a tool. */
export function startWorkers({ chatEngine, ipc }: Core, planning: Planning): ChatEngineAssignmentWorkers {
  const unit = new ChatEngineAssignmentWorkers(chatEngine, planning);
  const { workers } = unit;
  chatEngine.addUnits({ 'assignment-workers': unit });
  planning.assignmentPartners.workers = {
    dispatchAssignmentWorker: (...assigned) => workers.dispatch(...assigned),
    steerAssignmentWorker: (...instruction) => workers.steer(...instruction),
    retireReplacedAssignmentWorker: (...ids) => workers.retireReplaced(...ids),
    retireOrphanedAssignmentWorker: (capability) => workers.retireOrphaned(capability),
  };
  ipc.handle('agent:reportWorkerToCoordinator', (_event, projectId, coordinatorThreadId, workerThreadId) =>
    workers.handBack(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
      validateEntityId(workerThreadId, 'Worker thread ID'),
    ),
  );
  return unit;
}
