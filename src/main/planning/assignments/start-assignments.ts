import { given, requireVersion, validateEntityId } from '../../../lib/validation.ts';
import type { Core } from '../../core/core.ts';
import type { Planning } from '../planning.ts';

/** What runs an Assignment: its start by the user, and the interface of its agents. */
export function startAssignments({ chatEngine, ipc, onQuit }: Core, { assignmentRun }: Planning): void {
  chatEngine.addUnits({ 'assignment-run': assignmentRun });
  ipc.handle('agent:startAssignment', (_event, projectId, coordinatorThreadId, version) =>
    assignmentRun.startAssignment(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
      'user',
      given(version, requireVersion),
    ),
  );
  onQuit('sessions', 'Assignment API', () => assignmentRun.closeAssignmentApi());
}
