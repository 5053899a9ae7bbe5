/*
 * Reads the motion style of one element from a screen's source, tries a new motion in the browser
 * and writes it into the file. A read returns a revision, the hash of the whole source, and
 * preview and apply demand that same revision, so neither works from a text the caller hasn't
 * seen. Apply runs in a queue for each file and records a checkpoint before and after its write.
 * Preview and inspect leave the file alone and run in a page of the thread, in the tab already
 * open on it or in one opened for this.
 */
import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import { samePageUrl } from '../../../lib/browser/addresses.ts';
import { browserContextKey } from '../../../lib/browser/partitions.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { authoredMotionCss, motionTargetId, validateAuthoredMotion } from '../../../lib/design/motion.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { readPlainFile } from '../../base/read-plain-file.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BrowserService } from '../../browser/browser-service.ts';
import { runDesignJob } from '../design-jobs.ts';
import { motionBlockStart } from '../review/motion-target.ts';
import { findScreenFile, type ScreenFile } from '../roots/screen-file.ts';
import { servedFileUrl } from '../roots/served-folder.ts';
import type { WorkPlaces } from '../roots/work-places.ts';
import { openDesignPreview, type DesignPreviewDependencies } from './design-preview.ts';
import type { DesignOperationContext } from './operation-context.ts';

const MAX_SAMPLE_MS = 2_000;
const DEFAULT_SAMPLE_MS = 250;
/**
 * Counted in bytes of the file, before it is decoded.
 */
const MAX_SOURCE_BYTES = 512 * 1024;

export interface MotionCheckpoint {
  directory: string;
  entry: string;
  label: string;
}

interface DesignMotionOptions extends Omit<DesignPreviewDependencies, 'targets'> {
  places: Pick<WorkPlaces, 'find'>;
  defaultRoot(projectId: string): string;
  /** Records the screen as it is, so that the change can be undone. */
  checkpoint(context: DesignOperationContext, checkpoint: MotionCheckpoint): Promise<unknown>;
}

/**
 * Taken from the browser's own method, so that the two can't drift apart.
 */
type InPage = Parameters<BrowserService['design']['surfaces']['inspectDesignMotion']>[2];

/** Reads, tries and writes the motion of one element of a screen. */
export class DesignMotionService {
  readonly #options: DesignMotionOptions;
  /** By file: of two edits the second one must see the first. */
  readonly #writes = new KeyedQueue();

  constructor(options: DesignMotionOptions) {
    this.#options = options;
  }

  async read(input: UnknownRecord, context: DesignOperationContext): Promise<object> {
    const screen = await this.#screen(input, context);
    const targetId = motionTargetId(input['targetId']);
    const source = await readScreen(screen);
    // styleRange is null while the element has no motion block yet, and the style returned is then
    // null as well.
    const { styleRange } = await runDesignJob('motionTarget', { source, id: targetId });
    const block = styleRange && source.slice(styleRange.start, styleRange.end);
    // The style is what lies between the tags: the known opening is cut off by its length, the
    // closing tag by the pattern. The revision covers the whole file, so an edit anywhere in it
    // makes the revision stale.
    return {
      directory: screen.place.display,
      entry: screen.entry,
      targetId,
      revision: revisionOf(source),
      style: block && block.slice(motionBlockStart(targetId).length).replace(/<\/style\s*>$/i, ''),
    };
  }

  /** In the thread's browser alone, until the page loads again. */
  async preview(input: UnknownRecord, context: DesignOperationContext): Promise<unknown> {
    const screen = await this.#screen(input, context);
    const targetId = motionTargetId(input['targetId']);
    const motion = validateAuthoredMotion(input['motion']);
    const source = await readScreen(screen);
    requireRevision(source, input['revision']);
    // Only its failure matters here: a target the job rejects ends the preview before the page is
    // touched.
    await runDesignJob('motionTarget', { source, id: targetId });
    return this.#inPage(screen, context, { targetId, motion, sampleMs: 0 });
  }

