/*
 * Shows the state of the clean-up of `.tdl` folders, starts and stops a run, and sets what is
 * kept. `useCleanup` supplies the state and the progress from events, while the kept categories
 * come from the settings. A run started here is remembered by its id, so that its end can be told
 * in a notice. The text functions at the end turn progress and summary into sentences.
 */
import { useEffect, useState } from 'react';
import { TDL_CLEANUP_CATEGORIES, type TdlCleanupCategory } from '../../lib/types/app-config.ts';
import type {
  TdlCleanupExclusion,
  TdlCleanupProgress,
  TdlCleanupState,
  TdlCleanupSummary,
} from '../../lib/types/tdl-cleanup.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { size } from '../../lib/sizes.ts';
import { Tick } from '../ui/tick.tsx';
import { moment } from '../ui/times.ts';
import { SettingsAt } from './setting-field.tsx';
import { Setting } from './setting.tsx';
import { isSecondClick } from '../ui/second-click.ts';

const CATEGORIES: Record<TdlCleanupCategory, string> = {
  scratch: 'Scratch files',
  work: 'Notes on work',
  specs: 'Specifications',
  git: 'Copies of repositories',
  utilities: 'Results of tools',
  designs: 'Designs',
  videos: 'Videos',
};

/** What agents leave in the `.tdl` folders of projects, and for how long. */
export function CleanupSettings() {
  const { api, settings, notices, projects } = useWorkspace();
  const config = useStore(settings.config);
  const { state, progress } = useCleanup();
  // The id of the run that was started with the button here, empty until then.
  const [begun, setBegun] = useState('');
  const ended = state?.lastRun;
  // Tells of the end only if the last run is the one begun here, so neither an older run nor the
  // daily one speaks up. `begun` is a dependency because a short run can end before its id has
  // come back.
  useEffect(() => {
    if (ended?.runId === begun) notices.say(summaryText(ended), 'clean-up');
  }, [notices, ended, begun]);
  if (!config || !state) return null;
  const { tdlCleanupExcludedCategories: kept } = config;
  // The last progress stays in state after a run has ended, so its phase decides whether one is
  // still going on. If `state.running` is set but no such progress was heard, the button stays but
  // is disabled.
  const running = progress && ['preparing', 'sweeping'].includes(progress.phase) ? progress : null;
  // Rebuilds the list of kept categories from the settings as they are at the time of the change,
  // so two quick ticks do not undo each other. If `git` is kept and `videos` is added, both
  // remain. The ticks show the opposite, what is cleaned, which is why they negate both the value
  // and the change.
  const setKept = (category: TdlCleanupCategory, isKept: boolean) =>
    void settings.change((now) => ({
      tdlCleanupExcludedCategories: TDL_CLEANUP_CATEGORIES.filter((each) =>
        each === category ? isKept : now.tdlCleanupExcludedCategories.includes(each),
      ),
    }));
  // Ends the exclusion of one path. The channel toggles, so a repeated call could bring the
  // exclusion back; the button therefore ignores second clicks. Exclusions hold paths relative to
  // `.tdl`, and the call wants the folder in front: `work/a.md` is sent as `.tdl/work/a.md`.
  const release = ({ projectId, scopeBucketId, threadId, path }: TdlCleanupExclusion) =>
    void notices.attempt(() =>
      api.invoke('tdlCleanup:toggleExclusion', {
        projectId,
        scopeBucketId,
        ...(threadId && { threadId }),
        path: `.tdl/${path}`,
      }),
    );

  return (
    <>
      <h2>TDL Cleanup</h2>
      <Setting
        name="Clean up once a day"
        note={
          running
            ? progressText(running)
            : `Takes away what agents leave in the .tdl folders of projects. ${state.lastRun ? summaryText(state.lastRun) : 'It has not run yet.'}`
        }
      >
        {running ? (
          <button
            type="button"
            className="plain"
            onClick={() => void notices.attempt(() => api.invoke('tdlCleanup:cancel', running.runId))}
          >
            Stop
          </button>
        ) : (
          <button
            type="button"
            className="plain"
            disabled={state.running}
            onClick={() => void notices.attempt(async () => setBegun((await api.invoke('tdlCleanup:run')).runId))}
          >
            Clean up now
          </button>
        )}
      </Setting>
      <SettingsAt place="storage/clean-up" />
      {TDL_CLEANUP_CATEGORIES.map((category) => (
        <Tick key={category} checked={!kept.includes(category)} onChange={(isCleaned) => setKept(category, !isCleaned)}>
          {CATEGORIES[category]}
        </Tick>
      ))}
      {state.exclusions.length > 0 && <h2>Always kept</h2>}
      {state.exclusions.map((exclusion) => (
        <Setting
          key={`${exclusion.projectId} ${exclusion.scopeBucketId} ${exclusion.threadId} ${exclusion.path}`}
          name={exclusion.path}
          note={projects.get(exclusion.projectId)?.name}
        >
          <button type="button" className="plain" onClick={(event) => !isSecondClick(event) && release(exclusion)}>
            No longer keep
          </button>
        </Setting>
      ))}
    </>
  );
}

/**
 * Keeps the latest state and progress while the page is open. Both are null until something
 * arrives.
 */
function useCleanup(): { state: TdlCleanupState | null; progress: TdlCleanupProgress | null } {
  const { api } = useWorkspace();
  const [state, setState] = useState<TdlCleanupState | null>(null);
  const [progress, setProgress] = useState<TdlCleanupProgress | null>(null);
  useEffect(() => {
    // Listening starts before the state is asked for, so that no change falls between the two. An
    // event heard before the answer is newer, and `heard ?? now` keeps it. If the question fails,
    // the state stays null until an event brings one.
    const stops = [api.on('tdlCleanup:stateChanged', setState), api.on('tdlCleanup:progress', setProgress)];
    api.invoke('tdlCleanup:state').then(
      (now) => setState((heard) => heard ?? now),
      () => undefined,
    );
    return () => stops.forEach((stop) => stop());
  }, [api]);
  return { state, progress };
}

/**
 * Before a target is known the text begins with `Looking around`, as in `Looking around, 0 of 12`.
 */
function progressText({ currentTarget, targetsDone, targetsTotal, bytesRemoved }: TdlCleanupProgress): string {
  return `${currentTarget ?? 'Looking around'}, ${targetsDone} of ${targetsTotal}, ${size(bytesRemoved)} removed`;
}

/**
 * A failed run gives its reason and no figures. Other runs tell the bytes only if entries were
 * removed, and a cancelled one adds that it stopped: with nothing removed it ends in `nothing to
 * remove, then stopped.`
 */
function summaryText({ phase, finishedAt, entriesRemoved, bytesRemoved, error }: TdlCleanupSummary): string {
  const when = `Last run ${moment(finishedAt, Date.now())}`;
  if (phase === 'failed') return `${when}. It failed: ${error ?? 'no reason was given'}`;
  return `${when}: ${entriesRemoved ? `${count(entriesRemoved, 'file')} removed, ${size(bytesRemoved)}` : 'nothing to remove'}${phase === 'cancelled' ? ', then stopped' : ''}.`;
}
