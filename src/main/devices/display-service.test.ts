/*
 * Drives the display service with fake timers, a fake shell, one mocked capture and a fake stream.
 * `setUp` builds these anew for each test, and the tests move the clock and then read what the
 * window received or how often a mock was called. The waits are chosen to fall clearly before or
 * after the service's own delays, so a changed delay there can call for other numbers here.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DisplayControlOutcome, DisplayFrame, DisplaySourceListing } from '../../lib/types/display.ts';

import { FakeShell } from '../../shell/fake.ts';
import { Logger } from '../base/logger.ts';
import { AppServiceRegistry } from '../system/app-service-registry.ts';
import { ANDROID_CREDENTIAL_NOTICE } from './android/android-display-capture.ts';
import type { CapturedFrame } from './display-capture.ts';
import { DisplayService } from './display-service.ts';

/**
 * Of kind `ios`, which gets stills only. The tests about video replace the kind, as the service
 * takes it from the request and not from the capture.
 */
const REQUEST = { sessionId: 's', tabId: 't', kind: 'ios', sourceId: 'AB-1' } as const;
const frame = (byte: number): CapturedFrame => ({ bytes: Uint8Array.of(byte), mime: 'image/png', width: 9, height: 9 });
const none = async (): Promise<DisplaySourceListing> => ({ kind: 'ios', sources: [] });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function setUp() {
  const shell = new FakeShell({ paths: { app: '/app', profile: '/profile', pages: '/app/pages' } });
  await shell.app.start();
  const window = shell.windows.create({ url: 'file:///app/pages/index.html', width: 9, height: 9, bridge: 'x' });
  await vi.advanceTimersByTimeAsync(10);
  const capture = {
    kind: 'ios',
    sourceId: 'AB-1',
    label: 'AB-1',
    grab: vi.fn<() => Promise<CapturedFrame | undefined>>(async () => frame(1)),
    control: vi.fn<() => Promise<DisplayControlOutcome>>(async () => ({})),
    hint: vi.fn<() => Promise<string | undefined>>(async () => undefined),
    dispose: vi.fn(),
  } as const;
  const streams = { started: 0, stopped: 0 };
  // Infinity means that a stream never ends by itself. It is read whenever a stream starts, so a
  // test can set it after `setUp`.
  const breaksAfter = { ms: Infinity };
  const services = new AppServiceRegistry();
  const service = new DisplayService({
    window: () => window,
    windows: () => shell.windows.all(),
    list: {
      android: none,
      ios: () => Promise.reject(new Error('No tool')),
      'desktop-screen': none,
      'desktop-window': none,
    },
    createCapture: () => capture,
    startStream({ onLive, onEnded }) {
      streams.started += 1;
      // Put off to a microtask because the service compares with the stream that this call
      // returns. Called at once, `onLive` would reach for a constant that has no value yet.
      queueMicrotask(onLive);
      if (breaksAfter.ms < Infinity) setTimeout(() => onEnded(undefined, true), breaksAfter.ms);
      return { stop: async () => void (streams.stopped += 1) };
    },
    streamServer: async () => '/server',
    isShort: async () => false,
    services,
    log: Logger,
  });
  // Only the first argument of each message is kept, in the order of arrival.
  const heard = (channel: string) =>
    window.contents.received.filter((event) => event.channel === channel).map(({ args }) => args[0]);
  const phases = () => heard('display:captureState').map((state) => (state as { phase: string }).phase);
  return { service, services, window, capture, streams, breaksAfter, heard, phases };
}

/**
 * Video needs a resolved `adb`; without one the service takes stills. The file may be empty
 * because the stream is faked, but it is made executable like a real program. Folder and
 * environment are put back when the test ends.
 */
function installAdb(): void {
  const sdk = mkdtempSync(join(tmpdir(), 'sdk-'));
  onTestFinished(() => {
    rmSync(sdk, { recursive: true });
    vi.unstubAllEnvs();
  });
  mkdirSync(join(sdk, 'platform-tools'));
  writeFileSync(join(sdk, 'platform-tools/adb'), '');
  chmodSync(join(sdk, 'platform-tools/adb'), 0o755);
  vi.stubEnv('ANDROID_HOME', sdk);
}

