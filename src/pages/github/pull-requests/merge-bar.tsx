/*
 * Shows the decision that is open on one pull request and carries it out. MergeBar tries its cases
 * in a fixed order: no longer open, merged just now, in conflict, draft, and last the merge
 * itself, which is also offered while it is unknown whether there are conflicts. Writes go out
 * through the repository, and the next state shows once the bundle is read again. Both dialogs
 * keep their text as drafts and remember the head commit they were opened on. Conflicts are
 * prepared in the project's folder by resolveLocally, unless the branch lies in a fork.
 */
import { useEffect, useState } from 'react';
import {
  MERGE_METHODS,
  type MergeMethod,
  type PullRequestDetail,
  type ReviewEvent,
} from '../../../lib/types/source-control/pull-request.ts';
import { leavingBranch } from '../../git/branch-actions.ts';
import { checkoutOf } from '../../git/checkout.ts';
import { openGit } from '../../git/git-subject.ts';
import { Choices } from '../../ui/choices.tsx';
import { count } from '../../ui/count.ts';
import { FormDialog } from '../../ui/form-dialog.tsx';
import { Decide } from '../../ui/patterns/frame.tsx';
import { Pick } from '../../ui/pick.tsx';
import { StateLine } from '../../ui/state-line.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { useKept } from '../../ui/use-kept.ts';
import { MarkdownField } from '../comment-form.tsx';
import { useDraft } from '../github-repository.ts';
import { useReading } from '../use-reading.ts';
import { isOwnBranch, mergeNote, type PullProps } from './pull-request-words.ts';

const METHODS: Record<MergeMethod, string> = { merge: 'Merge commit', squash: 'Squash', rebase: 'Rebase' };
const VERDICTS = [
  { value: 'COMMENT', label: 'Comment' },
  { value: 'APPROVE', label: 'Approve' },
  { value: 'REQUEST_CHANGES', label: 'Ask for changes' },
] as const;
const LOOK_FOR_CONFLICTS_MS = 3_000;

type DialogProps = PullProps & { onClose: () => void };

/** What is left to decide about a pull request. */
export function MergeBar(props: PullProps) {
  const { repository, bundle } = props;
  const { api, args } = repository;
  const { number, state, draft, mergeable, baseRef } = bundle.detail;
  const [method, setMethod] = useKept('merge-method', MERGE_METHODS, 'squash');
  const [dialog, setDialog] = useState<'review' | 'merge'>();
  // Bridges the time between a successful merge and the next reading, while the bundle still says
  // open. Without it the bar would offer the same merge again.
  const [isMerged, setIsMerged] = useState(false);
  const closeDialog = () => setDialog(undefined);
  // GitHub begins to look for conflicts when it is first asked.
  useEffect(() => {
    // Null means that the answer is not known yet, unlike false, which means conflicts. One look
    // follows after three seconds, and the repository is refreshed only if that look brings true
    // or false; a failed call counts as null and changes nothing.
    if (state !== 'open' || mergeable !== null) return undefined;
    const look = async () => {
      const detail = await api.invoke('pr:detail', ...args, number).catch(() => null);
      if (typeof detail?.mergeable === 'boolean') repository.refresh();
    };
    const timer = setTimeout(() => void look(), LOOK_FOR_CONFLICTS_MS);
    // A changed reading or an unmounted bar cancels a look that has not begun, so none starts with
    // values that are out of date.
    return () => clearTimeout(timer);
  }, [repository, api, args, number, state, mergeable]);

  // This comes before isMerged, so the full bar of an ended pull request takes over as soon as the
  // new state is read. The early returns have to stay below the hooks, which React needs in the
  // same order on each render.
  if (state !== 'open') return <EndedBar {...props} />;
  // What can be done now is known once it is read again.
  if (isMerged) return <Decide question={`Merged into ${baseRef}.`} />;
  // The same button and dialog serve the conflict, draft and merge cases, as a review can be given
  // in each of them.
  const review = (
    <>
      <button type="button" className="quiet" onClick={() => setDialog('review')}>
        Review
      </button>
      {dialog === 'review' && <ReviewDialog {...props} onClose={closeDialog} />}
    </>
  );
  // Compared with false on purpose: null has to fall through to the cases below. A draft with
  // conflicts ends here and gets no button to mark it ready until the conflicts are gone.
  if (mergeable === false) {
    const isOwn = isOwnBranch(bundle.detail);
    return (
      <Decide
        question={`It has conflicts with ${baseRef}.`}
        note={
          isOwn
            ? 'Settle them in the project’s folder, and push the result.'
            : 'Its branch lies in a fork, whose owner has to settle them.'
        }
      >
        {review}
        <button type="button" className="plain" disabled={!isOwn} onClick={() => void resolveLocally(props)}>
          Resolve locally
        </button>
      </Decide>
    );
  }
  if (draft) {
    return (
      <Decide question="Ready for review?" note="A draft cannot be merged.">
        {review}
        <button
          type="button"
          className="plain"
          onClick={() => void repository.write(() => api.invoke('pr:markReady', ...args, number))}
        >
          Mark it ready
        </button>
      </Decide>
    );
  }
  return (
    <Decide question={`Merge into ${baseRef}?`} note={mergeNote(bundle)}>
      {review}
      <Pick
        label="Merge method"
        choices={MERGE_METHODS.map((value) => ({ value, label: METHODS[value] }))}
        value={method}
        onChange={setMethod}
      />
      <button type="button" className="plain" onClick={() => setDialog('merge')}>
        Merge
      </button>
      {dialog === 'merge' && (
        <MergeDialog {...props} method={method} onMerged={() => setIsMerged(true)} onClose={closeDialog} />
      )}
    </Decide>
  );
}

