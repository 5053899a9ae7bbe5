import { useState } from 'react';
import type { GitCommit, GitFileChange, GitResetMode } from '../../lib/types/source-control/git.ts';
import { nameOf } from '../files/path-names.ts';
import { Choices } from '../ui/choices.tsx';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Tick } from '../ui/tick.tsx';
import { atWorkIn } from './branch-actions.ts';
import type { DialogProps } from './git-dialogs.tsx';
import { TextLine } from '../ui/text-line.tsx';

export function StashDialog({
  checkout,
  snapshot: { status },
  paths,
  onClose,
}: DialogProps & { paths: string[] | undefined }) {
  const [message, setMessage] = useState('');
  const working = atWorkIn(checkout);
  const submit = () =>
    checkout.act('Stashing', () =>
      checkout.api.invoke('git:stash', checkout.projectId, message, paths, checkout.scope),
    );
  return (
    <FormDialog
      title={paths?.[0] ? `Stash ${nameOf(paths[0])}` : 'Stash the changes'}
      confirm="Stash"
      ready={status.stagedChanges + status.unstagedChanges > 0}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">The changes are put aside until you bring them back. Untracked files stay where they are.</p>
      {working && <p className="why">{working} What is changed there so far is put aside, too.</p>}
      <TextLine label="Note" autoFocus placeholder="Optional" value={message} onChange={setMessage} />
    </FormDialog>
  );
}

export function ResetDialog({ checkout, snapshot: { status }, commit, onClose }: DialogProps & { commit: GitCommit }) {
  const [mode, setMode] = useState<GitResetMode>('mixed');
  const dirty = new Set(status.changes.filter((change) => change.status !== 'untracked').map(({ path }) => path)).size;
  const submit = () =>
    checkout.act('Resetting', () =>
      checkout.api.invoke('git:reset', checkout.projectId, mode, commit.hash, checkout.scope),
    );
  return (
    <FormDialog
      title={`Reset ${status.branch} to ${commit.shortHash}?`}
      confirm={mode === 'hard' ? 'Reset and discard' : 'Reset'}
      harmful={mode === 'hard'}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">
        The commits after “{commit.message}” leave the branch. {atWorkIn(checkout)}
      </p>
      <Choices
        label="What becomes of their changes"
        value={mode}
        onChange={setMode}
        choices={[
          { value: 'soft', label: 'Keep their changes staged', note: 'A soft reset.' },
          { value: 'mixed', label: 'Keep their changes, not staged', note: 'A mixed reset.' },
          {
            value: 'hard',
            label: 'Discard their changes',
            note: `A hard reset.${dirty > 0 ? ` The uncommitted changes of ${count(dirty, 'file')} are lost too.` : ''}`,
          },
        ]}
      />
    </FormDialog>
  );
}

export function TakeOutDialog({
  checkout,
  commit,
  files,
  onClose,
}: DialogProps & { commit: GitCommit; files: GitFileChange[] }) {
  const [paths, setPaths] = useState<readonly string[]>([]);
  const submit = () =>
    checkout.act('Rewriting the commit', () =>
      checkout.api.invoke('git:removeCommitChanges', checkout.projectId, commit.hash, [...paths], checkout.scope),
    );
  return (
    <FormDialog
      title={`Take files out of ${commit.shortHash}`}
      confirm="Take them out"
      ready={paths.length > 0}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">
        Their changes stay in your folder, uncommitted. This commit and the later ones are made anew; if they were
        pushed, the remote keeps the old ones.
      </p>
      {files.map(({ path }) => (
        <Tick
          key={path}
          checked={paths.includes(path)}
          onChange={(isChosen) => setPaths(isChosen ? [...paths, path] : paths.filter((other) => other !== path))}
        >
          {path}
        </Tick>
      ))}
    </FormDialog>
  );
}
