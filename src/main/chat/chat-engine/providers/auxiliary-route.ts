import { errorText } from '../../../../lib/error-text.ts';
import type { AgentDriver, ModelCandidate } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The model the user assigned to the background work of a harness's threads. */
export interface AuxiliaryRoute {
  driver: AgentDriver;
  projectPath: string;
  harnessId: string;
  providerId: string;
  modelId: string;
  /** That model alone: one that fails is replaced by no other. */
  candidates: ModelCandidate[];
  settings: ThreadSettings;
}

export interface AuxiliaryTarget {
  /** What the thread runs on. */
  harnessId: string;
  projectId: string;
  threadId: string;
  /** Where to run instead of the thread's folder. */
  workingDirectory?: string;
}

/** Nothing when no model is assigned, or when it cannot run now. */
export async function resolveAuxiliaryRoute(
  host: ChatEngine,
  target: AuxiliaryTarget,
): Promise<AuxiliaryRoute | undefined> {
  const selection = (await host.storage.getConfig()).auxiliaryAgents[target.harnessId];
  if (!selection) return undefined;
  const { harnessId, providerId, modelId, thinkingLevel = 'minimal', inferenceMode, contextWindow } = selection;
  try {
    const account = await host.state.accountRegistry?.resolveForProvider(harnessId, providerId, selection.accountId);
    const accountId = account?.id ?? selection.accountId;
    const { driver, projectPath } = target.workingDirectory
      ? {
          driver: await host.units['providers-accounts'].driverForAccount(harnessId, accountId),
          projectPath: target.workingDirectory,
        }
      : await host.units.turns.resolve(target.projectId, harnessId, target.threadId, accountId);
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
  } catch (error) {
    host.log.dev('Auxiliary agent assignment could not be resolved; keeping the local fallback', {
      threadHarnessId: target.harnessId,
      harnessId,
      providerId,
      modelId,
      error: errorText(error),
    });
    return undefined;
  }
}
