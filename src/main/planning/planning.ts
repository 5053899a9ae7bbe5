import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import { registerEngineeringLifecycleHandlers } from './channels/lifecycle-handlers.ts';
import { FeatureFiles } from './documents/feature-files.ts';
import type { PrototypePreviewService } from './prototypes/prototype-preview-service.ts';
import { startPrototypes } from './prototypes/start-prototypes.ts';

/** The engines of the planning documents and of the Assignments, one each. */
export interface Planning {
  readonly files: FeatureFiles;
  readonly prototypePreviews: PrototypePreviewService;
}

/** Makes the engines, adds their units to the conversation engine and serves their channels. */
export async function startPlanning(core: Core, _utilities: Utilities | undefined): Promise<Planning> {
  const { chatEngine, storage, database } = core;
  const files = new FeatureFiles(storage, database);
  const prototypePreviews = await startPrototypes(core);
  registerEngineeringLifecycleHandlers({
    ...core,
    lifecycle: chatEngine.engineeringLifecycle,
    stopTurn: (projectId, threadId) => chatEngine.abort(projectId, threadId),
  });
  return { files, prototypePreviews };
}
