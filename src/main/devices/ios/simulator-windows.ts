/*
 * Turns gestures on a device's screen into commands for a helper program that works the
 * Simulator's windows. A caller finds the window by the device's name, has the screen inside it
 * measured, and then posts gestures to that surface; menu keys need the window alone. Measurements
 * are kept by window id and used again while they are fresh and the window has not moved. Input
 * commands are preceded by one that activates the window.
 */
import type { DisplayInputGesture, DisplayInputKey } from '../../../lib/types/display.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { InputHelper } from './input-helper.ts';

/** Others may move a window at any time. */
const SURFACE_TTL_MS = 10_000;
const LONG_PRESS_MS = 650;
/** A shorter one is taken for a tap. */
const SHORTEST_DRAG_MS = 80;
/**
 * The Record type makes the compiler demand a code for each key that a gesture can name.
 */
const MAC_KEY_CODES: Readonly<Record<DisplayInputKey, number>> = {
  enter: 36,
  tab: 48,
  backspace: 51,
  escape: 53,
  left: 123,
  right: 124,
  down: 125,
  up: 126,
};

interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** One window of the Simulator. */
export interface SimulatorWindow extends Rectangle {
  /**
   * The key under which a measurement is kept; the helper is addressed by `pid` instead.
   */
  id: number;
  pid: number;
  /** Its title: the device's name. */
  name: string;
  front: boolean;
}

/** Where a device's screen lies, in points of this computer's. */
interface SimulatorSurface extends Rectangle {
  /**
   * The window as it was when measured, whose position and size are compared with a later listing.
   */
  window: SimulatorWindow;
  measuredAt: number;
}

/** Finds devices in the Simulator's windows and works them there. */
export class SimulatorWindows {
  readonly #helper: InputHelper;
  readonly #surfaces = new Map<number, SimulatorSurface>();

  constructor(helper: InputHelper) {
    this.#helper = helper;
  }

  /**
   * Tries the strictest match first: with "iPhone 16 Pro" listed before "iPhone 16", a search by
   * containment alone would take the wrong one. A lone window is accepted whatever its title; with
   * several and no match the answer is undefined.
   */
  async findSimulatorWindow(deviceName: string): Promise<SimulatorWindow | undefined> {
    const windows = await this.#list();
    return (
      // Some versions add the system's: "Phone 9 – iOS 17.2".
      windows.find(({ name }) => name.replace(/ [–—-] (?:\w+ )?[\d.]+$/, '') === deviceName) ??
      windows.find(({ name }) => name.includes(deviceName)) ??
      (windows.length === 1 ? windows[0] : undefined)
    );
  }

  async measureSimulatorSurface(window: SimulatorWindow): Promise<SimulatorSurface | undefined> {
    const known = this.#surfaces.get(window.id);
    // False without a known surface, since undefined equals no number.
    const stands = (['x', 'y', 'width', 'height'] as const).every((side) => known?.window[side] === window[side]);
    if (known && stands && Date.now() - known.measuredAt < SURFACE_TTL_MS) return known;
    // What is measured is the window in front, and the Simulator may have one for each of several devices.
    await this.#activate(window);
    const screen = await this.#readScreenFrame(window);
    // A failed measurement is not kept, so the next call tries again.
    if (!screen) return undefined;
    const surface = { window, ...screen, measuredAt: Date.now() };
    this.#surfaces.set(window.id, surface);
    return surface;
  }

  /**
   * Gesture coordinates are fractions of the screen, from 0 at the left or top to 1 at the right
   * or bottom, and are scaled here to whole points.
   */
  async postGestureToSurface(surface: SimulatorSurface, gesture: DisplayInputGesture): Promise<void> {
    const { window, x: left, y: top, width, height } = surface;
    const place = (x: number, y: number): string[] => [
      String(Math.round(left + x * width)),
      String(Math.round(top + y * height)),
    ];
    await this.#activate(window);
    switch (gesture.type) {
      case 'tap':
        await this.#run('click', ...place(gesture.x, gesture.y));
        return;
      case 'long-press':
        await this.#run('press', ...place(gesture.x, gesture.y), String(LONG_PRESS_MS));
        return;
      case 'swipe': {
        const { fromX, fromY, toX, toY, durationMs } = gesture;
        const duration = Math.max(SHORTEST_DRAG_MS, Math.round(durationMs));
        await this.#run('drag', ...place(fromX, fromY), ...place(toX, toY), String(duration));
        return;
      }
      case 'text':
        await this.#run('type', gesture.text);
        return;
      case 'key':
        await this.#run('key', String(MAC_KEY_CODES[gesture.key]));
    }
  }

  /** Presses Command, and Shift with it, and a key: an entry of the Simulator's menu. */
  async pressMenuKey(window: SimulatorWindow, code: number, shift: boolean): Promise<void> {
    await this.#activate(window);
    await this.#run('menu-key', String(code), shift ? '1' : '0');
  }

  #activate({ pid, name }: SimulatorWindow): Promise<void> {
    return this.#run('activate', String(pid), name);
  }

  /**
   * An undefined answer from the helper becomes an error, so a gesture that was not posted does
   * not pass for done. A rejection goes on to the caller as it is.
   */
  async #run(...command: string[]): Promise<void> {
    if ((await this.#helper.run(...command)) === undefined)
      throw new Error('This machine cannot post input into a window');
  }

  /**
   * Expects one JSON object per line and drops lines without a numeric id and pid. No answer at
   * all gives an empty list.
   */
  async #list(): Promise<SimulatorWindow[]> {
    const lines = (await this.#helper.run('list'))?.split('\n') ?? [];
    return lines.flatMap((line): SimulatorWindow[] => {
      const entry = parseJson(line);
      if (!isRecord(entry) || typeof entry.id !== 'number' || typeof entry.pid !== 'number') return [];
      const { id, pid, name, x, y, w, h, front } = entry;
      const [left = 0, top = 0, width = 0, height = 0] = [x, y, w, h].map((value) => Number(value ?? 0));
      return [
        {
          id,
          pid,
          name: typeof name === 'string' ? name : '',
          x: left,
          y: top,
          width,
          height,
          front: front === true,
        },
      ];
    });
  }

  /**
   * Fails softly, unlike the input commands: a helper error gives undefined, as does an answer
   * without a usable frame.
   */
  async #readScreenFrame({ pid }: SimulatorWindow): Promise<Rectangle | undefined> {
    const answer = await this.#helper.run('frame', String(pid)).catch(() => undefined);
    const line = answer?.split('\n').find((each) => each.startsWith('group\t'));
    // `group`, 20, 50, 360 and 720 between tabs become the last four as numbers; missing ones
    // become NaN and fail the check below.
    const [x = NaN, y = NaN, width = NaN, height = NaN] = line?.split('\t').slice(1, 5).map(Number) ?? [];
    return [x, y].every(Number.isFinite) && width > 0 && height > 0 ? { x, y, width, height } : undefined;
  }
}
