import type { PageApi } from '../../lib/ipc/page-api.ts';
import { reasonInWords } from '../../lib/failure-words.ts';
import { isWaitedOut, type ProviderIssue } from '../../lib/providers/provider-issue.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Settings } from './settings.ts';
import { Store } from './store.ts';
import type { Threads } from './threads.ts';

export interface Pause {
  /** What the thread waits for, in a sentence. */
  reason?: string;
  /** When it goes on by itself. */
  until?: number;
}

/** When the app has the thread go on; nothing where it leaves that to the user, as once another agent is chosen. */
export function goesOnAt(
  { settings }: Pick<Thread, 'settings'>,
  issue: ProviderIssue | undefined,
  config: AppConfig | null,
): number | undefined {
  if (!issue || !isWaitedOut(issue.kind, config?.autoRetryAfterReset !== false)) return undefined;
  if ((settings?.harnessId ?? issue.harnessId) !== issue.harnessId) return undefined;
  return issue.autoResumeAt ?? issue.retryAt;
}

/** Threads that rest until something outside has changed, such as a used-up limit. */
export class Pauses {
  readonly all = new Store<ReadonlyMap<string, Pause>>(new Map());
  readonly #api: PageApi;
  readonly #threads: Threads;
  readonly #settings: Pick<Settings, 'config'>;
  /** By thread, the change up to which its reason is known. */
  readonly #read = new Map<string, number>();

  constructor(api: PageApi, threads: Threads, settings: Pick<Settings, 'config'>) {
    this.#api = api;
    this.#threads = threads;
    this.#settings = settings;
    threads.all.subscribe(() => this.#look());
    settings.config.subscribe(() => {
      this.#read.clear();
      this.#look();
    });
  }

  #look(): void {
    for (const thread of this.#threads.all.get().values())
      if (thread.status === 'working-paused' && this.#read.get(thread.id) !== thread.updatedAt) void this.read(thread);
  }

  /** Asked again where the thread itself stays as it is, as when the person calls off that it goes on. */
  async read({ projectId, id: threadId, updatedAt }: Thread): Promise<void> {
    this.#read.set(threadId, updatedAt);
    const status = await this.#api.invoke('agent:getSessionStatus', projectId, threadId).catch(() => null);
    const issue = status?.issue;
    const thread = this.#threads.get(threadId);
    if (!issue || thread?.status !== 'working-paused') return;
    const until = goesOnAt(thread, issue, this.#settings.config.get());
    this.all.update((all) =>
      new Map(all).set(threadId, {
        reason: reasonInWords(issue.message, issue.rawError),
        ...(until !== undefined && { until }),
      }),
    );
  }
}
