import { DEFAULT_AGENT_ID, findAgent } from '../../../../lib/agents.ts';
import type { AgentDriver, HarnessCommand, ScopedHarnessCommand } from '../../../../lib/types/driver.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { scopeHarnessCommands } from '../../../ipc/validation/prompt-input.ts';
import { EngineUnit } from '../engine-unit.ts';
import { loadPersistedProviders } from '../providers/provider-catalog-snapshot.ts';

export interface VisionSelection {
  harnessId: string;
  providerId: string;
  modelId: string;
}

/** Words that begin with the name of a command. */
export const CALL = /^\/([^\s/]+)(?:\s+([^]*))?$/;

/** One of the harness's own commands, with what is said to it. */
export interface CalledCommand {
  known: HarnessCommand;
  args: string;
}

/** The harness's own commands, and what its models can see. */
export class ChatEngineRuntimeAgents extends EngineUnit {
  /** Empty for a harness that cannot tell. A side chat has a harness of its own and no thread. */
  async listCommands(projectId: string, threadId: string, harnessId?: string): Promise<ScopedHarnessCommand[]> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const chosen = harnessId === undefined ? undefined : validateBoundedString(harnessId, 'Harness ID', 1, 64);
    const { threadCreation, threadManager, log } = this.host;
    await threadCreation.requireReady(threadId);
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    const driverId = chosen ?? thread.settings?.harnessId ?? DEFAULT_AGENT_ID;
    let step = 'resolution';
    try {
      const { driver, projectPath } = await this.host.units.turns.resolve(
        projectId,
        driverId,
        threadId,
        chosen ? undefined : thread.settings?.accountId,
      );
      step = 'discovery';
      return driver.capabilities.commands ? await this.#commands(driver, projectPath) : [];
    } catch (error) {
      log.info(`Harness command ${step} skipped`, { driverId }, error);
      return [];
    }
  }

  /** What words to the thread's harness call, where they begin with one of its commands. One that it finds by itself is none. */
  async calledCommand(thread: Thread, settings: ThreadSettings, text: string): Promise<CalledCommand | undefined> {
    const [, name, args = ''] = CALL.exec(text) ?? [];
    const { harnessId = DEFAULT_AGENT_ID } = settings;
    // A harness that has yet to hear of the conversation would take it for a part of the command.
    if (!name || !thread.sessionId || (thread.sessionHarnessId ?? harnessId) !== harnessId) return undefined;
    const known = (await this.listCommands(thread.projectId, thread.id)).find((command) => command.name === name);
    if (!known || (known.source === 'skill' && findAgent(harnessId)?.findsSkills)) return undefined;
    return { known, args: args.trim() };
  }

  /** Only a model that is known to read no images is denied them, and the user's word counts more than any catalog's. */
  async modelLacksVision(projectId: string, settings: ThreadSettings): Promise<boolean> {
    const { harnessId, providerId = '', modelId } = settings;
    const catalogs = this.#catalogs(projectId) ?? (await loadPersistedProviders(this.host)) ?? [];
    const model = findProvider(catalogs, harnessId, providerId)?.models.find(({ id }) => id === modelId);
    return model?.attachment === false && !(await this.host.storage.hasVisionModel(model.id));
  }

  async executingModelVisionCapable(projectId: string, settings: ThreadSettings): Promise<boolean> {
    return !(await this.modelLacksVision(projectId, settings));
  }

  /** One that sees images and belongs to the provider whom the conversation is told anyway. */
  ownVisionModel(projectId: string, { harnessId, providerId }: ThreadSettings): VisionSelection | undefined {
    const own = this.#catalogs(projectId)?.find((each) => each.harnessId === harnessId && each.id === providerId);
    const model = own?.models.find(({ attachment }) => attachment === true);
    return own && model && { harnessId: own.harnessId, providerId: own.id, modelId: model.id };
  }

  visionModelLabel(projectId: string, { harnessId, providerId, modelId }: VisionSelection): string {
    const provider = findProvider(this.#catalogs(projectId) ?? [], harnessId, providerId);
    if (!provider) return [harnessId, providerId, modelId].join(' / ');
    return [provider.name || provider.id, provider.models.find(({ id }) => id === modelId)?.name || modelId].join(
      ' / ',
    );
  }

  visionReportModel({ harnessId, providerId, modelId }: ThreadSettings = {}): VisionSelection | undefined {
    return harnessId && providerId && modelId ? { harnessId, providerId, modelId } : undefined;
  }

  #catalogs(projectId: string): ProviderCatalog[] | undefined {
    return this.host.state.providerCache.get(projectId) ?? this.host.state.sharedProviderCatalog?.catalogs;
  }

  async #commands(driver: AgentDriver, projectPath: string): Promise<ScopedHarnessCommand[]> {
    return scopeHarnessCommands(
      driver.id,
      await this.host.units['providers-harness'].discoverHarnessCommands(driver, projectPath),
    );
  }
}

/** The same provider under another harness has the same models, as a rule. */
function findProvider(
  catalogs: readonly ProviderCatalog[],
  harnessId: string | undefined,
  providerId: string,
): ProviderCatalog | undefined {
  const ofProvider = catalogs.filter(({ id }) => id === providerId);
  return ofProvider.find((catalog) => catalog.harnessId === harnessId) ?? ofProvider[0];
}
