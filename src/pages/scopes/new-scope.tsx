/*
 * Asks for the origin of a scope's work tree and then makes it, for a new scope or for an existing
 * one that has none. What the form offers depends on the project's source, which is read when it
 * opens: without git, only a scope in the project's folder is left. The fields of all origins keep
 * their state side by side, and `origin` picks which of them count for the title, for readiness
 * and for what is sent. Submitting creates a scope or checks out a tree for the existing one.
 */
import { useEffect, useState } from 'react';
import type { ScopeBucket } from '../../lib/types/scope.ts';
import type { AdoptableWorktreeInfo } from '../../lib/types/scope-worktree.ts';
import { plainDigits } from '../../lib/formats/typed-number.ts';
import { NoRepository } from './no-repository.tsx';
import { notCommittedIn } from './scope-facts.ts';
import type { NewWorktree } from './scopes.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Choices } from '../ui/choices.tsx';
import { count } from '../ui/count.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/**
 * The keys of `complete` and `worktree` below, so a new origin must be given a rule and a request
 * there before the types agree.
 */
type Origin = 'branch' | 'pull-request' | 'existing' | 'folder';

/** Asks what a new scope works on, or one that has only had the project's folder so far. */
export function NewScope({
  projectId,
  bucket: existing,
  onClose,
  onMade,
}: {
  projectId: string;
  bucket?: ScopeBucket;
  onClose: () => void;
  /** Not for who has closed the form by then. */
  onMade?: (bucket: ScopeBucket) => void;
}) {
  const { api, notices, projects, scopes } = useWorkspace();
  const source = useSelected(scopes.sources, (sources) => sources.get(projectId));
  const checkedOut = useSelected(projects.branches, (branches) => branches.get(projectId));
  const project = useSelected(projects.list, () => projects.get(projectId));
  const [name, setName] = useState('');
  const [chosen, setOrigin] = useState<Origin>('branch');
  const [branch, setBranch] = useState('');
  const [request, setRequest] = useState('');
  const [remote, setRemote] = useState('origin');
  const [found, setFound] = useState<AdoptableWorktreeInfo | null>(null);
  const [isMaking, setIsMaking] = useState(false);
  useEffect(() => {
    // The source is read each time the form opens, as the folder may have changed. The board is
    // loaded only if nobody has done so.
    void scopes.readSource(projectId);
    if (!scopes.boards.get().has(projectId)) void scopes.load(projectId);
  }, [scopes, projectId]);

  // Null means no git, while undefined means not read yet. The latter counts as git, so the
  // choices are there from the start.
  const hasGit = source !== null;
  // The user's choice stays in `chosen` and applies again if the project becomes a repository
  // while the form is open.
  const origin = hasGit ? chosen : 'folder';
  const start = branch.trim();
  // Asked anew for each start that is typed, because branches can differ in this. While the answer
  // is pending the value is undefined, which does not hold back the form.
  const hasSubmodules = useAnswer(`${hasGit} ${start}`, async () =>
    hasGit ? api.invoke('scope:worktree:hasSubmodules', projectId, start || undefined) : false,
  )?.value;
  // Both 42 and #42 give 42. An empty field gives 0 and other text NaN, and `complete` turns down
  // both.
  const number = Number(plainDigits(request).replace(/^#/, ''));
  // An existing scope keeps its name, and a typed name goes before a derived one. Otherwise pull
  // request 42 gives “Pull request 42” and a found work tree gives its branch. A new branch or
  // folder has to be named by hand.
  const title =
    existing?.name ??
    (name.trim() ||
      (origin === 'pull-request' && number
        ? `Pull request ${number}`
        : origin === 'existing'
          ? (found?.branch ?? '')
          : ''));
  // A branch needs a named start when the folder is on none, and the folder is no choice for a
  // scope that already exists, as it has that.
  const complete: Record<Origin, boolean> = {
    branch: !hasSubmodules && (source?.headCommit !== '' || Boolean(start)),
    folder: !existing,
    existing: found?.adoptable ?? false,
    'pull-request': Number.isInteger(number) && number > 0 && Boolean(remote.trim()),
  };
  const pick = () =>
    void notices.attempt(async () => {
      const path = await api.invoke('dialog:pickFolder');
      // Closing the folder dialog without a choice keeps what was found before. The path is stored
      // even if the folder can't be adopted, so the form can show it with the reason.
      if (path) setFound({ path, ...(await api.invoke('scope:worktree:detectAdoptable', projectId, path)) });
    });
  // A new work tree starts from a commit, so these files do not come along. The form only says so
  // and does not stop.
  const left = notCommittedIn(source).length;

  const submit = async (isShown: Shown) => {
    const options = scopes.usualWorktree(projectId);
    // All four are built, but only the one for `origin` is used, so unfinished values in the
    // others do no harm. The usual options are for trees that the app makes; an adopted one goes
    // without them and without setup.
    const worktree: Record<Origin, NewWorktree | undefined> = {
      branch: { ...options, ...(start && { baseBranch: start }) },
      'pull-request': { ...options, pullRequest: { number, remote: remote.trim() } },
      existing: { sourcePath: found?.path ?? '', runSetup: false },
      folder: undefined,
    };
    const chosenTree = worktree[origin];
    setIsMaking(true);
    try {
      if (!existing) {
        const made = await scopes.create(projectId, title, chosenTree);
        // Making a tree takes time, and the form may be closed meanwhile. The scope is made all
        // the same, but `onMade` is then not called.
        if (isShown.current) onMade?.(made);
      } else if (chosenTree) await scopes.checkOut({ projectId, scopeBucketId: existing.id }, title, chosenTree);
    } finally {
      // Also after a failure, or the form would go on saying that it is at work.
      setIsMaking(false);
    }
  };

  return (
    <FormDialog
      title={existing ? `A work tree for ${existing.name}` : 'New scope'}
      confirm="Create"
      ready={Boolean(title) && complete[origin]}
      onSubmit={submit}
      onClose={onClose}
    >
      {!existing && <TextLine label="Name" autoFocus maxLength={120} value={name} onChange={setName} />}
      {!hasGit && project?.source === 'local' && <NoRepository project={project} />}
      {hasGit && (
        <Choices
          label="What it works on"
          value={origin}
          onChange={setOrigin}
          choices={[
            {
              value: 'branch',
              label: 'A branch of its own',
              note: 'Its threads work in a separate work tree and disturb nobody.',
            },
            { value: 'pull-request', label: 'A pull request', note: 'To review it and to try it.' },
            { value: 'existing', label: 'A work tree that exists', note: 'It moves to the app’s own folder.' },
            ...(existing
              ? []
              : [{ value: 'folder', label: 'The project’s folder', note: 'Only groups threads.' } as const]),
          ]}
        />
      )}
      {origin === 'branch' && (
        <TextLine
          label="Start from"
          placeholder={source?.headCommit ? checkedOut : ''}
          value={branch}
          onChange={setBranch}
        />
      )}
      {origin === 'pull-request' && (
        <>
          <TextLine label="Number" inputMode="numeric" value={request} onChange={setRequest} />
          <TextLine label="Remote" value={remote} onChange={setRemote} />
        </>
      )}
      {origin === 'existing' && (
        <div className="line">
          Folder
          <span className="chosen">
            <span className="cut" title={found?.path}>
              {found?.path?.split('/').at(-1)}
            </span>
            <button type="button" className="plain" onClick={pick}>
              Choose
            </button>
          </span>
        </div>
      )}
      {origin === 'existing' && found && !found.adoptable && (
        <p className="why" role="alert">
          {found.reason ?? 'This is no work tree of the project.'}
        </p>
      )}
      {origin === 'branch' && hasSubmodules && (
        <p className="why">
          {start || 'The current branch'} has submodules, so the app can’t make its work tree yet. Make one with{' '}
          <code>git worktree add</code> and choose “A work tree that exists” before you fill its submodules, or work in
          the project’s folder.
        </p>
      )}
      {origin === 'branch' && source?.headCommit === '' && (
        <p className="why">The project’s folder is on no branch, so name the one to start from.</p>
      )}
      {origin === 'branch' && left > 0 && (
        <p className="why">
          {count(left, 'file that is', 'files that are')} not committed stay{left === 1 && 's'} in the project’s folder.
        </p>
      )}
      {isMaking && <WorkingLine>Making its work tree</WorkingLine>}
    </FormDialog>
  );
}
