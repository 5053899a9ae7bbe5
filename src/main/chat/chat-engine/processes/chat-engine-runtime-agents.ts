import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import type { AgentDriver, ScopedHarnessCommand } from '../../../../lib/types/driver.ts';
import type { CatalogModel, ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { scopeHarnessCommands } from '../../../ipc/validation/prompt-input.ts';
import { EngineUnit } from '../engine-unit.ts';
import { loadPersistedProviders } from '../providers/provider-catalog-snapshot.ts';

export interface VisionSelection {
  harnessId: string;
  providerId: string;
  modelId: string;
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

  /** A message like any other, for which the harness runs one of its commands. */
  async runCommand(
    projectId: string,
    threadId: string,
    commandId: string,
    args: string,
    userMessageId?: string,
  ): Promise<void> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const id = validateBoundedString(commandId, 'Command ID', 1, 768);
    const input = validateBoundedString(args, 'Command arguments', 0, 16_384);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread?.sessionId) throw new Error('No active session for this thread');
    if (!thread.settings) throw new Error('Select a model before running a command');
    const { harnessId = DEFAULT_AGENT_ID, accountId } = thread.settings;
    // The thread has changed its harness since its last turn.
    if ((thread.sessionHarnessId ?? harnessId) !== harnessId) throw new Error('No active session for this thread');
    const { driver, projectPath } = await this.host.units.turns.resolve(
      projectId,
      harnessId,
      threadId,
      thread.sessionAccountId ?? accountId,
    );
    if (!driver.capabilities.commands || !driver.runCommand)
      throw new Error(`${driver.name} does not support slash commands`);
    const known = (await this.#commands(driver, projectPath)).find((command) => command.id === id);
    if (!known) throw new Error(`Command is not available in ${driver.name}`);
    const text = `/${known.name} ${input}`.trim();
    await this.host.sendPrompt(projectId, threadId, thread.settings, text, {
      command: { known, args: input },
      ...(userMessageId && { userMessageId }),
    });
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

  /** The last resort for describing an image. */
  firstVisionModelFromCache(projectId: string): VisionSelection | undefined {
    const seeing = ({ attachment }: CatalogModel) => attachment === true;
    const catalog = this.#catalogs(projectId)?.find(({ models }) => models.some(seeing));
    const model = catalog?.models.find(seeing);
    return catalog && model && { harnessId: catalog.harnessId, providerId: catalog.id, modelId: model.id };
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
