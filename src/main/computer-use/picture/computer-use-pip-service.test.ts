/*
 * Drives the picture service against a real child process that speaks JSON-RPC over its standard
 * streams, so connecting, capturing and shutting down are exercised together. The child and the
 * test share a temporary folder: the test writes the window list there, and the child reads it
 * again for each request and appends what it was asked. What the service sends out is collected in
 * arrays. The last test calls the pure ranking and projection functions directly.
 */
import { readFileSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PipFrame, PipState } from '../../../lib/types/computer-use.ts';
import type { McpUtility } from '../../../lib/types/utility.ts';
import { processExists } from '../../base/process-exists.ts';
import type { CuaBridgeService } from '../cua-bridge-service.ts';
import { ComputerUsePipService } from './computer-use-pip-service.ts';
import { projectCursor, rankWindows } from './pip-windows.ts';

/** Notes its process and its calls in a file; the windows that it lists stand in another. */
const DRIVER = `
const [folder, picture] = process.argv.slice(1);
const { appendFileSync, readFileSync } = require('node:fs');
const note = (text) => appendFileSync(folder + '/calls', text + '\\n');
note('pid ' + process.pid);
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  const input = params.arguments ?? {};
  if (method === 'tools/call') note(params.name + ' ' + (input.window_id ?? ''));
  const windows = JSON.parse(readFileSync(folder + '/windows', 'utf8'));
  const result = params.name === 'list_windows' ? { structuredContent: { windows } }
    : input.window_id === 2 ? { isError: true, content: [{ type: 'text', text: 'Minimised' }] }
    : params.name === 'get_window_state' ? { content: [{ type: 'image', data: picture }],
        structuredContent: { window_bounds: { x: 100, y: 100, w: 200, h: 100 } } }
    : { tools: [] };
  console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
});`;

async function setUp(windows: object[]) {
  const folder = await mkdtemp(join(tmpdir(), 'pip-'));
  const background = 'teal';
  // Twice the service's cap of 1,280 pixels, so a picture that was scaled arrives as 1,280 by 640.
  const picture = await sharp({ create: { width: 2_560, height: 1_280, channels: 3, background } })
    .png()
    .toBuffer();
  const list = (now: object[]): Promise<void> => writeFile(join(folder, 'windows'), JSON.stringify(now));
  await list(windows);
  // With `-e` there is no script path in `process.argv`, which is why the driver finds the folder
  // and the picture from index 1 on.
  const config = { command: process.execPath, args: ['-e', DRIVER, folder, picture.toString('base64')] };
  const daemon = {
    claimDaemonMode: vi.fn(() => Promise.resolve()),
    releaseDaemonClaim: vi.fn(() => Promise.resolve()),
  };
  const bridge = {
    daemon,
    resolveUtility: () => Promise.resolve({ utility: { kind: 'mcp', config } as McpUtility }),
  } as unknown as CuaBridgeService;
  const [frames, states]: [PipFrame[], PipState[]] = [[], []];
  const leased = new Set<number>();
  // Nothing is spawned here; the child starts when a tracked program first needs a connection.
  const pip = new ComputerUsePipService({
    bridge,
    leases: { cuaSnapshotLeased: (_, windowId) => leased.has(windowId) },
    sendFrame: (frame) => frames.push(frame),
    sendState: (state) => states.push(state),
    log: { dev: vi.fn(), info: vi.fn(), error: vi.fn() },
  });
  // Hiding comes first, since it closes the connection to a child that still reads and writes in
  // the folder.
  onTestFinished(async () => {
    await pip.hide();
    await rm(folder, { recursive: true, force: true });
  });
  // Throws until a driver has started, because the child creates the file with its first note.
  const calls = (): string[] => readFileSync(join(folder, 'calls'), 'utf8').trim().split('\n');
  // Drops `pid ` from the first line. Later drivers append to the same file, so this tells only of
  // the first one.
  const isRunning = (): boolean => processExists(Number(calls()[0]?.slice(4)));
  return { pip, frames, states, leased, list, calls, isRunning, daemon };
}

