import { errorText } from '../../../../lib/error-text.ts';
import type { AgentDriver, ModelCandidate } from '../../../../lib/types/driver.ts';
import type { ThreadModelSelection, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Where one piece of work runs that the user assigned a model to. */
export interface AssignedRoute {
  driver: AgentDriver;
  projectPath: string;
  harnessId: string;
  providerId: string;
  modelId: string;
  /** That model alone: one that fails is replaced by no other. */
  candidates: ModelCandidate[];
  settings: ThreadSettings;
}

interface ThreadPlace {
  projectId: string;
  threadId: string;
}

/** Fails when the model cannot run now. */
export async function resolveAssignedRoute(
  host: ChatEngine,
  selection: ThreadModelSelection,
  { projectId, threadId }: ThreadPlace,
): Promise<AssignedRoute> {
  const { harnessId, providerId, modelId, thinkingLevel = 'minimal', inferenceMode, contextWindow } = selection;
  const { id: accountId } = await host.state.accountRegistry.resolveForProvider(
    harnessId,
    providerId,
    selection.accountId,
  );
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  return {
    driver,
    projectPath,
    harnessId,
    providerId,
    modelId,
    candidates: [{ providerId, modelId }],
    settings: {
      harnessId,
      accountId,
      providerId,
      modelId,
      inferenceMode,
      contextWindow,
      thinkingLevel,
      permissionLevel: 'auto_review',
      assignmentMode: false,
      loopMode: false,
    },
  };
}

/**
 * The route of the model that the user assigned to the background work of a harness's threads. Nothing when none is
 * assigned, or when it cannot run now.
 */
export async function resolveAuxiliaryRoute(
  host: ChatEngine,
  { harnessId: threadHarnessId, ...place }: ThreadPlace & { harnessId: string },
): Promise<AssignedRoute | undefined> {
  const selection = (await host.storage.getConfig()).auxiliaryAgents[threadHarnessId];
  if (!selection) return undefined;
  try {
    return await resolveAssignedRoute(host, selection, place);
  } catch (error) {
    const { harnessId, providerId, modelId } = selection;
    host.log.dev('Auxiliary agent assignment could not be resolved; keeping the local fallback', {
      threadHarnessId,
      harnessId,
      providerId,
      modelId,
      error: errorText(error),
    });
    return undefined;
  }
}