  async apply(input: UnknownRecord, context: DesignOperationContext): Promise<object> {
    const screen = await this.#screen(input, context);
    const targetId = motionTargetId(input['targetId']);
    // Made before the queue is entered, so a motion that isn't valid neither waits nor leaves a
    // checkpoint.
    const css = authoredMotionCss(targetId, validateAuthoredMotion(input['motion']));
    return this.#writes.run(screen.path, async () => {
      // Read inside the queue. Read before it, the source could lack what an earlier edit has
      // written meanwhile, and that edit would be overwritten.
      const source = await readScreen(screen);
      // Of two edits made from the same revision the second one ends here, before its checkpoint,
      // since the first has changed the hash.
      requireRevision(source, input['revision']);
      const { styleRange } = await runDesignJob('motionTarget', { source, id: targetId });
      const step = { directory: screen.place.display, entry: screen.entry };
      await this.#options.checkpoint(context, { ...step, label: `Before the motion of ${targetId}` });
      const changed = withMotion(source, styleRange, `${motionBlockStart(targetId)}${css}</style>`);
      // The checkpoint took its time, in which somebody may have written the screen.
      requireRevision(await readScreen(screen), input['revision']);
      // The range was found in the source read above. It still fits because the check just before
      // showed the file to be the same.
      await replaceFile(screen.path, changed);
      await this.#options.checkpoint(context, { ...step, label: `Motion of ${targetId}` });
      // The new revision is that of the text just written, so the caller can go on to a further
      // edit without reading again.
      return { ...step, targetId, revision: revisionOf(changed) };
    });
  }

  async inspect(input: UnknownRecord, context: DesignOperationContext): Promise<unknown> {
    const { sampleMs = DEFAULT_SAMPLE_MS } = input;
    // The default stands in only for a missing value, so null is refused. Written as a negated
    // range, the check also refuses NaN, for which each comparison is false.
    if (typeof sampleMs !== 'number' || !(sampleMs >= 0 && sampleMs <= MAX_SAMPLE_MS))
      throw new TypeError(`sampleMs must be a number from 0 to ${MAX_SAMPLE_MS}`);
    return this.#inPage(await this.#screen(input, context), context, { sampleMs });
  }

  #screen(input: UnknownRecord, context: DesignOperationContext): Promise<ScreenFile> {
    return findScreenFile(this.#options.places, context, 'design', input);
  }

  async #inPage({ place, page }: ScreenFile, context: DesignOperationContext, script: InPage): Promise<unknown> {
    const { projectId, threadId } = context;
    const browser = await this.#options.browser();
    if (!browser) throw new Error('There is no window to show this page in');
    const { surfaces } = browser.design;
    // The preview is opened first even if a tab already shows the page, because its address is
    // needed for the comparison.
    const url = servedFileUrl((await this.#options.previews.open(place.absolute)).url, page);
    const shown = browser.tabs.get(browser.agentTabs.agentTabIds.get(browserContextKey(projectId, threadId)) ?? '');
    // Loaded anew it would lose what the agent has opened in it.
    if (shown && samePageUrl(shown.view.navigation.url, url))
      return surfaces.inspectDesignMotion(shown.tabId, shown.view.navigation.url, script);
    // Opened in the background and without being revealed, so that trying a motion doesn't bring
    // the tab forward.
    const preview = await openDesignPreview(this.#options, {
      projectId,
      threadId,
      projectPath: place.root.path,
      directory: place.relative,
      display: place.display,
      defaultRoot: this.#options.defaultRoot(projectId),
      entry: page.requested,
      tab: 'thread',
      attention: 'background',
      reveal: false,
    });
    if (preview.tabId === null) throw new Error('There is no window to show this page in');
    // Until the page has loaded, the element to be looked at may not exist in it.
    await surfaces.waitForTabLoad(preview.tabId);
    return surfaces.inspectDesignMotion(preview.tabId, preview.url, script);
  }
}

const revisionOf = (source: string): string => createHash('sha256').update(source).digest('hex');

/**
 * The revision comes unchecked from the input. One that is missing or no string equals no hash and
 * is refused like an old one.
 */
function requireRevision(source: string, revision: unknown): void {
  if (revisionOf(source) !== revision)
    throw new Error('The screen has changed since it was read. Read its motion again and use that revision.');
}

async function readScreen({ path, entry }: ScreenFile): Promise<string> {
  const source = await readPlainFile(path);
  // This is still a Buffer, so the length is in bytes: a letter such as é counts as two.
  if (source.length > MAX_SOURCE_BYTES) throw new Error(`${entry} is larger than 512 KiB`);
  // Written back it would have lost its letters.
  if (!isUtf8(source)) throw new Error(`${entry} must be UTF-8 text`);
  return source.toString('utf8');
}

/** In place of the former block, else where the page's own styles can't come after it. */
function withMotion(source: string, range: { start: number; end: number } | null, block: string): string {
  // Nothing is added around the block here, so a motion applied again and again doesn't make the
  // file grow by blank lines.
  if (range) return source.slice(0, range.start) + block + source.slice(range.end);
  // The first closing head tag counts, in any case of letters. With a block B, "<head></head><p>"
  // becomes "<head>B\n</head><p>".
  const end = source.search(/<\/head\s*>/i);
  // Without a closing head tag the search gives -1, and the block goes to the end of the source.
  return end < 0 ? `${source}${block}\n` : `${source.slice(0, end)}${block}\n${source.slice(end)}`;
}