/** Checks it out with its base merged in; the project's Git shows the conflicts and pushes the result. */
async function resolveLocally({
  repository: { workspace, api, projectId },
  bundle: { detail },
}: PullProps): Promise<void> {
  const checkout = checkoutOf(workspace, { projectId });
  // Taken before the first wait, so that show can tell at the end whether to open the project's
  // Git or only leave word, for somebody who went elsewhere meanwhile.
  const hasGoneOn = workspace.navigation.watch();
  const show = () =>
    hasGoneOn()
      ? checkout.tellOfConflicts(`The conflicts of #${detail.number} wait in the project’s folder.`)
      : openGit(workspace, { projectId });
  await checkout.act('Looking at the project’s folder', async () => {
    const { branch, detached, conflictState, prResolveSession, stagedChanges, unstagedChanges } = await api.invoke(
      'git:status',
      projectId,
    );
    // After an aborted merge the branch is still checked out, and the merge begins anew.
    const begun = prResolveSession?.pullNumber === detail.number ? prResolveSession : undefined;
    // The merge of this very pull request already waits with its conflicts, so preparing it again
    // is skipped. Conflicts that belong to another pull request leave begun undefined and go on to
    // the checks below.
    if (begun && conflictState !== 'none') return show();
    // The name of the current branch is needed as the place to return to, and a detached head has
    // none.
    if (!branch || detached)
      throw new Error('Switch to a branch first, to which the project’s folder returns afterwards.');
    // One staged and two unstaged changes add up to 3 and stop it here, before anything is checked
    // out.
    if (stagedChanges + unstagedChanges > 0)
      throw new Error('Commit or stash the changes in the project’s folder first.');
    // A session that was begun keeps its own return branch. Say it started from main and its merge
    // was aborted: the current branch is now that of the pull request, and taking it would lose
    // the way back to main.
    const options = {
      remote: 'origin',
      pullNumber: detail.number,
      baseBranch: detail.baseRef,
      headBranch: detail.headRef,
      returnBranch: begun?.returnBranch ?? branch,
    };
    const prepare = () => api.invoke('git:preparePrResolve', projectId, options);
    // Not awaited, so the outer act ends once the checks are through, and the checkout reports
    // under a label of its own. The conflicts are shown only if that inner act gives a truthy
    // result.
    void leavingBranch(checkout, async () => (await checkout.act('Checking out the pull request', prepare)) && show());
  });
}

function EndedBar({ repository, bundle: { detail } }: PullProps) {
  const { workspace, api, args, changes } = repository;
  const { number, state, headRef, headSha, baseRef } = detail;
  // For a branch in a fork nothing is asked and the value is null. While the answer is missing,
  // and for answers other than the two compared below, there is neither a note nor a delete
  // button.
  const branch = useReading(
    headRef,
    async () => (isOwnBranch(detail) ? api.invoke('pr:branchState', ...args, headRef) : null),
    { changes },
  ).value;
  const askToDelete = () =>
    workspace.asked.set({
      title: `Delete ${headRef} on GitHub?`,
      text: 'Open pull requests from it or into it are closed with it. Your local branch stays.',
      confirm: 'Delete',
      // The head commit goes along with the name, so the request says which state of the branch
      // was meant when the question was asked.
      run: () => void repository.write(() => api.invoke('pr:deleteBranch', ...args, headRef, headSha)),
    });
  return (
    <Decide
      question={state === 'merged' ? `Merged into ${baseRef}.` : 'Closed without merging.'}
      note={branch === 'missing' && 'Its branch is deleted.'}
    >
      {branch === 'deletable' && (
        <button type="button" className="quiet" onClick={askToDelete}>
          Delete its branch
        </button>
      )}
      {state === 'closed' ? (
        <button
          type="button"
          className="plain"
          onClick={() => void repository.write(() => api.invoke('pr:reopen', ...args, number))}
        >
          Reopen
        </button>
      ) : (
        <button
          type="button"
          className="plain"
          onClick={() => workspace.navigation.openProject(repository.projectId, 'deployments')}
        >
          Follow its runs
        </button>
      )}
    </Decide>
  );
}

/**
 * The newest commit when a dialog was opened: those that come while somebody writes there are read behind it, unseen. Whoever
 * was told of them goes on with what is there by then.
 */
