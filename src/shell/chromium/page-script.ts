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
