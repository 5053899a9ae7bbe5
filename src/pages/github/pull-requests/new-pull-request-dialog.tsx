/*
 * Opens a new pull request from a checkout, committing and pushing first where that is needed. The
 * outer dialog waits for the checkout's state and the trunk, then mounts the form, which takes its
 * first branches from them. Title, description and branch pair live in the repository's drafts, so
 * they outlast the form, and an agent's answer is written into the same drafts. On submitting, the
 * order is commit, push, create, then clear the drafts and show the result.
 */
import { useEffect, useRef, useState } from 'react';
import { uuidv7 } from '../../../lib/ids.ts';
import type { GitBranch } from '../../../lib/types/source-control/git.ts';
import type { PullRequestComparison } from '../../../lib/types/source-control/pull-request.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import { SettingsPickers } from '../../composer/turn-pickers.tsx';
import { commitAll, isLeftOut } from '../../git/change-actions.ts';
import { type Checkout, type Snapshot, useCheckout } from '../../git/checkout.ts';
import { failureSentence, valueOf } from '../../git/git-failures.ts';
import { useStore } from '../../state/store.ts';
import { count } from '../../ui/count.ts';
import { FormDialog, type Shown } from '../../ui/form-dialog.tsx';
import { Pick } from '../../ui/pick.tsx';
import { FailedAnswer, StateLine } from '../../ui/state-line.tsx';
import { Tick } from '../../ui/tick.tsx';
import { type Answer, useAnswer } from '../../ui/use-answer.ts';
import { useFormFailure } from '../../ui/use-form-failure.tsx';
import { MarkdownField } from '../comment-form.tsx';
import { findTrunk, openPullRequest } from '../github-places.ts';
import { type RepositoryProps, useDraft } from '../github-repository.ts';
import { FailureLine } from '../reading-lines.tsx';
import { useAgentChoice } from './use-agent-choice.ts';

interface Props extends RepositoryProps {
  scope: string | undefined;
  /** With the number of the pull request to show. */
  onClose: (opened?: number) => void;
}

export function NewPullRequestDialog({ repository, scope, onClose }: Props) {
  const place = { projectId: repository.projectId, ...(scope && { scopeBucketId: scope }) };
  const checkout = useCheckout(place);
  const state = useStore(checkout.state);
  const trunk = useAnswer('', () => findTrunk(repository.workspace, place))?.value;
  // The form uses the trunk and the checked out branch only as starting values of its state, so
  // mounting it earlier would fix the wrong branches.
  if (!state || !trunk) return null;
  // A snapshot has a status; anything else here is a failure, shown with a button that reads the
  // checkout again. When that works, the changed state brings the form in its place.
  if ('status' in state)
    return <Form repository={repository} checkout={checkout} snapshot={state} trunk={trunk} onClose={onClose} />;
  return (
    <FormDialog
      title="New pull request"
      confirm="Try again"
      onSubmit={() => checkout.refresh().then(() => false)}
      onClose={onClose}
    >
      <FailedAnswer of={state} />
    </FormDialog>
  );
}

