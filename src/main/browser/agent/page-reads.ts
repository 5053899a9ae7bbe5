/*
 * Answers questions about a page: a snapshot of its documents, a closer look at chosen elements, a
 * wait for a condition, and the console entries. The first three build a bounded request from
 * loosely typed input, run it as a script in an AgentDocument and shape the report that comes
 * back. The console needs no script, as its entries are already held by the tab. Snapshot rows and
 * query answers carry the mention of the document they came from.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf, textsIn } from '../../../lib/wire-readers.ts';
import type { View } from '../../../shell/index.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { AgentDocument, BROWSER_WAIT_MAX_TIMEOUT_MS } from './agent-document.ts';
import { REFERENCE, refSelector } from './page-requests.ts';
import { fitSnapshot, type Snapshot } from './snapshot-fitting.ts';
import { agentBoundedNumber, agentSelector, optionalText } from './tool-input.ts';

const MAX_TEXT_CHARS = 40_000;
/** Each takes a script of its own, and many a page has dozens for what it advertises. */
const MAX_READ_FRAMES = 12;
/**
 * Keeps one embedded document from using up the room of those after it.
 */
const MAX_FRAME_ELEMENTS = 150;
const MAX_FRAME_TEXT = 6_000;
const MAX_QUERY_HTML_CHARS = 20_000;
const MAX_QUERY_FIELD_CHARS = 120;
const MAX_QUERY_FIELDS = 40;
const DEFAULT_WAIT_MS = 5_000;

const NARROW =
  'The page did not fit in one answer. Pass frame with a frame number from the frames list to read that document alone, or text: false to keep only the controls.';
const SNAPSHOT_DETAIL =
  'Each element carries ref (pass it as ref to act on that element), its unique selector, live value, checked and accessibility state, and box. One drawn inside a web component carries shadow: true and a selector across the boundary ("host >>> inner"). One inside a frame carries a prefixed reference ("f2r7") that works the same way; frames names every document read, with the text of each embedded one. Floating layers (a menu, a picker list, a dialog) are listed with the reference of their container. query reads one element in full when this summary is not enough.';

/**
 * Reads the documents in turn until the allowance of elements or of documents runs out, then fits
 * the result into one answer. A document that fails is listed in frames with its error, and the
 * others are still read.
 */
export async function readSnapshot(view: View, input: UnknownRecord): Promise<UnknownRecord> {
  const interactiveOnly = input['interactiveOnly'] !== false;
  const maxElements = agentBoundedNumber(input['maxElements'], 300, 1, 1_000);
  // text: false becomes an allowance of 0 characters and overrides maxText.
  const maxText = input['text'] === false ? 0 : agentBoundedNumber(input['maxText'], 20_000, 0, MAX_TEXT_CHARS);
  const { frame: only } = input;
  const documents = typeof only === 'number' ? [AgentDocument.named(view, { frame: only })] : AgentDocument.allOf(view);
  // Starts with every document and loses each one as its turn comes, even if reading it fails.
  // What is left gives both the number already tried and the place to go on from.
  const unread = new Set(documents);
  let own: UnknownRecord = {};
  const elements: unknown[] = [];
  const frames: UnknownRecord[] = [];
  for (const document of documents) {
    const remaining = maxElements - elements.length;
    // The difference is the number of documents tried so far: with 20 in all and 8 unread it is
    // 12, and the loop ends. The page's own document counts among them.
    if (remaining === 0 || documents.length - unread.size === MAX_READ_FRAMES) break;
    unread.delete(document);
    const { index: frame, mention } = document;
    const { url, name } = document.frame;
    try {
      // With maxElements at 300, an own document that yields 200 rows leaves 100, so the first
      // frame is asked for 100 and not for its ceiling of 150.
      const report = await document.run('snapshot', {
        interactiveOnly,
        maxElements: frame ? Math.min(remaining, MAX_FRAME_ELEMENTS) : remaining,
        maxText: frame ? Math.min(maxText, MAX_FRAME_TEXT) : maxText,
      });
      if (!report) continue;
      const rows = (listOf(report, 'elements') ?? []).filter(isRecord);
      // The script was told the limit, but its report comes from the page, so the cut is made
      // again here to hold the total to maxElements.
      elements.push(...rows.slice(0, remaining).map((row) => ({ ...row, ...mention })));
      const text = textOf(report, 'text');
      const embedded = {
        url: textOf(report, 'url') ?? url,
        title: textOf(report, 'title') ?? '',
        ...(text && { text }),
        ...(report['truncated'] === true && { truncated: true }),
      };
      // The elements count is taken before that cut. Title and text are added for embedded
      // documents alone, because those of document 0 reach the snapshot through own.
      frames.push({ frame, url, name, elements: rows.length, ...(frame && embedded) });
      if (frame === 0) own = report;
    } catch (error) {
      frames.push({ frame, url, name, error: errorText(error) });
    }
  }
  // own is spread first so that the merged elements and count replace the ones in the report of
  // document 0. If that document was not read, own is empty and just these three keys remain.
  const whole: Snapshot = { ...own, count: elements.length, elements, frames };
  const { snapshot, omitted } = fitSnapshot(whole);
  // A Set keeps the order of insertion, so this is the first document that had no turn.
  const [next] = unread;
  return {
    snapshot,
    ...(omitted && { omitted, narrow: NARROW }),
    ...(next && { unread: unreadSentence(next.index, documents.length - 1) }),
    detail: SNAPSHOT_DETAIL,
  };
}