function useSeenHead({ headSha }: PullRequestDetail): [seen: string, tell: () => void] {
  // Null stands for following the newest commit. Opened at commit A, the hook goes on returning A
  // when B arrives; after tell it returns whatever headSha the latest reading holds, B and later
  // ones alike.
  const [seen, setSeen] = useState<string | null>(headSha);
  return [seen ?? headSha, () => setSeen(null)];
}

function ReviewDialog({ repository, bundle: { detail }, onClose }: DialogProps) {
  const [seenHead, tellOfCommits] = useSeenHead(detail);
  const [text = '', setText, settle] = useDraft(repository, `review ${detail.number}`);
  const [verdict, setVerdict] = useState<ReviewEvent>('COMMENT');
  const submit = async () => {
    const { api, args } = repository;
    // Only an approval vouches for the code as it stands, so only then is the head read again
    // before sending. Undefined means that it was not asked for, null that it was asked for and
    // could not be read; the next two checks depend on that difference.
    const now = verdict === 'APPROVE' ? await api.invoke('pr:detail', ...args, detail.number) : undefined;
    if (now === null) throw new Error('GitHub could not be read, so nothing was sent. Try again.');
    if (now && now.headSha !== seenHead) {
      // From here on the dialog accepts the head of the latest reading. Until the refresh arrives
      // that is still the old one, so a hasty second try is refused as well; afterwards both agree
      // and the approval goes out.
      tellOfCommits();
      repository.refresh();
      throw new Error('It has new commits. Look at them, and send the review again.');
    }
    await repository.send(() => api.invoke('pr:review', ...args, detail.number, verdict, text));
    // Reached only after the review was sent, so a failure leaves the text in its draft for
    // another try.
    settle();
  };
  // An approval may go without words. The other two verdicts need text that is more than white
  // space.
  return (
    <FormDialog
      title={`Review #${detail.number}`}
      confirm="Send the review"
      ready={verdict === 'APPROVE' || text.trim() !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      <MarkdownField repository={repository} label="Review" rows={5} autoFocus value={text} onChange={setText} />
      <Choices label="Verdict" choices={VERDICTS} value={verdict} onChange={setVerdict} />
    </FormDialog>
  );
}

function MergeDialog({
  repository,
  bundle,
  method,
  onMerged,
  onClose,
}: DialogProps & { method: MergeMethod; onMerged: () => void }) {
  const { number, headRef, baseRef } = bundle.detail;
  const [seenHead, tellOfCommits] = useSeenHead(bundle.detail);
  const branches = useAnswer('', () => repository.api.invoke('git:branches', repository.projectId))?.value;
  // For the head branch fix, this finds the local fix only if it follows origin/fix. A branch of
  // the same name with another upstream says nothing about commits missing from this pull request.
  const local = branches?.find(({ name, upstream }) => name === headRef && upstream === `origin/${headRef}`);
  const [title = '', setTitle, settleTitle] = useDraft(repository, `merge title ${number}`);
  const [message = '', setMessage, settleMessage] = useDraft(repository, `merge message ${number}`);
  const merge = async () => {
    const { api, args } = repository;
    try {
      // The head that the dialog stands for is sent along, not simply the newest one, so commits
      // that arrived behind the open dialog are not passed off as seen.
      await repository.send(() => api.invoke('pr:merge', ...args, number, method, title, message, seenHead));
    } catch (error) {
      // Somebody may have pushed to it, merged or closed it.
      tellOfCommits();
      // The reason may be a state that this page has not read yet. The error is still thrown on
      // for the form, and a later try carries the head of the reading that this refresh brings.
      repository.refresh();
      throw error;
    }
    settleTitle();
    settleMessage();
    // Comes last, because it makes MergeBar return its short merged line, which takes this dialog
    // away with it.
    onMerged();
  };
  // The button reads Squash and merge or Rebase and merge, but plain Merge for a merge commit,
  // where the pattern would double the word. A rebase makes no commit of its own to be named, so
  // the two fields are left out for it.
  return (
    <FormDialog
      title={`Merge #${number} into ${baseRef}`}
      confirm={method === 'merge' ? 'Merge' : `${METHODS[method]} and merge`}
      onSubmit={merge}
      onClose={onClose}
    >
      <p className="why">{mergeNote(bundle)}</p>
      {isOwnBranch(bundle.detail) && local && local.ahead > 0 && (
        <StateLine mark="todo">
          Your branch {headRef} has {count(local.ahead, 'commit')} to push, which this merge leaves out.
        </StateLine>
      )}
      {method !== 'rebase' && (
        <>
          <input
            className="field whole"
            aria-label="Commit title"
            placeholder="The commit’s title, if not GitHub’s own"
            value={title}
            onChange={(event) => setTitle(event.target.value)}
          />
          <MarkdownField
            repository={repository}
            label="Commit message"
            placeholder="Its message, if not GitHub’s own"
            value={message}
            onChange={setMessage}
          />
        </>
      )}
    </FormDialog>
  );
}
