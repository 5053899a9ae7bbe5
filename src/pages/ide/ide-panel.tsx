/*
 * Draws the strip below an open file: tabs, what the servers are doing, and one list at a time.
 * Without a file or with IDE Mode off, the text search can still be shown by itself. The state
 * that outlives a render sits in the stores of the workspace's `Ide`. Components subscribe to
 * those stores and call `Ide` methods, whose writes bring the next render. Results carry the place
 * they were made for, and are shown only in the folder with that same place.
 */
import { Menu as BaseMenu } from '@base-ui/react/menu';
import { X } from 'lucide-react';
import { useEffect, useRef, type ReactNode } from 'react';
import { DEFAULT_IDE_LANGUAGE_SERVERS, packagesForCommand } from '../../lib/language-servers.ts';
import type { IdeLocation, IdeServerState } from '../../lib/types/ide.ts';
import { nameOf } from '../files/path-names.ts';
import { UnseenText } from '../files/unseen-text.tsx';
import type { WorkFolder } from '../files/work-folder.ts';
import { Store, useSelected, useStore } from '../state/store.ts';
import { threadsAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { Entries } from '../ui/menu.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { ideOf, summaryOf, type DocumentStatus, type Found, type Ide } from './ide.ts';
import './ide.css';

/**
 * Stands in while no connected editor matches the file. It is one shared store, so renders without
 * an editor keep the same subscription, and nothing here writes to it.
 */
const NO_STATUS = new Store<DocumentStatus>({ problems: [], servers: [], capabilities: null });
/** Agents change many files in a row. */
const SETTLE_MS = 1_000;
/**
 * Indexed by a problem's severity, in step with `SEVERITIES` below: severity 2 gives the mark
 * 'review' and the label 'Warning'. An index beyond both lists falls back to the error look where
 * they are read.
 */
const MARKS: readonly MarkName[] = ['fail', 'fail', 'review', 'todo', 'todo'];
const SEVERITIES = ['Error', 'Error', 'Warning', 'Remark', 'Hint'];

/**
 * Places are compared by identity, not by content, so a result counts as this folder's only while
 * the folder holds the very object the search was started with.
 */
const useFoundIn = ({ place }: WorkFolder, store: Store<Found | null>): Found | null =>
  useSelected(store, (found) => (found?.place === place ? found : null));

/**
 * Below a file in IDE Mode: its problems, what was found in the project, and how its servers are. The text of a project is
 * searched without them, too.
 */
export function IdePanel({ folder, path }: { folder: WorkFolder; path?: string | undefined }) {
  const workspace = useWorkspace();
  const ide = ideOf(workspace);
  // The selector ignores the value it is given: subscribing to `places` brings the update, and
  // `isOn` alone knows how a place becomes a key of that set.
  const isOn = useSelected(ide.places, () => ide.isOn(folder.place));
  const editor = useStore(ide.editor);
  // The connected editor may still belong to another file. Its problems would then appear under
  // the wrong path, so the paths must match before its status is used.
  const status = useStore(editor && editor.path === path ? editor.status : NO_STATUS);
  const part = useStore(ide.part);
  const found = useFoundIn(folder, ide.found);
  const hasServers = isOn && path !== undefined;
  // All hooks have to run before this return. The chosen part stays in the store, so a list of
  // problems comes back once servers apply again.
  if (!hasServers && part !== 'search') return null;
  // The store may say 'found' while the result belongs to another folder. That is shown as closed
  // here, without changing the store.
  const open = part === 'found' && !found ? null : part;
  // No problems means no number on the tab, as `||` turns 0 into undefined. The tab of found
  // places does show 0, and has no number while the search is still under way.
  const ofServers = [
    { id: 'problems' as const, name: 'Problems', fact: status.problems.length || undefined },
    ...(found ? [{ id: 'found' as const, name: 'Found', fact: found.locations?.length }] : []),
  ];
  return (
    <section className="ide" aria-label={hasServers ? 'IDE Mode' : 'Search'}>
      <div className="ide-bar">
        <Tabs
          label="Below the file"
          tabs={[...(hasServers ? ofServers : []), { id: 'search', name: 'Search' }]}
          value={open ?? 'none'}
          onChange={(next) => {
            // Choosing the part that is already open closes it. Search is opened through
            // `openSearch`, because that also raises the flag that makes `TextSearch` select its
            // field.
            if (next === 'search' && next !== open) ide.openSearch();
            else ide.part.set(next === 'none' || next === open ? null : next);
          }}
        />
        <span className="push" />
        {hasServers && <ServerWork ide={ide} status={status} folder={folder} />}
        {open && <IconButton label="Close the list" icon={X} onClick={() => ide.part.set(null)} />}
      </div>
      {hasServers && <ServerFailure ide={ide} status={status} folder={folder} />}
      {hasServers && open === 'problems' && <Problems status={status} path={path} folder={folder} ide={ide} />}
      {open === 'found' && found && <FoundPlaces found={found} folder={folder} ide={ide} />}
      {open === 'search' && <TextSearch folder={folder} ide={ide} />}
      <FixMenu ide={ide} />
    </section>
  );
}

interface ServerFacts {
  ide: Ide;
  status: DocumentStatus;
  folder: WorkFolder;
}

/** Why a server cannot help. One that was never installed is missed only where no other helps. */
function ServerFailure({ ide, status: { servers, failure }, folder }: ServerFacts) {
  const { navigation } = useWorkspace();
  // A stopped server is reported even if others work. A missing or unallowed one is reported only
  // when none is ready or starting, so a file with one ready and one missing server shows no
  // complaint.
  const isHelped = servers.some(({ state }) => state === 'ready' || state === 'starting');
  const failed =
    servers.find(({ state }) => state === 'stopped') ??
    (isHelped ? undefined : servers.find(({ state }) => state === 'missing' || state === 'unallowed'));
  const { serverId = '', name } = failed ?? {};
  // Looked up even when nothing has failed, since a hook may not be skipped between renders.
  const installing = useSelected(ide.installing, (all) => all.get(serverId));
  // Why it could not be installed is of no matter once it is.
  const refusal = failed?.state === 'missing' ? installing?.failure : undefined;
  // The most general reason wins: nobody can be asked at all, then the failed installation, then
  // what the server itself reports.
  const message = failure ?? refusal ?? failed?.message;
  if (!message) return null;
  const settings = (
    <button type="button" className="quiet small" onClick={() => navigation.openSettings('ide', failed?.serverId)}>
      Settings
    </button>
  );
  // A running installation comes before the other lines, so its button cannot be pressed a second
  // time from here.
  if (installing && installing.endedAt === undefined)
    return <WorkingLine>{`Installing the language server for ${name}`}</WorkingLine>;
  if (!failure && failed?.state === 'unallowed')
    return (
      <StateLine mark="todo" action={<AllowServer ide={ide} server={failed} folder={folder} />}>
        {message}
      </StateLine>
    );
  // Offered until an installation has failed; after that the reason is shown by the last branch,
  // with Try again. `ide.install` records its failure instead of throwing, so the editor asks its
  // servers again whichever way the installation ended.
  if (!failure && failed?.state === 'missing' && canInstall(serverId) && installing?.failure === undefined)
    return (
      <StateLine
        mark="todo"
        action={
          <>
            <button
              type="button"
              className="quiet small"
              onClick={() => void ide.install(serverId).then(() => ide.editor.get()?.retry())}
            >
              Install
            </button>
            {settings}
          </>
        }
      >
        The language server for {name} is not installed.
      </StateLine>
    );
  return (
    <StateLine
      mark="fail"
      action={
        <>
          <button type="button" className="quiet small" onClick={() => ide.editor.get()?.retry()}>
            Try again
          </button>
          {settings}
        </>
      }
    >
      <span className="ide-failure" title={message}>
        {message}
      </span>
    </StateLine>
  );
}

/**
 * Judged by the built-in definitions: a server whose id is not among them gets no Install button
 * here.
 */
const canInstall = (serverId: string): boolean =>
  DEFAULT_IDE_LANGUAGE_SERVERS.some(({ id, command }) => id === serverId && packagesForCommand(command));

/** What keeps the servers busy, or else who they are. */
function ServerWork({ ide, status: { servers }, folder }: ServerFacts) {
  // Takes the entry that was added first. A progress update keeps its position in the map, so the
  // sentence stays with one task until that task ends and is removed.
  const [work] = useStore(ide.work).values();
  const starting = servers.find(({ state }) => state === 'starting');
  // A starting server goes before any reported work. Otherwise the known parts are joined: title
  // 'Indexing', message 'src' and percentage 40 give 'Indexing src 40 %'. A percentage of 0 is
  // kept, because it is compared with undefined.
  const sentence = starting
    ? `${starting.name} is starting`
    : work &&
      [work.title ?? work.name, work.message, work.percentage !== undefined && `${work.percentage} %`]
        .filter(Boolean)
        .join(' ');
  // While some server is ready, `ServerFailure` passes over the unallowed ones, so their buttons
  // stand here.
  return sentence ? (
    <span className="cut" role="status" title={sentence}>
      <Mark name="run" /> {sentence}
    </span>
  ) : (
    <>
      <span className="cut fact">
        {servers.flatMap(({ name, state }) => (state === 'ready' ? [name] : [])).join(', ')}
      </span>
      {servers.some(({ state }) => state === 'ready') &&
        servers
          .filter(({ state }) => state === 'unallowed')
          .map((server) => <AllowServer key={server.serverId} ide={ide} server={server} folder={folder} />)}
    </>
  );
}

/**
 * `ide.allow` sends the permission for this server in this place, and then has the connected
 * editor ask its servers again.
 */
function AllowServer({ ide, server, folder }: { ide: Ide; server: IdeServerState; folder: WorkFolder }) {
  const { serverId, name, message } = server;
  return (
    <button
      type="button"
      className="quiet small"
      title={message}
      onClick={() => void ide.allow(folder.place, serverId)}
    >
      Allow {name}
    </button>
  );
}

function Problems({ status: { problems, servers }, path, folder, ide }: ServerFacts & { path: string }) {
  // An empty list says something about the file only if a server is ready; otherwise nobody has
  // looked yet.
  if (problems.length === 0) {
    return servers.some(({ state }) => state === 'ready') ? (
      <StateLine mark="done">No problems are known.</StateLine>
    ) : (
      <StateLine mark="todo">No language server has looked at this file.</StateLine>
    );
  }
  return (
    <Lines>
      {problems
        .toSorted((one, other) => one.severity - other.severity || one.line - other.line)
        .map((problem, index) => (
          <button
            key={index}
            type="button"
            className="item row"
            title={problem.message}
            onClick={() => void ide.goTo(folder, { path, line: problem.line + 1, character: problem.character })}
          >
            <Mark name={MARKS[problem.severity] ?? 'fail'} label={SEVERITIES[problem.severity] ?? 'Error'} />
            <span className="name">{problem.message}</span>
            <span className="fact">{problem.line + 1}</span>
          </button>
        ))}
    </Lines>
  );
}

/**
 * Serves both the answers of language servers and the text search, which adds its note through
 * `children`.
 */
function FoundPlaces({
  found,
  folder,
  ide,
  children,
}: {
  found: Found;
  folder: WorkFolder;
  ide: Ide;
  /** Below what was found. */
  children?: ReactNode;
}) {
  const { title, locations, failure } = found;
  // Failure has to be tested first: a failed search has no `locations` either, and would look as
  // if it were still running.
  if (failure) return <StateLine mark="fail">{failure}</StateLine>;
  if (!locations) return <WorkingLine>{title}</WorkingLine>;
  if (locations.length === 0)
    return (
      <>
        <StateLine mark="todo">{summaryOf(found)}</StateLine>
        {children}
      </>
    );
  return (
    <Lines head={summaryOf(found)}>
      {locations.map((location) => (
        <Place
          key={`${location.path}:${location.line}:${location.character}`}
          location={location}
          folder={folder}
          ide={ide}
        />
      ))}
      {children}
    </Lines>
  );
}

function Place({ location, folder, ide }: { location: IdeLocation; folder: WorkFolder; ide: Ide }) {
  // With a preview the row shows the text and, beside it, something like 'ide.ts:12'. Without one
  // the path takes the place of the text and only the line number stands beside it. Lines already
  // count from 1 here.
  const { path, line, preview } = location;
  return (
    <button
      type="button"
      className="item row bare"
      title={`${path}:${line}`}
      onClick={() => void ide.goTo(folder, location)}
    >
      <code className="name">{preview ?? path}</code>
      <span className="fact cut">{preview === undefined ? line : `${nameOf(path)}:${line}`}</span>
    </button>
  );
}

/** Changes with the files: somebody saved one, made or renamed some, or an agent has come to rest. */
function useFileNews({ files, tree }: WorkFolder): unknown {
  // Each part is reduced to a string or a number, and the result is one string, so effects compare
  // it by value. The content is never read; only a difference matters. An agent that starts
  // changes the count as much as one that stops.
  const { threads } = useWorkspace();
  const saved = useSelected(files.all, (all) => [...all.values()].map((file) => file.saved?.revision).join());
  const atWork = useSelected(threads.known, (all) => threadsAtWork(all).length);
  const names = useSelected(tree.rows, (rows) => rows?.map(({ path }) => path).join());
  return `${saved} ${atWork} ${names}`;
}

function TextSearch({ folder, ide }: { folder: WorkFolder; ide: Ide }) {
  const field = useRef<HTMLInputElement>(null);
  const query = useStore(ide.query);
  const found = useFoundIn(folder, ide.searched);
  const isCalled = useStore(ide.searchCalled);
  // The flag is used up at once, so that the next `openSearch` changes the store again and selects
  // the field anew. Being stored, it also reaches a field that is mounted only after the call.
  useEffect(() => {
    if (!isCalled) return;
    ide.searchCalled.set(false);
    field.current?.select();
  }, [ide, isCalled]);
  const news = useFileNews(folder);
  // Every change restarts the wait, so a burst of saves leads to one search, a second after the
  // last. It also runs once after mounting; `searchAgain` returns early if no earlier search has
  // finished with places.
  useEffect(() => {
    const timer = setTimeout(() => void ide.searchAgain(), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [ide, news]);
  return (
    <>
      <form
        className="find"
        role="search"
        onSubmit={(event) => {
          event.preventDefault();
          void ide.search(folder.place);
        }}
      >
        <input
          ref={field}
          aria-label="Search the text of the project"
          placeholder="Search the text of the project"
          value={query.words}
          onChange={({ target }) => ide.query.set({ ...query, words: target.value })}
        />
        <button
          type="button"
          className="quiet small"
          aria-pressed={query.caseSensitive}
          title="Distinguish capital letters and accents"
          onClick={() => {
            // The query must be set first, as `search` reads it from the store. Results are
            // renewed only if there are some for this folder and the words are not empty.
            ide.query.set({ ...query, caseSensitive: !query.caseSensitive });
            if (found && query.words) void ide.search(folder.place);
          }}
        >
          Aa
        </button>
      </form>
      {found && <UnseenText files={folder.files} reader="The search" />}
      {found && (
        <FoundPlaces found={found} folder={folder} ide={ide}>
          <StateLine mark="todo">
            Files that git ignores are not searched, nor are Word documents and texts in old encodings.
          </StateLine>
        </FoundPlaces>
      )}
    </>
  );
}

function Lines({ head, children }: { head?: string; children: ReactNode }) {
  return (
    <div className="scroll ide-lines" onKeyDown={moveThroughItems}>
      {head && <p className="fact">{head}</p>}
      {children}
    </div>
  );
}

/** Opened by a key, at the cursor. */
function FixMenu({ ide }: { ide: Ide }) {
  const menu = useStore(ide.menu);
  if (!menu) return null;
  // The menu hangs on a rectangle without width, at the cursor and as high as `at.height`, so it
  // opens beside that spot instead of covering it.
  const { at, label, entries, onClose } = menu;
  return (
    <BaseMenu.Root
      open
      modal={false}
      onOpenChange={(open) => {
        // The menu is open for as long as the store holds one, so closing means emptying the
        // store; `onClose` then tells whoever opened it.
        if (open) return;
        ide.menu.set(null);
        onClose();
      }}
    >
      <BaseMenu.Portal>
        <BaseMenu.Positioner
          className="floating"
          sideOffset={4}
          align="start"
          anchor={{ getBoundingClientRect: () => new DOMRect(at.x, at.y, 0, at.height) }}
        >
          <BaseMenu.Popup className="menu" aria-label={label}>
            <Entries entries={entries} />
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}
