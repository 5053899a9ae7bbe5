import { Search } from 'lucide-react';
import { useEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { commandsFor } from '../state/commands.ts';
import { searchThreads } from '../state/thread-search.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { faceOf } from '../threads/thread-face.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { useKeys } from '../ui/use-keys.ts';
import { useNow } from '../ui/use-now.ts';
import { highlight, rankOf } from './matching.tsx';

interface Hit {
  id: string;
  group: string;
  title: string;
  where?: string;
  mark?: MarkName;
  keys?: string;
  run: () => void;
}

const MOST_COMMANDS = 8;
const MOST_THREADS = 8;

/** One field that reaches every command and every thread. */
export function Palette() {
  const workspace = useWorkspace();
  const { navigation } = workspace;
  const [query, setQuery] = useState('');
  const [at, setAt] = useState(0);
  const hits = useHits(query.trim());
  const list = useRef<HTMLUListElement>(null);
  const cameFrom = useRef(document.activeElement);
  const chosen = Math.min(at, hits.length - 1);

  useEffect(() => { list.current?.querySelector('[aria-selected]')?.scrollIntoView({ block: 'nearest' }); }, [chosen]);
  useEffect(() => () => {
    if (cameFrom.current instanceof HTMLElement && document.activeElement === document.body) cameFrom.current.focus();
  }, []);

  const run = (hit: Hit | undefined) => {
    if (!hit) return;
    navigation.togglePalette(false);
    hit.run();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const next = { ArrowDown: (chosen + 1) % hits.length, ArrowUp: (chosen - 1 + hits.length) % hits.length, PageDown: hits.length - 1, PageUp: 0 }[event.key];
    if (event.key === 'Enter') run(hits[chosen]);
    else if (event.key === 'Tab') event.preventDefault();
    else if (next !== undefined && hits.length) setAt(next);
    else return;
    event.preventDefault();
  };

  return (
    <div className="over" onPointerDown={event => { if (event.target === event.currentTarget) navigation.togglePalette(false); }}>
      <section className="palette" role="dialog" aria-modal="true" aria-label="Search and commands">
        <label>
          <Search className="i" />
          <input autoFocus value={query} onChange={event => { setQuery(event.target.value); setAt(0); }} onKeyDown={onKeyDown} placeholder="Find a command or a thread"
            role="combobox" aria-expanded="true" aria-controls="hits" aria-activedescendant={hits[chosen]?.id} aria-label="Search and commands" />
          <kbd>Esc</kbd>
        </label>
        <ul ref={list} id="hits" role="listbox" aria-label="Found">{lines(hits, chosen, query.trim(), run)}</ul>
        {!hits.length && <p className="none">Nothing is called that.</p>}
        <footer><span>Enter runs it</span></footer>
      </section>
    </div>
  );
}

function lines(hits: readonly Hit[], chosen: number, query: string, run: (hit: Hit) => void): ReactNode[] {
  return hits.flatMap((hit, index) => [
    hit.group !== hits[index - 1]?.group && <li key={hit.group} className="group" role="presentation">{hit.group}</li>,
    <li key={hit.id} id={hit.id} className="hit" role="option" aria-selected={index === chosen || undefined} onClick={() => run(hit)}>
      {hit.mark ? <Mark name={hit.mark} /> : <span className="m" />}
      <span className="cut">{highlight(hit.title, query)}</span><span className="where">{hit.where}</span>{hit.keys && <kbd>{hit.keys}</kbd>}
    </li>,
  ]);
}

function useHits(query: string): Hit[] {
  const workspace = useWorkspace();
  const keys = useKeys();
  const all = useStore(workspace.threads.all);
  const projects = useStore(workspace.projects.list);
  const cards = useStore(workspace.waiting.cards);
  const found = useFoundThreads(query);
  const now = useNow(60_000);

  return useMemo(() => {
    const commands = commandsFor(workspace)
      .map(command => ({ command, rank: rankOf(command.title, query) }))
      .filter(each => each.rank > 0)
      .sort((a, b) => b.rank - a.rank)
      .slice(0, MOST_COMMANDS)
      .map(({ command }): Hit => ({
        id: `command-${command.title}`, group: 'Commands', title: command.title, run: command.run,
        ...(command.where && { where: command.where }), ...(command.shortcut && { keys: keys(command.shortcut) }),
      }));
    const titled = [...all.values()].filter(thread => rankOf(thread.title, query) > 0).sort((a, b) => b.lastActivity - a.lastActivity);
    const threads = [...new Map([...titled, ...found].map(thread => [thread.id, thread])).values()].slice(0, MOST_THREADS).map((thread): Hit => {
      const face = faceOf(thread, cards.get(thread.id) ?? [], now);
      const project = projects?.find(each => each.id === thread.projectId)?.name;
      return {
        id: `thread-${thread.id}`, group: 'Threads', title: thread.title, mark: face.mark,
        where: [project, face.fact].filter(Boolean).join(', '), run: () => void workspace.openFrom(thread.projectId, thread.id),
      };
    });
    return query ? [...commands, ...threads] : [...threads, ...commands];
  }, [workspace, keys, all, projects, cards, found, now, query]);
}

const NOBODY: readonly Thread[] = [];

/** Threads whose conversation has the words. */
function useFoundThreads(query: string): readonly Thread[] {
  const { api } = useWorkspace();
  const [found, setFound] = useState({ query: '', threads: NOBODY });
  useEffect(() => {
    if (query.length < 2) return;
    let current = true;
    const timer = setTimeout(() => {
      searchThreads(api, query, { limit: MOST_THREADS }).then(hits => { if (current) setFound({ query, threads: hits.map(hit => hit.thread) }); }, () => undefined);
    }, 120);
    return () => { current = false; clearTimeout(timer); };
  }, [api, query]);
  return found.query === query ? found.threads : NOBODY;
}
