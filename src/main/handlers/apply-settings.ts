import type { AppConfig } from '../../lib/types/app-config.ts';
import type { Windows } from '../../shell/index.ts';
import { CONFIG_FILE } from '../base/config-layout.ts';
import { ForeignChanges } from '../instances/foreign-changes.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';

/** Who follows the settings. A service that this process does not run is absent and left out. */
export interface SettingsFollowers {
  windows: Pick<Windows, 'all' | 'focused'>;
  features: { run(config: AppConfig, patch: Partial<AppConfig>): Promise<void> };
  chatEngine: { refreshSensitiveFilePermissions(): void | Promise<void> };
  powerWakeService?: {
    setEnabled(enabled: boolean): void;
    setBackgroundPolicy(enabled: boolean, wakeLeadMs: number, maxHoldMs: number): void;
  };
  retryScheduler: { setEnabled(enabled: boolean): void };
  backgroundLifecycle?: {
    applyConfig(config: AppConfig): void | Promise<void>;
    readonly backgroundEnabled: boolean;
    readonly wakeLeadMs: number;
  };
}

interface SettingsStorage {
  getConfig(): Promise<AppConfig>;
  /** Reads, changes and stores as one step, so that two changes at once both count. */
  updateConfig(change: (config: AppConfig) => AppConfig): Promise<AppConfig>;
}

/** Stores settings, brings them into force and tells every window; `patch` names more than is stored with them. */
export async function changeSettings(
  storage: SettingsStorage,
  followers: SettingsFollowers,
  stored: Partial<AppConfig>,
  patch: Partial<AppConfig> = stored,
): Promise<AppConfig> {
  const config = await storage.updateConfig((current) => ({ ...current, ...stored }));
  try {
    await applySettings(followers, config, patch);
  } finally {
    await tellWindows(followers, storage);
  }
  return storage.getConfig();
}

/** Follows the settings that another instance changes, and lets the others hear of those that are changed here. */
export function shareSettings(
  storage: Pick<StorageEngine, 'getConfig' | 'onWrite'>,
  followers: SettingsFollowers,
  instances: Pick<InstanceRegistry, 'onLiveInstanceActivity' | 'publishTurnActivity'>,
): Disposable {
  const elsewhere = new ForeignChanges({
    instances,
    name: 'Settings',
    read: async () =>
      Object.entries(await storage.getConfig()).map(([key, value]) => ({ key, state: JSON.stringify(value) })),
    async onChange(keys) {
      const config = await storage.getConfig();
      const patch = Object.fromEntries(Object.entries(config).filter(([key]) => keys.includes(key)));
      try {
        await applySettings(followers, config, patch);
      } finally {
        await tellWindows(followers, storage);
      }
    },
  });
  elsewhere.start();
  const stopTelling = storage.onWrite(CONFIG_FILE, () => instances.publishTurnActivity());
  return {
    [Symbol.dispose]() {
      elsewhere.dispose();
      stopTelling();
    },
  };
}

/** As they are by now: to bring one into force may take a while, in which the user changes another. */
async function tellWindows({ windows }: SettingsFollowers, storage: Pick<SettingsStorage, 'getConfig'>): Promise<void> {
  const config = await storage.getConfig();
  for (const window of windows.all()) sendToRenderer(window.contents, 'config:changed', config);
}

/** Brings stored settings into force; `patch` tells which of them changed. */
export async function applySettings(
  followers: SettingsFollowers,
  config: AppConfig,
  patch: Partial<AppConfig>,
): Promise<void> {
  if (patch.bundledPiSensitiveFileProtectionEnabled === false)
    await followers.chatEngine.refreshSensitiveFilePermissions();
  if (patch.zoomLevel !== undefined) zoom(followers.windows, config.zoomLevel);
  followers.powerWakeService?.setEnabled(config.keepAwakeWhileWorking);
  followers.retryScheduler.setEnabled(config.autoRetryAfterReset);
  // The wake policy reads what the lifecycle makes of the new settings, so the lifecycle comes first.
  const lifecycle = followers.backgroundLifecycle;
  await lifecycle?.applyConfig(config);
  followers.powerWakeService?.setBackgroundPolicy(
    lifecycle?.backgroundEnabled ?? config.backgroundMode !== 'off',
    lifecycle?.wakeLeadMs ?? config.backgroundWakeLeadMs,
    config.maxBackgroundWakeHoldMs,
  );
  await followers.features.run(config, patch);
}

function zoom(windows: SettingsFollowers['windows'], factor: number): void {
  const window = windows.focused() ?? windows.all()[0];
  if (window && !window.isDestroyed()) window.contents.setZoomFactor(factor);
}