test('a picture is sent when it has changed, and none is taken for a window that nobody sees', async () => {
  const { service, services, window, capture, heard, phases } = await setUp();
  service.start(REQUEST);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(capture.grab.mock.calls.length).toBeGreaterThan(3);
  // Several pictures were taken, but they have the same bytes and so the same digest.
  expect(heard('display:frame')).toHaveLength(1);
  capture.grab.mockResolvedValue(frame(2));
  await vi.advanceTimersByTimeAsync(500);
  expect(heard('display:frame').map((sent) => (sent as DisplayFrame).bytes[0])).toEqual([1, 2]);
  window.minimize();
  // This second lets a picture that was already planned run out before the calls are counted.
  await vi.advanceTimersByTimeAsync(1_000);
  const taken = capture.grab.mock.calls.length;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(capture.grab).toHaveBeenCalledTimes(taken);
  expect(phases()).toEqual(['starting', 'live']);
  expect(services.list()).toMatchObject([{ id: 'display-preview:s', name: 'AB-1 preview' }]);
  // The same session id replaces the running session, so the old capture is closed once.
  service.start(REQUEST);
  expect(capture.dispose).toHaveBeenCalledOnce();
  window.destroy();
  expect(services.list()).toEqual([]);
});

test('a minimized window ends the video of a device after a while, and a restored one has it again', async () => {
  installAdb();
  const { service, window, streams } = await setUp();
  service.start({ ...REQUEST, kind: 'android' });
  await vi.advanceTimersByTimeAsync(1_000);
  window.minimize();
  await vi.advanceTimersByTimeAsync(1_000);
  // One second after minimizing, the grace of 5 seconds still holds the stream. Ten more seconds
  // are past it.
  expect(streams).toEqual({ started: 1, stopped: 0 });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(streams).toEqual({ started: 1, stopped: 1 });
  window.restore();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(streams).toEqual({ started: 2, stopped: 1 });
});

test('a video that always breaks off at once gives way to stills for good', async () => {
  installAdb();
  const { service, capture, streams, breaksAfter } = await setUp();
  breaksAfter.ms = 200;
  service.start({ ...REQUEST, kind: 'android' });
  await vi.advanceTimersByTimeAsync(60_000);
  // Each stream lives 200 ms, short of the 5 seconds that would reset the count. New ones follow
  // after 1, 2, 3 and 4 seconds, and the fifth end is the last, about 11 seconds in.
  expect(streams.started).toBe(5);
  const taken = capture.grab.mock.calls.length;
  await vi.advanceTimersByTimeAsync(2_000);
  expect(capture.grab.mock.calls.length).toBeGreaterThan(taken + 2);
});

test('a target that gives nothing is asked ever more rarely, and comes back with its first picture', async () => {
  const { service, capture, phases } = await setUp();
  capture.grab.mockResolvedValue(undefined);
  service.start(REQUEST);
  await vi.advanceTimersByTimeAsync(60_000);
  // The pauses are 0.5, 1, 2, 4 and 8 seconds, then 10 each time. That makes about ten calls in a
  // minute.
  expect(capture.grab.mock.calls.length).toBeLessThan(12);
  expect(phases().slice(0, 4)).toEqual(['starting', 'retrying', 'retrying', 'failed']);
  capture.grab.mockResolvedValue(frame(1));
  // The longest pause is 10 seconds, so this wait is sure to hold one more attempt.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(phases().at(-1)).toBe('live');
});

test('a press that fails because the device is locked says so in place of the failure', async () => {
  const { service, capture, heard } = await setUp();
  service.start(REQUEST);
  await vi.advanceTimersByTimeAsync(10);
  capture.control.mockRejectedValue(new Error('exit code 1'));
  // With no hint the original failure comes through. With one, the same press settles with an
  // empty outcome and the hint is sent with the state.
  await expect(service.control('s', 'home')).rejects.toThrow('exit code 1');
  capture.hint.mockResolvedValue(ANDROID_CREDENTIAL_NOTICE);
  expect(await service.control('s', 'home')).toEqual({});
  expect(heard('display:captureState').at(-1)).toMatchObject({ hint: ANDROID_CREDENTIAL_NOTICE });
  await expect(service.control('s', 'recents')).rejects.toThrow('A ios target has no "recents" control');
  // The mocked capture has neither `input` nor an `inputProblem`, so the general text is used.
  await expect(service.input('s', { type: 'key', key: 'enter' })).rejects.toThrow('This target cannot be controlled');
  service.stop('s');
  await expect(service.control('s', 'home')).rejects.toThrow('That display session is no longer open');
  expect(await service.listSources('ios')).toEqual({ kind: 'ios', sources: [], problem: 'No tool' });
});
