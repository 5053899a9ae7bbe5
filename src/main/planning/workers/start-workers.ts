import { validateEntityId } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Core } from '../../core/core.ts';
import type { Planning } from '../planning.ts';
import type { WorkerServices } from './assignment-workers.ts';
import { ChatEngineAssignmentWorkers } from './chat-engine-assignment-workers.ts';

/** The workers of Assignments, and the pawns that agents spawn with a tool. */
export function startWorkers({ chatEngine, ipc, hooks }: Core, planning: Planning): ChatEngineAssignmentWorkers {
  const unit = joinWorkers(chatEngine, planning);
  ipc.handle('agent:reportWorkerToCoordinator', (_event, projectId, coordinatorThreadId, workerThreadId) =>
    unit.workers.handBack(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
      validateEntityId(workerThreadId, 'Worker thread ID'),
    ),
  );
  hooks.threadDeleted.add((...ids) => {
    // Whoever deletes does not wait for the coordinator's agent.
    unit.workers.giveBackDeleted(...ids).catch((error: unknown) => {
      chatEngine.log.error('The task of a deleted Assignment worker could not be given back', error);
    });
  });
  return unit;
}

/** Takes its place in the conversation engine. */
export function joinWorkers(host: ChatEngine, services: WorkerServices): ChatEngineAssignmentWorkers {
  const unit = new ChatEngineAssignmentWorkers(host, services);
  host.addUnits({ 'assignment-workers': unit });
  return unit;
}
