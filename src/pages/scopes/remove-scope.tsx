/*
 * Shows what removing a scope or its work tree would cost, and carries the removal out once the
 * reader confirms. A preflight runs first, and what it found feeds the warnings, the tick that
 * overrides them and the readiness of the form. Submitting goes back through the preflight's
 * `confirm`, inside which running agents are stopped before the one call that fits the scope and
 * action is made. The project's scopes are loaded again at the end, also after a failure.
 */
import { useState } from 'react';
import { isManagedScopeRoot, type ScopeBucket, type ScopeTarget } from '../../lib/types/scope.ts';
import { isUnderWay } from '../../lib/workspace/thread-status.ts';
import { deletionWords, isTurn } from '../../lib/workspace/work-words.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { TasksLosingPlace } from '../assistants/tasks-losing-place.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Tick } from '../ui/tick.tsx';
import { lossesOf } from './scope-facts.ts';
import { UnsavedFiles } from './unsaved-files.tsx';
import { usePreflight } from './use-preflight.ts';

/** Takes a scope its work tree, or deletes it, after a look at what would be lost. */
export function RemoveScope({
  bucket,
  target,
  action,
  onClose,
}: {
  bucket: ScopeBucket;
  target: ScopeTarget;
  action: 'detach' | 'delete';
  onClose: () => void;
}) {
  const { api, outbox, scopes, threads } = useWorkspace();
  const [withBranch, setWithBranch] = useState(false);
  const [force, setForce] = useState(false);
  const { projectId, scopeBucketId } = target;
  const { root } = bucket;
  const managed = isManagedScopeRoot(root);

  // A scope without a managed work tree has no checkout to look into, so its look answers null
  // without a call. A null `found` still passes the test for `ready`, while undefined, when there
  // is no result, does not.
  const [looked, confirm] = usePreflight(scopeBucketId, action, async () =>
    managed ? api.invoke('scope:worktree:preflight', action === 'detach' ? 'detach' : 'delete-scope', target) : null,
  );
  const { found, unsaved = [] } = looked?.value ?? {};
  // Commits that are not pushed count only when the work tree is given up. With no dirty files and
  // two such commits, `detach` asks for the tick and `delete` does not.
  const holdsWork = found ? found.dirtyFiles.length + (action === 'detach' ? found.unpushedCommits : 0) > 0 : false;
  /** An agent would go on in a folder that is gone, and lose all that it writes there. The question named these, and no others. */
  const stopAgents = () =>
    Promise.all(
      [...threads.all.get().values()]
        .filter(({ id }) => found?.work.some((work) => isTurn(work) && work.threadId === id))
        .filter((thread) => isUnderWay(threads.shown(thread).status) && !isRemoteVantleId(thread.settings?.vantleId))
        .map((thread) => {
          outbox.stop(thread.id);
          return api.invoke('agent:abort', thread.projectId, thread.id, Date.now());
        }),
    );
  const remove = async () => {
    // The stops are awaited before the removal is invoked, so an abort that rejects keeps the
    // removal from being sent. For a deletion, `force` only makes the form ready; what the call
    // receives is `withBranch`.
    await confirm(async () => {
      if (managed) await stopAgents();
      if (!managed) await api.invoke('scope:delete', projectId, scopeBucketId);
      else if (action === 'detach')
        await api.invoke('scope:worktree:confirmDetach', target, found?.confirmationId ?? '', force);
      else await api.invoke('scope:worktree:confirmDeleteScope', target, found?.confirmationId ?? '', withBranch);
    }).finally(() => scopes.load(projectId));
  };

  return (
    <FormDialog
      harmful
      title={action === 'detach' ? `Give up the work tree of ${bucket.name}?` : `Delete ${bucket.name}?`}
      confirm={action === 'detach' ? 'Give it up' : 'Delete'}
      ready={found !== undefined && (!holdsWork || force)}
      onSubmit={remove}
      onClose={onClose}
    >
      <p className="why">
        {action === 'detach'
          ? 'The scope stays, and its threads work in the project’s folder from now on. The branch stays.'
          : 'Its threads stay in the project.'}
      </p>
      {looked?.failure && (
        <p className="why" role="alert">
          {looked.failure}
        </p>
      )}
      {found &&
        [...lossesOf({ ...found, hasActiveProcesses: false }, withBranch), ...deletionWords(found.work)].map((line) => (
          <p key={line} className="why">
            <b>{line}</b>
          </p>
        ))}
      {action === 'delete' && <TasksLosingPlace {...target} />}
      <UnsavedFiles files={unsaved} />
      {holdsWork && (
        <Tick checked={force} onChange={setForce}>
          {action === 'detach' ? 'Give it up all the same' : 'Delete it all the same'}
        </Tick>
      )}
      {managed && action === 'delete' && (
        <Tick checked={withBranch} onChange={setWithBranch}>{`Delete the branch ${root.branch} too`}</Tick>
      )}
    </FormDialog>
  );
}