test('the frontmost window that can be pictured is shown with the cursor, until the user closes it', async () => {
  // Window 2 ranks first by its z-index, but the driver refuses to picture it, so the service must
  // fall through to window 1 within the same capture.
  const { pip, frames, states, leased, isRunning, daemon } = await setUp([
    { window_id: 1, z_index: 1, app_name: 'Invoices' },
    { window_id: 2, z_index: 2 },
  ]);
  // A process id that is not positive is turned away before any state is sent.
  await pip.track(-7, 'one', 'session', 'auto_review');
  expect(states).toEqual([]);
  await pip.track(7, 'one', 'session', 'auto_review');
  expect(frames).toMatchObject([{ pid: 7, windowId: 1, appName: 'Invoices', width: 1_280, height: 640 }]);
  expect(frames[0]?.dataUrl).toMatch(/^data:image\/jpeg;base64,/);

  // While an agent's call builds on its last look, nobody else looks.
  leased.add(1);
  pip.moveCursor('one', { x: 50, y: 150 });
  // For the same program this only requests a frame and returns; the service's timer takes it
  // later. Hence the waiting below.
  await pip.track(7, 'one', 'session', 'auto_review');
  // Long enough for several ticks of the 100 ms timer beyond the 200 ms gap between requested
  // frames, so the lease is what holds the second frame back.
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(frames).toHaveLength(1);
  leased.clear();
  // With window bounds 100, 100, 200 by 100, x is (50 - 100) / 200 * 1,280 = -320, held at 0, and
  // y is (150 - 100) / 100 * 640 = 320.
  await vi.waitFor(() => expect(frames.at(-1)?.cursor).toEqual({ visible: true, x: 0, y: 320 }));

  await pip.close();
  await vi.waitFor(() => expect(isRunning()).toBe(false));
  expect(daemon.releaseDaemonClaim).toHaveBeenCalledOnce();
  // Ignored, as the closed thread's turn is still going on; the states below therefore end with
  // the inactive one.
  await pip.track(7, 'one', 'session', 'auto_review');
  expect(states).toEqual([{ active: true, pid: 7, threadId: 'one' }, { active: false }]);
  // Nothing is shown any more, so this only lifts the thread's dismissal and starts no timer.
  pip.notifyTurnEnded('one');
  await pip.track(7, 'one', 'session', 'auto_review');
  expect(states.at(-1)).toMatchObject({ active: true });

  // Closed behind the end of a turn, it is there again in the next one.
  pip.notifyTurnEnded('one');
  await pip.close();
  await pip.track(7, 'one', 'session', 'auto_review');
  expect(states.at(-1)).toMatchObject({ active: true });
});

test('a program without a window is let go, and a picture that comes too late is dropped', async () => {
  const { pip, frames, states, list, isRunning } = await setUp([]);
  await pip.track(7, 'one', undefined, 'auto_review');
  // The first miss falls within `track`. As nothing was ever painted, the fifth miss in a row
  // hides the picture.
  await vi.waitFor(() => expect(states.at(-1)).toEqual({ active: false }));
  await vi.waitFor(() => expect(isRunning()).toBe(false));

  await list([{ window_id: 1 }]);
  // Not awaited, so that `hide` lands while the connection is still being made. The raised
  // generation makes that attempt fail, and the outdated capture swallows the error.
  const tracked = pip.track(7, 'one', undefined, 'auto_review');
  await pip.hide();
  await tracked;
  expect(frames).toEqual([]);
});

test('a click on the picture names a window that the program still has', async () => {
  const { pip, list, calls } = await setUp([{ window_id: 1 }]);
  await pip.track(7, 'one', undefined, 'auto_review');
  // Window 1, the one pictured, is gone now. The click lists the windows afresh instead of using
  // the cached list, and falls back to the highest z-index.
  await list([
    { window_id: 3, z_index: 1 },
    { window_id: 4, z_index: 5 },
  ]);
  await pip.bringToFront();
  expect(calls()).toContain('bring_to_front 4');
  expect(calls()).toContain('invoke_menu 4');
});

test('windows are ranked by what is seen, and a cursor outside stays on the edge', () => {
  const order = (...windows: Parameters<typeof rankWindows>[0]) => rankWindows(windows).map(({ windowId }) => windowId);
  // Window 3 drops out because others are not marked as off screen. The remaining two tie without
  // a z-index, and an unset flag sorts before `true`.
  expect(order({ windowId: 1, isOnScreen: true }, { windowId: 2 }, { windowId: 3, isOnScreen: false })).toEqual([2, 1]);
  expect(order({ windowId: 1, isOnScreen: false }, { windowId: 2, isOnScreen: false, zIndex: 4 })).toEqual([2, 1]);
  const bounds = { x: 100, y: 0, width: 200, height: 100 };
  // (300 - 100) / 200 * 400 = 400, exactly the right edge.
  expect(projectCursor({ x: 300, y: 50 }, bounds, { width: 400, height: 200 })).toEqual({ x: 400, y: 100 });
  expect(projectCursor({ x: 300, y: 50 }, undefined, { width: 400, height: 200 })).toBeUndefined();
});
