/*
 * Shows and steers one Android device, running a separate adb command for each picture, key or
 * gesture. Gestures arrive as fractions of the screen and `#place` turns them into pixels, using
 * the size asked once and the orientation of the last grabbed picture. After `dispose`, `grab` and
 * `hint` answer undefined, while `input` throws.
 */
import type { DisplayControlAction, DisplayControlOutcome, DisplayInputGesture } from '../../../lib/types/display.ts';
import { captureCommand, captureText, type RunningCommand } from '../capture-command.ts';
import type { CapturedFrame, DisplayCapture } from '../display-capture.ts';
import { pngFrame } from '../frames.ts';
import { ANDROID_INPUT_KEY_CODES, ANDROID_KEY_CODES } from './android-keys.ts';

const ADB_CAPTURE_TIMEOUT_MS = 10_000;
const ADB_INPUT_TIMEOUT_MS = 8_000;
const LONG_PRESS_MS = 650;
const ANDROID_FALLBACK_SIZE: Size = { width: 1080, height: 1920 };

const ANDROID_KEYGUARD = 'TDL_KEYGUARD';
const POWER_SECURED = 'TDL_SECURED';
const POWER_LOCKED = 'TDL_LOCKED';
/**
 * Both lines must be found, so a lock screen that is shown but asks for no credential does not
 * count.
 */
const KEYGUARD_SHOWN = `dumpsys window policy | grep -qE '^ *showing=true' && dumpsys window policy | grep -qE '^ *secure=true'`;
/**
 * The answer travels as a printed word. A shell `if` whose condition is false ends with status 0,
 * so a device without a lock screen does not look like a failed command.
 */
const ANDROID_KEYGUARD_QUERY = `if ${KEYGUARD_SHOWN}; then echo ${ANDROID_KEYGUARD}; fi`;
/** Sleeps, or wakes and passes a lock screen that asks for nothing. */
const ANDROID_POWER_TOGGLE = [
  `if dumpsys power | grep -q 'mWakefulness=Awake'; then input keyevent 223; echo ${POWER_LOCKED}`,
  `else input keyevent 224; wm dismiss-keyguard; if ${KEYGUARD_SHOWN}; then echo ${POWER_SECURED}; fi`,
  'fi',
].join('; ');

export const ANDROID_CREDENTIAL_NOTICE = 'The device waits for its PIN, pattern or password. Unlock it on the device.';

interface Size {
  width: number;
  height: number;
}

/** An Android device, by short commands through adb. */
export class AndroidDisplayCapture implements DisplayCapture {
  readonly kind = 'android';
  readonly sourceId: string;
  readonly label: string;
  readonly #adb: string;
  #grabbing: RunningCommand | undefined;
  #disposed = false;
  #size: Promise<Size> | undefined;
  /** Of the last picture: the device may have been turned since its size was asked. */
  #isWide: boolean | undefined;

  constructor(serial: string, label: string, adb: string) {
    this.sourceId = serial;
    this.label = label;
    this.#adb = adb;
  }

