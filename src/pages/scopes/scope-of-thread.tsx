/*
 * Shows the branch or folder a thread works in and opens a menu to move it, make a new scope for
 * it, or merge the one it is in. Moves go through `moveTo`, which waits for the thread that is
 * meant, as that may still be on its way. A new scope first passes `moveToNew`, which checks again
 * whether the thread may move by then. The board is loaded on demand, and the label has fallbacks
 * for the time before it arrives.
 */
import { GitBranch } from 'lucide-react';
import { useEffect, useState } from 'react';
import { scopeSwapRefusal } from '../../lib/workspace/scope-swap.ts';
import {
  DEFAULT_SCOPE_BUCKET_ID,
  isManagedScopeRoot,
  type ScopeBoard,
  type ScopeBucket,
} from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { NewScope } from './new-scope.tsx';

export const ABOUT_SCOPES =
  'A scope is a place where threads work: the project’s folder, or a branch with files of its own.';
const PROJECT_FOLDER = 'The project’s folder';

const MergeScope = later(async () => (await import('./merge-scope.tsx')).MergeScope);

/** Where the thread works, and the way to let it work elsewhere. */
export function ScopeOfThread({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { projects, scopes, threads, navigation, composer, notices } = workspace;
  const { projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID } = thread;
  const board = useSelected(scopes.boards, (boards) => boards.get(projectId));
  const checkedOut = useSelected(projects.branches, (branches) => branches.get(projectId));
  // Keeps the board and bucket as they were when Merge was chosen, so the open dialog does not
  // depend on the thread staying in that scope.
  const [merging, setMerging] = useState<{ board: ScopeBoard; bucket: ScopeBucket } | null>(null);
  /** For whom a new scope is being made, which may be a thread that is not there yet. */
  const [making, setMaking] = useState<Promise<Thread> | null>(null);
  useEffect(() => {
    if (!scopes.boards.get().has(projectId)) void scopes.load(projectId);
  }, [scopes, projectId]);

  const own = board?.buckets.find(({ id }) => id === scopeBucketId);
  const isElsewhere = isRemoteVantleId(thread.settings?.vantleId);
  // A managed work tree names its own branch; other scopes show what the project's folder has
  // checked out. A thread that runs remotely shows the branch recorded on it, since neither local
  // value describes where it works.
  const here = own && isManagedScopeRoot(own.root) ? own.root.branch : checkedOut;
  const branch = isElsewhere ? thread.branch : (here ?? thread.branch);
  const moveTo = async (bucketId: string, whom: Promise<Thread>) => {
    const begun = await whom;
    // A scope is one of its project.
    const meant = begun.projectId === projectId ? begun : thread;
    // A thread without a scope id counts as being in the default scope, so choosing the scope it
    // is in already moves nothing.
    if (bucketId !== (meant.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID)) await threads.moveToScope(meant, bucketId);
  };
  const moveToNew = async ({ id, name }: ScopeBucket, whom: Promise<Thread>) => {
    const meant = await whom;
    // Board and thread are read from the stores here, not from the render, because the new scope
    // was not on the earlier board and the thread may have begun a turn while the dialog was open.
    const buckets = scopes.boards.get().get(projectId)?.buckets ?? [];
    // On a refusal the scope still exists and the thread stays where it is; the notice says so.
    if (scopeSwapRefusal({ thread: threads.all.get().get(meant.id) ?? meant, targetBucketId: id, buckets }))
      notices.add({ kind: 'info', message: `“${name}” is there. This thread can move into it once its turn is over.` });
    else await moveTo(id, whom);
    composer.current?.focus();
  };
  // Archived scopes are left out of the menu, yet the check for a refusal gets the whole list of
  // buckets. The thread that is meant is asked for when an entry is chosen, not when the menu is
  // drawn.
  const entries: MenuEntry[] = [
    ...(board?.buckets ?? [])
      .filter((bucket) => bucket.archivedAt === undefined)
      .map((bucket) => ({
        label: bucket.name,
        checked: bucket.id === scopeBucketId,
        disabled: scopeSwapRefusal({ thread, targetBucketId: bucket.id, buckets: board?.buckets ?? [] }) !== undefined,
        keys: isManagedScopeRoot(bucket.root) ? bucket.root.branch : (checkedOut ?? PROJECT_FOLDER),
        run: () => void moveTo(bucket.id, workspace.meant(thread)),
      })),
    { label: 'New scope…', apart: true, run: () => setMaking(workspace.meant(thread)) },
    ...(board && own && isManagedScopeRoot(own.root)
      ? [{ label: 'Merge…', run: () => setMerging({ board, bucket: own }) }]
      : []),
    { label: 'All scopes', run: () => navigation.openProject(projectId, 'scopes') },
  ];
  return (
    <>
      <Menu
        align="start"
        entries={entries}
        about={[ABOUT_SCOPES, entries.some(({ disabled }) => disabled) && 'This thread can move once its turn is over.']
          .filter(Boolean)
          .join(' ')}
        trigger={
          <button type="button" className="quiet branch" title="Where this thread works">
            <GitBranch className="i" />
            <span className="cut">
              {branch ?? (scopeBucketId === DEFAULT_SCOPE_BUCKET_ID ? PROJECT_FOLDER : (own?.name ?? 'A scope'))}
            </span>
          </button>
        }
      />
      {merging && (
        <MergeScope
          {...merging}
          target={{ projectId, scopeBucketId: merging.bucket.id }}
          onClose={() => setMerging(null)}
        />
      )}
      {making && (
        <NewScope
          projectId={projectId}
          onClose={() => setMaking(null)}
          onMade={(bucket) => void moveToNew(bucket, making)}
        />
      )}
    </>
  );
}
