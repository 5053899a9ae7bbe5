/*
 * Checks which command lines count as work on a phone or simulator, and how often the panel is
 * asked to show it. The table calls the pure function alone; the last test drives the class with a
 * fake request and fake timers, as its waits are measured with Date.now().
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DisplayDeviceAttention, targetForCommand } from './display-device-attention.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const UDID = '6F3C1B0A-5D2E-4C7F-9A8B-0123456789AB';

// A server command gives undefined even with adb shell beside it, and a simulator id wins over
// adb.
test.each([
  ['adb start-server && adb shell ls', undefined],
  ['adb devices', undefined],
  ['adb devices -l; adb -s R58M shell wm size', { platform: 'android', device: 'R58M' }],
  ['ls -la android', undefined],
  [`xcrun simctl boot ${UDID} && adb shell ls`, { platform: 'ios', device: UDID }],
  ['npx expo run:ios', { platform: 'ios' }],
  ['adb -s emulator-5554 shell input tap 1 2', { platform: 'android', device: 'emulator-5554' }],
  ['ANDROID_SERIAL=R58M adb install app.apk', { platform: 'android', device: 'R58M' }],
  ['adb logcat -d', { platform: 'android' }],
  ['./gradlew :app:installDebug', { platform: 'android' }],
])('%s', (command, target) => {
  expect(targetForCommand(command)).toEqual(target);
});

test('the panel is asked once for a device, and again after a while', async () => {
  const request = vi.fn(async () => ({ ok: false }));
  const attention = new DisplayDeviceAttention({ request }, { dev: () => {} });
  const note = (threadId = 't') => attention.noteToolCall(threadId, { command: 'adb shell ls' }, 'p');
  note();
  note();
  note('t2');
  await vi.advanceTimersByTimeAsync(30_000);
  note();
  expect(request.mock.calls).toEqual([
    [{ platform: 'android', threadId: 't', projectId: 'p' }],
    [{ platform: 'android', threadId: 't2', projectId: 'p' }],
  ]);
  // 30 s and 31 s make 61 s, past the 60 s wait after ok: false.
  await vi.advanceTimersByTimeAsync(31_000);
  note();
  expect(request).toHaveBeenCalledTimes(3);
  // Lets the request settle first; settling after forget would write the entry again.
  await vi.advanceTimersByTimeAsync(1);
  attention.forget('t');
  note();
  note('');
  expect(request).toHaveBeenCalledTimes(4);
});