  async grab(): Promise<CapturedFrame | undefined> {
    if (this.#disposed) return undefined;
    const grabbing = captureCommand(
      this.#adb,
      ['-s', this.sourceId, 'exec-out', 'screencap', '-p'],
      ADB_CAPTURE_TIMEOUT_MS,
    );
    this.#grabbing = grabbing;
    try {
      const frame = pngFrame(await grabbing.promise);
      // Noted with each decoded picture, so the next gesture follows a device that was turned.
      if (frame) this.#isWide = frame.width > frame.height;
      // Checked again because `dispose` may have been called while the command ran.
      return this.#disposed ? undefined : frame;
    } finally {
      // An overlapping `grab` may have put its own command here, and that one must stay
      // cancellable.
      if (this.#grabbing === grabbing) this.#grabbing = undefined;
    }
  }

  async control(action: DisplayControlAction): Promise<DisplayControlOutcome | undefined> {
    if (action === 'power') return await this.#pressPower();
    const code = ANDROID_KEY_CODES[action];
    if (code === undefined) throw new Error(`An Android target has no "${action}" control`);
    await this.#shell(ADB_CAPTURE_TIMEOUT_MS, 'input', 'keyevent', String(code));
    return undefined;
  }

  async hint(): Promise<string | undefined> {
    if (this.#disposed) return undefined;
    const answer = await this.#shell(ADB_CAPTURE_TIMEOUT_MS, ANDROID_KEYGUARD_QUERY);
    return answer.includes(ANDROID_KEYGUARD) ? ANDROID_CREDENTIAL_NOTICE : undefined;
  }

  async input(gesture: DisplayInputGesture): Promise<void> {
    if (this.#disposed) throw new Error('That display session is closed');
    await this.#shell(ADB_INPUT_TIMEOUT_MS, 'input', ...(await this.#argumentsOf(gesture)));
  }

  dispose(): void {
    this.#disposed = true;
    this.#grabbing?.cancel();
  }

  async #pressPower(): Promise<DisplayControlOutcome> {
    const answer = await this.#shell(ADB_CAPTURE_TIMEOUT_MS, ANDROID_POWER_TOGGLE);
    if (answer.includes(POWER_SECURED)) return { screenLocked: false, credentialPrompt: true };
    // With neither word in the answer the device woke without asking for a credential: `{
    // screenLocked: false }`.
    return { screenLocked: answer.includes(POWER_LOCKED) };
  }

  async #argumentsOf(gesture: DisplayInputGesture): Promise<string[]> {
    switch (gesture.type) {
      case 'text':
        return ['text', escapeInputText(gesture.text)];
      case 'key':
        return ['keyevent', String(ANDROID_INPUT_KEY_CODES[gesture.key])];
      case 'tap':
        return ['tap', ...(await this.#place(gesture.x, gesture.y))];
      case 'long-press': {
        const place = await this.#place(gesture.x, gesture.y);
        // A swipe that ends where it began keeps the finger down for the whole duration.
        return ['swipe', ...place, ...place, String(LONG_PRESS_MS)];
      }
      case 'swipe': {
        const from = await this.#place(gesture.fromX, gesture.fromY);
        const to = await this.#place(gesture.toX, gesture.toY);
        // Whole milliseconds, at least 1: a duration of 0.3 rounds to 0 and is raised to 1.
        return ['swipe', ...from, ...to, String(Math.max(1, Math.round(gesture.durationMs)))];
      }
    }
  }

  async #place(x: number, y: number): Promise<[string, string]> {
    // The promise is kept, not its result, so gestures that come together share one question.
    // `#askSize` catches a failed command, so the fallback size is kept in the same way.
    this.#size ??= this.#askSize();
    const asked = await this.#size;
    // The comparison of the sides is evaluated before `!==`. If 1080x1920 was asked and the last
    // picture was wide, the sides are swapped to 1920x1080.
    const isTurned = this.#isWide !== undefined && this.#isWide !== asked.width > asked.height;
    const { width, height } = isTurned ? { width: asked.height, height: asked.width } : asked;
    // Pixels run from 0 to `side - 1`. At a width of 1920, 0.5 gives 960, and 1 gives 1920, which
    // is cut to 1919.
    const pixel = (fraction: number, side: number): string =>
      String(Math.min(Math.max(Math.round(fraction * side), 0), side - 1));
    return [pixel(x, width), pixel(y, height)];
  }

  async #askSize(): Promise<Size> {
    const answer = await this.#shell(ADB_INPUT_TIMEOUT_MS, 'wm', 'size').catch(() => '');
    return parseScreenSize(answer) ?? ANDROID_FALLBACK_SIZE;
  }

  /**
   * adb joins the words after `shell` into one line for the device's shell. That is why a whole
   * script can be passed as one word, and why typed text needs quoting.
   */
  #shell(timeoutMs: number, ...command: string[]): Promise<string> {
    return captureText(this.#adb, ['-s', this.sourceId, 'shell', ...command], timeoutMs);
  }
}

export function parseScreenSize(text: string): Size | undefined {
  // `wm size` prints both lines when the size was overridden, and the override is the one in
  // force. A missing line or a zero side moves on to the next name.
  for (const name of ['Override', 'Physical']) {
    const [, width, height] = new RegExp(`^\\s*${name} size: (\\d+)x(\\d+)`, 'm').exec(text) ?? [];
    if (Number(width) > 0 && Number(height) > 0) return { width: Number(width), height: Number(height) };
  }
  return undefined;
}

/** Quoted for the device's shell. `input` types a space for `%s`, so a real one is typed in two halves. */
export function escapeInputText(text: string): string {
  // Quotes go first, or those added for `%s` would be escaped too. `it's` becomes `'it'\''s'`, and
  // `100%sure` becomes `'100%'; input text 'sure'`.
  return `'${text.replaceAll("'", `'\\''`).replaceAll('%s', `%'; input text 's`)}'`;
}
