import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ScreenshotCapture } from '../../../lib/types/screenshot.ts';
import { Logger } from '../../base/logger.ts';
import type { GlobalShortcuts } from '../../../shell/index.ts';
import type { RegionSelection } from './region-selection.ts';
import { ScreenPermissions } from './screen-permission.ts';
import { pruneScreenshots, retainScreenshot } from './screenshot-files.ts';
import { Screenshots } from './screenshots.ts';
import { selectRegionOnMac } from './select-on-mac.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'shots-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Real ScreenPermissions over a helper that gives one fixed answer, so a test sets the permission
 * by its text.
 */
const permissions = (answer = 'yes', platform: NodeJS.Platform = 'linux') =>
  new ScreenPermissions({
    helper: { run: async () => answer },
    open: async () => undefined,
    log: Logger,
    platform,
    release: '24.1',
  });

test('one picture is taken at a time, and one that no window took waits for the next', async () => {
  const selection = Promise.withResolvers<RegionSelection>();
  const windows: ScreenshotCapture[][] = [];
  const taken = new Set<string>();
  const shortcuts: GlobalShortcuts = {
    // Refuses Ctrl+T and any chord that is already held; a chord that is accepted is remembered in
    // the set.
    register: async (keys) => keys !== 'Ctrl+T' && !taken.has(keys) && Boolean(taken.add(keys)),
    unregister: (keys) => void taken.delete(keys),
    isRegistered: (keys) => taken.has(keys),
  };
  const screenshots = new Screenshots({
    folder,
    selectRegion: () => selection.promise,
    permissions: permissions(),
    shortcuts,
    // Gives the capture to each window in the list. While the list is empty the result is false,
    // which makes the service keep the capture.
    send: (capture) => windows.map((window) => window.push(capture)).length > 0,
    tellFailure: () => undefined,
    log: Logger,
    platform: 'darwin',
  });
  // This call stays open because the selection is still unresolved, so the next one must answer
  // busy.
  const first = screenshots.captureScreenshotForAgent();
  expect(await screenshots.captureScreenshotForAgent()).toEqual({ status: 'busy' });
  selection.resolve({ status: 'selected', path: 'a.png', width: 2, height: 1, sourceWidth: 4, sourceHeight: 2 });
  expect(await first).toMatchObject({ status: 'captured', capture: { path: 'a.png', sourceWidth: 4 } });

  const window: ScreenshotCapture[] = [];
  windows.push(window);
  // The first call hands over the waiting capture and empties the list, so the window gets it once
  // although two calls are made. The second call finds the same chord bound and still registered,
  // and answers true without registering it again.
  const ofTwoWindows = [screenshots.setScreenshotShortcut('Ctrl+S'), screenshots.setScreenshotShortcut('Ctrl+S')];
  expect(await Promise.all(ofTwoWindows)).toEqual([{ registered: true }, { registered: true }]);
  expect(window).toHaveLength(1);
  expect(await screenshots.setScreenshotShortcut('Ctrl+T')).toEqual({ registered: false, reason: 'in-use' });
  expect(await screenshots.setScreenshotShortcut('Meta+Shift+4')).toEqual({ registered: false, reason: 'reserved' });
  // Asking for Ctrl+T released Ctrl+S before it was refused, and the reserved chord was never
  // registered, so nothing is held.
  expect(taken.size).toBe(0);
});

test('only pictures of the folder are copied, and old ones go', async () => {
  const [kept, outside, destination] = ['shots', 'outside', 'thread'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  for (const each of [kept, outside]) mkdirSync(each);
  for (const name of ['shot-new.png', 'shot-old.png', 'other.png']) writeFileSync(join(kept, name), 'PNG');
  writeFileSync(join(outside, 'secret'), 'x');
  writeFileSync(join(kept, 'shot-empty.png'), '');
  // Three refusals: the folder itself, a path that leaves it through "..", and a file of zero
  // bytes.
  for (const source of [kept, join(kept, '../outside/secret'), join(kept, 'shot-empty.png')])
    expect(await retainScreenshot(kept, source, destination)).toBeNull();
  expect(await retainScreenshot(kept, join(kept, 'shot-new.png'), destination)).toMatch(
    /thread\/screenshot-[\w-]+\.png$/,
  );
  // Both files now date from one second after the epoch, far beyond the age limit. The one without
  // the prefix must still survive.
  for (const name of ['shot-old.png', 'other.png']) utimesSync(join(kept, name), 1, 1);
  await pruneScreenshots(kept);
  expect(readdirSync(kept).toSorted()).toEqual(['other.png', 'shot-empty.png', 'shot-new.png']);
});

test('on a Mac a selector without a file was dismissed, unless the system forbids it', async () => {
  // This program exits with success and writes no file, which is also what a dismissed selector
  // looks like.
  const programs = { capture: '/bin/true', resize: '/bin/true' };
  const select = (answer: string) =>
    selectRegionOnMac(folder, { permissions: permissions(answer, 'darwin'), log: Logger, programs });
  expect(await select('yes')).toEqual({ status: 'cancelled' });
  expect(await select('no')).toMatchObject({ status: 'failed', title: 'Screenshot needs Screen Recording permission' });
  expect(readdirSync(folder)).toEqual([]);
});
