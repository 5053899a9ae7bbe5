/*
 * Builds the menu line that takes a path under `.tdl/` out of the daily clean-up or puts it back.
 * The exclusions come from one query and from state events; the returned function reads them for
 * each path, and the toggle goes to the API without touching the local list.
 */
import { useEffect, useState } from 'react';
import { isWithinDirectory } from '../../lib/path-text.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { TdlCleanupExclusion } from '../../lib/types/tdl-cleanup.ts';
import { keyOfPlace, type FilePlace } from '../state/file-place.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';

const SCRATCH = '.tdl/';

/** What a file's menu says about the daily clean-up: nothing outside the folder that is cleaned up. */
export function useCleanupEntry(place: FilePlace): (path: string) => MenuEntry[] {
  const { api, notices } = useWorkspace();
  const [exclusions, setExclusions] = useState<readonly TdlCleanupExclusion[] | null>(null);
  useEffect(() => {
    const stop = api.on('tdlCleanup:stateChanged', (state) => setExclusions(state.exclusions));
    // An event may come before this answer and is then the newer of the two, so `heard ??` keeps
    // it.
    api.invoke('tdlCleanup:state').then(
      (state) => setExclusions((heard) => heard ?? state.exclusions),
      () => undefined,
    );
    return stop;
  }, [api]);

  return (path) => {
    if (!path.startsWith(SCRATCH)) return [];
    // Exclusions are compared without the prefix: `.tdl/out/a.txt` is looked up as `out/a.txt`.
    const inner = path.slice(SCRATCH.length);
    const covering = (exclusions ?? []).filter(
      (each) => keyOfPlace(each) === keyOfPlace(place) && isWithinDirectory(each.path, inner),
    );
    // The path's own exclusion goes first. Without one, `out` covers `out/a.txt`, and the label
    // ends in “, with all of out”.
    const excluded = covering.find((each) => each.path === inner) ?? covering[0];
    // A folder's exclusion ends for all that is in it.
    const others = excluded && excluded.path !== inner ? `, with all of ${excluded.path.split('/').at(-1)}` : '';
    const input = { scopeBucketId: DEFAULT_SCOPE_BUCKET_ID, ...place, path };
    return [
      {
        label: excluded ? `Include in TDL Cleanup${others}` : 'Exclude from TDL Cleanup',
        run: () => void notices.attempt(() => api.invoke('tdlCleanup:toggleExclusion', input)),
      },
    ];
  };
}
