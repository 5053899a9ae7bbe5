import type { Core } from '../core/core.ts';

/** What the app does for OpenCode beside driving it: its catalog for the pages, and the app's agents in its configuration. */
export function installOpenCodeSetup({ ipc, atFirstUse, onStart }: Core): void {
  atFirstUse('OpenCode catalog', ['opencode:'], async () => {
    const service = new (await import('../drivers/opencode/v2/discovery.ts')).OpenCodeV2Service();
    ipc.handle('opencode:discoverCatalog', (_event, force) => service.discover(force === true));
  });
  onStart('upkeep', 'lean agents of OpenCode', async () =>
    (await import('../drivers/opencode/config/global-config.ts')).syncOpenCodeLeanAgents(),
  );
}
