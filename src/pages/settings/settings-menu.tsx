import {
  Archive,
  Bell,
  Boxes,
  ChartColumn,
  HardDrive,
  Info,
  Keyboard,
  ScrollText,
  Search,
  SlidersHorizontal,
  SquareTerminal,
  type LucideIcon,
} from 'lucide-react';
import { useRef, useState, type KeyboardEvent } from 'react';
import { highlight, rankOf } from '../palette/matching.tsx';
import { SETTINGS_PAGES, type SettingsPage } from '../state/navigation.ts';
import { pageName, SETTINGS_INDEX } from '../state/settings-index.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moveThroughItems } from '../ui/use-arrow-keys.ts';

/** Stand for the names where there is no room for them. */
const ICONS: Record<SettingsPage, LucideIcon> = {
  general: SlidersHorizontal,
  harnesses: SquareTerminal,
  models: Boxes,
  rules: ScrollText,
  notifications: Bell,
  keyboard: Keyboard,
  usage: ChartColumn,
  archive: Archive,
  storage: HardDrive,
  about: Info,
};

/** Every page of the settings, or the settings that somebody looks for. */
export function SettingsMenu({ page }: { page: SettingsPage }) {
  const { navigation } = useWorkspace();
  const [query, setQuery] = useState('');
  const list = useRef<HTMLDivElement>(null);
  const wanted = query.trim();
  const found = wanted ? findSettings(wanted) : [];
  const open = (entry: (typeof found)[number] | undefined) => {
    if (!entry) return;
    setQuery('');
    navigation.openSettings(entry.page, entry.name);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') open(found[0]);
    else if (event.key === 'ArrowDown') list.current?.querySelector<HTMLElement>('.item')?.focus();
    else if (event.key === 'Escape' && query) setQuery('');
    else return;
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
                <span className="fact">{pageName(entry.page)}</span>
              </button>
            ))
          : SETTINGS_PAGES.map(({ id, name }) => {
              const Icon = ICONS[id];
              return (
                <button
                  key={id}
                  type="button"
                  className="item"
                  title={name}
                  autoFocus={id === page}
                  aria-current={id === page ? 'page' : undefined}
                  onClick={() => navigation.openSettings(id)}
                >
                  <Icon className="i" />
                  <span className="name">{name}</span>
                </button>
              );
            })}
        {wanted && !found.length && <p className="none">No setting is called that.</p>}
      </div>
    </nav>
  );
}

function findSettings(query: string) {
  const pages = SETTINGS_PAGES.map(({ id, name }) => ({ page: id, name, also: '' }));
  return [...SETTINGS_INDEX, ...pages]
    .map((entry) => ({
      entry,
      rank: rankOf(entry.name, query) || rankOf(`${entry.name} ${entry.also ?? ''}`, query) / 4,
    }))
    .filter(({ rank }) => rank > 0)
    .sort((a, b) => b.rank - a.rank)
    .map(({ entry }) => entry);
}
