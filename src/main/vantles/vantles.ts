import type { Core } from '../core/core.ts';
import { VantleHostTrust } from './host-trust/vantle-host-trust.ts';
import { registerVantleRegistryHandlers } from './registry/vantle-registry-handlers.ts';
import { VantleRegistry } from './registry/vantle-registry.ts';
import { VantleSsh } from './ssh/vantle-ssh.ts';

/** What work on other machines stands on. */
export interface Vantles {
  readonly core: Core;
  readonly registry: VantleRegistry;
  readonly trust: VantleHostTrust;
  readonly ssh: VantleSsh;
}

export function startVantles(core: Core): Vantles {
  const trust = new VantleHostTrust({
    processes: core.shell.utilityProcess,
    mainPage: () => core.mainWindow()?.contents ?? null,
  });
  trust.registerVantleHostTrustIpc(core.ipc);
  const registry = new VantleRegistry(core.storage, core.vault);
  const ssh = new VantleSsh(registry, { trust });
  registerVantleRegistryHandlers(core.ipc, registry, ssh);
  core.onQuit('services', 'shared connections to Vantles', () => ssh.closeAllShared());
  return { core, registry, trust, ssh };
}
