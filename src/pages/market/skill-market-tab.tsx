/*
 * Lists the skills that are installed beside those that the market offers, and shows the chosen
 * one in `SkillDetail`. What is typed settles in `useSought` before it reaches the market, and the
 * same settled words filter the installed skills here. One `useWork` serves the tab and the detail
 * page, so they share what is under way, and the end of a job has the places and the update status
 * read again. Both lists use the ids of `marketIdOf`, which also tie update results to their
 * skill.
 */
import './market.css';
import { useEffect, useState } from 'react';
import type { SkillLocation, SkillMarketListing, SkillUpdateStatus } from '../../lib/types/tools/skill-market.ts';
import { useWorkspace } from '../state/workspace.ts';
import { tokens as compact } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { UnderWay } from '../ui/patterns/frame.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { Pick } from '../ui/pick.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { inWords } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { marketIdOf, SkillDetail } from './skill-detail.tsx';
import { useWork } from './use-work.ts';

/**
 * Counted from the last keystroke, since `useSought` starts its timer over with each change.
 */
const TYPING_MS = 300;
const LEAST_LETTERS = 2;
const LISTINGS: readonly { value: SkillMarketListing; label: string }[] = [
  { value: 'popular', label: 'Most installed' },
  { value: 'trending', label: 'Trending' },
  { value: 'hot', label: 'Hot' },
];

export function SkillMarketTab() {
  const { api } = useWorkspace();
  const work = useWork();
  const [listing, setListing] = useState<SkillMarketListing>('popular');
  const [query, setQuery] = useState('');
  const [chosenId, choose] = useState<string>();
  const [tries, setTries] = useState(0);
  const sought = useSought(query);
  // Listing, retry and settled words are all in the key, so a change of any of them asks the
  // market again. The end of a job is not, as it changes only what is installed.
  const found = useAnswer(`${listing} ${tries} ${sought}`, () =>
    api.invoke('utilities:listSkillMarket', listing, sought),
  );
  // Empty while the places are being read and also when reading them fails; no skill counts as
  // installed then.
  const locations = useAnswer('', () => api.invoke('utilities:listSkillLocations'), work.version)?.value ?? [];
  const status = useUpdateStatus(work.version);

  // Places without a `source` did not come with a market id and are left out. Two places of
  // `a/b/c` become one key with two entries, which is one row in the list.
  const copies = Map.groupBy(
    locations.filter(({ source }) => source),
    marketIdOf,
  );
  // The market does not filter these, so it is done here, regardless of case and on the whole id:
  // `PDF` finds `a/b/pdf`, and so would a word from the source. With no settled words each one
  // stays.
  const installed = [...copies]
    .map(([id, places]) => installedItem(id, places, status))
    .filter(({ id }) => id.toLowerCase().includes(sought.toLowerCase()));
  // A skill that stands in the installed group is not offered a second time.
  const offered = (found?.value ?? [])
    .filter((entry) => !installed.some(({ id }) => id === marketIdOf(entry)))
    .map((entry): ListItem => ({
      id: marketIdOf(entry),
      name: entry.name,
      under: entry.source,
      fact: compact(entry.installs),
    }));
  // Until the reader chooses, this follows the lists: the first installed skill, else the first
  // offered. It can therefore change as answers arrive or words settle.
  const chosen = chosenId ?? (installed[0] ?? offered[0])?.id;
  // The reader's own job is named before an update that runs by itself. Either one blocks “Update
  // now”.
  const doing = work.doing ?? (status?.running ? 'Looking for updates of the skills' : undefined);
  // `key={chosen}` gives each skill a fresh detail page. The wrapped `run` chooses the skill
  // before the job starts, because an install or a removal moves it between the groups and a
  // default choice would jump elsewhere.
  return (
    <List
      label="Skills"
      search={{ query, onQuery: setQuery }}
      filter={!sought && <Pick label="Listing" choices={LISTINGS} value={listing} onChange={setListing} />}
      groups={[
        { name: 'Installed', items: installed },
        { name: sought ? 'Found' : 'In the market', items: offered },
      ]}
      chosen={chosen}
      onChoose={choose}
      end={
        <>
          {!found && <WorkingLine>Asking the market</WorkingLine>}
          {found?.failure !== undefined && <FailedLine onRetry={() => setTries(tries + 1)}>{found.failure}</FailedLine>}
          {found?.value?.length === 0 && <StateLine mark="todo">The market has no such skill.</StateLine>}
        </>
      }
      below={
        status &&
        status.tracked > 0 && (
          <div className="market-foot">
            <span className="fact" role="status">
              {statusLine(status)}
            </span>
            <button
              type="button"
              className="quiet"
              disabled={doing !== undefined}
              onClick={() =>
                void work.run('Looking for updates of the skills', () => api.invoke('utilities:checkSkillUpdates'))
              }
            >
              Update now
            </button>
          </div>
        )
      }
      bar={doing && <UnderWay what={doing} />}
    >
      {chosen && (
        <SkillDetail
          key={chosen}
          marketId={chosen}
          copies={copies.get(chosen) ?? []}
          results={status?.results.filter((result) => marketIdOf(result) === chosen) ?? []}
          work={{ ...work, run: (...job) => (choose(chosen), work.run(...job)) }}
          onInstall={() => choose(chosen)}
        />
      )}
    </List>
  );
}

