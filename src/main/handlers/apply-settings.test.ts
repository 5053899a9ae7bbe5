import { expect, test } from 'vitest';
import type { AppConfig } from '../../lib/types/app-config.ts';
import { DEFAULT_CONFIG } from '../../lib/settings/settings.ts';
import { applySettings, type SettingsFollowers } from './apply-settings.ts';

test('services follow the settings one after the other, and the wake policy follows what the background life made of them', async () => {
  const told: unknown[][] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void told.push([name, ...args]);
  const slowly =
    (name: string) =>
    async (...args: unknown[]) => {
      await new Promise(setImmediate);
      note(name)(...args);
    };
  const lifecycle = {
    backgroundEnabled: false,
    wakeLeadMs: 0,
    async applyConfig({ backgroundMode }: AppConfig) {
      await slowly('background')(backgroundMode);
      Object.assign(lifecycle, { backgroundEnabled: backgroundMode !== 'off', wakeLeadMs: 7 });
    },
  };
  const followers: SettingsFollowers = {
    windows: { all: () => [], focused: () => null },
    chatEngine: { refreshSensitiveFilePermissions: slowly('permissions') },
    powerWakeService: { setEnabled: note('awake'), setBackgroundPolicy: note('wake policy') },
    retryScheduler: { setEnabled: note('retries') },
    features: { run: () => slowly('features')() },
    backgroundLifecycle: lifecycle,
  };
  const patch = {
    bundledPiSensitiveFileProtectionEnabled: false,
    backgroundMode: 'always',
    autoRetryAfterReset: false,
  } as const;
  const config = { ...DEFAULT_CONFIG, agentBehaviorPrompt: '', bundledPiSensitiveFilePatterns: [], ...patch };
  await applySettings(followers, config, patch);
  expect(told).toEqual([
    ['permissions'],
    ['awake', config.keepAwakeWhileWorking],
    ['retries', false],
    ['background', 'always'],
    ['wake policy', true, 7, config.maxBackgroundWakeHoldMs],
    ['features'],
  ]);
  told.length = 0;
  await applySettings(followers, config, { zoomLevel: 1 });
  expect(told.map(([name]) => name)).toEqual(['awake', 'retries', 'background', 'wake policy', 'features']);
});
