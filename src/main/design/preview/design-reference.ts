/*
 * Loads a web page in a hidden view and measures its colours, fonts, components and logos by a
 * script that runs inside the page. The address is checked first, then a flag admits one
 * measurement at a time, and a timeout covers loading and measuring together. The script's answer
 * goes back to the caller as it is, typed `unknown`.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import type { Web } from '../../../shell/index.ts';
import { withHiddenPage } from '../../browser/views/hidden-page.ts';

const MAX_URL_LENGTH = 4_096;
const TIMEOUT_MS = 30_000;
/**
 * Also sets the cap on a colour's weight in the script: 1,440 × 900 = 1,296,000.
 */
const PAGE_SIZE = { width: 1_440, height: 900 };

/** Measures how a public page looks, in a session that knows nothing of the user. */
export class DesignReferences {
  readonly #web: () => Promise<Pick<Web, 'session' | 'forget'>>;
  readonly #timeoutMs: number;
  /**
   * A second call during a measurement is refused, not queued.
   */
  #extracting = false;

  constructor(web: () => Promise<Pick<Web, 'session' | 'forget'>>, timeoutMs = TIMEOUT_MS) {
    this.#web = web;
    this.#timeoutMs = timeoutMs;
  }

  /**
   * Text that is no address at all fails in `new URL` with a TypeError of its own.
   */
  async extractDesignReference(address: unknown): Promise<unknown> {
    if (typeof address !== 'string' || address.length > MAX_URL_LENGTH)
      throw new TypeError('Reference URL is required');
    const url = new URL(address);
    if (!isWeb(url.href) || url.username !== '' || url.password !== '')
      throw new TypeError('Reference must be an HTTP or HTTPS URL without credentials');
    // No `await` lies between this check and setting the flag, so two calls can't both get
    // through.
    if (this.#extracting) throw new Error('Another reference measurement is running');
    this.#extracting = true;
    try {
      return await withHiddenPage(await this.#web(), 'design-reference', PAGE_SIZE, (view) => {
        // The check above saw just the first address. A page can send its main frame on to another
        // scheme, such as `file:`, and that is prevented here. The handler has to be in place
        // before `load`.
        view.navigation.onRequest((request) => {
          if (request.frame === view.mainFrame && !isWeb(request.url)) request.preventDefault();
        });
        const measure = async (): Promise<unknown> => {
          await view.navigation.load(url.href);
          return view.mainFrame.evaluate(MEASUREMENT);
        };
        return withTimeout(measure(), this.#timeoutMs, 'Reference measurement timed out');
      });
    } finally {
      // Runs on success, error and timeout alike; without it one failure would block every later
      // measurement.
      this.#extracting = false;
    }
  }
}

const isWeb = (address: string): boolean => /^https?:/i.test(address);

/**
 * Runs in the page, so it can use nothing from this module except what is written into the text.
 * It visits at most 2,400 elements and measures at most 240 that have a size. Colours are weighted
 * by box area: a box of 2,000 × 1,000 adds 1,296,000, not 2,000,000. Nested boxes of one colour
 * each add theirs, so weights rank colours and are no share of the page.
 */
const MEASUREMENT = `(() => {
  const VISITED = 2400, MEASURED = 240, COMPONENTS = 20, LOGOS = 6, LISTED = 12;
  const AREA = ${PAGE_SIZE.width * PAGE_SIZE.height};
  const MEASURED_TAGS = new Set(['HEADER', 'NAV', 'MAIN', 'H1', 'H2', 'H3', 'P', 'A', 'BUTTON', 'INPUT', 'SECTION', 'ARTICLE']);
  const COMPONENT_TAGS = new Set(['BUTTON', 'INPUT', 'NAV', 'H1', 'H2']);
  const weights = new Map(), fonts = new Map(), components = [], logos = [];
  const add = (map, key, amount) => map.set(key, (map.get(key) || 0) + amount);
  const top = map => [...map].sort((a, b) => b[1] - a[1]).slice(0, LISTED);
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_ELEMENT);
  let measured = 0;
  for (let visited = 0; visited < VISITED && walker.nextNode(); visited += 1) {
    const element = walker.currentNode;
    const tag = element.tagName;
    if (tag === 'IMG' && logos.length < LOGOS && (element.closest('header, nav') || /logo/i.test(element.alt)))
      logos.push({ src: element.currentSrc, alt: element.alt });
    if (!MEASURED_TAGS.has(tag) || measured >= MEASURED) continue;
    const box = element.getBoundingClientRect();
    if (box.width === 0 || box.height === 0) continue;
    measured += 1;
    const style = getComputedStyle(element);
    for (const color of [style.color, style.backgroundColor, style.borderColor])
      if (color !== 'rgba(0, 0, 0, 0)' && color !== 'transparent') add(weights, color, Math.min(AREA, box.width * box.height));
    add(fonts, [style.fontFamily, style.fontSize, style.fontWeight, style.lineHeight].join('|'), 1);
    if (COMPONENT_TAGS.has(tag) && components.length < COMPONENTS)
      components.push({
        tag: tag.toLowerCase(),
        text: (element.textContent || '').trim().slice(0, 120),
        font: style.fontFamily,
        fontSize: style.fontSize,
        weight: style.fontWeight,
        padding: style.padding,
        gap: style.gap,
        radius: style.borderRadius,
        color: style.color,
        background: style.backgroundColor,
      });
  }
  return {
    url: location.href,
    title: document.title,
    viewport: { width: innerWidth, height: innerHeight },
    palette: top(weights).map(([color, weight]) => ({ color, weight })),
    typography: top(fonts).map(([font, count]) => ({ font, count })),
    components,
    logos,
  };
})()`;
