/*
 * Runs the iOS device code against shell scripts that stand in for xcrun, clang and the input
 * helper. The scripts live in a temporary folder made anew for each test and removed after it. The
 * helper script appends its arguments to a log there, and the second test compares that log line
 * by line, so both the words sent and their order are checked.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { InputHelper } from './input-helper.ts';
import { InputPermission } from './input-permission.ts';
import { IosDisplayCapture } from './ios-display-capture.ts';
import { SimulatorWindows } from './simulator-windows.ts';
import { listIosSources } from './simulators.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ios-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The script changes into the folder first, so relative names such as `log` and `helper` resolve
 * there wherever it is started from.
 */
function writeProgram(name: string, lines: string[]): string {
  const path = join(folder, name);
  writeFileSync(path, ['#!/bin/sh', `cd '${folder}'`, ...lines].join('\n'));
  chmodSync(path, 0o755);
  return path;
}

/**
 * One entry runs, one does not, and `odd` holds no list, so both filters of the parser are met.
 */
const DEVICES = {
  'com.apple.CoreSimulator.SimRuntime.iOS-18-2': [
    { udid: 'AB-1', name: 'iPhone 16', state: 'Booted' },
    { udid: 'AB-2', name: 'iPhone 15', state: 'Shutdown' },
  ],
  odd: 'no list',
};
const log = (): string[] => readFileSync(join(folder, 'log'), 'utf8').trim().split('\n');

test('simulators are listed on a Mac only, and only those that run', async () => {
  const simctl = writeProgram('xcrun', [`echo '${JSON.stringify({ devices: DEVICES })}'`]);
  expect(await listIosSources('linux', simctl)).toMatchObject({
    sources: [],
    problem: 'The iOS Simulator is only available on macOS.',
  });
  expect((await listIosSources('darwin', simctl)).sources).toEqual([
    { kind: 'ios', sourceId: 'AB-1', label: 'iPhone 16 · Simulator', detail: 'iOS 18.2' },
  ]);
});

test('input reaches the place in the window, through a helper that is built once', async () => {
  const simctl = writeProgram('xcrun', [`echo '${JSON.stringify({ devices: DEVICES })}'`]);
  // The script prints a line that is no JSON before this one; the listing has to skip it.
  const windows = JSON.stringify({ id: 7, pid: 42, name: 'iPhone 16', x: 10, y: 20, w: 400, h: 800, front: true });
  writeFileSync(
    join(folder, 'helper'),
    [
      '#!/bin/sh',
      `echo "$@" >> '${folder}/log'`,
      `case "$1" in list) echo 'no JSON'; echo '${windows}';; frame) printf 'group\\t20\\t50\\t360\\t720\\n';; may-post) echo no;; esac`,
    ].join('\n'),
  );
  // Shifts its arguments until `-o` comes first, which leaves the output path in `$2`, and copies
  // the helper script there.
  const compiler = writeProgram('clang', [
    'echo built >> log',
    'while [ "$1" != -o ]; do shift; done',
    'cp helper "$2"',
    'chmod +x "$2"',
  ]);
  const helper = new InputHelper({ userData: folder, platform: 'darwin', compiler });
  const capture = new IosDisplayCapture('AB-1', 'AB-1', new SimulatorWindows(helper), simctl);
  // With the frame at 20, 50 and 360 by 720, x is 20 + 0.5 × 360 = 200 and y is 50 + 1 × 720 =
  // 770.
  await capture.input({ type: 'tap', x: 0.5, y: 1 });
  // The 30 ms are raised to 80, the shortest drag.
  await capture.input({ type: 'swipe', fromX: 0, fromY: 0, toX: 1, toY: 0, durationMs: 30 });
  await capture.control('home');
  // `frame` occurs once because the second gesture finds the window unmoved and uses the kept
  // measurement.
  expect(log()).toEqual([
    'built',
    'list',
    'activate 42 iPhone 16',
    'frame 42',
    'activate 42 iPhone 16',
    'click 200 770',
    'list',
    'activate 42 iPhone 16',
    'drag 20 50 380 50 80',
    'list',
    'activate 42 iPhone 16',
    'menu-key 4 1',
  ]);
  expect(await new InputPermission(helper, async () => undefined, 'darwin').read()).toMatchObject({
    granted: false,
    canPrompt: true,
    settingsName: 'Accessibility',
  });
  expect(await new InputPermission(helper, async () => undefined, 'linux').read()).toEqual({
    platform: 'linux',
    granted: true,
    canPrompt: false,
    steps: [],
  });
});
