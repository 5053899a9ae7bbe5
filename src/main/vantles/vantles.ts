/*
 * Builds the parts that work on other machines and ties them to the app's core. Trust and the
 * registry come first, SSH stands on both, the service on SSH, and most of the rest on the
 * service. Turns come last because they need the harnesses from setup, although earlier parts
 * already hold callbacks that reach for them. Along the way it registers IPC handlers, reports
 * running work and arranges what happens on quit.
 */
import { PI_AGENT_ID } from '../../lib/agents.ts';
import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import { LocalGitIdentity } from './client/local-git-identity.ts';
import { VantlePreview } from './client/previews/vantle-preview.ts';
import { startRootOperations } from './client/start-root-operations.ts';
import { VantleAccounts } from './client/vantle-accounts.ts';
import { VantleMedia } from './client/vantle-media.ts';
import { VantleResourceGate } from './client/vantle-resource-gate.ts';
import { VantleService } from './client/vantle-service.ts';
import { VantleTerminals } from './client/vantle-terminal-launch.ts';
import { VantleTransfers } from './client/vantle-transfers.ts';
import { VantleHostTrust } from './host-trust/vantle-host-trust.ts';
import { registerVantleRegistryHandlers } from './registry/vantle-registry-handlers.ts';
import { VantleRegistry } from './registry/vantle-registry.ts';
import { serviceBundle } from './service-bundle.ts';
import { startVantleSetup, type VantleSetup } from './setup/start-setup.ts';
import { VantleSsh } from './ssh/vantle-ssh.ts';
import { startTurns, type VantleTurns } from './turns/start-turns.ts';
import { VantleTurnBindings } from './turns/turn-binding.ts';
import { vantleInstaller } from './turns/vantle-installer.ts';

/** What work on other machines stands on. */
export interface Vantles {
  readonly core: Core;
  readonly registry: VantleRegistry;
  readonly trust: VantleHostTrust;
  readonly ssh: VantleSsh;
  readonly service: VantleService;
  readonly accounts: VantleAccounts;
  readonly gate: VantleResourceGate;
  readonly terminals: VantleTerminals;
  readonly transfers: VantleTransfers;
  readonly previews: VantlePreview;
  readonly media: VantleMedia;
  readonly turns: VantleTurns;
  readonly setup: VantleSetup;
}

/**
 * Without utilities the turns are started with an undefined gateway.
 */
export function startVantles(core: Core, utilities?: Utilities): Vantles {
  const trust = new VantleHostTrust({
    processes: core.shell.utilityProcess,
    // Asked for at the time of use, since there may be no main window then; null stands for that.
    mainPage: () => core.mainWindow()?.contents ?? null,
  });
  trust.registerVantleHostTrustIpc(core.ipc);
  const registry = new VantleRegistry(core.storage, core.vault);
  const ssh = new VantleSsh(registry, { trust });
  const gitIdentity = new LocalGitIdentity(ssh);
  const service = new VantleService({
    ssh,
    storage: core.storage,
    bundle: serviceBundle,
    appVersion: core.shell.app.version,
    // turns is declared further down, so this may run only after startTurns has returned. A call
    // during start-up would throw a ReferenceError. The same holds for the callbacks given to
    // setup and for disposeChannel.
    releaseIdleRuns: (vantleId) => turns.pi.releaseIdleSessions(vantleId),
    lendGitIdentity: (vantleId, repository) => gitIdentity.lend(vantleId, repository),
  });
  const accounts = new VantleAccounts(service, core.accountRegistry);
  const terminals = new VantleTerminals({
    ssh,
    service,
    accounts,
    storage: core.storage,
    accountRegistry: core.accountRegistry,
    nameOf: async (vantleId) => (await registry.require(vantleId)).name,
    threadCreation: core.threadCreation,
    threads: core.threadManager,
    projects: core.projectManager,
  });
  const transfers = new VantleTransfers(service, core.storage);
  // Given as a function, so the names are read from ssh and transfers when somebody asks and not
  // fixed at start-up.
  core.work.add(() =>
    [...ssh.tasks(), ...transfers.tasks()].map((name) => ({ kind: 'server', name, endsWith: 'app' })),
  );
  const previews = new VantlePreview(service, ssh);
  const bindings = new VantleTurnBindings(core.storage);
  const setup = startVantleSetup(core, {
    registry,
    trust,
    ssh,
    service,
    accounts,
    transfers,
    previews,
    runs: {
      // Reads the binding from storage and needs no running turn, unlike abandon below, which goes
      // through the turns.
      read: (thread) => bindings.read(thread),
      abandon: (thread) => turns.chat.stop(thread, { untold: true }),
    },
    releaseIdleSessions: async (vantleId, command) => {
      // For another command than Pi's there is nothing to release here, and the promise resolves
      // at once.
      if (command === PI_AGENT_ID) await turns.pi.releaseIdleSessions(vantleId);
    },
  });
  const connections = {
    warm: (vantleId: string) => service.warm(vantleId),
    // Drops what hangs on one machine's connection: the service's channel, the utility relays of
    // its turns, the lent Git identity and what setup has peeked at. A new part that keeps state
    // for each connection has to be let go here too.
    disposeChannel: (vantleId: string) => {
      service.disposeChannel(vantleId);
      turns.relays.retire(vantleId);
      gitIdentity.forget(vantleId);
      setup.peeks.invalidate(vantleId);
    },
    forgetSetup: async (vantleId: string) => {
      // Forgetting the setup hands back the name of its vault entry, so this has to come before
      // the removal. Undefined means that there is no entry to remove.
      const gitKey = await setup.setups.forget(vantleId);
      if (gitKey !== undefined) await core.vault.remove(gitKey);
    },
  };
  registerVantleRegistryHandlers(core.ipc, registry, ssh, connections, {
    copied: (vantleId) => accounts.copied(vantleId),
    forget: (vantleId) => accounts.forget(vantleId),
    list: () => core.accountRegistry.list(),
  });
  const media = new VantleMedia(service, core.projectManager);
  startRootOperations(core, { service, transfers, previews });
  core.onQuit('before', 'copies between machines', () => transfers.appEnds());
  // Goes from the top down, one step after the other: previews use the service and SSH, and the
  // service uses SSH, so the shared connections close last.
  core.onQuit('services', 'connections to Vantles', async () => {
    await previews.dispose();
    await service.disposeAll();
    await ssh.closeAllShared();
  });
  const gate = new VantleResourceGate(service, registry);
  // Closes the circle between setup and turns: setup reaches turns through callbacks, and turns
  // take the harnesses from the finished setup.
  const turns = startTurns(core, {
    registry,
    ssh,
    service,
    accounts,
    installer: vantleInstaller(ssh, setup.harnesses),
    gateway: utilities?.gateway,
  });
  return { core, registry, trust, ssh, service, accounts, gate, terminals, transfers, previews, media, turns, setup };
}