function Form({
  repository,
  checkout,
  snapshot: { status, branches },
  trunk,
  onClose,
}: Omit<Props, 'scope'> & { checkout: Checkout; snapshot: Snapshot; trunk: string }) {
  const { api, projectId, scope, workspace } = checkout;
  const [title = '', setTitle, settleTitle] = useDraft(repository, 'new title');
  const [body = '', setBody, settleBody] = useDraft(repository, 'new description');
  // What is written belongs to the branches that it was written for, whatever is checked out by then.
  const [kept = '', keep] = useDraft(repository, 'new branches');
  // The pair is stored as head, space, base, which splits cleanly because Git allows no space in a
  // branch name. If either branch is gone, one name is left and keptBase is undefined: from "fix
  // main" without fix only main remains, and both starting values below ignore it.
  const [keptHead, keptBase] = kept.split(' ').filter((kept) => branches.some(({ name }) => name === kept));
  // The kept pair comes first, then the checked out branch, then the trunk. With a detached head
  // there is no branch to offer, so the trunk stands in, and the form cannot be sent until head
  // and base differ.
  const [head, setHead] = useState((keptBase && keptHead) || (!status.detached && status.branch) || trunk);
  const [base, setBase] = useState(keptBase || trunk);
  const isWritten = title !== '' || body !== '';
  const range = `${head} ${base}`;
  // The pair is stored only while there is text. Emptying both fields removes it, so the next form
  // starts from the checked out branch again.
  useEffect(() => keep(isWritten ? range : undefined), [keep, isWritten, range]);
  // The pair that is on screen at this moment, or null once the form is gone. A ref is needed
  // because askAgent reads it after a long wait, when the values of its own render may be out of
  // date.
  const shown = useRef<string>(null);
  useEffect(() => {
    shown.current = range;
    return () => void (shown.current = null);
  }, [range]);
  const [isDraft, setIsDraft] = useState(false);
  const [wantsCommit, setWantsCommit] = useState(false);
  const [settings, setSettings] = useAgentChoice(repository);
  const [isComposing, setIsComposing] = useState(false);
  const failure = useFormFailure();

  // Only the checked out branch has uncommitted changes to offer. With no changes at all, every is
  // true for the empty list, so the negation makes this false, just as when all of them are left
  // out.
  const canCommit = head === status.branch && !status.changes.every(isLeftOut) && status.conflictState === 'none';
  // The tick may still be set after another head is picked, so the wish counts only while it can
  // be fulfilled.
  const commits = wantsCommit && canCommit;
  const pushes = commits || isUnpushed(head, branches);
  const compared = useAnswer(`${base} ${head}`, () => api.invoke('pr:compare', ...repository.args, base, head, scope));
  // Being signed out is an answer without a comparison, and is treated below like one that has not
  // come.
  const comparison = compared?.value?.status === 'signed_out' ? undefined : compared?.value;
  // Only a definite no blocks the form; while the comparison is unknown it stays usable. Changes
  // about to be committed count too, as the comparison on GitHub cannot know of them.
  const hasChanges = commits || comparison?.hasChanges !== false;
  // The chosen name is put in even if the filter would drop it, so the picker can show its own
  // value. The set merges a local main and the main of origin into one choice.
  const names = (wanted: (branch: GitBranch) => boolean, taken: string) =>
    [...new Set([taken, ...branches.filter(wanted).map(({ name }) => name)])]
      .toSorted()
      .map((value) => ({ value, label: value }));

  const askAgent = async () => {
    const draft = { ...(title && { currentTitle: title }), ...(body && { currentDescription: body }) };
    // With commits that are not pushed yet, the agent has to read the local branch, as GitHub does
    // not have them.
    const input = { base, head, source: pushes ? 'local' : 'remote', includeWorkingTree: commits, ...draft } as const;
    const outcome = await api.invoke(
      'pr:composeWithAgent',
      projectId,
      scope ?? DEFAULT_SCOPE_BUCKET_ID,
      uuidv7(),
      settings,
      input,
    );
    if (outcome.status === 'failed') throw new Error(outcome.issue.message);
    // What was typed meanwhile goes before the agent's words.
    const now = repository.drafts.get();
    // Two cases may go on: the form still shows this pair, or it was closed and the drafts still
    // hold text for the same pair. If the user has switched from "fix main" to "docs main", both
    // checks differ and the answer is dropped.
    if (shown.current !== range && now['new branches'] !== range)
      throw new Error('The branches were changed meanwhile. Ask the agent again.');
    // The drafts are read afresh, since title and body here are those of the moment of asking. A
    // field that was changed since then keeps the user's words, while the other one still takes
    // the agent's.
    if ((now['new title'] ?? '') === title) setTitle(outcome.report.title);
    if ((now['new description'] ?? '') === body) setBody(outcome.report.description);
  };
  const compose = async () => {
    setIsComposing(true);
    failure.clear();
    // The failure is caught here, so the next line runs in either case and the buttons come back.
    await askAgent().catch(failure.tell);
    setIsComposing(false);
  };
  const open = async (isShown: Shown) => {
    failure.clear();
    // The branch has to be on GitHub before a pull request can name it. The title doubles as the
    // commit message; without a commit the message is undefined and there is only a push.
    if (pushes) await publish(checkout, head, commits ? title.trim() : undefined);
    const { number } = await repository.send(() =>
      api.invoke('pr:create', projectId, { title, body, head, base, draft: isDraft }, scope),
    );
    settleTitle();
    settleBody();
    // The form goes before its effect could do so.
    const now = repository.drafts.get();
    // If there is text in the drafts again, typed while the request was under way, it keeps its
    // pair of branches.
    if (!now['new title'] && !now['new description']) keep(undefined);
    // Somebody who closed the form meanwhile is not pulled to the new pull request, but gets a
    // notice that leads there.
    if (isShown.current) onClose(number);
    else
      workspace.notices.add({
        kind: 'info',
        message: `Pull request #${number} is open.`,
        action: { label: 'Show it', run: () => openPullRequest(workspace, projectId, number) },
      });
    // The form has already been closed above where it was still shown.
    return false;
  };

  // Sending needs a title that is not blank, two different branches, something to merge and no
  // open pull request for the same pair. It also waits for the agent, whose answer could still
  // change the text.
  return (
    <FormDialog
      title="New pull request"
      confirm={pushes ? 'Push and open it' : 'Open it'}
      ready={title.trim() !== '' && head !== base && hasChanges && !comparison?.existing && !isComposing}
      onSubmit={open}
      onClose={onClose}
    >
      <div className="picks">
        From
        <Pick
          label="Head branch"
          choices={names(({ kind, remote }) => kind === 'local' || remote === 'origin', head)}
          value={head}
          onChange={setHead}
        />
        into
        <Pick
          label="Base branch"
          choices={names(({ kind, remote }) => kind === 'remote' && remote === 'origin', base)}
          value={base}
          onChange={setBase}
        />
        <span className="push" />
        <Comparison compared={compared} comparison={comparison} onShow={onClose} />
      </div>
      <input
        className="field whole"
        aria-label="Title"
        placeholder="Title"
        autoFocus
        value={title}
        onChange={(event) => setTitle(event.target.value)}
      />
      <MarkdownField
        repository={repository}
        label="Description"
        placeholder="What changed, and why"
        rows={8}
        value={body}
        onChange={setBody}
      />
      <div className="picks">
        <SettingsPickers settings={settings} onChange={setSettings} isConfined />
        <span className="push" />
        <button
          type="button"
          className="plain"
          disabled={isComposing || !settings.modelId || head === base || !hasChanges}
          onClick={() => void compose()}
        >
          {title || body ? 'Improve with an agent' : 'Draft with an agent'}
        </button>
      </div>
      {isComposing && <StateLine mark="run">The agent reads the commits and writes</StateLine>}
      {canCommit && (
        <Tick
          checked={wantsCommit}
          onChange={setWantsCommit}
          note="All that is not committed yet, with the title as the message."
        >
          Commit the other changes too
        </Tick>
      )}
      <Tick checked={isDraft} onChange={setIsDraft}>
        As a draft
      </Tick>
      {failure.line}
      {compared?.failure && <FailureLine failure={compared.failure} />}
    </FormDialog>
  );
}

