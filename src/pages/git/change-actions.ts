/*
 * Carries out what can be done with uncommitted files: staging, unstaging, committing, discarding
 * and ignoring, and builds the menu of a file from that. Staging and committing read the status
 * anew, because agents and terminals change the repository while the reader looks at an older
 * snapshot. What the reader saw is compared with what is there now, and a commit stops with an
 * error where the two differ in a way that matters. `stageFiles` is the common step: it leaves out
 * inner repositories and submodules on another commit, and `stage` asks about those afterwards.
 * Steps that lose something ask first through `checkout.askThen`.
 */
import type { GitChangeStatus, GitCommit, GitFileChange, GitStatus } from '../../lib/types/source-control/git.ts';
import { nameOf } from '../files/path-names.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { count } from '../ui/count.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { atWorkIn } from './branch-actions.ts';
import type { Checkout, Snapshot } from './checkout.ts';

export const STATUS_LETTERS: Record<GitChangeStatus, { letter: string; label: string }> = {
  added: { letter: 'A', label: 'Added' },
  modified: { letter: 'M', label: 'Modified' },
  deleted: { letter: 'D', label: 'Deleted' },
  renamed: { letter: 'R', label: 'Renamed' },
  untracked: { letter: 'U', label: 'Untracked' },
  conflicted: { letter: '!', label: 'Conflicted' },
};

export type ChangeGroup = 'conflicts' | 'staged' | 'working';

export function groupOf({ status, staged }: GitFileChange): ChangeGroup {
  // Comes before the look at `staged`, so a conflicted file is in this group whatever that flag
  // says.
  if (status === 'conflicted') return 'conflicts';
  return staged ? 'staged' : 'working';
}

/**
 * The path alone is not enough: a file that is staged in part is listed twice, as 'staged:a.ts'
 * and 'working:a.ts'. The id of a file therefore changes when it moves to another group.
 */
export const idOf = (change: GitFileChange): string => `${groupOf(change)}:${change.path}`;

/** A rename is the change of two paths. */
export const pathsOf = (changes: readonly GitFileChange[]): string[] =>
  changes.flatMap(({ path, oldPath }) => (oldPath ? [path, oldPath] : [path]));

/** A repository inside this one, of which git looks at nothing. */
export const isRepository = ({ path, status }: GitFileChange): boolean => status === 'untracked' && path.endsWith('/');

/** What is not taken along with the rest. */
export const isLeftOut = (change: GitFileChange): boolean => isRepository(change) || change.isLeftBehind === true;

/** Git joins the first lines into one, and leaves out spaces and empty lines that nobody needs. */
export function hasMessage({ message, body }: GitCommit, typed: string): boolean {
  // Any run of spaces and line breaks counts as one space. A typed "Fix list", an empty line and
  // "Keep  focus" so equals the message "Fix list" with the body "Keep focus"; an empty body
  // leaves only a space at the end, which is trimmed.
  const wordsOf = (text: string): string => text.trim().split(/\s+/).join(' ');
  return wordsOf(`${message} ${body}`) === wordsOf(typed);
}

/** Whether a remote has the last commit, also where the branch tracks none, or the one that it began from. */
export function isLastPushed({ recent: [last], branches }: Pick<Snapshot, 'recent' | 'branches'>): boolean {
  const remote = branches.filter(({ kind }) => kind === 'remote');
  // Without any remote branch a commit is not pushed, even if it is not marked as unpushed. A
  // repository without commits ends here as well, with false.
  if (!last?.unpushed) return last !== undefined && remote.length > 0;
  // Marked as unpushed, the commit can still be the tip of a remote branch; its own refs tell.
  return last.refs.some(({ name }) => remote.some(({ ref }) => ref === name));
}

const statusNow = ({ api, projectId, scope }: Checkout): Promise<GitStatus> =>
  api.invoke('git:status', projectId, scope);

/**
 * Stages what there is by now, with a list only what that has as well. Answers what it left out, and what may have changed after
 * `since`.
 */
export async function stageFiles(
  checkout: Checkout,
  changes?: readonly GitFileChange[],
  now?: readonly GitFileChange[],
  since = Infinity,
): Promise<Record<'left' | 'later', GitFileChange[]>> {
  const { api, projectId, scope } = checkout;
  // No list means every working change, while an empty list means nothing. The ids include the
  // group, so a file that was staged since the list was made no longer matches its working entry.
  const seen = changes && new Map(changes.map((change) => [idOf(change), change]));
  const wanted = (now ?? (await statusNow(checkout)).changes).filter((change) =>
    seen ? seen.has(idOf(change)) : groupOf(change) === 'working',
  );
  const files = wanted.filter((change) => !isLeftOut(change));
  // With no files left git is not called, and `ages` stays undefined. A rename is sent with both
  // of its paths.
  const { ages } = files.length > 0 ? await api.invoke('git:stage', projectId, pathsOf(files), scope) : {};
  const known = new Map(ages);
  const isLater = (change: GitFileChange) => {
    const age = known.get(change.path);
    // `Date.now() - age` is the moment of the last change. At 10000 with an age of 300 that is
    // 9700: later than a `since` of 9500, but not than one of 9800. A file without an age counts
    // as changed later, unless the list already had it as deleted, since a deleted file has no age
    // to tell.
    return age === undefined ? seen?.get(idOf(change))?.status !== 'deleted' : Date.now() - age > since;
  };
  // With the default `since` of Infinity nothing can be later, so callers that pass no moment get
  // an empty list.
  return { left: wanted.filter(isLeftOut), later: ages && since < Infinity ? files.filter(isLater) : [] };
}