const unreadSentence = (first: number, last: number): string =>
  `This page has frames up to number ${last}, and those from ${first} on were not read. Pass frame with its number to read one.`;

export async function readQuery(view: View, input: UnknownRecord): Promise<UnknownRecord> {
  const ref = optionalText(input['ref']);
  const scope = optionalText(input['scope']);
  // A scope may be a reference or a selector. "f2r7" helps to pick the document and becomes an
  // attribute selector, while "#menu" goes to the script as it is. When ref is given too, it
  // decides the document.
  const scopeRef = scope && REFERENCE.test(scope) ? scope : undefined;
  const document = AgentDocument.named(view, { ref: ref ?? scopeRef, frame: input['frame'] });
  const answer = await document.run('query', {
    selector: ref ? agentSelector({ ref }) : optionalText(input['selector']),
    text: optionalText(input['text']),
    role: optionalText(input['role']),
    tag: optionalText(input['tag']),
    scope: scopeRef ? refSelector(scopeRef) : scope,
    pointerTargets: input['pointerTargets'] === true,
    limit: agentBoundedNumber(input['limit'], 20, 1, 500),
    maxText: agentBoundedNumber(input['maxText'], 500, 0, MAX_TEXT_CHARS),
    attributes: input['attributes'] !== false,
    properties: queryFields(input['properties']),
    style: queryFields(input['style']),
    accessibility: input['accessibility'] !== false,
    allProperties: input['allProperties'] === true,
    outerHtml: agentBoundedNumber(input['outerHtml'], 0, 0, MAX_QUERY_HTML_CHARS),
  });
  return { ...(answer ?? { found: false, count: 0, elements: [] }), ...document.mention };
}

function queryFields(value: unknown): string[] {
  const fields = textsIn(value)
    .map((field) => field.trim())
    .filter((field) => field !== '' && field.length <= MAX_QUERY_FIELD_CHARS);
  // Duplicates go after the trimming, so " color" and "color" count once, and before the cut, so
  // repeats take up none of the 40 places.
  return [...new Set(fields)].slice(0, MAX_QUERY_FIELDS);
}

/** A wait for what a click leads to goes on in the next document. */
export async function waitInPage(tab: BrowserTab, input: UnknownRecord): Promise<UnknownRecord | undefined> {
  const began = Date.now();
  const timeoutMs = agentBoundedNumber(input['timeoutMs'], DEFAULT_WAIT_MS, 0, BROWSER_WAIT_MAX_TIMEOUT_MS);
  const changed = input['changed'] === true;
  const condition = {
    selector: optionalText(input['ref']) ? agentSelector(input) : optionalText(input['selector']),
    gone: input['gone'] === true,
    visible: input['visible'] !== false,
    text: textOf(input, 'text'),
    urlIncludes: textOf(input, 'urlIncludes'),
  };
  // This one stays fixed, to tell whether the page has moved on since the wait began. The one in
  // the loop is taken again for each attempt, to tell whether the document was replaced under the
  // script.
  const firstGeneration = tab.navigationGeneration;
  for (;;) {
    const generation = tab.navigationGeneration;
    const hasChanged = changed && generation !== firstGeneration;
    // Counted from the start of the whole wait: of 5,000 ms, an attempt begun after 1,800 ms gets
    // 3,200. At 0 the condition is still put to the page one last time.
    const left = Math.max(0, timeoutMs - (Date.now() - began));
    try {
      // A new document already fulfils changed, so the other conditions are dropped and the script
      // is asked for a plain wait. The answer then gets its changed flag back below.
      const request = hasChanged ? { gone: false, visible: true, changed: false } : { ...condition, changed };
      const answer = await AgentDocument.named(tab.view, input).run('wait', { ...request, timeoutMs: left });
      return { ...answer, ...(hasChanged && { changed }), waitedMs: Date.now() - began };
    } catch (error) {
      // An error is retried only if navigation can explain it, either because the generation moved
      // during the attempt or because the view is still loading. Otherwise it goes to the caller,
      // as it does when no time is left.
      if (left === 0 || (generation === tab.navigationGeneration && !tab.view.navigation.isLoading)) throw error;
      // Without the pause, the loop would spin for as long as the load lasts.
      await pause(100);
    }
  }
}

export function readConsole({ consoleEntries }: BrowserTab, input: UnknownRecord): UnknownRecord {
  const [level, text] = [optionalText(input['level']), optionalText(input['text'])?.toLowerCase()];
  const matches = consoleEntries.filter(
    (entry) => (!level || entry.level === level) && (!text || entry.message.toLowerCase().includes(text)),
  );
  // Keeps the last matches, while count tells how many there were: 80 matches with a limit of 50
  // give count 80 and 50 entries. The lower bound of 1 matters, since slice(-0) would return them
  // all.
  const entries = matches.slice(-agentBoundedNumber(input['limit'], 50, 1, 500));
  return { count: matches.length, entries: entries.map(({ tabId: _tabId, ...entry }) => entry) };
}
