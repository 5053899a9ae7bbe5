/*
 * Lists archived threads, chats, projects and assistants, one kind at a time, and brings them
 * back. Tab, search words, page count and a version together determine what `readArchive` is asked
 * for. The version rises when `archive:changed` is heard, after something was brought back and on
 * a retry, which leads to a new reading. The chosen item is looked up by id in whatever was read
 * last.
 */
import { useDeferredValue, useEffect, useState } from 'react';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { type ArchivedItem, type ArchiveTab, MAX_ARCHIVE_QUERY } from '../../lib/types/archive.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import { List } from '../ui/patterns/list.tsx';
import { Tabs } from '../ui/tabs.tsx';

const TABS: { id: ArchiveTab; name: string }[] = [
  { id: 'threads', name: 'Threads' },
  { id: 'chats', name: 'Chats' },
  { id: 'projects', name: 'Projects' },
  { id: 'assistants', name: 'Assistants' },
];
const NOTHING: Record<ArchiveTab, string> = {
  threads: 'No thread is archived. Press Delete on a thread to put it away.',
  chats: 'No chat is archived. Press Delete on a chat to put it away.',
  projects: 'No project is archived.',
  assistants: 'No assistant is archived.',
};
/** Each answer holds one item more when others follow. */
const PAGE = 50;

export function ArchiveSettings() {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const [tab, setTab] = useState<ArchiveTab>('threads');
  // How many pages are shown, not which one. `Show more` raises it, and `readArchive` then reads
  // from the start up to that page.
  const [pages, setPages] = useState(1);
  const [query, setQuery] = useState('');
  // Trimmed and cut to the longest query allowed before it is asked for. Deferring lets typing
  // stay quick while the list follows.
  const words = useDeferredValue(query.trim().slice(0, MAX_ARCHIVE_QUERY));
  const [chosenId, choose] = useState<string>();
  const now = useNow(60_000);
  const [version, setVersion] = useState(0);
  const answer = useAnswer(`${tab} ${words}`, () => readArchive(api, tab, pages, words), `${pages} ${version}`);
  // `api.on` returns the function that stops listening, which the effect passes on as its cleanup.
  // The listener outlives the render that made it, so it must count up from `last`; a `version`
  // captured here would stay at its first value.
  useEffect(() => api.on('archive:changed', () => setVersion((last) => last + 1)), [api]);

  const restore = (item: ArchivedItem) =>
    void notices.attempt(async () => {
      // Comes first, because a failure here must skip both the new reading and the notice that
      // says the item is back.
      await api.invoke('archive:set', item.kind, item.id, false);
      setVersion((last) => last + 1);
      const { id, kind, name, projectId } = item;
      // An assistant opens on its own page, anything else from its project. Without a `projectId`
      // there is nowhere to go, and the notice gets no `Open` button.
      const open =
        kind === 'assistant'
          ? () => workspace.navigation.openPage('assistant', id)
          : projectId && (() => void workspace.openFrom(projectId, id));
      notices.add({
        kind: 'info',
        message: `“${name}” is back.`,
        ...(open && { action: { label: 'Open', run: open } }),
      });
    });

  const items = answer?.value?.items ?? [];
  // Once the chosen item has been brought back it is missing from `items`, and the first one left
  // takes its place.
  const chosen = items.find(({ id }) => id === chosenId) ?? items[0];
  const ownerOf = (item: ArchivedItem) => (tab === 'chats' ? undefined : item.ownerName);
  // Another tab starts at one page again, as does a changed query below. Otherwise a short list
  // would be read with the page count of a long one.
  const open = (next: ArchiveTab) => {
    setTab(next);
    setPages(1);
  };

  return (
    <List
      label="Archive"
      tabs={<Tabs label="What was archived" tabs={TABS} value={tab} onChange={open} />}
      search={{
        query,
        onQuery: (next) => {
          setQuery(next);
          setPages(1);
        },
      }}
      groups={[
        {
          items: items.map((item) => ({
            id: item.id,
            name: item.name,
            under: ownerOf(item),
            fact: moment(item.archivedAt, now),
            menu: () => [{ label: 'Bring back', run: () => restore(item) }],
          })),
        },
      ]}
      chosen={chosen?.id}
      onChoose={choose}
      end={
        answer?.value?.hasMore && (
          <button type="button" className="quiet" onClick={() => setPages(pages + 1)}>
            Show more
          </button>
        )
      }
    >
      {!answer && <WorkingLine>Looking</WorkingLine>}
      {answer?.failure !== undefined && (
        <FailedLine onRetry={() => setVersion(version + 1)}>{answer.failure}</FailedLine>
      )}
      {answer?.value && !answer.value.items.length && (
        <StateLine mark="todo">{words ? 'Nothing is called that.' : NOTHING[tab]}</StateLine>
      )}
      {chosen && (
        <Detail
          title={chosen.name}
          lead={[`Archived ${moment(chosen.archivedAt, now)}`, ownerOf(chosen)].filter(Boolean).join(', from ')}
          actions={
            <button
              type="button"
              className="primary"
              aria-label={`Bring back ${chosen.name}`}
              onClick={() => restore(chosen)}
            >
              Bring back
            </button>
          }
        />
      )}
    </List>
  );
}

/**
 * Reads the given number of pages one after the other and joins them. An answer with more than 50
 * items proves that another page follows; the extra item is cut off here and comes again as the
 * first of the next page. With 70 items and 2 pages, the first answer has 51 and gives 50, the
 * second starts at 50 and gives 20, so `hasMore` is false.
 */
async function readArchive(
  api: PageApi,
  tab: ArchiveTab,
  pages: number,
  words: string,
): Promise<{ items: ArchivedItem[]; hasMore: boolean }> {
  const items: ArchivedItem[] = [];
  for (let page = 0; page < pages; page += 1) {
    const found = await api.invoke('archive:list', tab, page * PAGE, words);
    items.push(...found.slice(0, PAGE));
    if (found.length <= PAGE) return { items, hasMore: false };
  }
  // Reached when the last page asked for was also followed by more: 120 items and 2 pages give 100
  // items and `true`.
  return { items, hasMore: true };
}