/**
 * A commit takes what its reader has staged, also a moment ago, and `all` that they saw while nothing is staged, as it was when
 * they asked for it.
 */
export async function stageForCommit(checkout: Checkout, all: readonly GitFileChange[], since: number): Promise<void> {
  const shown = checkout.snapshot?.status;
  // Matched by path, not by id: a file from `all` that has been staged since then still counts as
  // seen. Without a snapshot there is nothing to compare with, and both checks below are skipped.
  const seen = shown && new Set([...shown.changes.filter(({ staged }) => staged), ...all].map(({ path }) => path));
  const { branch, changes: now } = await statusNow(checkout);
  // Before anything is staged, so that a switch made elsewhere leaves the index as it was.
  if (shown) assertBranch(branch, shown.branch);
  const staged = now.filter((change) => groupOf(change) === 'staged');
  const unseen = seen ? staged.filter(({ path }) => !seen.has(path)) : [];
  // Agents and terminals stage files, too.
  if (unseen.length > 0)
    throw new Error(
      `Staged elsewhere meanwhile: ${someOf(unseen.map(({ path }) => path))}. Look at the changes again.`,
    );
  // What is staged already is the whole commit, and `all` counts only when nothing is. If a.ts is
  // staged and b.ts is not, b.ts stays out.
  if (staged.length > 0 || all.length === 0) return;
  // Gets the status read above, so that the files staged are from the same list that was just
  // checked.
  const { later } = await stageFiles(checkout, all, now, since);
  // The files stay staged despite the error. On the next try they are found as staged, and the
  // commit can go on once the reader has looked.
  if (later.length > 0)
    throw new Error(
      `Changed after you asked for the commit: ${someOf(later.map(({ path }) => path))}. All is staged as it is now: look at it, then commit it.`,
    );
}

export async function commitStaged({ api, projectId, scope }: Checkout, message: string): Promise<void> {
  const { hadNothing } = await api.invoke('git:commit', projectId, message, scope);
  if (hadNothing)
    throw new Error('Nothing of this is left to commit: somebody has committed or discarded it meanwhile.');
}

/** The files that were staged with git's conflict markers in them. */
export const markedIn = ({ changes }: GitStatus): string[] =>
  changes.flatMap(({ path, hasMarkers }) => (hasMarkers ? [path] : []));

/** Runs the work, which commits what is staged, at once or after a question. */
export function committingMarkers(checkout: Checkout, work: () => unknown): void {
  const marked = checkout.snapshot ? markedIn(checkout.snapshot.status) : [];
  // Without a snapshot no markers are known either, and the work runs at once. Otherwise it runs
  // only after the reader agrees.
  if (marked.length === 0) return void work();
  checkout.askThen(
    `Commit ${someOf(marked)} with conflict markers?`,
    'Both sides of a conflict stand there, with the lines that git put around them. Unstage what is still to be resolved.',
    'Commit all the same',
    work,
  );
}

/** Commits all that there is by now but for what is left out, on the branch that its reader was told of. */
export async function commitAll(checkout: Checkout, message: string, seenBranch: string | null): Promise<void> {
  const { api, projectId, scope } = checkout;
  const { branch, changes } = await statusNow(checkout);
  assertBranch(branch, seenBranch);
  // The same status serves the branch check and the staging. Files that turn up after it are not
  // staged here, and conflicts are not either, as only the working group is taken.
  await stageFiles(checkout, undefined, changes);
  await api.invoke('git:commit', projectId, message, scope);
}

function assertBranch(now: string | null, seen: string | null): void {
  // Two nulls are equal, so a checkout that had no branch and still has none passes.
  if (now !== seen)
    throw new Error(`Another branch was checked out meanwhile: ${now ?? 'none'}. Look at the changes again.`);
}

export async function stage(checkout: Checkout, changes?: readonly GitFileChange[]): Promise<void> {
  const { api, projectId, scope } = checkout;
  let left: GitFileChange[] = [];
  await checkout.act('Staging', async () => {
    // Assigned only when staging succeeds. After a failure `left` is still empty, and no question
    // follows.
    ({ left } = await stageFiles(checkout, changes));
  });
  const submodules = left.filter(({ isLeftBehind }) => isLeftBehind);
  // One question at a time: if submodules on another commit are among what was left out, it is
  // about them alone. With one such submodule and one inner repository, only the submodule is
  // named and staged.
  const asked = pathsOf(submodules.length > 0 ? submodules : left);
  if (asked.length === 0) return;
  const [title, text, confirm] =
    submodules.length > 0
      ? [
          `Stage ${someOf(asked)} on another commit?`,
          'This branch names a commit that is not checked out there, as after a pull or a switch. Whoever commits this puts the one that is there in its place.',
          'Stage it',
        ]
      : [
          `Stage ${someOf(asked)} without the files?`,
          'It is a repository of its own. Git would only note its commit here, and whoever clones this repository gets an empty folder.',
          'Stage the note',
        ];
  // Goes to git directly, as `stageFiles` would leave the same paths out again.
  checkout.askThen(title, text, confirm, () =>
    checkout.act('Staging', () => api.invoke('git:stage', projectId, asked, scope)),
  );
}

