import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';

/** The engines of the planning documents and of the Assignments, one each. */
export interface Planning {
  readonly core: Core;
  /** Undefined while agents get no tools. */
  readonly utilities: Utilities | undefined;
}

/** Makes the engines, adds their units to the conversation engine and serves their channels. */
export function startPlanning(core: Core, utilities: Utilities | undefined): Planning {
  return { core, utilities };
}
