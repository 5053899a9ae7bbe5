/*
 * Keeps a bounded list of automatic answers in one JSON document and lets callers list, add,
 * dismiss and forget them. Changes go through the JSON store's update, whose callback gets the
 * present document and returns a new one, or undefined when nothing is to change. Both changed
 * lists and lists read from the file pass through documentOf, which applies the limit.
 */
import type { AutoAnswer } from '../../../lib/types/auto-answer.ts';
import { isRecord } from '../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

const MAX_ENTRIES = 100;
const KINDS = ['question', 'secret', 'image-descriptor', 'scope-confirmation', 'permission'];
const OUTCOMES = ['auto-answered', 'expired', 'ignored'];

interface AutoAnswerDocument {
  version: 1;
  items: AutoAnswer[];
}

/** What the app decided because nobody answered in time, for the user to look through later. */
export class AutoAnswerStore {
  readonly #store: JsonStore<AutoAnswerDocument>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'attention/auto-answers.json',
      empty: () => ({ version: 1, items: [] }),
      parse: readDocument,
      damaged: 'aside',
    });
  }

  /** The latest first, dismissed ones included. */
  async list(): Promise<AutoAnswer[]> {
    return (await this.#store.read()).items.toSorted((a, b) => b.at - a.at);
  }

  /** A card that is there already stays as it is, dismissed or not. */
  async record(item: AutoAnswer): Promise<void> {
    // The id is looked up inside the update, on the document being changed, so a card reported
    // twice is found. In a list full of unread cards, a new one that is older than the rest is
    // itself the one to go.
    await this.#store.update(({ items }) =>
      items.some(({ id }) => id === item.id) ? undefined : documentOf([...items, item]),
    );
  }

  /** Answers how many the user had not dismissed before. */
  async dismiss(isSeen: (item: AutoAnswer) => boolean): Promise<number> {
    const now = Date.now();
    let count = 0;
    await this.#store.update(({ items }) => {
      // The set holds the item objects themselves, so the map below has to run over the same
      // array. Cards dismissed earlier are left out: they keep their first dismissedAt and are not
      // counted again.
      const seen = new Set(items.filter((item) => item.dismissedAt === undefined && isSeen(item)));
      count = seen.size;
      if (count === 0) return undefined;
      return documentOf(items.map((item) => (seen.has(item) ? { ...item, dismissedAt: now } : item)));
    });
    return count;
  }

  /** Its conversation is deleted, and with it what was asked there. Answers whether there was any. */
  async forgetThread(threadId: string): Promise<boolean> {
    let isChanged = false;
    await this.#store.update(({ items }) => {
      const kept = items.filter((item) => item.threadId !== threadId);
      isChanged = kept.length < items.length;
      return isChanged ? documentOf(kept) : undefined;
    });
    return isChanged;
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }
}

/** Dismissed items make room before unread ones, and old ones before new ones. */
function documentOf(items: AutoAnswer[]): AutoAnswerDocument {
  // Dismissed cards sort as 0 before unread ones as 1, then by age. With 102 cards, one of them
  // dismissed, that one and the oldest unread are cut; with 100 or fewer the slice is empty. The
  // filter below keeps the rest in their stored order.
  const evicted = items
    .toSorted((a, b) => Number(a.dismissedAt === undefined) - Number(b.dismissedAt === undefined) || a.at - b.at)
    .slice(0, Math.max(0, items.length - MAX_ENTRIES));
  return { version: 1, items: items.filter((item) => !evicted.includes(item)) };
}

function readDocument(value: unknown): AutoAnswerDocument {
  if (!isRecord(value)) throw new TypeError('This is no list of answers');
  // A record without an items array reads as an empty list, while a value that is no record
  // throws.
  const items = Array.isArray(value['items']) ? value['items'].filter(isAutoAnswer) : [];
  // For a repeated id the Map keeps the last card, at the place of the first.
  return documentOf([...new Map(items.map((item) => [item.id, item])).values()]);
}

/**
 * One bad entry rejects the whole card, but an empty list of entries passes.
 */
function isAutoAnswer(value: unknown): value is AutoAnswer {
  if (!isRecord(value)) return false;
  const { id, projectId, threadId, kind, outcome, taskId, assistantId, at, entries, dismissedAt } = value;
  return (
    [id, projectId, threadId].every((text) => typeof text === 'string') &&
    KINDS.some((known) => known === kind) &&
    OUTCOMES.some((known) => known === outcome) &&
    [taskId, assistantId].every((text) => text === undefined || typeof text === 'string') &&
    typeof at === 'number' &&
    (dismissedAt === undefined || typeof dismissedAt === 'number') &&
    Array.isArray(entries) &&
    entries.every(isEntry)
  );
}

/**
 * The picked field has to be present: null passes, undefined does not. A header may be absent.
 */
function isEntry(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { prompt, header, options, picked } = value;
  return (
    typeof prompt === 'string' &&
    (header === undefined || typeof header === 'string') &&
    Array.isArray(options) &&
    options.every((option) => typeof option === 'string') &&
    (picked === null || typeof picked === 'string')
  );
}
