/*
 * Asks where an agent should work, with which settings and with what further wishes, and then
 * starts it. Submitting settles the checkout first, either the reader's own or a new scope, and
 * startAgent does the rest. Each step needs what the one before it gives: the thread is made in
 * the checkout's scope, the assignment is stored under the thread's id, and the brief names the
 * report path that comes back with the assignment.
 */
import { useState } from 'react';
import type { PullRequestDetail } from '../../../lib/types/source-control/pull-request.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../../lib/types/scope.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { SettingsPickers } from '../../composer/turn-pickers.tsx';
import { Choices } from '../../ui/choices.tsx';
import { FormDialog } from '../../ui/form-dialog.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import { MarkdownField } from '../comment-form.tsx';
import { type GitHubRepository, useDraft } from '../github-repository.ts';
import { assignmentOf, briefOf, type Handover } from './agent-briefs.ts';
import { isOwnBranch, type PullProps } from './pull-request-words.ts';
import { useAgentChoice } from './use-agent-choice.ts';

const JOBS = {
  triage: 'The agent reviews it in a thread of its own, and writes a report.',
  comment:
    'The agent judges the comment in a thread of its own, makes the change if it is right, and writes a report. It is told not to commit or push.',
  check:
    'The agent gets the end of the check’s log in a thread of its own, mends the cause if it can, and writes a report. It is told not to commit or push.',
};

interface Checkout {
  /**
   * The project's own folder goes by DEFAULT_SCOPE_BUCKET_ID, and another work tree by the id of
   * its scope.
   */
  scopeBucketId: string;
  folder: string;
}

export function HandoverDialog({
  repository,
  bundle: { detail },
  handover,
  onClose,
}: PullProps & { handover: Handover; onClose: () => void }) {
  const [settings, setSettings] = useAgentChoice(repository);
  const [wishes = '', setWishes, settle] = useDraft(repository, `handover ${detail.number}`);
  // Null until the search has ended, and the dialog can't be confirmed before that. Otherwise a
  // reader who has the branch checked out could be sent to a new scope without being offered the
  // choice.
  const looked = useAnswer('', () => checkoutOfBranch(repository, detail));
  const own = looked?.value;
  // A comment or a check may lead to changes, so these start with the reader's checkout of the
  // branch, while a review of the whole starts with a new scope.
  const [chosen, choose] = useState<'own' | 'new'>(handover.kind === 'triage' ? 'new' : 'own');
  const submit = async () => {
    // When no checkout was found, "own" may still be the chosen value though the dialog shows
    // "new". This falls through to a new work tree, in line with what is shown.
    const checkout = (chosen === 'own' && own) || (await makeReviewWorktree(repository, detail));
    const isStarted = await startAgent(repository, detail, handover, { checkout, settings, wishes });
    // Only a started agent settles the draft, so the wishes aren't given up when no thread was
    // made.
    if (isStarted) settle();
    return isStarted;
  };
  return (
    <FormDialog
      title={`Hand to an agent: ${assignmentOf(handover, detail).title}`}
      confirm="Hand it over"
      ready={looked !== null && Boolean(settings.modelId)}
      onSubmit={submit}
      onClose={onClose}
    >
      <p className="why">{JOBS[handover.kind]}</p>
      <Choices
        label="Where it works"
        value={own ? chosen : 'new'}
        onChange={choose}
        choices={[
          ...(own ? [{ value: 'own', label: `In your checkout of ${detail.headRef}`, note: own.folder } as const] : []),
          { value: 'new', label: 'In a new scope', note: 'With a work tree of the pull request as it is on GitHub' },
        ]}
      />
      <MarkdownField
        repository={repository}
        label="What else it should know"
        placeholder="What else it should know"
        rows={2}
        value={wishes}
        onChange={setWishes}
      />
      <div className="picks">
        <SettingsPickers settings={settings} onChange={setSettings} />
      </div>
    </FormDialog>
  );
}

/** The project's folder or the scope that is on the pull request's branch. */
async function checkoutOfBranch(
  { api, projectId }: GitHubRepository,
  pull: PullRequestDetail,
): Promise<Checkout | undefined> {
  // An equal name is not enough: a local branch is taken for the pull request's only if
  // isOwnBranch holds.
  if (!isOwnBranch(pull)) return undefined;
  const branch = (await api.invoke('git:branches', projectId)).find(
    ({ kind, name }) => kind === 'local' && name === pull.headRef,
  );
  // A local branch need not be checked out anywhere, and then there is no folder to offer.
  if (!branch?.worktreePath) return undefined;
  const { buckets } = await api.invoke('scope:getBoard', projectId);
  const scope = buckets.find(({ root }) => isManagedScopeRoot(root) && root.branch === branch.name);
  // The current branch belongs to the project's folder, and any other needs a managed scope that
  // is on it. A work tree without such a scope gives undefined, as there would be no scope to
  // start the thread in.
  const scopeBucketId = branch.current ? DEFAULT_SCOPE_BUCKET_ID : scope?.id;
  return scopeBucketId ? { scopeBucketId, folder: branch.worktreePath } : undefined;
}

/** Without the project's set-up commands, which would run the pull request's code. */
async function makeReviewWorktree(
  { workspace, api, projectId }: GitHubRepository,
  { number }: PullRequestDetail,
): Promise<Checkout> {
  const { scopes } = workspace;
  const name = `Pull request ${number}`;
  const worktree = { runSetup: false, environmentMode: 'copy', pullRequest: { number, remote: 'origin' } } as const;
  const bucket = await scopes.create(projectId, name, worktree);
  // The brief has to name a folder, so the new scope's path is asked of its Git status.
  return { scopeBucketId: bucket.id, folder: (await api.invoke('git:status', projectId, bucket.id)).repositoryRoot };
}

async function startAgent(
  repository: GitHubRepository,
  pull: PullRequestDetail,
  handover: Handover,
  {
    checkout: { scopeBucketId, folder },
    settings,
    wishes,
  }: { checkout: Checkout; settings: ThreadSettings; wishes: string },
): Promise<boolean> {
  const { workspace, api, projectId } = repository;
  const { threads, drafts, outbox } = workspace;
  // Made by the same function as the dialog's title, so the thread's name and the stored
  // assignment match what the reader confirmed.
  const assignment = assignmentOf(handover, pull);
  const thread = await threads.create({
    projectId,
    providerId: settings.providerId ?? 'default',
    settings,
    ...(scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID && { scopeBucketId }),
  });
  // Without a thread there is no id to store the assignment under, so nothing is recorded or sent.
  if (!thread) return false;
  await threads.rename(thread, `#${pull.number}: ${assignment.title}`);
  // Has to come before the brief, which tells the agent to write to the path returned here.
  const { reportPath } = await api.invoke('pr:createAgentAssignment', projectId, pull.number, thread.id, assignment);
  const brief = await briefOf(repository, pull, handover, { checkout: folder, reportPath });
  // As a message of the reader's: one that can't be sent now waits in the thread's composer. The agent may take minutes
  // to answer it.
  drafts.change(thread, { text: `${brief}\n\n${wishes}`, files: [] });
  void outbox.send(thread);
  repository.refresh();
  // Says that the thread was made and its message passed on, not that the agent has answered.
  return true;
}
