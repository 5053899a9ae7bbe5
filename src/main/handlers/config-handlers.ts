import { AGENT_ROLES, type AppConfig } from '../../lib/types/app-config.ts';
import { changeSettings, type SettingsFollowers } from './apply-settings.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validateAppConfigPatch } from '../../lib/settings/settings.ts';
import { validateAgentModelSelection } from '../../lib/settings/checks.ts';

interface ConfigHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  storage: {
    getConfig(): Promise<AppConfig>;
    /** Reads, changes and stores as one step, so that two changes at once both count. */
    updateConfig(change: (config: AppConfig) => AppConfig): Promise<AppConfig>;
    saveTdlPrompt(promptId: string, template: string): Promise<unknown>;
  };
  /** Fails when the program can't draw the windows. */
  tryBrowser(program: string): Promise<void>;
  /** Who must hear of a change. */
  settingsFollowers: SettingsFollowers;
}

/** The settings, as pages read and change them. */
export function registerConfigHandlers({ ipc, storage, tryBrowser, settingsFollowers }: ConfigHandlerContext): void {
  ipc.handle('config:get', () => storage.getConfig());

  ipc.handle('config:update', async (_event, value) => {
    const patch = validateAppConfigPatch(value);
    // Without a window nobody could correct it.
    if (patch.browserExecutablePath) await tryBrowser(patch.browserExecutablePath);
    const { agentBehaviorPrompt, ...stored } = patch;
    if (agentBehaviorPrompt) await storage.saveTdlPrompt('work-ethics', agentBehaviorPrompt);
    return changeSettings(storage, settingsFollowers, stored, patch);
  });

  ipc.handle('config:syncAgentRole', async (_event, value, selection) => {
    const role = AGENT_ROLES.find((candidate) => candidate === value);
    if (role === undefined) throw new TypeError('Invalid agent role');
    const model = validateAgentModelSelection(selection, `${role} thread model`);
    const config = await storage.getConfig();
    if (!config.agentDefaults.syncFromThreadChanges) return config;
    return storage.updateConfig((current) => ({
      ...current,
      agentDefaults: { ...current.agentDefaults, [role]: model },
    }));
  });
}
