import type { PageApi } from '../../lib/ipc/page-api.ts';
import { Changes } from '../changes/changes.ts';
import { Conversation } from './conversation.ts';
import type { Notices } from './notices.ts';
import type { Projects } from './projects.ts';
import type { Threads } from './threads.ts';

/** What the page follows of a thread for as long as it is the open one. */
export class OpenThread {
  readonly threadId: string;
  readonly conversation: Conversation;
  readonly changes: Changes;
  readonly #stops: (() => void)[];

  constructor(api: PageApi, notices: Notices, threads: Threads, projects: Projects, threadId: string) {
    this.threadId = threadId;
    this.conversation = new Conversation(api, threads, threadId);
    this.changes = new Changes(api, notices, () => threads.get(threadId));
    this.#stops = [
      this.conversation.open(),
      this.changes.open(),
      // What a turn changed whose folder was gone is known once that is found again.
      projects.missing.subscribe(() => void this.changes.read()),
    ];
  }

  close(): void {
    for (const stop of this.#stops) stop();
  }
}
