import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import { registerEngineeringLifecycleHandlers } from './channels/lifecycle-handlers.ts';

/** The engines of the planning documents and of the Assignments, one each. */
export interface Planning {
  readonly core: Core;
  /** Undefined while agents get no tools. */
  readonly utilities: Utilities | undefined;
}

/** Makes the engines, adds their units to the conversation engine and serves their channels. */
export function startPlanning(core: Core, utilities: Utilities | undefined): Planning {
  const { chatEngine } = core;
  registerEngineeringLifecycleHandlers({
    ...core,
    lifecycle: chatEngine.engineeringLifecycle,
    stopTurn: (projectId, threadId) => chatEngine.abort(projectId, threadId),
  });
  return { core, utilities };
}
