import { useState } from 'react';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { usesThreadWorkspaceMount } from '../../lib/workspace/thread-roles.ts';
import { findOrigin } from '../github/github-places.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Choices } from '../ui/choices.tsx';
import { FormDialog } from '../ui/form-dialog.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { CopyFolderDialog } from './copy-folder-dialog.tsx';
import { FolderField } from './folder-field.tsx';
import { vantlesOf } from './vantles.ts';

type Way = 'checkout' | 'folder' | 'copy';

/** Asks which folder of the other machine a thread shall go on in. */
export function MoveThreadDialog({
  thread,
  vantleId,
  onClose,
}: {
  thread: Thread;
  vantleId: string;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const vantles = vantlesOf(workspace);
  const name = vantles.named(vantleId)?.name ?? 'the Vantle';
  const checkout = resolveThreadBoundScope(thread);
  const project = checkout && workspace.projects.get(checkout.projectId);
  // A chat has no repository that could be asked.
  const origin = useAnswer(thread.id, async () => (hasFolderHere(project) ? findOrigin(workspace, project.id) : null));
  const isEmpty = origin?.value === null;
  const [chosen, setWay] = useState<Way>();
  const way = chosen ?? (isEmpty && !usesThreadWorkspaceMount(thread.projectId) ? 'copy' : 'checkout');
  const [path, setPath] = useState('');
  const [isCopying, setIsCopying] = useState(false);
  const select = async (workspacePath?: string) =>
    (await vantles.moveThread(thread, vantleId, workspacePath)) !== undefined;
  if (isCopying) {
    const { vantleId: now = LOCAL_VANTLE_ID, vantlePath } = thread.settings ?? {};
    // Of the others only the app knows where they lie.
    const isProjectFolder = checkout?.scopeBucketId === DEFAULT_SCOPE_BUCKET_ID;
    const here = isProjectFolder ? project?.path : undefined;
    const root = isRemoteVantleId(now) ? vantlePath : here;
    return (
      <CopyFolderDialog
        source={{ vantleId: now, ...(root && { root }) }}
        target={{ vantleId, ...(root && { root: `~/${root.split(/[\\/]/).findLast(Boolean)}` }) }}
        confirm="Copy, and work there"
        onCopied={({ targetRoot }) => select(targetRoot)}
        onClose={onClose}
      />
    );
  }
  const submit = async () => {
    if (way !== 'copy') return select(way === 'folder' ? path : undefined);
    setIsCopying(true);
    return false;
  };
  return (
    <FormDialog
      title={`Work on ${name}`}
      confirm={way === 'copy' ? 'Choose the folder…' : 'Work there'}
      ready={way !== 'folder' || path.trim() !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      <Choices<Way>
        label="Where"
        value={way}
        onChange={setWay}
        choices={[
          {
            value: 'checkout',
            label: isEmpty ? 'In an empty folder' : 'In a checkout of its own',
            note: isEmpty
              ? 'Without a repository on GitHub there is nothing to clone.'
              : 'Cloned from GitHub with the next message, on its default branch. What is not pushed stays here.',
          },
          { value: 'copy', label: 'In a copy of the folder it has now', note: 'You see first how much is copied.' },
          {
            value: 'folder',
            label: 'In a folder that is there',
            note: 'As it stands. What was changed here stays here.',
          },
        ]}
      />
      {way === 'folder' && <FolderField vantleId={vantleId} value={path} onChange={setPath} />}
      <p className="fact">The agent begins a new conversation there; what was said stays in the thread.</p>
    </FormDialog>
  );
}
