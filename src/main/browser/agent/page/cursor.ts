/*
 * Draws the agent's cursor into the page as a single fixed element and moves it on later calls.
 * The node is remembered in a global together with a key of its appearance, and is used again
 * while it is still in the document and looks as asked; otherwise a new one is drawn. Hiding
 * removes the node and clears that memory.
 */
import type { CursorAppearance, PageRequests } from '../page-requests.ts';
import { OWNED_ATTRIBUTE } from './dom.ts';

const HOST_ID = '__tdl-agent-cursor';
const SVG = 'http://www.w3.org/2000/svg';
const BLADE = 'M20 3 33.5 34 20 27 6.5 34Z';

const holder: typeof globalThis & { __tdlAgentCursor?: { host: HTMLElement; appearanceKey: string } | null } =
  globalThis;

export function cursor(request: PageRequests['cursor']) {
  const found = document.getElementById(HOST_ID);
  if (request.hide) {
    found?.remove();
    holder.__tdlAgentCursor = null;
    return { cursor: false };
  }
  const { x, y, appearance } = request;
  const appearanceKey = JSON.stringify(appearance);
  let mark = holder.__tdlAgentCursor;
  // On a first call the remembered host is undefined and found is null. The strict comparison
  // treats them as different, so the cursor is drawn.
  if (mark?.host !== found || mark?.appearanceKey !== appearanceKey) {
    found?.remove();
    mark = holder.__tdlAgentCursor = { host: draw(appearance), appearanceKey };
  }
  Object.assign(mark.host.style, { left: `${x}px`, top: `${y}px` });
  return { cursor: true, x, y };
}

/** Every node forgets the page's rules first, so that they can neither move nor colour it. */
function draw({ accent, stroke, scale }: CursorAppearance): HTMLElement {
  const host = Object.assign(document.createElement('div'), { id: HOST_ID, ariaHidden: 'true' });
  host.setAttribute(OWNED_ATTRIBUTE, 'cursor');
  host.style.cssText = `all: initial; display: block; position: fixed; left: 0; top: 0; width: 0; height: 0;
    z-index: 2147483647; pointer-events: none; transition: left 90ms linear, top 90ms linear`;
  const picture = host.appendChild(document.createElementNS(SVG, 'svg'));
  picture.setAttribute('viewBox', '0 0 40 40');
  // The tip of the blade lies at 20, 3 in the picture, and these offsets put it exactly on the
  // host's position. At scale 2 the picture is 80px wide and moves 40px left and 6px up.
  picture.style.cssText = `all: initial; display: block; position: absolute; overflow: visible; pointer-events: none;
    left: ${-20 * scale}px; top: ${-3 * scale}px; width: ${40 * scale}px; height: ${40 * scale}px;
    filter: drop-shadow(0 1px 2px rgb(0 0 0 / 50%))`;
  const blade = picture.appendChild(document.createElementNS(SVG, 'path'));
  blade.style.cssText = `all: initial; d: path('${BLADE}'); fill: ${accent}; stroke: ${stroke}; stroke-width: 1.6;
    stroke-linejoin: miter; pointer-events: none`;
  return (document.body ?? document.documentElement).appendChild(host);
}
