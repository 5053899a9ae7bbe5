import type { NotificationFilter, NotificationTab } from '../../../lib/github/github-lists.ts';
import type { NotificationPage } from '../../../lib/types/source-control/github-notification.ts';
import { perWorkspace } from '../../state/per-workspace.ts';
import { Store, useSelected } from '../../state/store.ts';
import { useWorkspace, type Workspace } from '../../state/workspace.ts';
import { githubAccountOf } from '../github-account.ts';
import { useAnswer } from '../../ui/use-answer.ts';

const PAGE_SIZE = 50;

/** The notifications of the signed-in account, from all its repositories. */
export class Inbox {
  /** Goes up whenever what is shown should be read again. */
  readonly changes = new Store(0);
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  readonly refresh = (): void => this.changes.update((count) => count + 1);

  async readPage(tab: NotificationTab, filter: NotificationFilter = 'default', page = 1): Promise<NotificationPage> {
    const answer = await this.#workspace.api.invoke('githubNotification:page', {
      tab,
      filter,
      page,
      perPage: PAGE_SIZE,
    });
    if ('message' in answer) throw new Error(answer.message);
    return answer;
  }

  /** Answers whether it was done, and tells the reader why not. */
  async change(work: () => Promise<unknown>): Promise<boolean> {
    const isDone = await this.#workspace.notices.succeeds(work);
    this.refresh();
    return isDone;
  }
}

export const inboxOf = perWorkspace((workspace) => new Inbox(workspace));

/** Null while nobody is signed in; undefined until that is known. */
export function useActiveAccountId(): string | null | undefined {
  const account = githubAccountOf(useWorkspace());
  const hasFailed = useAnswer('', () => account.load())?.failure !== undefined;
  return useSelected(account.status, (status) => (hasFailed && !status ? null : status?.activeAccountId));
}