export function unstage(checkout: Checkout, changes: readonly GitFileChange[]): void {
  const { api, projectId, scope, snapshot } = checkout;
  const paths = pathsOf(changes);
  const run = () => checkout.act('Unstaging', () => api.invoke('git:unstage', projectId, paths, scope));
  // What was staged with its markers becomes a conflict again.
  const leftOut = pathsOf(changes.filter(({ hasMarkers }) => !hasMarkers));
  // Outside a merge nothing is lost, so it runs at once. In a merge the question names only files
  // without markers, yet `run` unstages all: of a.ts with markers and b.ts without, it asks about
  // b.ts and then unstages both.
  if (snapshot?.status.conflictState !== 'merge' || leftOut.length === 0) return void run();
  checkout.askThen(
    `Leave ${someOf(leftOut)} out of the merge?`,
    'The other branch then counts as merged without what it changed there: no later merge brings that, and a push takes it from others, too.',
    'Unstage',
    run,
  );
}

export function discard(checkout: Checkout, changes: readonly GitFileChange[]): void {
  // Of one that is added and not staged, git knows the name alone.
  const untracked = changes.filter(({ status }) => status === 'untracked' || status === 'added').length;
  // Whatever is neither untracked nor added only loses what is not staged. Of three changes with
  // one untracked file, two fall here and one is deleted, and the question gets a sentence for
  // each.
  const tracked = changes.length - untracked;
  const losses = [
    tracked > 0 && `What is not staged in ${count(tracked, 'file')} is lost.`,
    untracked > 0 && `${count(untracked, 'untracked file is', 'untracked files are')} deleted.`,
    'This cannot be undone.',
    atWorkIn(checkout),
  ];
  checkout.askThen(
    `Discard the changes of ${changes.length === 1 ? nameOf(changes[0]?.path ?? '') : count(changes.length, 'file')}?`,
    losses.filter(Boolean).join(' '),
    'Discard',
    () =>
      checkout.act('Discarding', () =>
        checkout.api.invoke('git:discard', checkout.projectId, pathsOf(changes), checkout.scope),
      ),
  );
}

export function openInEditor({ workspace, api, projectId, scope }: Checkout, path: string): void {
  void workspace.notices.attempt(() => api.invoke('git:openInEditor', projectId, path, scope));
}

export function changeEntries(checkout: Checkout, change: GitFileChange): MenuEntry[] {
  const { path, status, staged } = change;
  const ofAnyFile: MenuEntry[] = [
    { label: 'Open in editor', apart: true, disabled: status === 'deleted', run: () => openInEditor(checkout, path) },
    { label: 'Copy the path', run: () => void navigator.clipboard.writeText(path) },
  ];
  // A conflict has to be settled by taking a side, so staging, stashing, ignoring and discarding
  // are not offered. The path limits `takeSide` to this file.
  if (status === 'conflicted') {
    return [
      { label: 'Take the current file…', run: () => checkout.conflicts.takeSide('current', path) },
      { label: 'Take the incoming file…', run: () => checkout.conflicts.takeSide('incoming', path) },
      ...ofAnyFile,
    ];
  }
  // Run directly for an untracked file, which loses nothing. For others `askToIgnore` puts a
  // question before it, because the next commit then removes the file from the repository.
  const ignore = () =>
    checkout.act('Ignoring', () => checkout.api.invoke('git:ignore', checkout.projectId, [path], checkout.scope));
  const askToIgnore = () =>
    checkout.askThen(
      `Stop tracking ${nameOf(path)}?`,
      'It stays on disk as it is and gets a line in .gitignore. What is staged of it is dropped, and the next commit removes it from the repository.',
      'Ignore',
      ignore,
    );
  // Discarding is disabled for a staged entry, as it is about what is not staged; the file has to
  // be unstaged first. An untracked file cannot be stashed from here.
  return [
    staged
      ? { label: 'Unstage', run: () => unstage(checkout, [change]) }
      : { label: 'Stage', run: () => void stage(checkout, [change]) },
    {
      label: 'Stash…',
      disabled: status === 'untracked',
      run: () => checkout.dialog.set({ kind: 'stash', paths: pathsOf([change]) }),
    },
    status === 'untracked' ? { label: 'Ignore', run: () => void ignore() } : { label: 'Ignore…', run: askToIgnore },
    { label: 'Discard…', disabled: staged, run: () => discard(checkout, [change]) },
    ...ofAnyFile,
  ];
}
