/*
 * Ties the Assignment coordinator into the chat engine and exposes it to the user interface over
 * IPC. Joining is kept apart from serving, so a coordinator can also run on an engine without IPC
 * handlers or quit hooks. Starting joins first, then registers the cleanup for deleted threads and
 * for quitting, and then the handlers, which validate the ids they receive before passing them on.
 */
import { requireString, validateEntityId } from '../../../lib/validation.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Core } from '../../core/core.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import type { Planning } from '../planning.ts';
import { endThread } from './assignment-control.ts';
import { ChatEngineAssignment } from './chat-engine-assignment.ts';
import type { CoordinatorServices } from './chat-engine-assignment.ts';

/** Drafts Assignments and wakes their coordinators. */
export function joinCoordinator(chatEngine: ChatEngine, services: CoordinatorServices): ChatEngineAssignment {
  const assignment = new ChatEngineAssignment(chatEngine, services);
  chatEngine.addUnits({ assignment });
  // Appends to a list in the engine's shared state, so joining the same engine twice would enter
  // the discussion kind twice.
  chatEngine.state.documentTurnKinds.push(assignment.discussion);
  return assignment;
}

/** The same, and serves what the user asks of them. */
export function startCoordinator(core: Core, planning: Planning): ChatEngineAssignment {
  const { chatEngine, threadManager, ipc } = core;
  const assignment = joinCoordinator(chatEngine, planning);
  const { control, drafting, drafts } = assignment;
  // Cancelling raises the run's revision, so a draft still being written for the deleted thread
  // ends silently. With no reason given it counts as superseded, which publishes no error card
  // into that thread.
  core.hooks.threadDeleted.add((projectId, threadId) => drafts.cancel({ projectId, threadId }));
  // Disposes of the sessions kept from failed runs; a run still at work is not ended by this call.
  core.onQuit('sessions', 'failed Assignment drafts', () => drafts.close());
  ipc.handle('agent:generateAssignmentDraft', async (_event, project, thread, settings, instructions) => {
    const [projectId, threadId] = coordinatorIds(project, thread);
    // A thread that is not found or has no session does not stop the request here; it goes on with
    // the empty id that stands for no session.
    const { sessionId = '' } = (await threadManager.getThread(projectId, threadId)) ?? {};
    // Settings and instructions are checked while the arguments are built, so a bad value rejects
    // the call before drafting begins. Only undefined instructions skip the check; null does not.
    return drafting.request(
      projectId,
      threadId,
      validateThreadSettings(settings),
      instructions === undefined ? undefined : requireString(instructions, 'Assignment instructions'),
      sessionId,
    );
  });
  ipc.handle('agent:retryAssignmentDraft', (_event, ...ids) => drafting.retry(...coordinatorIds(...ids)));
  ipc.handle('agent:stopAssignment', (_event, ...ids) => control.stop(...coordinatorIds(...ids)));
  ipc.handle('agent:resumeAssignment', (_event, ...ids) => control.resume(...coordinatorIds(...ids)));
  ipc.handle('agent:resumeAssignmentAttention', (_event, ...ids) => control.resumeAttention(...coordinatorIds(...ids)));
  ipc.handle('agent:stopAssignmentThread', (_event, projectId, threadId) =>
    endThread(chatEngine, validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Thread ID')),
  );
  return assignment;
}

/**
 * Gives the ids in the order the drafting and control methods take them, so callers can spread the
 * result.
 */
function coordinatorIds(projectId: unknown, threadId: unknown): [projectId: string, coordinatorThreadId: string] {
  return [validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Coordinator thread ID')];
}
