/*
 * Lists plugins by view and search words and shows the chosen one beside the list. The
 * marketplaces are asked for first, and their answer is an input of the question for the plugins,
 * so a new `work.version` renews both in that order. Reading the plugins gathers the pages and
 * also finds what is installed but no longer offered. One `work` is shared by the detail and the
 * dialog, so an action in one holds back the other.
 */
import './market.css';
import { useState } from 'react';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { MAX_PLUGIN_PAGE, type PluginEntry, type PluginView } from '../../lib/types/tools/plugin.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { UnderWay } from '../ui/patterns/frame.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { Pick } from '../ui/pick.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { MarketplacesDialog } from './marketplaces-dialog.tsx';
import { PluginDetail, WithdrawnPlugin } from './plugin-detail.tsx';
import { useWork } from './use-work.ts';

const VIEWS: readonly { value: PluginView; label: string }[] = [
  { value: 'discover', label: 'All' },
  { value: 'installed', label: 'Installed' },
  { value: 'bookmarks', label: 'Bookmarked' },
];

/**
 * The chosen item is an entry or an installed plugin, and `displayName` tells them apart when
 * drawing. The detail has the id as its key, so its count of retries starts anew with another
 * plugin.
 */
export function PluginsTab() {
  const { api } = useWorkspace();
  const work = useWork();
  const [view, setView] = useState<PluginView>('discover');
  const [query, setQuery] = useState('');
  // How many pages are shown, counted from the start, not the number of the current one.
  const [pages, setPages] = useState(1);
  const [chosenId, choose] = useState<string>();
  const [isManaging, setManaging] = useState(false);
  // Part of the marketplaces' key. As their new answer also renews the list, one retry serves a
  // failure of either.
  const [tries, setTries] = useState(0);
  // The default marketplaces are fetched by this question, so the plugins are asked for again after it.
  const marketplaces = useAnswer(`${tries}`, () => api.invoke('plugins:listMarketplaces'), work.version);
  const listed = useAnswer(
    `${view} ${query} ${pages}`,
    () => readPlugins(api, query.slice(0, 200), view, pages),
    marketplaces,
  );

  const { entries = [], withdrawn = [], hasMore = false } = listed?.value ?? {};
  // The choice may be missing from the list, for instance after a search. Then the first entry is
  // shown, or else the first withdrawn plugin. The id is kept, so the choice returns once the list
  // holds it again.
  const chosen = [...withdrawn, ...entries].find(({ id }) => id === chosenId) ?? entries[0] ?? withdrawn[0];
  // One line is enough: a failure of the marketplaces goes before one of the list that follows
  // from them.
  const failure = marketplaces?.failure ?? listed?.failure;
  return (
    <List
      label="Plugins"
      search={{ query, onQuery: setQuery }}
      filter={<Pick label="Shown plugins" choices={VIEWS} value={view} onChange={setView} />}
      groups={[
        { items: entries.map(itemOf) },
        { name: 'No longer offered', items: withdrawn.map(({ id, name }) => ({ id, name, fact: 'Installed' })) },
      ]}
      chosen={chosen?.id}
      onChoose={choose}
      end={
        hasMore && (
          <button type="button" className="quiet" onClick={() => setPages(pages + 1)}>
            Show more
          </button>
        )
      }
      below={
        <div className="market-foot">
          <span className="fact">{marketplaces?.value && count(marketplaces.value.length, 'marketplace')}</span>
          <button type="button" className="quiet" onClick={() => setManaging(true)}>
            Marketplaces…
          </button>
        </div>
      }
      bar={work.doing && <UnderWay what={work.doing} />}
    >
      {!marketplaces && !chosen && <WorkingLine>Reading the marketplaces</WorkingLine>}
      {failure !== undefined && <FailedLine onRetry={() => setTries(tries + 1)}>{failure}</FailedLine>}
      {marketplaces?.value && listed?.value && !chosen && (
        <StateLine mark="todo">
          {marketplaces.value.length === 0
            ? 'No marketplace is there, or none could be reached. Add one under Marketplaces.'
            : 'No plugin is here.'}
        </StateLine>
      )}
      {chosen &&
        ('displayName' in chosen ? (
          <PluginDetail key={chosen.id} entry={chosen} work={work} />
        ) : (
          <WithdrawnPlugin plugin={chosen} work={work} />
        ))}
      {isManaging && (
        <MarketplacesDialog marketplaces={marketplaces?.value ?? []} work={work} onClose={() => setManaging(false)} />
      )}
    </List>
  );
}

/**
 * Reads all shown pages again at each call, so the result is one whole list and nothing has to be
 * appended.
 */
async function readPlugins(api: PageApi, query: string, view: PluginView, pages: number) {
  const read = async (words: string, shown: PluginView, pageCount: number) => {
    // Three pages start at 0, one page size and two page sizes. No pages give no offsets, so no
    // call is made and the result is empty.
    const offsets = Array.from({ length: pageCount }, (_, page) => page * MAX_PLUGIN_PAGE);
    return (
      await Promise.all(offsets.map((at) => api.invoke('plugins:list', words, at, MAX_PLUGIN_PAGE, shown)))
    ).flat();
  };
  // Both can run side by side, but the next step needs the number of installed plugins.
  const [entries, installed] = await Promise.all([read(query, view, pages), api.invoke('plugins:listInstalled')]);
  // Asked without the search words, which would make plugins that do not match look withdrawn. The
  // count gives the pages: if a page held 50, then 60 installed plugins would take 2.
  const offered = await read('', 'installed', Math.ceil(installed.length / MAX_PLUGIN_PAGE));
  // Withdrawn plugins are left out of the bookmarks and of a search, since neither narrows them.
  const withdrawn =
    view === 'bookmarks' || query ? [] : installed.filter(({ id }) => !offered.some((each) => each.id === id));
  // A full last page is taken as a sign of more. If a page held 50, two pages with 100 entries
  // would say yes and 99 no. With exactly 100 in all, one more press brings nothing new and ends
  // it, as 100 is not 150.
  return { entries, withdrawn, hasMore: entries.length === pages * MAX_PLUGIN_PAGE };
}

/**
 * A waiting update takes the place of the word for installed, as there is room for one fact.
 */
function itemOf({ id, displayName, description, installed, updateAvailable, supported }: PluginEntry): ListItem {
  return {
    id,
    name: displayName,
    under: description,
    fact: updateAvailable ? 'Update ready' : installed ? 'Installed' : undefined,
    tone: supported ? undefined : 'past',
  };
}
