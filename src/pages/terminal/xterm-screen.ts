import { FitAddon } from '@xterm/addon-fit';
import { Terminal, type ILink, type IMarker } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { addressAlone } from '../../lib/browser/address-alone.ts';
import { keyOf } from '../../lib/key-chords.ts';
import { sentenceOf } from '../state/notices.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { followCompositions } from './compositions.ts';
import { isByTab } from '../ui/text-fields.ts';
import type { TerminalScreen, TerminalSize } from './terminals.ts';

/** What programs can ask for by name. */
const HUES = ['Black', 'Red', 'Green', 'Yellow', 'Blue', 'Magenta', 'Cyan', 'White'];
/** Shells draw their icons with these, where they are installed. */
const NERD_FONT_ICONS = "'JetBrainsMono Nerd Font Mono', 'Symbols Nerd Font Mono'";
const ADDRESS = /https?:\/\/[^\s"'<>]+[^\s"'<>.,;:!?)\]]/g;

/** A program that printed nothing for so long rests. */
const REST_MS = 400;
const MOST_HEARD_LINES = 20;
/** A shell puts words there that nobody typed: Tab, and the arrows up and down. */
const BRINGS_WORDS: readonly string[] = ['\t', '\x1b[A', '\x1b[B', '\x1bOA', '\x1bOB'];

/** A terminal of the main process on the page. */
export class XtermScreen implements TerminalScreen {
  readonly element = document.createElement('div');
  readonly #terminal = new Terminal({
    allowProposedApi: false,
    cursorBlink: false,
    scrollback: 10_000,
    minimumContrastRatio: 4.5,
    ...look(),
  });
  readonly #fit = new FitAddon();
  readonly #stops: (() => void)[];
  readonly #heard = document.createElement('div');
  #resting: ReturnType<typeof setTimeout> | undefined;
  /** Up to where was heard what programs printed. */
  #heardTo: { line: IMarker; column: number } | undefined;
  #lastTyped = '';

  constructor(
    api: PageApi,
    id: string,
    start: (size: TerminalSize) => Promise<unknown>,
    onEnd: (exitCode: number) => void,
    /** Answers whether it has shown the address; a window of its own does otherwise. */
    opens: (address: string) => boolean = () => false,
    /** What somebody entered has been answered, if only in part. */
    onAnswer: () => void = () => {},
  ) {
    const terminal = this.#terminal;
    this.element.className = 'screen';
    terminal.loadAddon(this.#fit);
    terminal.open(this.element);
    followCompositions(terminal, this.element);
    this.element.querySelector('.xterm-rows')?.removeAttribute('aria-hidden');
    this.#heard.className = 'spoken';
    this.#heard.ariaLive = 'polite';
    this.element.append(this.#heard);
    // A program may say at once what it waits for, as an address to open.
    this.#heardTo = { line: terminal.registerMarker(), column: 0 };
    terminal.onWriteParsed(() => {
      clearTimeout(this.#resting);
      this.#resting = setTimeout(() => {
        this.#tell();
        if (this.#lastTyped.endsWith('\r')) onAnswer();
      }, REST_MS);
    });
    terminal.registerLinkProvider({ provideLinks: (line, answer) => answer(linksOf(terminal, line, opens)) });
    let isPassing = false;
    this.element.addEventListener('focusin', (event) => (isPassing = isByTab(event)));
    this.element.addEventListener('click', () => (isPassing = false));
    // Whose program has ended takes no keys: Tab leads on, and all others are the window's again.
    let hasEnded = false;
    terminal.attachCustomKeyEventHandler((event) => {
      if (event.type === 'keydown') isPassing &&= ['Tab', 'Shift'].includes(event.key);
      if (!isCopyChord(event)) return !hasEnded && !isPassing && !isForWindow(event);
      event.preventDefault();
      if (event.type === 'keydown' && terminal.hasSelection())
        void navigator.clipboard.writeText(terminal.getSelection());
      return false;
    });
    const theme = new MutationObserver(() => Object.assign(terminal.options, look()));
    theme.observe(document.documentElement, { attributes: true });
    this.#stops = [
      // The process waits when the page can't follow: each piece is confirmed once it is drawn.
      api.on(`pty:data:${id}`, (text) => terminal.write(text, () => api.send('pty:ack', id, text.length))),
      api.on(`pty:exit:${id}`, (exitCode) => {
        hasEnded = true;
        terminal.write(`\r\n\x1b[2m${exitCode === 0 ? 'Ended.' : `Ended with code ${exitCode}.`}\x1b[0m\r\n`);
        onEnd(exitCode);
      }),
      () => theme.disconnect(),
    ];
    let state: 'starting' | 'running' | 'failed' = 'starting';
    // What is typed before the program is there is for it, too.
    let early: string[] = [];
    // A machine that can't be reached now may be there in a moment.
    const begin = (): void => {
      state = 'starting';
      start({ cols: terminal.cols, rows: terminal.rows }).then(
        () => {
          state = 'running';
          for (const data of early) api.send('pty:write', id, data);
          early = [];
        },
        (error: unknown) => {
          state = 'failed';
          early = [];
          terminal.write(`${sentenceOf(error)}\r\n\x1b[2mPress Enter to try again.\x1b[0m\r\n`);
        },
      );
    };
    terminal.onData((data) => {
      this.#lastTyped = data;
      if (state === 'running') api.send('pty:write', id, data);
      else if (state === 'starting') early.push(data);
      else if (data === '\r') begin();
    });
    terminal.onResize(({ cols, rows }) => api.send('pty:resize', id, cols, rows));
    requestAnimationFrame(() => {
      this.fit();
      begin();
    });
  }

  fit(): void {
    if (this.element.clientWidth) this.#fit.fit();
  }

  focus(): void {
    this.#terminal.focus();
  }

  /** For those who hear the window and are in the terminal: what was printed since the last time. */
  #tell(): void {
    const terminal = this.#terminal;
    const buffer = terminal.buffer.active;
    const { type, baseY, cursorX, cursorY } = buffer;
    const end = baseY + cursorY;
    const heard = this.#heardTo;
    // After much text that line is gone, and what is left is all new.
    const from = Math.max(0, heard?.line.line ?? 0);
    let typedTo = from;
    while (buffer.getLine(typedTo + 1)?.isWrapped) typedTo += 1;
    // What stands behind a prompt was typed, not printed, unless the shell brought it.
    const isTyped = heard && from <= end && end <= typedTo && (heard.column > 0 || cursorX === 0);
    const isBrought = isTyped && BRINGS_WORDS.includes(this.#lastTyped);
    if (!isTyped) {
      heard?.line.dispose();
      const line = type === 'normal' ? terminal.registerMarker() : undefined;
      this.#heardTo = line && { line, column: cursorX };
    }
    if (!heard || (isTyped && !isBrought) || !this.element.contains(document.activeElement)) return;
    const first = heard.column && !isBrought ? typedTo + 1 : from;
    const rows = Array.from({ length: Math.max(0, end + 1 - first) }, (_, index) =>
      buffer.getLine(first + index)?.translateToString(true, isBrought && !index ? heard.column : 0),
    );
    // The same text is heard again only as a new line.
    const told = document.createElement('p');
    told.textContent = rows.slice(-MOST_HEARD_LINES).join('\n').trim();
    if (told.textContent) this.#heard.replaceChildren(told);
  }

  dispose(): void {
    clearTimeout(this.#resting);
    for (const stop of this.#stops) stop();
    this.#terminal.dispose();
    this.element.remove();
  }
}

const isCopyChord = (event: KeyboardEvent): boolean => event.ctrlKey && event.shiftKey && keyOf(event) === 'c';

/** Chords with Ctrl and Shift, zooming and the way out belong to the window; all others to the program in the terminal. */
function isForWindow(event: KeyboardEvent): boolean {
  return event.metaKey || (event.ctrlKey && (event.shiftKey || ['j', '=', '-', '0'].includes(keyOf(event))));
}

function look() {
  const style = getComputedStyle(document.documentElement);
  const colour = (name: string): string => style.getPropertyValue(`--color-terminal-${name}`).trim();
  const size = Number(style.getPropertyValue('--text')) || 1;
  return {
    fontFamily: `"JetBrains Mono", ${NERD_FONT_ICONS}, ui-monospace, monospace`,
    fontSize: 12.5 * size,
    lineHeight: 1.25,
    theme: {
      background: colour('background'),
      foreground: colour('foreground'),
      cursor: colour('cursor'),
      cursorAccent: colour('background'),
      selectionBackground: colour('selection'),
      ...Object.fromEntries(
        HUES.flatMap((hue) => [
          [hue.toLowerCase(), colour(hue.toLowerCase())],
          [`bright${hue}`, colour(`bright-${hue.toLowerCase()}`)],
        ]),
      ),
    },
  };
}

/** Addresses are found across the lines they were broken into. */
function linksOf(terminal: Terminal, line: number, opens: (address: string) => boolean): ILink[] | undefined {
  const buffer = terminal.buffer.active;
  let first = line - 1;
  while (first > 0 && buffer.getLine(first)?.isWrapped) first -= 1;
  let text = '';
  const places: { x: number; y: number }[] = [];
  for (let at = first; at < buffer.length; at += 1) {
    const next = buffer.getLine(at);
    if (!next || (at > first && !next.isWrapped)) break;
    for (let x = 0; x < terminal.cols; x += 1) {
      const cell = next.getCell(x);
      // The second half of a wide letter.
      if (cell?.getWidth() === 0) continue;
      const letter = cell?.getChars() || ' ';
      text += letter;
      for (let unit = 0; unit < letter.length; unit += 1) places.push({ x: x + 1, y: at + 1 });
    }
  }
  return [...text.matchAll(ADDRESS)].flatMap(({ 0: found, index }) => {
    const address = addressAlone(found);
    const [start, end] = [places[index], places[index + address.length - 1]];
    const activate = () => {
      if (!opens(address)) window.open(address, '_blank', 'noreferrer');
    };
    return start && end ? [{ text: address, range: { start, end }, activate }] : [];
  });
}
