/*
 * Lists the threads of one project page by page, or the results of a search in their place.
 * Threads come from the shared store, and each may be followed by those that work for it and
 * currently need a line. How many lines show is kept here: it grows by a page at a time, first
 * from threads already loaded and then by loading older ones. The section around the lines takes
 * its drag order from here, and the search state comes from the parent, whose head can open it.
 */
import { X } from 'lucide-react';
import { useState, type HTMLAttributes } from 'react';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { ThreadItem } from './thread-item.tsx';
import { type Found, MOST_FOUND, type useThreadSearch } from './use-thread-search.ts';

/** How many threads of a project stand in the list before somebody asks for more. */
export const PAGE = 12;

/** For the section that holds the lines. */
export function useThreadOrder(): HTMLAttributes<HTMLElement> {
  const { threads } = useWorkspace();
  // A dropped line is placed among the neighbours of its thread, and the resulting order goes to
  // the store. An id the store does not know is ignored.
  return useLineOrder('.item[data-line]', (id, beside, after) => {
    const thread = threads.get(id);
    if (thread) void threads.sort(putBeside(threads.around(thread), id, beside, after));
  });
}

/** The threads of one project, or those among them that are looked for. */
export function ThreadLines({
  projectId,
  where,
  search,
  openId,
}: {
  projectId: string;
  where: string;
  search: ReturnType<typeof useThreadSearch>;
  openId: string | null;
}) {
  const workspace = useWorkspace();
  const all = useStore(workspace.threads.all);
  const threads = workspace.threads.ofProject(projectId, all);
  // The selector ignores the value it is given and asks the store by project; subscribing to
  // `listed` is what brings the answer up to date.
  const isListed = useSelected(workspace.threads.listed, () => workspace.threads.isListed(projectId));
  const ranOut = useStore(workspace.waiting.ranOut);
  // Workers are searched in the whole project. One gets a line while it is open, needs something,
  // or has something that ran out.
  const workers = workersByLead(
    workspace.threads.inProject(projectId, all),
    (thread) =>
      thread.id === openId || needOf(thread) !== undefined || ranOut.some(({ threadId }) => threadId === thread.id),
  );
  // What the reader asked for, kept apart from what is shown, so that a thread forced into view
  // does not raise it for good.
  const [wanted, setShown] = useState(PAGE);
  const [older, setOlder] = useState<'unknown' | 'loading' | 'none'>('unknown');

  // The open thread is in view wherever it stands in the list.
  const isInView = ({ id }: Thread) => id === openId || workers.has(id);
  // With 12 wanted and the open thread at index 19, 20 lines show. Where no thread matches, the
  // index is -1, the sum 0, and the wanted number stands. A thread with a visible worker counts
  // too, as the worker's line hangs below it.
  const shown = Math.max(wanted, threads.findLastIndex(isInView) + 1);

  // A list shorter than a page would give a negative number, hence the floor at 0. With 15 threads
  // and 12 shown, 3 are hidden and the button offers 3.
  const hidden = Math.max(0, threads.length - shown);
  const loadOlder = async () => {
    setOlder('loading');
    const more = await workspace.threads.loadOlder(projectId);
    // Counts up from the value at this moment, since the reader may have pressed “Show fewer”
    // during the wait.
    setShown((count) => count + PAGE);
    // `none` takes the button away for as long as this component stays mounted.
    setOlder(more ? 'unknown' : 'none');
  };

  // The button that loads appears once nothing loaded is hidden, so the reader goes through the
  // threads at hand first. “Show fewer” resets the wanted number, yet an open thread further down
  // still keeps the list longer.
  return (
    <>
      {search.text !== null && (
        <div ref={search.box} className="item renaming finds">
          <input
            id={`project-search-${projectId}`}
            className="field"
            autoFocus
            placeholder={`Search ${where}…`}
            aria-label={`Search ${where}`}
            value={search.text}
            onChange={(event) => search.change(event.target.value)}
            onKeyDown={(event) => {
              if (event.key === 'Escape') {
                // Keeps Escape from also reaching handlers further up, so it closes the search
                // alone.
                event.stopPropagation();
                search.close();
              }
            }}
          />
          <IconButton label="Close the search" icon={X} onClick={search.close} />
        </div>
      )}
      {search.active ? (
        <Results found={search.found} query={search.text ?? ''} openId={openId} />
      ) : (
        <>
          {threads
            .slice(0, shown)
            .flatMap((thread, index) => [
              <ThreadItem key={thread.id} thread={thread} first={!index} open={thread.id === openId} list="project" />,
              ...(workers.get(thread.id) ?? []).map((worker) => (
                <ThreadItem key={worker.id} thread={worker} open={worker.id === openId} led />
              )),
            ])}
          {!threads.length && isListed && (
            <button type="button" className="item more past" onClick={() => void workspace.newThread(projectId)}>
              <span className="name">No threads yet. Begin one</span>
            </button>
          )}
          {hidden > 0 && (
            <button type="button" className="item more past" tabIndex={-1} onClick={() => setShown(shown + PAGE)}>
              <span className="name">Show {Math.min(hidden, PAGE)} more</span>
            </button>
          )}
          {!hidden && (threads.length >= PAGE || !isListed) && older !== 'none' && (
            <button
              type="button"
              className="item more past"
              tabIndex={-1}
              disabled={older === 'loading'}
              onClick={() => void loadOlder()}
            >
              <span className="name">{older === 'loading' ? 'Loading…' : 'Show more'}</span>
            </button>
          )}
          {Math.min(shown, threads.length) > PAGE && (
            <button type="button" className="item more past" tabIndex={-1} onClick={() => setShown(PAGE)}>
              <span className="name">Show fewer</span>
            </button>
          )}
        </>
      )}
    </>
  );
}

