/*
 * Answers the page's questions about machines from fixed records: the local one and, when hasRack
 * says so, a second one reached over SSH. The records cover mixed states on purpose of display,
 * such as a setup that failed halfway and a peek with one tool present and one absent. Only the
 * rack can change, through a save, and later state calls show it as saved.
 */
import type { VantlePeek, VantleSetupOperation } from '../../src/lib/types/vantle-setup.ts';
import type { PresentedVantle, PresentedVantleEntry } from '../../src/lib/types/vantle.ts';
import { LOCAL_VANTLE } from '../../src/main/vantles/registry/local-vantle.ts';
import type { Handlers } from './stand-in.ts';

const SPECS = {
  hostname: 'rack',
  platform: 'Linux',
  architecture: 'x86_64',
  cpuCount: 8,
  memoryBytes: 32 * 1024 ** 3,
  diskBytes: 512 * 1024 ** 3,
  diskAvailableBytes: 200 * 1024 ** 3,
  nodeVersion: 'v22.1.0',
  uptimeSeconds: 90_000,
};

/**
 * The local entry is spread first, so whatever is not named here is taken over from it. Fields
 * meant to differ must come after the spread.
 */
const RACK: PresentedVantleEntry = {
  ...LOCAL_VANTLE,
  id: 'rack',
  kind: 'ssh',
  name: 'test-rack',
  icon: 'server',
  order: 0,
  connection: { host: 'test-rack.example.com', user: 'deploy', port: 22, authentication: 'agent' },
  connectionStatus: { state: 'connected', checkedAt: 1, specs: SPECS, sshProtection: { state: 'post-quantum' } },
};

/**
 * Stopped in the middle, with one step in each of four states: succeeded, skipped, failed and
 * pending. The failed step and the operation carry the same error text.
 */
const SETUP: VantleSetupOperation = {
  id: 'setup',
  vantleId: 'rack',
  status: 'failed',
  setupComplete: false,
  configuration: {
    selectedHarnesses: [{ harnessId: 'codex' }],
    synchronizeAccounts: true,
    synchronizeConfiguration: true,
    git: { enabled: false, host: 'github' },
    packageUpgrades: false,
  },
  steps: [
    { id: 'preflight', name: 'Check the machine', status: 'succeeded', startedAt: 1_000, finishedAt: 4_000 },
    { id: 'node', name: 'Install Node.js', status: 'skipped', skippedReason: 'Node.js v22.1.0 is there.' },
    { id: 'harness:codex', name: 'Codex', status: 'failed', error: 'The Vantle has insufficient free disk space.' },
    { id: 'verify', name: 'Check the result', status: 'pending' },
  ],
  startedAt: 1_000,
  updatedAt: 9_000,
  error: 'The Vantle has insufficient free disk space.',
};

/**
 * The index tells the two rows apart: 0 is codex, healthy at 1.0.0 with 1.1.0 available, and 1 is
 * pi, missing, with null for path and version.
 */
const PEEK: VantlePeek = {
  vantleId: 'rack',
  checkedAt: 1,
  durationMs: 1,
  probe: null,
  inventory: (['codex', 'pi'] as const).map((command, index) => ({
    harnessId: command,
    command,
    executablePath: index ? null : '/usr/bin/codex',
    installedVersion: index ? null : '1.0.0',
    health: index ? 'missing' : 'healthy',
    updateAvailable: !index,
    latestVersion: '1.1.0',
    checkedAt: 1,
  })),
  preflight: null,
  error: 'This host is unreachable from this computer.',
  stale: false,
};

/** No other machine, until a page has asked for the registry of a window that shows some. */
export function vantleAnswers(hasRack: () => boolean): Handlers {
  // Held per call, so a save lasts as long as these handlers and leaves RACK as it was. Saving
  // drops the image, lays the other settings over the entry and returns the result.
  let rack = RACK;
  return {
    'vantle:getState': () => {
      // hasRack is asked anew on each call, so the rack can appear or go between two reads of the
      // state.
      const vantles: PresentedVantle[] = hasRack() ? [LOCAL_VANTLE, rack] : [LOCAL_VANTLE];
      return { vantles, defaultVantleId: 'local', secureStorageAvailable: true };
    },
    'vantle:save': ({ image: _image, ...settings }) => (rack = { ...rack, ...settings }),
    'vantle:inspect': () => ({ state: 'connected', checkedAt: 1, latencyMs: 0, specs: SPECS }),
    'vantle:peek': () => PEEK,
    'vantle:cached': () => PEEK,
    'vantle:harness:inventory': () => PEEK.inventory.map((row) => ({ ...row, harnessId: 'opencode' })),
    'vantle:cancelTest': () => undefined,
    'vantle:setup:get': () => SETUP,
    'vantle:setup:progress': () => ({ events: [], hasMore: false }),
  };
}
