import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { GitHubPage } from '../../lib/types/source-control/github.ts';
import { sentenceOf } from '../state/notices.ts';
import { type Store, useStore } from '../state/store.ts';

/** GitHub counts requests by the hour. */
export const AT_REST_MS = 120_000;
export const UNDER_WAY_MS = 15_000;

export interface Reading<Value> {
  /** The last that was read, which stays beside a later failure. */
  value?: Value;
  failure?: string;
}

interface ReadingOptions<Value> {
  /** Reads again when it changes. */
  changes: Store<number>;
  /** Reads again after so long, while the window is seen, and whenever the connection is back. */
  againMs?: (value: Value | undefined) => number;
  /** Reads again without forgetting the last value. */
  version?: unknown;
}

/** What GitHub says about something, kept fresh. A new key starts from nothing. */
export function useReading<Value>(
  key: string,
  read: () => Promise<Value>,
  { changes, againMs = () => AT_REST_MS, version }: ReadingOptions<Value>,
): Reading<Value> {
  const [state, setState] = useState<Reading<Value> & { key: string }>({ key });
  const [round, setRound] = useState(0);
  const changed = useStore(changes);
  const isReading = useRef(false);
  const start = useEffectEvent(read);
  const pause = useEffectEvent(() => againMs(state.value));
  useEffect(() => {
    let current = true;
    const show = (next: (last: Reading<Value> & { key: string }) => Reading<Value>) => {
      if (!current) return;
      isReading.current = false;
      setState((last) => ({ ...next(last), key }));
    };
    isReading.current = true;
    start().then(
      (value) => show(() => ({ value })),
      (error: unknown) => show((last) => ({ ...(last.key === key && last), failure: sentenceOf(error) })),
    );
    return () => {
      current = false;
    };
  }, [key, version, changed, round]);
  useEffect(() => {
    let isDue = false;
    const again = () => {
      isDue = document.hidden;
      if (!isDue) setRound((count) => count + 1);
    };
    const whenSeen = () => isDue && again();
    // The next reading would take the place of one that is slow to come, which then nobody ever sees.
    const timer = setInterval(() => isReading.current || again(), pause());
    document.addEventListener('visibilitychange', whenSeen);
    addEventListener('online', again);
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', whenSeen);
      removeEventListener('online', again);
    };
  }, [state]);
  return state.key === key ? state : {};
}

export interface Listing<Item> {
  /** Undefined until the first page is there. */
  items: Item[] | undefined;
  failure: string | undefined;
  /** Absent at the list's end. */
  more: (() => void) | undefined;
}

/** An empty page may only say why it could not be read. */
export function readable<Item>(page: GitHubPage<Item>): GitHubPage<Item> {
  const failure = page.accessError ?? page.transientError;
  if (failure) throw new Error(failure);
  return page;
}

/** A list that GitHub tells page by page. Reading it again reads all pages that are shown. */
export function useListing<Item>(
  key: string,
  readPage: (page: number, cursor: string | null) => Promise<GitHubPage<Item>>,
  idOf: (item: Item) => string | number,
  options: ReadingOptions<{ items: Item[] }>,
): Listing<Item> {
  const [wanted, setWanted] = useState({ key, pages: 1 });
  const pages = wanted.key === key ? wanted.pages : 1;
  const readAll = async () => {
    // What is added meanwhile pushes rows onto the next page.
    const items = new Map<string | number, Item>();
    let cursor: string | null = null;
    for (let number = 1; ; number += 1) {
      const page: GitHubPage<Item> = readable(await readPage(number, cursor));
      for (const item of page.items) items.set(idOf(item), item);
      if (!page.hasMore || number >= pages) return { items: [...items.values()], hasMore: page.hasMore };
      cursor = page.nextCursor ?? null;
    }
  };
  const { value, failure } = useReading(key, readAll, { ...options, version: pages });
  return {
    items: value?.items,
    failure,
    more: value?.hasMore ? () => setWanted({ key, pages: pages + 1 }) : undefined,
  };
}

/** Holds what was written until there is a new reading, which has it. */
export function useUntilRead<Value>(reading: unknown): [Value | undefined, (value: Value) => void] {
  const [written, setWritten] = useState<{ reading: unknown; value?: Value }>({ reading });
  if (written.reading !== reading) setWritten({ reading });
  return [written.value, (value) => setWritten((now) => ({ ...now, value }))];
}

/** What is typed, once the typing has paused. */
export function useSettled(text: string): string {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), text ? 300 : 0);
    return () => clearTimeout(timer);
  }, [text]);
  return settled;
}

/** The chosen item, or else the one that led the list at first: it stays when the list changes below it. */
export function useFirstShown(chosen: number, leading: number | undefined): number | undefined {
  const [first, setFirst] = useState(leading);
  if (first === undefined && leading !== undefined) setFirst(leading);
  return chosen || first;
}
