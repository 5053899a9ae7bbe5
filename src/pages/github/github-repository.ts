import { useCallback } from 'react';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { InRepository } from '../../lib/ipc/invoke-pull-request.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { GitHubWrite, RepositoryTarget } from '../../lib/types/source-control/github.ts';
import { FailureWithStep, type Notice, sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { GITHUB_NOTICE, githubAccountOf } from './github-account.ts';
import { type UnsentTexts, unsentTextsOf } from './unsent-texts.ts';

const CATALOGUE_MS = 5 * 60_000;

/** A project's repository on GitHub, as its pages read and change it. */
export class GitHubRepository {
  readonly workspace: Workspace;
  readonly api: PageApi;
  readonly projectId: string;
  readonly target: RepositoryTarget;
  /** The first arguments of its channels. */
  readonly args: InRepository;
  /** What was read before this time should be read again. */
  readonly changes = new Store(Date.now());
  readonly drafts: Store<UnsentTexts>;
  /** By the number of the item that they change: one after the other. */
  readonly choices = new KeyedQueue();
  readonly people = remembered(() => this.api.invoke('pr:mentionUsers', ...this.args));
  readonly labels = remembered(() => this.api.invoke('pr:labels', ...this.args));
  readonly milestones = remembered(() => this.api.invoke('pr:milestones', ...this.args));

  constructor(workspace: Workspace, projectId: string, target: RepositoryTarget) {
    this.workspace = workspace;
    this.api = workspace.api;
    this.projectId = projectId;
    this.target = target;
    this.args = [projectId, target.owner, target.repo];
    this.drafts = unsentTextsOf(workspace.keptTexts, projectId, target);
  }

  readonly refresh = (): void => this.changes.update((before) => Math.max(before + 1, Date.now()));

  /** For forms: fails with the reason why GitHub did not take it. */
  async send<Value>(work: () => Promise<GitHubWrite<Value>>): Promise<Value> {
    try {
      const value = writtenValue(await work());
      this.refresh();
      return value;
    } catch (error) {
      const step = nextStep(this.workspace, sentenceOf(error));
      throw step ? new FailureWithStep(sentenceOf(error), step) : error;
    }
  }

  /** Answers whether GitHub took it, and tells the reader why not. */
  async write(work: () => Promise<GitHubWrite<unknown>>): Promise<boolean> {
    const { notices } = this.workspace;
    notices.dismiss(GITHUB_NOTICE);
    try {
      await this.send(work);
      return true;
    } catch (error) {
      const action = error instanceof FailureWithStep && error.action;
      notices.add({
        id: GITHUB_NOTICE,
        kind: 'error',
        message: sentenceOf(error),
        place: { projectId: this.projectId },
        ...(action && { action }),
      });
      return false;
    }
  }
}

function writtenValue<Value>(outcome: GitHubWrite<Value>): Value {
  if (outcome.status === 'completed') return outcome.value;
  throw new Error(`${outcome.message} Give the token that right, or sign in with an account that has it.`);
}

/** For the failures that another account or token mends. */
export function nextStep(workspace: Workspace, failure: string): Notice['action'] {
  if (!/sign in|GitHub token/i.test(failure)) return undefined;
  return { label: 'GitHub account', run: () => githubAccountOf(workspace).dialog.set('accounts') };
}

/** A failure is not remembered. */
function remembered<Value>(read: () => Promise<Value>): () => Promise<Value> {
  let last: { value: Value; at: number } | undefined;
  return async () => {
    if (!last || Date.now() - last.at > CATALOGUE_MS) last = { value: await read(), at: Date.now() };
    return last.value;
  };
}

const repositoriesOf = perWorkspace(() => new Map<string, GitHubRepository>());

export function repositoryOf(workspace: Workspace, projectId: string, target: RepositoryTarget): GitHubRepository {
  const repositories = repositoriesOf(workspace);
  const key = `${projectId} ${target.owner}/${target.repo}`;
  const repository = repositories.get(key) ?? new GitHubRepository(workspace, projectId, target);
  repositories.set(key, repository);
  return repository;
}

/** Undefined while nothing is typed under the key; setting that forgets the text. */
export function useDraft(
  { drafts }: GitHubRepository,
  key: string,
): [text: string | undefined, set: (text: string | undefined) => void, settle: () => void] {
  const text = useSelected(drafts, (all) => all[key]);
  const set = useCallback(
    (text: string | undefined) =>
      drafts.update(({ [key]: _before, ...others }) => (text === undefined ? others : { ...others, [key]: text })),
    [drafts, key],
  );
  /** After it was sent: what was written since then is for the next. */
  const settle = () => {
    if (drafts.get()[key] === text) set(undefined);
  };
  return [text, set, settle];
}

export interface RepositoryProps {
  repository: GitHubRepository;
}
