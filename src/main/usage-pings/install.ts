/*
 * Wires the usage pings to settings, key presses, start and quit. Without an address it returns
 * before any hook is added.
 */
import type { Core } from '../core/core.ts';
import { UsageAnalytics } from './usage-analytics.ts';

/** The anonymous usage pings; a build without an address for them sends none. */
export function installUsagePings({ storage, shell, hooks, onStart, onQuit }: Core): void {
  const address = process.env['RERORUV_USAGE_URL'];
  if (!address) return;
  const usageAnalytics = new UsageAnalytics({ address, version: shell.app.version, storage });
  // A changed setting reaches the running instance, so withdrawn consent holds without a restart.
  hooks.settingsChanged.add((config) => usageAnalytics.setConsent(config.shareAnonymousUsage));
  hooks.keyPressed.add(() => usageAnalytics.activity());
  onStart('upkeep', 'usage pings', () => usageAnalytics.start());
  onQuit('before', 'usage pings', () => usageAnalytics.stop());
}
