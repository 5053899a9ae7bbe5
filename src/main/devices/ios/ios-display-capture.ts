/*
 * Takes PNG pictures of one simulator through simctl and sends gestures and menu keys to the
 * window that shows it. Pictures and the appearance switch need only the device id; gestures, menu
 * keys and back look the window up anew on each call and throw when there is none. Disposal sets a
 * flag that grab checks on both sides of its wait, and cancels the command in progress.
 */
import type { DisplayControlAction, DisplayInputGesture } from '../../../lib/types/display.ts';
import { captureCommand, captureText, type RunningCommand } from '../capture-command.ts';
import type { CapturedFrame, DisplayCapture } from '../display-capture.ts';
import { pngFrame } from '../frames.ts';
import { listSimulators, readDeviceName, SIMCTL } from './simulators.ts';
import type { SimulatorWindow, SimulatorWindows } from './simulator-windows.ts';

const SIMCTL_TIMEOUT_MS = 10_000;
/** The keys of the Simulator's Device menu. */
const MENU_KEYS: Readonly<Partial<Record<DisplayControlAction, { code: number; shift: boolean }>>> = {
  home: { code: 4, shift: true },
  power: { code: 37, shift: false },
  'volume-up': { code: 126, shift: false },
  'volume-down': { code: 125, shift: false },
};
/** From the left edge, which is how iOS goes back. */
const BACK: DisplayInputGesture = { type: 'swipe', fromX: 0, fromY: 0.5, toX: 0.6, toY: 0.5, durationMs: 250 };

/** A booted iOS simulator: its picture from the simulator's own tool, its input through its window. */
export class IosDisplayCapture implements DisplayCapture {
  readonly kind = 'ios';
  readonly sourceId: string;
  readonly label: string;
  readonly #windows: SimulatorWindows;
  readonly #simctl: string;
  #grabbing: RunningCommand | undefined;
  #disposed = false;

  constructor(udid: string, label: string, windows: SimulatorWindows, simctl = SIMCTL) {
    this.sourceId = udid;
    this.label = label;
    this.#windows = windows;
    this.#simctl = simctl;
  }

  async grab(): Promise<CapturedFrame | undefined> {
    if (this.#disposed) return undefined;
    // Kept in a field before the wait, so that dispose can reach the running command.
    this.#grabbing = captureCommand(
      this.#simctl,
      ['simctl', 'io', this.sourceId, 'screenshot', '--type=png', '-'],
      SIMCTL_TIMEOUT_MS,
    );
    const frame = pngFrame(await this.#grabbing.promise);
    // Disposal may have come during the wait; a picture that still arrived is dropped then.
    return this.#disposed ? undefined : frame;
  }

  async input(gesture: DisplayInputGesture): Promise<void> {
    // Measured for each gesture, so no position is kept from an earlier one.
    const surface = await this.#windows.measureSimulatorSurface(await this.#window());
    if (!surface) throw new Error('The device’s screen was not found in its Simulator window. Bring that window up.');
    await this.#windows.postGestureToSurface(surface, gesture);
  }

  async control(action: DisplayControlAction): Promise<undefined> {
    // Actions without a menu key give undefined here and fall through to the branches below: home
    // finds code 4 with shift, whereas back becomes a swipe from x 0 to 0.6 at half height.
    const key = MENU_KEYS[action];
    if (key) await this.#windows.pressMenuKey(await this.#window(), key.code, key.shift);
    else if (action === 'back') await this.input(BACK);
    else if (action === 'appearance') await this.#switchAppearance();
    else throw new Error(`An iOS target has no "${action}" control`);
  }

  dispose(): void {
    this.#disposed = true;
    this.#grabbing?.cancel();
  }

  async #switchAppearance(): Promise<void> {
    const appearance = ['simctl', 'ui', this.sourceId, 'appearance'];
    const now = await captureText(this.#simctl, appearance, SIMCTL_TIMEOUT_MS);
    // The answer is trimmed because the tool's output can end in a line break. "dark" leads to
    // light, and any other answer leads to dark.
    await captureText(this.#simctl, [...appearance, now.trim() === 'dark' ? 'light' : 'dark'], SIMCTL_TIMEOUT_MS);
  }

  async #window(): Promise<SimulatorWindow> {
    // Windows are found by device name, which is read afresh by id rather than taken from the
    // label given at construction. An id that is not listed skips the window search and ends in
    // the same error as a device without a window.
    const name = readDeviceName(await listSimulators(this.#simctl), this.sourceId);
    const window = name === undefined ? undefined : await this.#windows.findSimulatorWindow(name);
    if (!window) throw new Error('No Simulator window shows this device. Open it in the Simulator.');
    return window;
  }
}
