// Draws the canvas of a design from the data in its page: every screen in a frame, side by side, to be moved and enlarged.
import type { ScreenFrameState } from '../../../../lib/types/design.ts';

const WIDTH = 1_280;
const HEIGHT = 800;
const LEAST_ZOOM = 0.1;
const MOST_ZOOM = 2;
const STEP = 1.25;
const KEPT_VIEW = 'tdl-canvas-view';

type Part = keyof HTMLElementTagNameMap;

function make<Name extends Part>(
  name: Name,
  fields: Partial<HTMLElementTagNameMap[Name]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), fields);
  element.append(...children);
  return element;
}

const styles = make('link', { rel: 'stylesheet', href: '/__tdl/canvas.css' });
document.head.append(styles);
const canvas = document.querySelector<HTMLElement>('[data-tdl-canvas]');
if (canvas) draw(canvas);

function draw(main: HTMLElement): void {
  const columns = Number(main.dataset['tdlColumns']) || 2;
  main.style.setProperty('--columns', String(columns));
  for (const section of main.querySelectorAll<HTMLElement>('section')) {
    const { tdlFrame: entry, tdlTitle: title = '', tdlCaption: caption } = section.dataset;
    const name = make('h2', {}, entry === undefined ? title : make('a', { href: addressOf(entry) }, title || entry));
    section.prepend(make('header', {}, name, ...(caption ? [make('p', {}, caption)] : [])));
    section.style.setProperty('--width', `${Number(section.dataset['tdlWidth']) || WIDTH}px`);
    if (entry !== undefined) section.append(frameOf(section, entry, title));
  }
  // Until then nothing has its width.
  styles.addEventListener('load', () => installZoom(main), { once: true });
}

/** A name may hold what an address has a use for, as in `Step #2.html`. */
function addressOf(entry: string): string {
  return entry.split('/').map(encodeURIComponent).join('/');
}

/** A screen takes the pointer once it was clicked; until then wheel and drag move the canvas. */
function frameOf(section: HTMLElement, entry: string, title: string): HTMLElement {
  const state = readState(section.dataset['tdlState']);
  // Comments find their screen by it, also when others have come before.
  const id = ['screen', entry, section.dataset['tdlState']].filter(Boolean).join(' ');
  const frame = make('iframe', { id, title: title || entry, loading: 'lazy', tabIndex: -1 });
  frame.style.height = `${Number(section.dataset['tdlHeight']) || HEIGHT}px`;
  const holder = make('div', { className: 'screen' }, frame);
  if (state.click || state.focus || state.scroll) {
    holder.classList.add('arriving');
    frame.addEventListener('load', () => void reach(frame, state).finally(() => holder.classList.remove('arriving')));
  }
  frame.src = addressOf(entry) + (state.search ?? '') + (state.hash ?? '');
  holder.addEventListener('click', () => holder.classList.add('used'));
  addEventListener('pointerdown', ({ target }) => {
    if (!(target instanceof Node && holder.contains(target))) holder.classList.remove('used');
  });
  return holder;
}

function readState(text: string | undefined): Partial<ScreenFrameState> {
  try {
    return text ? (JSON.parse(text) as Partial<ScreenFrameState>) : {};
  } catch {
    return {};
  }
}

/** A control that the screen no longer has leaves the frame as it loaded. */
async function reach(
  frame: HTMLIFrameElement,
  { click, focus, scroll, wait }: Partial<ScreenFrameState>,
): Promise<void> {
  const page = frame.contentDocument;
  const find = (selector: string): HTMLElement | null => page?.querySelector<HTMLElement>(selector) ?? null;
  try {
    if (click) find(click)?.click();
    if (focus) find(focus)?.focus({ preventScroll: true });
    if (scroll) frame.contentWindow?.scrollTo(0, scroll);
  } catch {
    return;
  }
  await new Promise((resolve) => setTimeout(resolve, wait ?? 0));
}

function installZoom(main: HTMLElement): void {
  const room = document.documentElement;
  const figure = make('output');
  let zoom = 1;
  const fitting = (): number => Math.min(1, (innerWidth - 32) / (main.getBoundingClientRect().width / zoom));

  /** The point of the canvas below `at` stays where it is. */
  const set = (wanted: number, at = { x: innerWidth / 2, y: innerHeight / 2 }): void => {
    const next = Math.min(Math.max(wanted, LEAST_ZOOM), MOST_ZOOM);
    const [left, top] = [(scrollX + at.x) / zoom, (scrollY + at.y) / zoom];
    zoom = next;
    main.style.setProperty('zoom', String(zoom));
    main.style.setProperty('--zoom', String(zoom));
    figure.value = `${Math.round(zoom * 100)} %`;
    scrollTo(left * zoom - at.x, top * zoom - at.y);
  };
  const button = (label: string, text: string, run: () => void): HTMLButtonElement => {
    const made = make('button', { type: 'button', title: label, onclick: run }, text);
    made.setAttribute('aria-label', label);
    return made;
  };
  document.body.append(
    make(
      'nav',
      {},
      button('Smaller', '−', () => set(zoom / STEP)),
      figure,
      button('Larger', '+', () => set(zoom * STEP)),
      button('Fit the width', 'Fit', () => set(fitting())),
    ),
  );
  addEventListener(
    'wheel',
    (event) => {
      if (!event.ctrlKey) return;
      event.preventDefault();
      set(zoom * Math.exp(-event.deltaY / 300), event);
    },
    { passive: false },
  );
  addEventListener('pointerdown', (event) => {
    const isOnScreen = event.target instanceof Element && event.target.closest('a, nav, .used');
    if (event.button !== 0 || isOnScreen) return;
    let moved = 0;
    const move = ({ movementX, movementY }: PointerEvent): void => {
      moved += Math.abs(movementX) + Math.abs(movementY);
      room.classList.toggle('moving', moved > 4);
      scrollBy(-movementX, -movementY);
    };
    const end = (): void => {
      removeEventListener('pointermove', move);
      // The click that ends a drag is for no screen.
      if (moved > 4) addEventListener('click', (click) => click.stopPropagation(), { capture: true, once: true });
      room.classList.remove('moving');
    };
    addEventListener('pointermove', move);
    addEventListener('pointerup', end, { once: true });
  });

  // A live preview loads anew after each edit, and stays where it was.
  const kept = readView();
  set(kept?.zoom ?? fitting());
  if (kept) scrollTo(kept.x, kept.y);
  addEventListener('pagehide', () =>
    sessionStorage.setItem(KEPT_VIEW, JSON.stringify({ zoom, x: scrollX, y: scrollY })),
  );
}

function readView(): { zoom: number; x: number; y: number } | null {
  try {
    return JSON.parse(sessionStorage.getItem(KEPT_VIEW) ?? 'null') as { zoom: number; x: number; y: number } | null;
  } catch {
    return null;
  }
}
