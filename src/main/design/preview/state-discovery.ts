/*
 * Loads a folder's screens in a hidden page and collects the controls that declare something they
 * could open. `ensureScreenStates` skips work already done or under way for a stamp and queues the
 * rest, so one folder is read at a time. `discover` serves the folder and walks its screens, and
 * `statesOf` runs the script in each and checks its answer. Results are kept by folder and stamp
 * in the canvas module.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import { ELEMENT_PATH_SOURCE } from '../../../lib/design/element-path.ts';
import type { DesignScreen } from '../../../lib/types/design.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { View, Web } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { withHiddenPage } from '../../browser/views/hidden-page.ts';
import type { DirectoryPreviews } from '../../core/directory-previews.ts';
import { hasScreenStates, rememberScreenStates, type DiscoveredScreenState } from '../canvas/screen-canvas.ts';
import { resolveServedEntry, servedFileUrl } from '../roots/served-folder.ts';

/**
 * Screens beyond the twelfth are left out silently.
 */
const MAX_SCREENS = 12;
/**
 * Checked between screens, not during one. A screen that starts just before 20 seconds may still
 * take its 4, so a run's screens can last about 24.
 */
const BUDGET_MS = 20_000;
const SCREEN_TIMEOUT_MS = 4_000;
const PAGE_SIZE = { width: 1_280, height: 900 };
const MAX_CLICK_LENGTH = 300;
const MAX_TITLE_LENGTH = 80;
const STATES_PER_SCREEN = 6;

interface DiscoveryRequest {
  folderAbsolute: string;
  /** Of the folder's canvas: another one means that something changed. */
  stamp: number;
  screens: readonly Pick<DesignScreen, 'entry'>[];
}

interface DiscoveryOptions {
  previews: Pick<DirectoryPreviews, 'open'>;
  web(): Promise<Pick<Web, 'session' | 'forget'>>;
}

/** Finds the controls by which screens declare that they open something. It reads pages and never clicks. */
export class ScreenStateDiscovery {
  readonly #options: DiscoveryOptions;
  /** By folder. */
  readonly #running = new Map<string, { stamp: number }>();
  /**
   * Each task hangs on the one before. A rejected link would keep all later tasks from running,
   * which is why errors are caught inside it.
   */
  #queue: Promise<void> = Promise.resolve();

  constructor(options: DiscoveryOptions) {
    this.#options = options;
  }

  /** Nobody waits: the next read of the canvas frames what was found. */
  ensureScreenStates({ folderAbsolute, stamp, screens }: DiscoveryRequest): void {
    if (screens.length === 0 || this.#running.get(folderAbsolute)?.stamp === stamp) return;
    if (hasScreenStates(folderAbsolute, stamp)) return;
    // The object's identity marks the newest task. If stamp 2 arrives while stamp 1 is being read,
    // it replaces the entry, and the end of task 1 must not remove it.
    const task = { stamp };
    this.#running.set(folderAbsolute, task);
    this.#queue = this.#queue.then(async () => {
      try {
        rememberScreenStates(folderAbsolute, stamp, await this.discover(folderAbsolute, screens));
      } catch (error) {
        Logger.dev('Design states could not be discovered:', error);
      }
      // Happens after a failure too. Nothing was remembered then, so a later call with the same
      // stamp can try again.
      if (this.#running.get(folderAbsolute) === task) this.#running.delete(folderAbsolute);
    });
  }

  /**
   * Returns what it finds without remembering it; that is left to the caller.
   */
  async discover(
    folderAbsolute: string,
    screens: readonly Pick<DesignScreen, 'entry'>[],
  ): Promise<DiscoveredScreenState[]> {
    const { url } = await this.#options.previews.open(folderAbsolute);
    return withHiddenPage(await this.#options.web(), 'design-states-discovery', PAGE_SIZE, async (view) => {
      const began = Date.now();
      const states: DiscoveredScreenState[] = [];
      for (const { entry } of screens.slice(0, MAX_SCREENS)) {
        if (Date.now() - began > BUDGET_MS) break;
        // A screen that fails or takes too long counts as one without states, and the others are
        // still read.
        states.push(...(await statesOf(view, folderAbsolute, url, entry).catch(() => [])));
      }
      return states;
    });
  }
}

