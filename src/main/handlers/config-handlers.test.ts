import { expect, it, vi } from 'vitest';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { AppWindow, IpcEvent } from '../../shell/index.ts';
import { DEFAULT_CONFIG } from '../../lib/settings/settings.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { registerConfigHandlers } from './config-handlers.ts';

/**
 * Each call builds its own settings, services and handlers, so one test can use two fixtures side
 * by side. What is given in `stored` overrides the defaults.
 */
function fixture(stored: Partial<AppConfig> = {}) {
  let config: AppConfig = {
    ...DEFAULT_CONFIG,
    agentBehaviorPrompt: '',
    bundledPiSensitiveFilePatterns: [],
    bundledPiSensitiveFileProtectionEnabled: true,
    ...stored,
  };
  const done: unknown[][] = [];
  // A mock rather than an entry in `done`, so that a test can hold a change up here.
  const features = { run: vi.fn<() => Promise<void>>(async () => undefined) };
  const handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => unknown>();
  const ipc: Pick<TrustedIpcMain, 'handle'> = {
    handle: (channel, handler) => void handlers.set(channel, (...args) => Reflect.apply(handler, undefined, args)),
  };
  // Answers every question about its state as an open, loaded window would, so that messages are
  // sent to it.
  const window = {
    isDestroyed: () => false,
    contents: {
      isDestroyed: () => false,
      isCrashed: () => false,
      isLoadingMainFrame: () => false,
      setZoomFactor: (factor: number) => void done.push(['zoom', factor]),
      // Records the zoom level alone, which is enough to tell which version of the settings a
      // window received.
      send: (channel: string, settings: AppConfig) => void done.push([channel, settings.zoomLevel]),
    },
  } as unknown as AppWindow;
  const retryScheduler = {
    setEnabled: vi.fn<(enabled: boolean) => void>((enabled) => void done.push(['retry', enabled])),
  };
  registerConfigHandlers({
    ipc,
    storage: {
      getConfig: async () => config,
      // Reads and replaces the settings without waiting in between, so overlapping changes can't
      // lose one another.
      updateConfig: async (change) => (config = change(config)),
      saveTdlPrompt: async (id, template) => void done.push([id, template]),
    },
    // Refuses every program, so any change that names a browser has to fail.
    tryBrowser: async (program) => {
      throw new Error(`${program} can't draw the windows`);
    },
    settingsFollowers: {
      windows: { all: () => [window], focused: () => null },
      retryScheduler,
      chatEngine: { refreshSensitiveFilePermissions() {} },
      features,
      powerWakeService: {
        setEnabled: (enabled) => void done.push(['awake', enabled]),
        setBackgroundPolicy: (...policy) => void done.push(['wake policy', ...policy]),
      },
      backgroundLifecycle: {
        applyConfig: () => void done.push(['lifecycle']),
        // A getter, as is the one below, so followers see the settings as they are after the
        // change and not as the fixture began.
        get backgroundEnabled() {
          return config.backgroundMode !== 'off';
        },
        get wakeLeadMs() {
          return config.backgroundWakeLeadMs;
        },
      },
    },
  });
  const invoke = (channel: string, ...args: unknown[]) =>
    Promise.resolve(handlers.get(channel)?.({} as IpcEvent, ...args));
  return { invoke, done, features, retryScheduler, config: () => config };
}

it('stores a change, brings it into force in order and tells every window', async () => {
  const { invoke, done, config } = fixture();
  await invoke('config:update', { zoomLevel: 1.5, backgroundMode: 'off', agentBehaviorPrompt: 'Be kind.' });
  expect(config()).toMatchObject({ zoomLevel: 1.5, backgroundMode: 'off' });
  // The prompt is saved first and apart from the settings; the window hears of the change last,
  // once every service has been told.
  expect(done).toEqual([
    ['work-ethics', 'Be kind.'],
    ['zoom', 1.5],
    ['awake', true],
    ['retry', true],
    ['lifecycle'],
    ['wake policy', false, 120_000, 600_000],
    ['config:changed', 1.5],
  ]);
});

it('stores nothing of a bad change, and tells windows of a stored one even when a service fails', async () => {
  const { invoke, done, retryScheduler, config } = fixture();
  // The zoom level is valid, but the bad theme beside it refuses the change as a whole.
  await expect(invoke('config:update', { zoomLevel: 1.5, theme: 'pink' })).rejects.toThrow(/Theme/);
  const noBrowser = { zoomLevel: 1.5, browserExecutablePath: '/usr/bin/env' };
  await expect(invoke('config:update', noBrowser)).rejects.toThrow("can't draw the windows");
  // Neither attempt stored its zoom level of 1.5 or reached a single service.
  expect([config().zoomLevel, done]).toEqual([1, []]);
  retryScheduler.setEnabled.mockImplementation(() => {
    throw new Error('scheduler stopped');
  });
  // The caller learns of the failure, yet the change is stored by then, so the window must still
  // be told.
  await expect(invoke('config:update', { zoomLevel: 2 })).rejects.toThrow('scheduler stopped');
  expect(done.at(-1)).toEqual(['config:changed', 2]);
});

it('leaves windows with the newest settings, also where an older change takes longer to come into force', async () => {
  const { invoke, done, config, features } = fixture();
  const { promise: isInForce, resolve } = Promise.withResolvers<void>();
  // Holds only the first change up; the second one runs through while the first still waits.
  features.run.mockReturnValueOnce(isInForce);
  const first = invoke('config:update', { theme: 'dark' });
  await invoke('config:update', { zoomLevel: 2 });
  resolve();
  // The first change asked for a theme alone, but it answers with the newest settings, which
  // include the second change's zoom level.
  expect(await first).toEqual(config());
  // Two messages, both with zoom level 2. Had the late one carried the settings of its own time,
  // the window would have fallen back to the old zoom.
  expect(done.filter(([name]) => name === 'config:changed')).toEqual([
    ['config:changed', 2],
    ['config:changed', 2],
  ]);
});

it("keeps a role's default in step with a thread only while the user wants that", async () => {
  const model = { harnessId: 'pi', providerId: 'local', modelId: 'small' };
  const following = fixture();
  await following.invoke('config:syncAgentRole', 'worker', model);
  expect(following.config().agentDefaults).toEqual({ syncFromThreadChanges: true, worker: model });
  // With syncing turned off the call still succeeds, but it stores nothing.
  const fixed = fixture({ agentDefaults: { syncFromThreadChanges: false } });
  await fixed.invoke('config:syncAgentRole', 'worker', model);
  expect(fixed.config().agentDefaults).toEqual({ syncFromThreadChanges: false });
  // The role is checked before the setting is looked at, so a wrong one fails here too.
  await expect(fixed.invoke('config:syncAgentRole', 'boss', model)).rejects.toThrow('Invalid agent role');
});
