/*
 * Holds the state, filter and order of a list, and builds the picker and the menu that change
 * them. The caller places the controls and uses the three values to ask for its list. State and
 * filter live only as long as the component and start at "open" and "all", while the order goes
 * through useKept under the caller's key.
 */
import { ListFilter } from 'lucide-react';
import { useState } from 'react';
import { type GitHubListSort, PR_LIST_SORTS } from '../../lib/github/github-lists.ts';
import { type GitHubListState, LIST_STATES } from '../../lib/types/source-control/github.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Pick } from '../ui/pick.tsx';
import { useKept } from '../ui/use-kept.ts';

const STATES: Record<GitHubListState, string> = { open: 'Open', closed: 'Closed', all: 'All' };
const SORTS: Record<GitHubListSort, string> = {
  updated: 'Last changed first',
  newest: 'Newest first',
  oldest: 'Oldest first',
  comments: 'Most comments first',
};

/** How a list of pull requests or issues is narrowed and ordered, and the `controls` for beside its search. */
export function useListChoices<Filter extends string>(
  sortKey: string,
  filters: readonly (Filter | 'all')[],
  filterNames: Record<Filter | 'all', string>,
) {
  const [state, setState] = useState<GitHubListState>('open');
  const [filter, setFilter] = useState<Filter | 'all'>('all');
  const [sort, setSort] = useKept(sortKey, PR_LIST_SORTS, 'updated');
  const controls = (
    <>
      <Pick
        label="State"
        choices={LIST_STATES.map((value) => ({ value, label: STATES[value] }))}
        value={state}
        onChange={setState}
      />
      <Menu
        entries={[
          ...filters.map((each) => ({
            label: filterNames[each],
            checked: each === filter,
            // Filters and orders share this menu, but each group has one tick of its own, so
            // picking a filter leaves the order alone.
            run: () => setFilter(each),
          })),
          ...PR_LIST_SORTS.map((each, index) => ({
            label: SORTS[each],
            apart: index === 0,
            checked: each === sort,
            // Only the first order is set apart, which marks where the filters end.
            run: () => setSort(each),
          })),
        ]}
        trigger={<IconButton label="Filter and order" icon={ListFilter} />}
      />
    </>
  );
  return { state, filter, sort, controls };
}
