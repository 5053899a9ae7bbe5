import { execFileSync } from 'node:child_process';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StandInPhone } from '../../../../test/support/stand-in-phone.ts';
import { listAndroidSources, parseAdbDevices } from './adb.ts';
import { AndroidDisplayCapture, escapeInputText, parseScreenSize } from './android-display-capture.ts';

let phone: StandInPhone;
beforeEach(async () => {
  phone = await StandInPhone.start({ width: 90, height: 200 });
  vi.stubEnv('ANDROID_HOME', phone.environment['ANDROID_HOME']);
});
afterEach(() => {
  phone[Symbol.dispose]();
  vi.unstubAllEnvs();
});

test('devices are listed with their link, whatever adb says beside them', async () => {
  const listing = `* daemon not running; starting now at tcp:5037
List of devices attached
emulator-5554          device product:sdk
192.168.1.5:5555       device
R58N30                 unauthorized usb:1-2
R58N31                 no permissions (missing udev rules? user is in the plugdev group); see [http://developer.android.com/tools/device.html] usb:1-3`;
  // The daemon notice and the heading give no entry. The link is read from the rest of the line,
  // and a state of two words stays whole even with a long explanation behind it.
  expect(parseAdbDevices(listing)).toEqual([
    { serial: 'emulator-5554', state: 'device', usb: false },
    { serial: '192.168.1.5:5555', state: 'device', usb: false },
    { serial: 'R58N30', state: 'unauthorized', usb: true },
    { serial: 'R58N31', state: 'no permissions', usb: true },
  ]);
  expect(await listAndroidSources()).toEqual({
    kind: 'android',
    sources: [{ kind: 'android', sourceId: 'PHONE1', label: 'Test Phone · PHONE1', detail: 'Connected · USB' }],
  });
  // An override wins over the physical size.
  expect(parseScreenSize('Physical size: 1080x2400\nOverride size: 720x1600')).toEqual({ width: 720, height: 1600 });
});

test('a tap lands where it was aimed, also after the device was turned', async () => {
  const capture = new AndroidDisplayCapture(
    'PHONE1',
    'PHONE1',
    `${phone.environment['ANDROID_HOME']}/platform-tools/adb`,
  );
  await capture.input({ type: 'tap', x: 1, y: 0.5 });
  phone.turn();
  expect(await capture.grab()).toMatchObject({ width: 200, height: 90 });
  await capture.input({ type: 'long-press', x: 1, y: 0.5 });
  await capture.input({ type: 'swipe', fromX: 0, fromY: 0, toX: 1, toY: 1, durationMs: 0 });
  // On 90×200 the right edge is column 89, not 90. Turned to 200×90, the same aim gives 199 and
  // 45, and a duration of 0 is sent as 1.
  expect(phone.commands).toEqual(['input tap 89 100', 'input swipe 199 45 199 45 650', 'input swipe 0 0 199 89 1']);
  await expect(capture.control('appearance')).rejects.toThrow('An Android target has no "appearance" control');
});

test("text is safe from the device's shell", () => {
  for (const text of ["it's $(id) `id` a;b", '100%sure "x" \\ & |']) {
    // A real shell reads the escaped text, and the stubbed `input` prints its second argument. An
    // expanded `$(id)` or a split at a blank would change the output.
    const typed = execFileSync('sh', ['-c', `input() { printf %s "$2"; }; input text ${escapeInputText(text)}`]);
    expect(typed.toString()).toBe(text);
  }
});
