/*
 * Lists the settings pages by group or, once something is typed, the matches among settings, pages
 * and shortcuts. The query alone decides which list is drawn; opening a match or pressing Escape
 * clears it and brings the groups back. The open page is not kept here: a click goes to
 * navigation, and the result comes in again as `page`. Entries in both lists carry the class
 * `item`, by which the arrow key and the focus effect find them.
 */
import { Search } from 'lucide-react';
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import { highlight, rankOf } from '../palette/matching.tsx';
import type { FeatureSet, FoundSetting } from '../state/feature-set.ts';
import { SETTINGS_GROUPS, type SettingsPageId } from '../state/places.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';

/** Every page of the settings, or the settings that somebody looks for. */
export function SettingsMenu({ page }: { page: SettingsPageId }) {
  const { features, navigation } = useWorkspace();
  const [query, setQuery] = useState('');
  const list = useRef<HTMLDivElement>(null);
  // A command led to another page: the next arrow goes on from there.
  useEffect(() => {
    // Focus moves only if it is on an entry of this list already. Somebody who types in the search
    // or works in the page keeps their place.
    const { activeElement } = document;
    if (activeElement?.matches('.item') && list.current?.contains(activeElement))
      list.current.querySelector<HTMLElement>('[aria-current=page]')?.focus();
  }, [page]);
  // Spaces alone count as no search, so the groups stay. Escape looks at the untrimmed query and
  // clears them, too.
  const wanted = query.trim();
  const found = wanted ? findSettings(features, wanted) : [];
  const open = (entry: FoundSetting | undefined) => {
    // Enter without a match ends here and leaves the query as it is.
    if (!entry) return;
    setQuery('');
    navigation.openSettings(entry.page, entry.name);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.altKey) return;
    if (event.key === 'Enter') open(found[0]);
    else if (event.key === 'ArrowDown') list.current?.querySelector<HTMLElement>('.item')?.focus();
    else if (event.key === 'Escape' && query) setQuery('');
    else return;
    // Reached only for a key that was dealt with. Escape in an empty search returns before this
    // and keeps its default.
    event.preventDefault();
  };
  return (
    <nav className="threads pages" aria-label="Settings">
      <label className="search">
        <Search className="i" />
        <input
          aria-label="Search settings"
          placeholder="Search settings"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={onKeyDown}
        />
      </label>
      <div ref={list} className="scroll" onKeyDown={moveThroughItems}>
        {wanted
          ? found.map((entry) => (
              <button key={entry.page + entry.name} type="button" className="item" onClick={() => open(entry)}>
                <span className="name found-name">{highlight(entry.name, wanted)}</span>
                <span className="fact">{entry.pageName}</span>
              </button>
            ))
          : SETTINGS_GROUPS.map((group) => <Group key={group.name} {...group} open={page} />)}
        {wanted && !found.length && <p className="none">No setting is called that.</p>}
      </div>
    </nav>
  );
}

/**
 * Only the open page can be reached with Tab; the arrows lead to the others through
 * moveThroughItems. autoFocus works as a button mounts, so it also applies when the groups come
 * back after a search.
 */
function Group({ name: title, pages, open }: { name: string; pages: readonly SettingsPageId[]; open: SettingsPageId }) {
  const { features, navigation } = useWorkspace();
  // The order within a group is that of features.settingsPages, not that of `pages`. An id without
  // such a page is skipped, and a group left with none loses its heading, too.
  const shown = features.settingsPages.filter(({ id }) => pages.includes(id));
  if (!shown.length) return null;
  return (
    <section>
      <h2>{title}</h2>
      {shown.map(({ id, name, plainly, icon: Icon, Fact }) => (
        <button
          key={id}
          type="button"
          className="item"
          title={name}
          aria-description={plainly}
          autoFocus={id === open}
          tabIndex={id === open ? 0 : -1}
          aria-current={id === open ? 'page' : undefined}
          onClick={() => navigation.openSettings(id)}
        >
          <Icon className="i" />
          <span className="name">{name}</span>
          {plainly && (
            <span className="fact" aria-hidden="true">
              {plainly}
            </span>
          )}
          {Fact && <Fact />}
        </button>
      ))}
    </section>
  );
}

/**
 * A match in the name counts in full. Only when that rank is 0 is the name tried together with
 * `also`, for a quarter: a rank of 8 becomes 2. Rank 0 drops out, and equal ranks keep the order
 * settings, pages, shortcuts, because the sort is stable.
 */
function findSettings({ settings, settingsPages, shortcuts }: FeatureSet, query: string): FoundSetting[] {
  const pages = settingsPages.map(({ id, name, plainly }): FoundSetting => ({
    page: id,
    name,
    pageName: name,
    ...(plainly && { also: plainly }),
  }));
  // Every shortcut leads to the one keyboard page, and its title tells them apart.
  const keys = shortcuts.map(({ title }): FoundSetting => ({ page: 'keyboard', name: title, pageName: 'Keyboard' }));
  return [...settings, ...pages, ...keys]
    .map((entry) => ({
      entry,
      rank: rankOf(entry.name, query) || rankOf(`${entry.name} ${entry.also ?? ''}`, query) / 4,
    }))
    .filter(({ rank }) => rank > 0)
    .sort((a, b) => b.rank - a.rank)
    .map(({ entry }) => entry);
}
