/*
 * Draws the history, the bookmarks and the short lists that an empty tab offers, with their menus.
 * Both sheets take their list from the workspace's library and share one hook for the chosen box,
 * the search words and the number of lines drawn. A sheet filters its whole list with that hook,
 * cuts the result to the number allowed, and hands the count from before the cut back to it for
 * the last line. Changes go through the library, whose stores the components subscribe to, so no
 * sheet keeps a copy that it would have to update.
 */
import { Ellipsis, X } from 'lucide-react';
import { Fragment, useState, type HTMLAttributes, type ReactNode } from 'react';
import {
  browserLibraryHost,
  freshBrowserId,
  MAX_BROWSER_BOOKMARK_GROUPS,
  NO_APPEARANCE,
} from '../../lib/browser/library.ts';
import type { BrowserBookmark, BrowserBookmarkGroup } from '../../lib/types/browser/browser-library.ts';
import { GLOBAL_BROWSER, useBoxes } from '../browser/kept-list.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { moment } from '../ui/times.ts';
import { UntilRead } from '../ui/until-read.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { hasWords } from '../ui/has-words.ts';
import { useNow } from '../ui/use-now.ts';
import { askFirst, askForName } from './editing.ts';
import { frontOf, globalTabsOf } from './global-tabs.ts';
import { changed, historyIn, libraryOf } from './library.ts';
import { SiteMark } from './site-mark.tsx';

/**
 * Both the first portion and what each press on the button adds.
 */
const LINES_AT_ONCE = 100;
/**
 * Bounds how many sites one call asks about. Entries of further hosts are listed without a fetched
 * icon.
 */
const HOSTS_WITH_ICONS = 20;
/**
 * Holds for each of the two lists by itself, so an empty tab shows at most 16 lines.
 */
const ON_A_NEW_TAB = 8;

/**
 * Whatever the mark needs, plus address and title, so that history entries and bookmarks fit the
 * same line.
 */
type Site = Parameters<typeof SiteMark>[0]['of'] & { url: string; title: string };

export function MoreMenu({ label, entries }: { label: string; entries: () => MenuEntry[] }) {
  const trigger = <IconButton label={label} icon={Ellipsis} title="More" />;
  return <Menu entries={entries} trigger={trigger} />;
}

/**
 * The children stand beside the opening button and not in it, because buttons can't be nested. The
 * remaining attributes land on the outer element, which is the one that the bookmarks make
 * draggable and the line order looks for.
 */
function SiteLine({
  site,
  onOpen,
  children,
  ...rest
}: { site: Site; onOpen: () => void; children?: ReactNode } & HTMLAttributes<HTMLElement>) {
  // Only the visible text loses the scheme and one closing slash. The tooltip keeps the whole
  // address.
  return (
    <div className="record site-line" {...rest}>
      <button type="button" className="opens" title={site.url} onClick={onOpen}>
        <SiteMark of={site} />
        <span className="name cut">{site.title}</span>
        <span className="fact cut">{site.url.replace(/^https?:\/\/|\/$/g, '')}</span>
      </button>
      {children}
    </div>
  );
}

/** The box whose list is shown, the words that narrow it, and how much of it is drawn. */
function useNarrowing(label: string) {
  const tabs = globalTabsOf(useWorkspace());
  const boxes = useBoxes();
  // Starts with the box of the tab in front. This is just the first value: if another tab comes to
  // the front later, the choice stays. Null means the pages outside every box.
  const [boxId, setBoxId] = useState(frontOf(tabs)?.boxId ?? null);
  const [query, setQuery] = useState('');
  const [most, setMost] = useState(LINES_AT_ONCE);
  // The picker works with strings, so null travels as an empty value and is turned back into null
  // when chosen.
  const choices = [{ value: '', label: 'No box' }, ...boxes.map(({ id, name }) => ({ value: id, label: name }))];
  return {
    boxId,
    most,
    // Title and address are searched as one text, so a word may come from either.
    matches: ({ title, url }: Site) => hasWords(`${title} ${url}`, query),
    // The new tab gets the box that is being shown. A history entry doesn't carry its box, so it
    // could not tell.
    open: ({ url, title }: Site) => void tabs.open({ ...GLOBAL_BROWSER, url, title, boxId }),
    controls: (
      <>
        <input
          className="field narrows"
          aria-label={label}
          placeholder="Search"
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
        {boxes.length > 0 && (
          <Pick label="Box" choices={choices} value={boxId ?? ''} onChange={(id) => setBoxId(id || null)} />
        )}
      </>
    ),
    // Needs the count of what matches, not of what is drawn. With 250 matches the button shows at
    // 100 and at 200 lines and is gone at 300. With no match, the text depends on whether words
    // were typed, so that an empty list and a search without result read differently.
    end: (count: number, none: string) =>
      count > most ? (
        <button type="button" className="quiet" onClick={() => setMost(most + LINES_AT_ONCE)}>
          Show more
        </button>
      ) : (
        count === 0 && <StateLine mark="todo">{query ? 'Nothing is called that.' : none}</StateLine>
      ),
  };
}

