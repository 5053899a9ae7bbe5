/*
 * Lets the user bind a task to a project's scope or leave it a folder of its own. The two picks
 * live in local state, which starts from the task's present binding, and nothing reaches the task
 * before the form is submitted through placeTask. Choosing a project loads its scopes, and Save
 * waits until the chosen scope is found among them.
 */
import { useEffect, useState } from 'react';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { assistantsOf } from './assistants.ts';

/**
 * The choice that stands for no project. It exists only inside this dialog: on submit it becomes
 * null.
 */
const OWN = '';

/** Chooses the folder that a task works in each time: its own, or that of a project's scope. */
export function TaskPlaceDialog({ task, onClose }: { task: Thread; onClose: () => void }) {
  const workspace = useWorkspace();
  const { projects, scopes } = workspace;
  const [projectId, setProjectId] = useState(task.boundScope?.projectId ?? OWN);
  const [scopeBucketId, setScope] = useState(task.boundScope?.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID);
  const local = (useStore(projects.list) ?? []).filter(hasFolderHere);
  const buckets = useStore(scopes.boards).get(projectId)?.buckets;
  useEffect(() => {
    if (projectId !== OWN) void scopes.load(projectId);
  }, [scopes, projectId]);
  // While the scopes are still loading, buckets is undefined and this is false, so Save stays off
  // without a warning. The warning needs a loaded list that lacks the id, as when the scope was
  // deleted.
  const isThere = projectId === OWN || buckets?.some(({ id }) => id === scopeBucketId) === true;
  return (
    <FormDialog
      title={`Where “${task.title}” works`}
      confirm="Save"
      ready={isThere}
      onSubmit={() => assistantsOf(workspace).placeTask(task, projectId === OWN ? null : { projectId, scopeBucketId })}
      onClose={onClose}
    >
      <div className="line">
        In
        <Pick
          label="Project"
          className="pick boxed"
          value={projectId}
          onChange={(id) => {
            setProjectId(id);
            // A scope id belongs to one project, so the old one must not be carried over to the
            // next.
            setScope(DEFAULT_SCOPE_BUCKET_ID);
          }}
          choices={[
            { value: OWN, label: 'A folder of its own' },
            ...local.map(({ id, name, path }) => ({ value: id, label: name, note: path })),
          ]}
        />
      </div>
      {buckets && (
        <div className="line">
          Scope
          <Pick
            label="Scope"
            className="pick boxed"
            value={scopeBucketId}
            onChange={setScope}
            choices={buckets.map(({ id, name, root }) => ({
              value: id,
              label: name,
              ...(isManagedScopeRoot(root) && { note: root.branch }),
            }))}
          />
        </div>
      )}
      {buckets && !isThere && (
        <p className="why" role="alert">
          The scope it worked in is gone. Choose another one.
        </p>
      )}
    </FormDialog>
  );
}
