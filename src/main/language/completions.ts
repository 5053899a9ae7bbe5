/*
 * Asks the servers of an open document what could stand at the caret and makes one short list of
 * their answers. The raw items are first tied to their server and list defaults, then narrowed to
 * what is typed, sorted and cut, and the few that are left are brought into the app's own form.
 * Each answered item carries the id of its server, by which a later request for its details finds
 * the way back to the same server.
 */
import type { IdeAnswer, IdeCompletion, IdeRequest, IdeTextEdit } from '../../lib/types/ide.ts';
import { cutText } from '../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { INTELLIGENCE_TIMEOUT_MS } from './limits.ts';
import { markupText, plainSnippet } from './markup.ts';
import { offers, providersOf, type Entry, type OpenDocument } from './open-document.ts';
import { normalizeEdits, readRange } from './text-edits.ts';

/**
 * Counted for each server after the filter, so a match at the very end of a long list is still
 * found.
 */
const MAX_READ = 5_000;
const MAX_ANSWERED = 250;
const MAX_DOCUMENTATION = 8_000;
/**
 * The number by which the language server protocol marks an insert text as a snippet.
 */
const SNIPPET = 2;

type Place = Pick<IdeRequest, 'line' | 'character' | 'triggerKind' | 'triggerCharacter'>;

/**
 * Lists of several servers are mixed before they are normalized, so each item keeps the defaults
 * of its own list.
 */
interface Offered {
  item: UnknownRecord;
  defaults: UnknownRecord;
  serverId: string;
}

/** What could stand at the caret, by all servers of the file. */
export async function completionsFor({ uri, text, entries }: OpenDocument, place: Place): Promise<IdeAnswer> {
  const { line = 0, character = 0, triggerKind = 1, triggerCharacter } = place;
  const asked = providersOf(entries, 'completionProvider');
  // The answers keep the order of the servers asked, so an index leads from an answer to its
  // server. A refusal of one does not lose the others.
  const answers = await Promise.allSettled(
    asked.map(({ session }) =>
      session.request(
        'textDocument/completion',
        {
          textDocument: { uri },
          position: { line, character },
          context: { triggerKind, ...(triggerCharacter && { triggerCharacter }) },
        },
        INTELLIGENCE_TIMEOUT_MS,
      ),
    ),
  );
  const offered = answers.map((answer, index) =>
    answer.status === 'fulfilled' ? itemsOf(answer.value, asked[index]) : [],
  );
  // The error is passed on only if every server failed. With no server to ask there is no failure,
  // and the list is empty.
  const failure = answers.find(({ status }) => status === 'rejected');
  if (failure?.status === 'rejected' && answers.every(({ status }) => status === 'rejected')) throw failure.reason;

  // A framework for style sheets offers twenty thousand, and the one that is meant may be the last.
  const isMeant = meantBy(lineAt(text, line).slice(0, character), line);
  const matching = offered.map((items) => items.filter(isMeant));
  // Decided over all servers together: one match anywhere drops the other items, and only without
  // any match are all of them kept.
  const kept = matching.some(({ length }) => length > 0) ? matching : offered;
  const sorted = kept
    .flatMap((items) => items.slice(0, MAX_READ))
    .map((each) => ({ ...each, key: sortKey(each.item) }))
    .toSorted((one, other) => order.compare(one.key, other.key));
  // With 300 sorted items, 250 are answered and the list counts as incomplete, so that further
  // typing can bring up the rest.
  return {
    completions: sorted
      .slice(0, MAX_ANSWERED)
      .map(({ item, defaults, serverId }) => normalizeCompletion(item, defaults, serverId))
      .filter((item) => item !== undefined),
    isIncomplete: sorted.length > MAX_ANSWERED || answers.some(isPartial),
  };
}

/** The item with what its server tells only of a chosen one: documentation, or the import that it needs. */
export async function resolveCompletion(entries: readonly Entry[], payload: unknown): Promise<IdeAnswer> {
  const serverId = isRecord(payload) ? payload['serverId'] : undefined;
  // The id was put in by normalizeCompletion. A payload without one goes to the first server.
  const entry = serverId === undefined ? entries[0] : entries.find(({ server }) => server.id === serverId);
  if (!entry || !offers(entry.session.capabilities, 'completionProvider')) return { completions: [] };
  const resolved = await entry.session.request('completionItem/resolve', payload, INTELLIGENCE_TIMEOUT_MS);
  const item = normalizeCompletion(resolved, {}, entry.server.id);
  return { completions: item ? [item] : [] };
}