async function statesOf(view: View, folder: string, baseUrl: string, entry: string): Promise<DiscoveredScreenState[]> {
  const page = resolveServedEntry(folder, entry);
  // An entry that doesn't resolve to a page has nothing to load.
  if (!page) return [];
  const read = async (): Promise<unknown> => {
    await view.navigation.load(servedFileUrl(baseUrl, page));
    return view.mainFrame.evaluate(designStatesScript());
  };
  const answer = await withTimeout(read(), SCREEN_TIMEOUT_MS, `${entry} did not load in time`);
  if (!Array.isArray(answer)) return [];
  // The answer comes from a page's own context, so each item is checked and cut to length again
  // here. Items without a usable `click` are dropped, and a title that is no text becomes null.
  return answer.flatMap((item: unknown): DiscoveredScreenState[] => {
    if (!isRecord(item) || typeof item['click'] !== 'string' || item['click'] === '') return [];
    const { title } = item;
    return [
      {
        entry,
        click: item['click'].slice(0, MAX_CLICK_LENGTH),
        title: typeof title === 'string' ? title.slice(0, MAX_TITLE_LENGTH) : null,
      },
    ];
  });
}

/** Evaluates to the controls that can be pressed, declare an overlay or a disclosure, and have not opened it yet. */
export function designStatesScript(limit = STATES_PER_SCREEN): string {
  // `\\s` is doubled because the script is itself a template text. The limit counts accepted
  // controls, not candidates, and the map keeps the first control for each path. A link with
  // `href="#menu"` qualifies, while one to `/about` needs a pressed role or a tabindex, as it
  // would lead away. The title is the first that isn't empty of `aria-label`, the labelling
  // elements, the text and `title`; if all are empty it is null.
  return `(() => {
  ${ELEMENT_PATH_SOURCE}
  const CANDIDATES = '[aria-expanded], [aria-haspopup], [aria-controls], [popover], [data-state]';
  const PRESSED_ROLES = ['button', 'menuitem', 'tab'];
  const folded = text => (text || '').replace(/\\s+/g, ' ').trim();
  const canBePressed = element => {
    const href = element.getAttribute('href');
    return (
      element.tagName === 'BUTTON' ||
      element.tagName === 'SUMMARY' ||
      (element.tagName === 'A' && (!href || href.startsWith('#'))) ||
      PRESSED_ROLES.includes(element.getAttribute('role')) ||
      (element.hasAttribute('tabindex') && element.getAttribute('tabindex') !== '-1')
    );
  };
  const titleOf = element => {
    const label = element.getAttribute('aria-label');
    if (label) return label.trim();
    const ids = (element.getAttribute('aria-labelledby') || '').split(/\\s+/).filter(Boolean);
    const named = folded(ids.map(id => document.getElementById(id)?.textContent || '').join(' '));
    return named || folded(element.textContent) || (element.getAttribute('title') || '').trim();
  };
  const states = new Map();
  for (const element of document.querySelectorAll(CANDIDATES)) {
    if (states.size >= ${limit}) break;
    if (!canBePressed(element) || element.matches(':disabled, [aria-disabled="true"], [aria-expanded="true"]')) continue;
    if (element.closest('[hidden], [inert], [aria-hidden="true"]') || !element.checkVisibility()) continue;
    const click = elementPath(element);
    if (click && !states.has(click)) states.set(click, titleOf(element).slice(0, ${MAX_TITLE_LENGTH}) || null);
  }
  return [...states].map(([click, title]) => ({ click, title }));
})()`;
}
