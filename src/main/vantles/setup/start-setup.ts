/*
 * Builds the services that prepare Vantles, connects them, and registers the IPC handlers that
 * reach them. The harness service comes first because the peeks, the set-up ports and the
 * automatic updates use it. Peeks supply the set-up ports with recent reports and are told through
 * the same ports when a machine has changed. Automatic updates start last and are stopped through
 * a quit hook. The caller gets back the same four services that the handlers were given.
 */
import { errorText } from '../../../lib/error-text.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { Logger } from '../../base/logger.ts';
import type { Core } from '../../core/core.ts';
import type { VantlePreview } from '../client/previews/vantle-preview.ts';
import type { VantleAccounts } from '../client/vantle-accounts.ts';
import type { VantleService } from '../client/vantle-service.ts';
import type { VantleTransfers } from '../client/vantle-transfers.ts';
import type { VantleRegistry } from '../registry/vantle-registry.ts';
import type { HostTrust, VantleSsh } from '../ssh/vantle-ssh.ts';
import { HarnessAutoUpdates } from './harnesses/harness-auto-updates.ts';
import { VantleHarnessService, type VantleHarnessServiceParts } from './harnesses/vantle-harness-service.ts';
import { collectPreflight } from './machine/preflight.ts';
import { createVantleSetupPorts } from './operation/setup-ports.ts';
import { VantleSetupService } from './operation/vantle-setup-service.ts';
import { selectThreadVantle, type ThreadRuns } from './thread-vantle.ts';
import { VantleGitIdentityService } from './vantle-git-identity.ts';
import { registerVantleHandlers } from './vantle-handlers.ts';
import { VantlePeekService } from './vantle-peek-service.ts';

/**
 * Not every part is used by name below: trust, transfers and previews only travel on to
 * registerVantleHandlers through the spread.
 */
interface SetupParts extends Pick<VantleHarnessServiceParts, 'releaseIdleSessions'> {
  registry: VantleRegistry;
  trust: HostTrust;
  ssh: VantleSsh;
  service: VantleService;
  accounts: VantleAccounts;
  transfers: VantleTransfers;
  previews: VantlePreview;
  runs: ThreadRuns;
}

/** What prepares Vantles and knows what is on them. */
export interface VantleSetup {
  harnesses: VantleHarnessService;
  peeks: VantlePeekService;
  setups: VantleSetupService;
  gitIdentity: VantleGitIdentityService;
}

export function startVantleSetup(core: Core, parts: SetupParts): VantleSetup {
  const { registry, ssh, service, accounts, runs, releaseIdleSessions } = parts;
  const { storage, vault, ipc, threadManager: threads, accountRegistry, instances } = core;
  const harnesses = new VantleHarnessService({ service, ssh, storage, releaseIdleSessions });
  const peeks = new VantlePeekService({
    service,
    ssh,
    harnesses,
    storage,
    preflight: (vantleId) => collectPreflight(ssh, vantleId),
    // Nobody waits for this write. A failure to store the health is logged and goes no further, so
    // it cannot fail the check that reported it; without the catch it would be an unhandled
    // rejection.
    checked: (vantleId, status) => {
      registry
        .recordConnectionHealth(vantleId, status)
        .catch((error: unknown) =>
          Logger.dev('The health of a Vantle could not be stored', { vantleId, error: errorText(error) }),
        );
    },
  });
  const gitIdentity = new VantleGitIdentityService(ssh, vault);
  // The ports reach peeks through closures, so set-up can reuse a recent report and mark it
  // outdated after a change.
  const ports = createVantleSetupPorts({
    ssh,
    service,
    harnesses,
    gitIdentity,
    accounts,
    accountRegistry,
    recentReport: (vantleId) => peeks.recentPreflight(vantleId),
    changed: (vantleId) => peeks.outdate(vantleId),
  });
  const setups = new VantleSetupService(storage, ports);
  const setup = { harnesses, peeks, setups, gitIdentity };
  // Spread first, so that ipc, vault and setup take precedence over parts of the same name.
  registerVantleHandlers({ ...parts, ipc, vault, setup });

  // Loop mode counts by its setting alone, even while no lifecycle is active for the thread.
  const hasStages = ({ projectId, id, settings }: Thread): boolean =>
    settings?.loopMode === true || core.chatEngine.engineeringLifecycle.isActive(projectId, id);
  // The selection arrives unchecked from the renderer; selectThreadVantle takes its arguments as
  // unknown and validates them.
  ipc.handle('vantle:selectThread', (_event, ...selection) =>
    selectThreadVantle({ threads, registry, service, runs, hasStages }, ...selection),
  );

  const updates = new HarnessAutoUpdates({
    storage,
    registry,
    harnesses,
    // Asked anew at each call, because which instance is the incumbent may change while the app
    // runs.
    isOwner: () => instances.isIncumbentInstance(),
  });
  updates.startAutoUpdates();
  // Registered for the stage before quitting, so that updates end along with the app.
  core.onQuit('before', 'updates of harnesses on Vantles', () => updates.stopAutoUpdates());
  return setup;
}