/** Undefined for an item without a label. */
export function normalizeCompletion(
  value: unknown,
  defaults: UnknownRecord,
  serverId: string,
): IdeCompletion | undefined {
  if (!isRecord(value)) return undefined;
  const label = textOf(value['label']);
  if (!label) return undefined;
  const details = isRecord(value['labelDetails']) ? value['labelDetails'] : {};
  const labelDetail = textOf(details['detail']) ?? textOf(details['description']);
  // The item's own format goes before the default of its list.
  const isSnippet = (value['insertTextFormat'] ?? defaults['insertTextFormat']) === SNIPPET;
  // For a snippet, behindCaret counts what follows the caret: "display: $0;" becomes "display: ;"
  // with 1.
  const plain = (text: string) => (isSnippet ? plainSnippet(text) : { text, behindCaret: 0 });
  const insertText = plain(textOf(value['insertText']) ?? label);
  const edit = editOf(value, defaults);
  const edited = edit && plain(edit.newText);
  // The edit is what gets inserted if there is one, so its caret counts before that of the insert
  // text.
  const { behindCaret } = edited ?? insertText;
  const additional = normalizeEdits(value['additionalTextEdits']);
  const { kind, tags, sortText, filterText, commitCharacters } = value;
  const detail = textOf(value['detail']);
  const documentation = cutText(markupText(value['documentation']), MAX_DOCUMENTATION);
  // Fields without a usable value are left out, not set to undefined. The data goes back
  // untouched, since the server may need it to resolve the item.
  return {
    label,
    serverId,
    ...(labelDetail && { labelDetail }),
    ...(detail && { detail }),
    ...(documentation && { documentation }),
    ...(typeof kind === 'number' && { kind }),
    ...(Array.isArray(tags) && { tags: tags.filter((tag) => tag === 1) }),
    ...(typeof sortText === 'string' && { sortText }),
    ...(typeof filterText === 'string' && { filterText }),
    insertText: insertText.text,
    ...(edited && { textEdit: { ...edit, newText: edited.text } }),
    ...(behindCaret > 0 && { behindCaret }),
    ...(additional.length > 0 && { additionalTextEdits: additional }),
    ...(Array.isArray(commitCharacters) && {
      commitCharacters: commitCharacters.filter((each) => typeof each === 'string'),
    }),
    ...('data' in value && { data: value['data'] }),
  };
}

/**
 * Shared by all comparisons, as making a collator is costly.
 */
const order = new Intl.Collator();

function isPartial(answer: PromiseSettledResult<unknown>): boolean {
  return answer.status === 'fulfilled' && isRecord(answer.value) && answer.value['isIncomplete'] === true;
}

/**
 * A server may answer with a bare array, with a list that has items and defaults, or with null,
 * which gives no items.
 */
function itemsOf(answer: unknown, entry: Entry | undefined): Offered[] {
  const list: unknown = isRecord(answer) ? answer['items'] : answer;
  const defaults = isRecord(answer) && isRecord(answer['itemDefaults']) ? answer['itemDefaults'] : {};
  const serverId = entry?.server.id ?? '';
  return Array.isArray(list) ? list.filter(isRecord).map((item) => ({ item, defaults, serverId })) : [];
}

/** Whether an item goes on with what is typed: with the text that it replaces, or else the word before the caret. */
function meantBy(before: string, line: number): (offered: Offered) => boolean {
  const typed = before.toLowerCase();
  // After "foo.gr" this is "gr". After "foo." it is empty, and every name begins with that.
  const word = /[\w$]*$/.exec(typed)?.[0] ?? '';
  return ({ item, defaults }) => {
    // With "a.gr" typed, a range that starts at 1 is compared by ".gr", one that starts at 2 by
    // "gr".
    const start = rangeOf(item, defaults)?.start;
    const name = textOf(item['filterText']) ?? textOf(item['label']) ?? '';
    return name.toLowerCase().startsWith(start?.line === line ? typed.slice(start.character) : word);
  };
}

function editOf(item: UnknownRecord, defaults: UnknownRecord): IdeTextEdit | undefined {
  const range = rangeOf(item, defaults);
  const newText = isRecord(item['textEdit']) ? item['textEdit']['newText'] : undefined;
  return range && typeof newText === 'string' ? { range, newText } : undefined;
}

/** Of an edit with two ranges, the one that leaves the text behind the caret. */
function rangeOf({ textEdit }: UnknownRecord, { editRange }: UnknownRecord): IdeTextEdit['range'] | undefined {
  // Three forms are read: an edit with a range, one with insert and replace ranges, and a bare
  // range.
  const [own, general] = [textEdit, editRange].map((each) =>
    isRecord(each) ? readRange(each['range'] ?? each['insert'] ?? each) : undefined,
  );
  return own ?? general;
}

const sortKey = (item: UnknownRecord): string => textOf(item['sortText']) ?? textOf(item['label']) ?? '';

/**
 * An empty string counts as missing, so that the fallbacks after it are tried.
 */
const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);

function lineAt(text: string, line: number): string {
  let start = 0;
  for (let skipped = 0; skipped < line; skipped += 1) {
    // A missing line break gives -1 and thus a start of 0, which means that the text has no such
    // line.
    start = text.indexOf('\n', start) + 1;
    if (start === 0) return '';
  }
  const end = text.indexOf('\n', start);
  return text.slice(start, end === -1 ? undefined : end);
}
