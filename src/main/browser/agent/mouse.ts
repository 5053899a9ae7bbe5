/*
 * Sends pointer events to one view and remembers between calls where the pointer last moved and
 * which button is down. send turns a request into one or more events, drag is built from several
 * sends, and both end in #send, which updates that state before it delivers. Calls on one instance
 * should therefore run one after another, since each relies on the state left by the last.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { MouseAction, MouseButton, Point } from '../../../lib/windows/view-layers.ts';
import type { View } from '../../../shell/index.ts';
import { deliver, held, type Modifier } from './keyboard.ts';

const MAX_DRAG_STEPS = 40;
const DRAG_STEP_MS = 12;
const DRAG_STEP_PIXELS = 24;

export const MOUSE_ACTIONS = ['move', 'hover', 'down', 'up', 'click', 'wheel'] as const;

export interface MouseRequest extends Point {
  action: (typeof MOUSE_ACTIONS)[number];
  button?: MouseButton;
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
  modifiers?: readonly Modifier[];
}

/** An agent's pointer on one page. It travels to a press as a hand would. */
export class AgentMouse {
  readonly #view: View;
  #last: Point | undefined;
  /** Without it a move between press and release would drag nothing. */
  #pressed: MouseButton | undefined;

  constructor(view: View) {
    this.#view = view;
  }

  async send({ action, x, y, button = 'left', clickCount = 1, deltaX, deltaY, modifiers = [] }: MouseRequest) {
    const at = { x: Math.round(x), y: Math.round(y), ...held(modifiers) };
    if (action === 'wheel') return this.#send({ ...at, type: 'wheel', deltaX, deltaY });
    if (action === 'up') return this.#send({ ...at, type: 'up', button, clickCount });
    const last = this.#last;
    const presses = action === 'down' || action === 'click';
    // From (0, 0) to a press at (100, 40), moves to (50, 20) and then (100, 40) come before the
    // down. A first press has no last point and gets the second move only.
    if (presses && last && (last.x !== at.x || last.y !== at.y))
      await this.#send({ ...at, ...between(last, at, 0.5), type: 'move' });
    await this.#send({ ...at, type: 'move' });
    if (action === 'down') return this.#send({ ...at, type: 'down', button, clickCount });
    // A clickCount of 2 sends down 1, up 1, down 2, up 2, the sequence of a double click. For move
    // and hover, presses is false and nothing follows the move.
    for (let count = 1; presses && count <= clickCount; count += 1) {
      await this.#send({ ...at, type: 'down', button, clickCount: count });
      await this.#send({ ...at, type: 'up', button, clickCount: count });
    }
  }

  async drag(from: Point, findEnd: () => Promise<Point>, modifiers: readonly Modifier[]) {
    await this.send({ action: 'down', x: from.x, y: from.y, modifiers });
    try {
      // The end is looked up after the press, so a layout that changes when the drag begins is
      // measured as it then stands.
      const to = await findEnd();
      const length = Math.hypot(to.x - from.x, to.y - from.y);
      // A drag of 240 pixels takes 10 + 2 = 12 steps, and one of no length still takes 2. From 900
      // pixels on, the cap of 40 makes the steps longer instead.
      const steps = Math.min(Math.round(length / DRAG_STEP_PIXELS) + 2, MAX_DRAG_STEPS);
      for (let step = 1; step <= steps; step += 1) {
        await this.send({ action: 'move', ...between(from, to, step / steps), modifiers });
        await pause(DRAG_STEP_MS);
      }
      return { steps, to };
    } finally {
      // The release is attempted even if findEnd or a move throws, at the last point reached, so
      // that the button is not left held down.
      const { x, y } = this.#last ?? from;
      await this.send({ action: 'up', x, y, modifiers });
    }
  }

  #send(action: MouseAction): Promise<void> {
    if (action.type === 'move') this.#last = action;
    if (action.type === 'down' || action.type === 'up')
      this.#pressed = action.type === 'up' ? undefined : action.button;
    const dragged = action.type === 'move' && this.#pressed && { button: this.#pressed };
    return deliver(this.#view, () => this.#view.input.mouse({ ...action, ...dragged }));
  }
}

const between = (from: Point, to: Point, share: number): Point => ({
  x: Math.round(from.x + (to.x - from.x) * share),
  y: Math.round(from.y + (to.y - from.y) * share),
});
