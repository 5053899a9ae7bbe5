// Runs inside Pi. The build makes it one file that needs nothing but Node.js; each session loads it by a module of its own.
import type * as Pi from '@earendil-works/pi-coding-agent';
import type { PiExtensionOptions } from '../pi-markers.ts';
import { piBaseToolsExtension } from './base-tools.ts';
import { piCompactionExtension } from './compaction.ts';
import { piCoreToolsExtension } from './core-tools.ts';
import { piUtilityGatewayExtension } from './gateway-tools.ts';
import { HandOff, type Kit } from './hand-off.ts';
import { piStatusExtension, piUsageExtension } from './status.ts';
import { Workers } from './workers.ts';

export function installExtensions(pi: Pi.ExtensionAPI, library: typeof Pi, options: PiExtensionOptions): void {
  const kit: Kit = { library, options, files: new HandOff(options.handOffFolder) };
  const workers = new Workers(pi, kit);
  piStatusExtension(pi);
  piUsageExtension(pi);
  if (options.oneShot) {
    // Pi refuses this while it still loads extensions.
    pi.on('before_agent_start', () => pi.setActiveTools([]));
  } else {
    piBaseToolsExtension(pi, kit);
    piUtilityGatewayExtension(pi, kit);
    piCoreToolsExtension(pi, kit);
    workers.install();
  }
  piCompactionExtension(pi, kit, () => workers.areRunning);
}
