/*
 * Runs StartupUpdater against a mocked updater, first as a recovery and then as an ordinary start,
 * and checks that clean-up happens only in the second.
 */
import { expect, test, vi } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { createBootstrapState } from './boot-state.ts';
import { StartupUpdater } from './startup-updater.ts';

/**
 * Hoisted because vi.mock is lifted above the imports, and its factory refers to this spy.
 */
const cleanUp = vi.hoisted(() => vi.fn(async () => undefined));
vi.mock('../updates/create-updater.ts', () => ({
  createUpdater: () => ({
    cleanUp,
    service: { start() {}, onStatusChange() {}, installs: { attachUpdateQuitHooks() {} } },
  }),
}));

test('a start that failed removes nothing that another one may run', async () => {
  const state = createBootstrapState();
  const start = () =>
    new StartupUpdater({ state, storage: new StorageEngine(), version: '0.1.0', programRoot: '', quit() {} });
  state.startupRecovery = true;
  await start().forRecovery();
  expect(cleanUp).not.toHaveBeenCalled();
  state.startupRecovery = false;
  await start().start();
  expect(cleanUp).toHaveBeenCalled();
});
