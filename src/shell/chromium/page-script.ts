import { PAGE_ORIGIN } from './page-addresses.ts';

/** The page's way to speak to the shell; only the bridge ever holds it. */
export const BINDING = '__shellPost';

/**
 * What runs in every document of a window before the page's own code. Frames and foreign documents lose the binding
 * and get nothing else.
 */
export function pageScript(bridge: string | null, pageArguments: readonly string[]): string {
  const seed = JSON.stringify({ arguments: pageArguments, platform: process.platform });
  return `{
    const post = globalThis.${BINDING};
    delete globalThis.${BINDING};
    if (window === top && location.origin === ${JSON.stringify(PAGE_ORIGIN)}) {
      ${OBJECT_TO_CLOSING}
      ${bridge === null ? '' : `globalThis.__bridgeSeed = { post, ...${seed} };`}
    }
  }
  ${bridge ?? ''}
  ;delete globalThis.__bridgeSeed;`;
}

/** The browser asks before it closes a window whose page objects; going to another document is no closing. */
const OBJECT_TO_CLOSING = `
  let leaving = false;
  navigation.addEventListener('navigate', () => { leaving = true; setTimeout(() => { leaving = false; }); });
  addEventListener('beforeunload', event => { if (!leaving) event.preventDefault(); });`;

/** Runs in frames apart from their own scripts, and also where they may have none. */
export const FRAME_WORLD = 'frames';
export const FRAME_BINDING = '__noteInput';
const TELL_EVERY_MS = 1_000;

/** Whoever does something in a frame is told of. What moves below a pointer that rests is no sign of a person. */
export const FRAME_SCRIPT = `if (window !== top) {
  let toldAt = -Infinity;
  const tell = event => {
    const isStill = event.type === 'pointermove' && !event.movementX && !event.movementY;
    if (isStill || performance.now() - toldAt < ${TELL_EVERY_MS}) return;
    toldAt = performance.now();
    ${FRAME_BINDING}('');
  };
  for (const kind of ['keydown', 'pointerdown', 'pointermove', 'wheel'])
    addEventListener(kind, tell, { capture: true, passive: true });
}`;

/** In the page around them, as something that its listeners know. */
export const AS_IF_SCROLLED = "void dispatchEvent(new WheelEvent('wheel'))";
