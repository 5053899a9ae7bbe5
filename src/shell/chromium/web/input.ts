/*
 * Carries mouse, key, text and drop input to a view's page, from the person at the surface or from
 * a program. The person's keys first pass a signal whose listeners may veto them; input then goes
 * out without waiting for the page, unless something must be prepared, in which case later input
 * queues behind it and the order holds. A program's calls wait for the link and for the engine's
 * answer. Both paths write the time of the last gesture, by which the shell judges whether the
 * page is following the person.
 */
import { readKey } from '../../../lib/key-chords.ts';
import type { WordPlace } from '../../../lib/spelling/misspelled.ts';
import type { KeyAction, LayerInput, Modifiers, MouseAction, Point } from '../../../lib/windows/view-layers.ts';
import { Signal, Vetoable } from '../../signal.ts';
import type { EditCommand, ViewFrame, ViewInput, ViewKey } from '../../web/web.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { Commands } from '../devtools-protocol.ts';
import { SHELL_WORLD } from './observer-script.ts';
import type { ChromiumView } from './view.ts';

/** For this long after a key or a click, what the page does counts as the person's wish. */
const GESTURE_MS = 5_000;
/** A page that hangs takes none of them. */
const MOVES_UNDER_WAY = 8;
const MOUSE_TYPES = { move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased', wheel: 'mouseWheel' } as const;
/**
 * Pressing one of these alone does not count as a press for `pressedAt`.
 */
const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'];
/** On macOS these keys belong to a menu, which a headless browser lacks. */
const MAC_COMMANDS: Readonly<Record<string, EditCommand>> = {
  a: 'selectAll',
  c: 'copy',
  v: 'paste',
  x: 'cut',
  z: 'undo',
};

export class Input implements ViewInput {
  /** Where the person's pointer was last, from the view's corner. */
  pointer: Point = { x: 0, y: 0 };
  /**
   * On the clock of performance.now(). Before the first press, the time since then comes out as
   * infinite.
   */
  pressedAt = -Infinity;
  /** Where the last right click was. */
  clicked: ViewFrame | undefined;
  /** What it was on. */
  image: { readonly session: DevToolsSession; readonly frameId: string; readonly url: string } | undefined;
  readonly #key = new Signal<ViewKey>();
  readonly onKey = this.#key.subscribe;
  readonly #view: ChromiumView;
  #gestureAt = -Infinity;
  /**
   * Moves sent but not yet answered. A button or wheel action that pushes out a kept move can take
   * this one past the limit.
   */
  #moves = 0;
  /** Came with too many under way. Where the pointer ends must not be lost: a selection or a drag reaches to there. */
  #lastMove: MouseAction | undefined;
  /** The person's input waits here while its page or the clipboard is prepared for it. */
  #held: Promise<void> | undefined;

  constructor(view: ChromiumView) {
    this.#view = view;
    view.surface.input.subscribe((input) => this.#fromPerson(input));
  }

  /** Whether the page acts on what the person has just done, and not on a program's input or by itself. */
  get followsPerson(): boolean {
    // Both must hold: with the view shown, 4,999 ms after the gesture is still in time and 5,000
    // ms is not.
    return this.#view.surface.state === 'shown' && performance.now() - this.#gestureAt < GESTURE_MS;
  }

  mouse(action: MouseAction): Promise<void> {
    // A program's coordinates go out as they are, while the person's are first divided by the
    // zoom.
    return this.#fromProgram((session) => session.send('Input.dispatchMouseEvent', mouseEvent(action)));
  }

  key(action: KeyAction): Promise<void> {
    return this.#fromProgram((session) => session.send('Input.dispatchKeyEvent', keyEvent(action)));
  }

  insertText(text: string): Promise<void> {
    return this.#fromProgram((session) => session.send('Input.insertText', { text }));
  }

  /**
   * Counts as the person's gesture, so that a copy made by this command may reach the desktop.
   * Paste commands first bring the desktop's clipboard over, because the page pastes from the
   * session's own.
   */
  async edit(command: EditCommand): Promise<void> {
    const { session } = await this.#view.link.ready();
    this.#gestureAt = performance.now();
    if (command.startsWith('paste')) await this.fetchClipboard();
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /**
   * Runs in the frame of the last right click and does nothing if there was none. The word and its
   * replacement travel as one array argument.
   */
  async replaceWord(word: WordPlace, by: string): Promise<void> {
    await this.clicked?.evaluate(`shell.replaceWord(${JSON.stringify([word, by])})`, { world: SHELL_WORLD });
  }

  async copyImage(): Promise<void> {
    if (!this.image) return;
    const { session, frameId, url } = this.image;
    const { content, base64Encoded } = await session.send('Page.getResourceContent', { frameId, url });
    this.#view.surface.layers?.send({
      kind: 'copy',
      content: { [base64Encoded ? 'image/png' : 'text/plain']: content },
    });
  }

  /** From the desktop's clipboard into the session's. */
  async fetchClipboard(): Promise<void> {
    const content = await this.#view.surface.layers?.ask({ kind: 'clipboard' });
    if (content) await (await this.#view.session.run()).clipboard.write(content);
  }

  /** The page has copied something; it reaches the desktop only if the person had a hand in it. */
  async handOverClipboard(): Promise<void> {
    // Judged before the waits below, which could outlast the gesture's time.
    if (!this.followsPerson) return;
    const { layers } = this.#view.surface;
    layers?.send({ kind: 'copy', content: await (await this.#view.session.run()).clipboard.read() });
  }

  /** Input that raises an alert is not answered before the alert is. */
  async #fromProgram(send: (session: DevToolsSession) => Promise<unknown>): Promise<void> {
    const { link, surface, dialogs } = this.#view;
    const { session } = await link.ready();
    // What the page does next is the program's doing, so an earlier gesture of the person must not
    // vouch for it.
    this.#gestureAt = -Infinity;
    const asked = Promise.withResolvers<unknown>();
    const stop = dialogs.onOpened(asked.resolve);
    // Ends with the engine's answer or an opening dialog, whichever comes first; the dialog
    // listener is removed on failure too.
    await surface.whileAwake(() => Promise.race([send(session), asked.promise])).finally(stop);
  }

  #fromPerson(input: LayerInput): void {
    const { surface } = this.#view;
    // Comes before the veto, so no listener can keep the person in full view; the page does not
    // get this key.
    if (surface.isFull && input.kind === 'key' && input.action.key === 'Escape') return surface.leaveFull();
    if (input.kind === 'key' && !this.#allows(input.action)) return;
    // Moves and wheel turns are left out, or mere hovering would pass for a wish.
    if (input.kind !== 'mouse' || input.action.type === 'down' || input.action.type === 'up')
      this.#gestureAt = performance.now();
    if (isPress(input)) this.pressedAt = performance.now();
    const preparing = this.#preparationFor(input);
    // Anything behind held input must wait as well. If 'a' is typed right after Control+V, it
    // stays back until the clipboard is filled and so lands after the paste.
    if (!preparing && !this.#held) return this.#deliver(input);
    const held = Promise.resolve(this.#held)
      .then(preparing)
      .catch(() => {})
      .then(() => {
        // Only the last in the queue clears the field; if an earlier one did, new input could
        // overtake what still waits.
        if (this.#held === held) this.#held = undefined;
        this.#deliver(input);
      });
    this.#held = held;
  }

  /**
   * A paste needs the desktop's clipboard in the session. A wheel turn with Control is announced
   * to all frames of the view, and one that fails does not hold up the turn.
   */
  #preparationFor(input: LayerInput): (() => Promise<unknown>) | undefined {
    if (input.kind === 'key' && isPaste(input.action)) return () => this.fetchClipboard();
    if (input.kind !== 'mouse' || input.action.type !== 'wheel' || !input.action.control) return undefined;
    const expectZoom = (frame: ViewFrame) => frame.evaluate('shell.expectZoom()', { world: SHELL_WORLD });
    return () => Promise.allSettled(this.#view.frames().map(expectZoom));
  }

  #allows(action: KeyAction) {
    const { type, key, code, keyCode, control = false, shift = false, alt = false, meta = false } = action;
    const fields = { key, code, keyCode, control, shift, alt, meta, repeat: action.repeat ?? false };
    const event = Object.assign(new Vetoable(), { type: type === 'up' ? 'keyUp' : 'keyDown', ...fields } as const);
    this.#key.emit(event);
    // Read right after the emit, so a listener has to veto while it is being called.
    return !event.defaultPrevented;
  }

  #deliver(input: LayerInput): void {
    // Looked up at delivery, since held input may outlast its page; without a page the input is
    // dropped.
    const session = this.#view.link.page?.session;
    if (!session) return;
    switch (input.kind) {
      case 'mouse':
        return this.#deliverMouse(session, input.action);
      case 'key':
        return session.tell('Input.dispatchKeyEvent', keyEvent(input.action));
      case 'text':
        return session.tell('Input.insertText', { text: input.text });
      case 'compose': {
        const { text } = input;
        return session.tell('Input.imeSetComposition', {
          text,
          selectionStart: text.length,
          selectionEnd: text.length,
        });
      }
      case 'drop': {
        const items = input.text ? [{ mimeType: 'text/plain', data: input.text }] : [];
        const data = { items, files: input.files, dragOperationsMask: 1 };
        for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
          session.tell('Input.dispatchDragEvent', { type, ...this.#inPage(input.at), data });
      }
    }
  }

  #deliverMouse(session: DevToolsSession, action: MouseAction): void {
    const isMove = action.type === 'move';
    // Recorded even for a move that is kept back, so the pointer is always current.
    this.pointer = { x: action.x, y: action.y };
    if (isMove && action.x < 0 && !action.button) this.#view.targetUrl.emit('');
    const before = this.#lastMove;
    // At the limit a move replaces the one kept before; any other action takes it out and sends it
    // first. With eight under way, moves to 10 and 11 and then a release send 11 and the release.
    this.#lastMove = isMove && this.#moves >= MOVES_UNDER_WAY ? action : undefined;
    if (this.#lastMove) return;
    if (before && !isMove) this.#sendMouse(session, before);
    this.#sendMouse(session, action);
  }

  #sendMouse(session: DevToolsSession, action: MouseAction): void {
    const isMove = action.type === 'move';
    this.#moves += Number(isMove);
    // A failed send lowers the count too; otherwise failures would use up the limit for good. Each
    // answer then offers the kept move again.
    void session
      .send('Input.dispatchMouseEvent', mouseEvent({ ...action, ...this.#inPage(action) }))
      .catch(() => {})
      .then(() => {
        this.#moves -= Number(isMove);
        if (this.#lastMove) this.#deliverMouse(session, this.#lastMove);
      });
  }

  /**
   * At a zoom factor of 2, a point 100 from the view's corner is 50 in the page.
   */
  #inPage({ x, y }: Point): Point {
    return { x: x / this.#view.zoomFactor, y: y / this.#view.zoomFactor };
  }
}

/**
 * Text, composition and drops count as presses, as do button presses and keys other than
 * modifiers.
 */
function isPress(input: LayerInput): boolean {
  if (input.kind === 'mouse') return input.action.type === 'down';
  return input.kind !== 'key' || (input.action.type === 'down' && !MODIFIERS.includes(input.action.key));
}

/**
 * Control or Meta with V, or Shift+Insert without those two.
 */
function isPaste(action: KeyAction): boolean {
  const { type, key, control, meta, shift } = action;
  if (type !== 'down') return false;
  return control || meta ? letterOf(action) === 'v' : key === 'Insert' && shift === true;
}

const letterOf = ({ shift = false, ...action }: KeyAction): string => readKey({ ...action, shift }).key.toLowerCase();

/**
 * The bits are those of the DevTools protocol: Control+Shift gives 2 + 8 = 10.
 */
const modifierBits = ({ alt, control, meta, shift }: Modifiers): number =>
  (alt ? 1 : 0) | (control ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0);

function mouseEvent(action: MouseAction): Commands['Input.dispatchMouseEvent']['params'] {
  const { type, x, y, deltaX = 0, deltaY = 0 } = action;
  const presses = type === 'down' || type === 'up';
  // A press or release without details means one click of the left button; a move or wheel turn
  // means no button and no click.
  const { button = presses ? 'left' : 'none', clickCount = Number(presses) } = action;
  return { type: MOUSE_TYPES[type], x, y, button, clickCount, deltaX, deltaY, modifiers: modifierBits(action) };
}

function keyEvent(action: KeyAction): Commands['Input.dispatchKeyEvent']['params'] {
  const { type, key, code, keyCode, text, location, repeat, meta, shift } = action;
  // Meta+Z on macOS gives 'undo', which becomes 'redo' below when Shift is held. Elsewhere no
  // command is added.
  const command = process.platform === 'darwin' && meta && type === 'down' ? MAC_COMMANDS[letterOf(action)] : undefined;
  return {
    type: type === 'up' ? 'keyUp' : type === 'char' ? 'char' : text ? 'keyDown' : 'rawKeyDown',
    key,
    code,
    text,
    location,
    windowsVirtualKeyCode: keyCode,
    autoRepeat: repeat,
    modifiers: modifierBits(action),
    ...(command && { commands: [command === 'undo' && shift ? 'redo' : command] }),
  };
}