/** Of a branch that is gone there, as after a merged pull request, git counts no commit as ahead. */
function isUnpushed(head: string, branches: readonly GitBranch[]): boolean {
  const local = branches.find(({ kind, name }) => kind === 'local' && name === head);
  const isThere = branches.some(({ kind, remote, name }) => kind === 'remote' && remote === 'origin' && name === head);
  // A head that exists only on origin has no local branch and needs no push. A local fix with 0
  // commits ahead still does if origin has no fix, or if it follows another branch.
  return local !== undefined && (!isThere || local.upstream !== `origin/${head}` || local.ahead > 0);
}

/** With a message, all changes of the checkout are committed first. */
async function publish(checkout: Checkout, branch: string, message: string | undefined): Promise<void> {
  const { api, projectId, scope } = checkout;
  try {
    if (message) await commitAll(checkout, message, branch);
    valueOf(await api.invoke('git:push', projectId, { setUpstream: true, remote: 'origin', branch }, scope));
  } catch (error) {
    throw new Error(failureSentence(error), { cause: error });
  } finally {
    // Runs after a failure too, because the commit may have been made although the push was
    // refused. The snapshot then no longer offers changes that are already committed.
    await checkout.refresh();
  }
}

function Comparison({
  compared,
  comparison,
  onShow,
}: {
  compared: Answer<unknown> | null;
  comparison: PullRequestComparison | undefined;
  onShow: (number: number) => void;
}) {
  // No answer yet reads as comparing. An answer without a comparison shows nothing here, and if it
  // is a failure, the form prints it below.
  if (!comparison) return !compared && <span className="fact">Comparing</span>;
  const { existing, hasChanges, totalCommits, filesChanged } = comparison;
  if (existing) {
    return (
      <button type="button" className="link" onClick={() => onShow(existing.number)}>
        #{existing.number} is open for these already
      </button>
    );
  }
  return (
    <span className="fact" role="status">
      {hasChanges ? `${count(totalCommits, 'commit')}, ${count(filesChanged, 'file')}` : 'Nothing to merge'}
    </span>
  );
}