export function askToClearHistory(workspace: Workspace): void {
  askFirst(
    workspace,
    'Clear',
    'Clear the history?',
    'The visited pages of every box are forgotten. Bookmarks and sign-ins stay.',
    () => libraryOf(workspace).clearHistory(),
  );
}

export function HistorySheet() {
  const workspace = useWorkspace();
  const library = libraryOf(workspace);
  const history = useStore(library.history.store);
  const { boxId, most, matches, open, controls, end } = useNarrowing('Search the history');
  const now = useNow(null);
  const all = historyIn(history, boxId);
  const entries = all.filter(matches);
  // Taken from all entries and not from the matching ones, so typing doesn't alter which icons are
  // wanted. The set keeps the order of the list, where the latest visit is in front, so the hosts
  // visited last win the 20 places. The key of the answer below names just the box and whether the
  // history was read.
  const hosts = [...new Set(all.map(({ url }) => browserLibraryHost(url)))].slice(0, HOSTS_WITH_ICONS);
  // The icons are fetched outside every jar, so the sites of a box are not asked.
  const icons = useAnswer(`${boxId} ${history !== null}`, async () =>
    boxId === null ? workspace.api.invoke('browser:resolveFavicons', hosts) : undefined,
  );
  const more = () => [{ label: 'Clear the history…', run: () => askToClearHistory(workspace) }];
  // Before the history is read the entries are empty for want of data. That is why the reading
  // notice takes the place of the last line, which would otherwise say that nothing was visited.
  return (
    <Detail
      title="History"
      actions={
        <>
          {controls}
          <MoreMenu label="More for the history" entries={more} />
        </>
      }
    >
      <div className="site-lines">
        {entries.slice(0, most).map((entry) => (
          <SiteLine
            key={entry.url}
            site={{ ...entry, favicon: icons?.value?.[browserLibraryHost(entry.url)] }}
            onOpen={() => open(entry)}
          >
            <span className="fact">{moment(entry.visitedAt, now)}</span>
            <IconButton
              label={`Forget ${entry.title}`}
              icon={X}
              title="Forget this page"
              onClick={() => library.forgetVisit(boxId, entry.url)}
            />
          </SiteLine>
        ))}
        {history ? (
          end(entries.length, 'The pages that you visit are listed here.')
        ) : (
          <UntilRead read={library.history.reading.attempt}>Reading the history</UntilRead>
        )}
      </div>
    </Detail>
  );
}

export function BookmarksSheet() {
  const workspace = useWorkspace();
  const library = libraryOf(workspace);
  const list = useStore(library.bookmarks.store);
  const { boxId, most, matches, open, controls, end } = useNarrowing('Search the bookmarks');
  const found = list?.bookmarks.filter((bookmark) => bookmark.boxId === boxId && matches(bookmark)) ?? [];
  // The cut comes before the grouping, so the limit counts over all groups together and a late
  // group may look empty until more is shown. Bookmarks without a group are found under null, and
  // each group keeps the order of the whole list.
  const shown = Map.groupBy(found.slice(0, most), ({ groupId }) => groupId);
  const order = useLineOrder('.site-line', (id, beside, after) =>
    library.bookmarks.change(({ bookmarks }) => {
      // A dropped line takes over the group of the line it lands beside, or none if that line has
      // gone. Group and place are written in one change, so the list is never stored with only one
      // of them done. A group without lines offers nothing to drop beside; the menu of a bookmark
      // can still move it there.
      const groupId = bookmarks.find((each) => each.id === beside)?.groupId ?? null;
      return { bookmarks: putBeside(changed(bookmarks, id, { groupId }), id, beside, after) };
    }),
  );
  const removeAll = (): void =>
    askFirst(
      workspace,
      'Remove',
      'Remove all bookmarks?',
      'The bookmarks of every box go for good, with their groups.',
      () => library.clearBookmarks(),
    );
  const more = (): MenuEntry[] => [
    {
      label: 'New group…',
      disabled: (list?.groups.length ?? 0) >= MAX_BROWSER_BOOKMARK_GROUPS,
      run: () => askForBookmarkGroup(workspace),
    },
    { label: 'Remove all bookmarks…', apart: true, run: removeAll },
  ];
  const groupMenu = (group: BrowserBookmarkGroup) => (): MenuEntry[] => [
    { label: 'Rename…', run: () => askForBookmarkGroup(workspace, group) },
    { label: 'Ungroup', run: () => library.removeBookmarkGroup(group.id) },
  ];
  // The undefined in front stands for the bookmarks without a group, which come first and have no
  // heading. A group without matching lines keeps its heading, so it can still be renamed or
  // ungrouped.
  return (
    <Detail
      title="Bookmarks"
      actions={
        <>
          {controls}
          <MoreMenu label="More for the bookmarks" entries={more} />
        </>
      }
    >
      <div className="site-lines" {...order}>
        {[undefined, ...(list?.groups ?? [])].map((group) => (
          <Fragment key={group?.id ?? ''}>
            {group && (
              <DetailHeading title={group.name}>
                <MoreMenu label={`More for ${group.name}`} entries={groupMenu(group)} />
              </DetailHeading>
            )}
            {shown.get(group?.id ?? null)?.map((bookmark) => (
              <SiteLine
                key={bookmark.id}
                site={bookmark}
                onOpen={() => open(bookmark)}
                draggable
                data-line={bookmark.id}
              >
                <MoreMenu label={`More for ${bookmark.title}`} entries={() => bookmarkMenu(workspace, bookmark)} />
              </SiteLine>
            ))}
          </Fragment>
        ))}
        {list ? (
          end(found.length, 'The star beside the address keeps a page here.')
        ) : (
          <UntilRead read={library.bookmarks.reading.attempt}>Reading the bookmarks</UntilRead>
        )}
      </div>
    </Detail>
  );
}