/** Threads that work for another one have a line of their own only while they need the reader, or are open. */
function workersByLead(
  threads: readonly Thread[],
  isShown: (thread: Thread) => boolean,
): ReadonlyMap<string, Thread[]> {
  // Groups by lead and keeps the order of the threads within each group. Workers without a lead
  // gather under the empty string, and those whose lead is not among the project's lines get no
  // line here. Pinned ones are passed over.
  return Map.groupBy(
    threads.filter((thread) => !thread.pinned && isOrchestrationChildThread(thread) && isShown(thread)),
    ({ coordinatorThreadId = '' }) => coordinatorThreadId,
  );
}

function Results({ found, query, openId }: { found: Found | null; query: string; openId: string | null }) {
  const workspace = useWorkspace();
  const all = useStore(workspace.threads.all);
  // Null means that no result has arrived; an empty result is an object and goes on to the
  // messages below.
  if (!found) return <p className="none">Searching…</p>;
  const { archived, failure } = found;
  // As they are by now, without those that were deleted or archived since.
  const hits = found.hits.flatMap((hit) => {
    // A hit carries the thread as it was when found. The current one replaces it, so its name and
    // state are up to date and the snippet stays.
    const thread = all.get(hit.thread.id);
    return thread ? { ...hit, thread } : [];
  });
  // A failure text takes precedence over the message for no hits. The hint that there may be more
  // compares the hits as found, since the filtered list can drop below the limit when a thread was
  // deleted meanwhile.
  return (
    <>
      {(failure ?? !hits.length) && <p className="none">{failure ?? 'No matching threads'}</p>}
      {hits.map((hit, index) => (
        <ThreadItem
          key={hit.thread.id}
          thread={hit.thread}
          first={!index}
          open={hit.thread.id === openId}
          found={hit}
          query={query}
        />
      ))}
      {found.hits.length === MOST_FOUND && <p className="none">There may be more. Add a word to your search.</p>}
      {archived.length > 0 && <p className="none">In the archive</p>}
      {archived.map((hit) => (
        <button
          key={hit.thread.id}
          type="button"
          className="item past"
          title={hit.snippet ?? hit.thread.title}
          onClick={() => void workspace.openArchived(hit)}
        >
          <span className="name">{hit.thread.title}</span>
          <span className="fact">archived</span>
        </button>
      ))}
    </>
  );
}
