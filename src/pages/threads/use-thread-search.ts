import { useCallback, useEffect, useState } from 'react';
import { sentenceOf } from '../state/notices.ts';
import { prepareSearch, searchThreads, type ThreadHit } from '../state/thread-search.ts';
import { useWorkspace } from '../state/workspace.ts';

const TYPING_MS = 120;
export const MOST_FOUND = 50;

export interface Found {
  query: string;
  hits: readonly ThreadHit[];
  /** Listed apart, since opening one brings it back. */
  archived: readonly ThreadHit[];
  /** Why there may be more. */
  failure?: string;
}

/** The search box of one project. `text` is null while the box is closed, `found` while the first answer is awaited. */
export function useThreadSearch(projectId: string) {
  const { api, threads } = useWorkspace();
  const [text, setText] = useState<string | null>(null);
  const [found, setFound] = useState<Found | null>(null);
  // The strip of marks has no room for the box: nothing would tell there why threads are missing.
  const [isSeen, setSeen] = useState(true);
  const query = text?.trim() ?? '';

  useEffect(() => {
    if (!query) return;
    let current = true;
    const search = async () => {
      const options = { projectId, limit: MOST_FOUND };
      const answer = searchThreads(api, query, options);
      await threads.putRead(async () => (await answer).map(({ thread }) => thread));
      const hits = await answer;
      if (!current) return;
      setFound({ query, hits, archived: [] });
      const archived = await searchThreads(api, query, { ...options, archived: true });
      if (current) setFound({ query, hits, archived });
    };
    const fail = (error: unknown) =>
      current &&
      setFound((now) => ({
        query,
        ...(now?.query === query ? now : { hits: [], archived: [] }),
        failure: sentenceOf(error),
      }));
    const timer = setTimeout(() => void search().catch(fail), TYPING_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [query, projectId, api, threads]);

  const box = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    const observer = new ResizeObserver(() => setSeen(element.offsetWidth > 0));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const open = useCallback(() => {
    setText((now) => now ?? '');
    prepareSearch(api);
  }, [api]);
  return {
    text,
    found: found?.query === query ? found : null,
    active: query !== '' && isSeen,
    box,
    open,
    change: setText,
    close: () => setText(null),
  };
}