/**
 * Sums up the results of several copies in one row. A failure outweighs a change: `changed` and
 * `failed` together read “Not updated”. With neither, or before the status is read, the row tells
 * the number of copies.
 */
function installedItem(id: string, places: readonly SkillLocation[], status: SkillUpdateStatus | undefined): ListItem {
  const outcomes = status?.results.filter((result) => marketIdOf(result) === id).map(({ outcome }) => outcome);
  return {
    id,
    name: places[0]?.skillId ?? id,
    under: places[0]?.source,
    ...(outcomes?.includes('failed')
      ? { mark: 'fail', markLabel: 'Not updated', fact: 'Not updated' }
      : {
          mark: 'done',
          markLabel: 'Installed',
          fact: outcomes?.includes('changed') ? 'Changed by you' : count(places.length, 'copy', 'copies'),
        }),
  };
}

/**
 * An error comes first, then the case that no check has finished yet. After that, `updated` of 2
 * begins the line with “2 updated” and 0 with “Checked”, followed by the time since.
 */
function statusLine({ error, lastFinishedAt, updated, tracked }: SkillUpdateStatus): string {
  if (error) return error;
  if (lastFinishedAt === null) return `${count(tracked, 'copy', 'copies')} from the market`;
  return `${updated > 0 ? `${updated} updated` : 'Checked'} ${inWords(lastFinishedAt, Date.now())}`;
}

/** The market is asked once the reader pauses. */
function useSought(query: string): string {
  const [sought, setSought] = useState('');
  useEffect(() => {
    const words = query.trim();
    // Spaces around the words do not count towards `LEAST_LETTERS`: a single letter with a space
    // settles as no search, which brings the plain listing back.
    const timer = setTimeout(() => setSought(words.length >= LEAST_LETTERS ? words : ''), TYPING_MS);
    // Runs before the next change and on unmount, so only the last query of a burst is ever set.
    return () => clearTimeout(timer);
  }, [query]);
  return sought;
}

function useUpdateStatus(version: number): SkillUpdateStatus | undefined {
  const { api } = useWorkspace();
  const [changes, setChanges] = useState(0);
  // The event serves only as a signal: it raises a count that goes into the version below, and the
  // status is then asked for. What `api.on` returns is the effect's cleanup, so the arrow must
  // keep returning it.
  useEffect(() => api.on('utilities:skillUpdates', () => setChanges((before) => before + 1)), [api]);
  return useAnswer('', () => api.invoke('utilities:skillUpdateStatus'), `${version} ${changes}`)?.value;
}