function askForBookmarkGroup(workspace: Workspace, known?: BrowserBookmarkGroup): void {
  // The id is made before the name is asked for, and a known group keeps its own. That lets one
  // dialog serve both cases.
  const group = known ?? { id: freshBrowserId('bookmark-group'), name: '', ...NO_APPEARANCE };
  askForName(workspace, {
    title: known ? 'Rename' : 'New group',
    now: group,
    nameOnly: true,
    // A new group goes to the end of the groups as they are on saving. Renaming one that was
    // removed meanwhile changes nothing.
    save: ({ name }) =>
      libraryOf(workspace).bookmarks.change(({ groups }) => ({
        groups: known ? changed(groups, group.id, { name }) : [...groups, { ...group, name }],
      })),
  });
}

function bookmarkMenu(workspace: Workspace, bookmark: BrowserBookmark): MenuEntry[] {
  const library = libraryOf(workspace);
  const { id } = bookmark;
  // The dialog speaks of a name and a color, a bookmark has a title and no color. The title goes
  // in as the name and comes back as the title, and the color is left out of what is saved.
  const edit = (): void =>
    askForName(workspace, {
      title: 'Name and icon',
      now: { ...bookmark, color: null, name: bookmark.title },
      maxLength: 300,
      save: ({ name: title, iconType, customSvg }) => library.changeBookmark(id, { title, iconType, customSvg }),
    });
  // The first choice has null as its id, the same value that an ungrouped bookmark holds, so the
  // check mark and the move need no case of their own.
  const groups = [{ id: null, name: 'Ungrouped' }, ...(library.bookmarks.store.get()?.groups ?? [])];
  return [
    { label: 'Name and icon…', run: edit },
    {
      label: 'Move to group',
      entries: groups.map(({ id: groupId, name }, key) => ({
        key,
        label: name,
        checked: groupId === bookmark.groupId,
        // Changes the group but not the place in the whole list, so the bookmark appears among its
        // new neighbours where that order puts it.
        run: () => library.changeBookmark(id, { groupId }),
      })),
    },
    { label: 'Remove', apart: true, run: () => library.removeBookmark(id) },
  ];
}

/** What a tab shows before it has an address. */
export function NewTab({ boxId }: { boxId: string | null }) {
  const workspace = useWorkspace();
  const library = libraryOf(workspace);
  // The keys serve as headings and are drawn in this order. Both stores are subscribed to on every
  // render, whether or not they hold anything, as hooks must run in the same order each time.
  const lists: Record<string, readonly Site[]> = {
    Bookmarks: useStore(library.bookmarks.store)?.bookmarks.filter((bookmark) => bookmark.boxId === boxId) ?? [],
    'Visited lately': historyIn(useStore(library.history.store), boxId),
  };
  // The address can serve as the key because a list holds it once per box: a new visit replaces
  // the old entry, and the star removes a bookmark that is already there.
  return (
    <div className="scroll new-tab">
      <div className="detail">
        <StateLine mark="todo">
          Enter an address above. Sign-ins and cookies stay with this {boxId ? 'box' : 'browser'}.
        </StateLine>
        {Object.entries(lists).map(([title, sites]) => (
          <Fragment key={title}>
            {sites.length > 0 && <DetailHeading title={title} />}
            {sites.slice(0, ON_A_NEW_TAB).map((site) => (
              <SiteLine
                key={site.url}
                site={site}
                onOpen={() => globalTabsOf(workspace).go(GLOBAL_BROWSER, site.url)}
              />
            ))}
          </Fragment>
        ))}
      </div>
    </div>
  );
}
