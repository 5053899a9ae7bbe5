/*
 * Makes the stores for agents and accounts, and connects them with the channels that the pages
 * call. The stores need no chat engine, so they can be made before it; registerHarnessServices
 * then takes both. One connection service does the detecting for the pages, the installer and the
 * updater. When agents, accounts or statuses change, the news ends at the provider catalog of the
 * engine, which looks again.
 */
import type { AcpAgent } from '../../../lib/types/harness.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { Shell } from '../../../shell/index.ts';
import { agentRecord } from '../../drivers/agent-records.ts';
import { refreshOpenCodeInstallation } from '../../drivers/opencode/installations.ts';
import { HarnessAccountRegistry } from '../../accounts/harness-account-registry.ts';
import { HarnessAutoUpdateService } from '../../agents/harness-auto-update-service.ts';
import { listHarnesses } from '../../agents/harness-catalog.ts';
import { HarnessInstallService } from '../../agents/harness-install-service.ts';
import { HarnessManifestService } from '../../agents/harness-manifest-service.ts';
import { HarnessUpdateService } from '../../agents/harness-update-service.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { discoveryWorkingDirectory } from '../../chat/chat-engine/providers/provider-discovery.ts';
import { AcpDriver } from '../../drivers/acp/acp-driver.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { registerAcpAgentIpc } from '../../providers/acp-agent-ipc.ts';
import { isAcpAgentId } from '../../agents/acp-agent-rules.ts';
import { AcpSignIn } from '../../providers/acp-agent-sign-in.ts';
import { AcpAgentStore } from '../../providers/acp-agent-store.ts';
import { registerProviderAccountIpc } from '../../accounts/provider-account-ipc.ts';
import { ProviderAccountOrchestrator } from '../../accounts/provider-account-orchestrator.ts';
import { type DetectionSnapshot, ProviderConnectionService } from '../../providers/provider-connection.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { Logger } from '../../base/logger.ts';
import type { UsageServices } from './usage-services.ts';
import { removeHarnessAccount } from '../../chat/chat-engine/providers/account-removal.ts';

/** What the engine needs to know of agents and accounts. */
export interface HarnessStores {
  accountRegistry: HarnessAccountRegistry;
  acpAgents: AcpAgentStore;
  harnessManifest: HarnessManifestService;
  acpDriverFactory(agent: AcpAgent): AgentDriver;
}

export function createHarnessStores(
  storage: StorageEngine,
  clientVersion: string,
  { estimateModelCost: estimateCost }: Pick<UsageServices['engine'], 'estimateModelCost'>,
): HarnessStores {
  // Made ahead of the rest because the manifest and each driver work with this same store.
  const acpAgents = new AcpAgentStore(storage);
  return {
    acpAgents,
    harnessManifest: new HarnessManifestService(storage, () => acpAgents.currentAcpAgents()),
    accountRegistry: new HarnessAccountRegistry(storage, { isAcpAgentId }),
    // Each call makes a new driver and nothing here remembers it, so the caller has to keep the
    // one it gets.
    acpDriverFactory: (agent) => new AcpDriver({ agent, agents: acpAgents, storage, clientVersion, estimateCost }),
  };
}

interface HarnessServiceOptions {
  shell: Pick<Shell, 'app' | 'windows'>;
  ipc: Pick<TrustedIpcMain, 'handle'>;
  stores: HarnessStores;
  snapshot: DetectionSnapshot;
  chatEngine: ChatEngine;
}

/** Serves the pages where agents are found, installed, updated, added and signed in to. */
export function registerHarnessServices({
  shell,
  ipc,
  stores,
  snapshot,
  chatEngine,
}: HarnessServiceOptions): ProviderConnectionService {
  const { acpAgents, accountRegistry, harnessManifest } = stores;
  const { 'providers-catalog': catalog, 'providers-harness': harnesses } = chatEngine.units;
  const signIn = new AcpSignIn(shell.app.version);
  const defaultFolder = () => discoveryWorkingDirectory(chatEngine);
  registerAcpAgentIpc({
    ipc,
    store: acpAgents,
    signIn,
    defaultFolder,
    // Refreshes only if an agent that is switched on has no driver. With a switched on and b
    // switched off, a driver for a is enough. An empty list counts as complete too.
    async ensureDrivers() {
      const isComplete = (await acpAgents.list()).every(({ id, enabled }) => !enabled || chatEngine.drivers.has(id));
      if (!isComplete) await catalog.refreshAcpHarnesses();
    },
    // Asking every agent for its models takes long, and the page can go on meanwhile.
    async onAgentsChanged(signedInId) {
      // The restart is awaited, so the refresh begins only after it. If the restart fails, the
      // error goes to the caller and no refresh follows. Without an id there is nothing to
      // restart.
      if (signedInId !== undefined) await harnesses.restartHarnessRuntime(signedInId);
      catalog
        .refreshAcpHarnesses()
        .catch((error: unknown) => Logger.error('The added agents could not be taken up:', error));
    },
  });

  const orchestrator = new ProviderAccountOrchestrator({
    agents: acpAgents,
    // The default folder is worked out only when the question names no project.
    acpStatus: async (agent, projectPath) => signIn.acpAgentAuthStatus(agent, projectPath ?? (await defaultFolder())),
    broadcast: (event) => {
      for (const { contents } of shell.windows.all()) sendToRenderer(contents, 'providerAccounts:oauthEvent', event);
    },
  });

  // Takes the harnesses that both the catalog lists and the engine knows: with a, b and c listed
  // and a and c in the engine, b is left out. The choice is made once, here, so a harness that
  // joins the engine later is not among them.
  const connection = new ProviderConnectionService({
    windows: shell.windows,
    snapshot,
    acpAgents,
    harnesses: listHarnesses().filter(({ id }) => chatEngine.harnessIds().includes(id)),
    // For a harness whose record calls its sign-in slow, the answer is undefined without asking,
    // which means not looked at rather than signed out. A harness without a record is asked.
    readSignIn: async (id) => (agentRecord(id)?.signIn?.isSlow ? undefined : orchestrator.getStatus(id)),
    resolveOpenCodeInstall: refreshOpenCodeInstallation,
    // Returns before the catalogs are done, so whoever reports a status is not held up.
    onStatusesChanged() {
      catalog.refreshOpenCodeHarness();
      void catalog.invalidateProviderCatalogs();
    },
  });
  connection.register(ipc);
  harnessManifest.register(ipc);
  new HarnessInstallService({ detection: connection }).register(ipc);
  new HarnessUpdateService({ detection: connection, agents: acpAgents, appFolder: shell.app.paths.app }).register(ipc);
  new HarnessAutoUpdateService(chatEngine.storage).register(ipc);

  registerProviderAccountIpc({
    ipc,
    registry: accountRegistry,
    orchestrator,
    removeAccount: (accountId) => removeHarnessAccount(chatEngine, accountId),
    notifyProvidersChanged: () => void catalog.invalidateProviderCatalogs(),
  });
  // Nothing above starts a check of all agents; late-services.ts calls checkAll for that.
  return connection;
}

/** Gives the agents that the user added their drivers; without any, nobody need ask for models again. */
export async function takeUpAddedAgents({ acpAgents }: HarnessStores, chatEngine: ChatEngine): Promise<void> {
  // Agents that are switched off count here as well. The promise settles only after the refresh,
  // so a caller can wait for it and then list the models with the added agents among them.
  if ((await acpAgents.list()).length > 0) await chatEngine.units['providers-catalog'].refreshAcpHarnesses();
}
