import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { MessageAuthor } from '../../../lib/types/agent-message.ts';
import { isRecord } from '../../../lib/validation.ts';
import { brokeOff, endOfWork, isWorkDone } from '../../../lib/workspace/thread-needs.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import { hasUsedUpTries } from '../../../lib/workspace/thread-tries.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { reviewWork } from '../../chat/chat-engine/turns/work-end.ts';
import { JsonStore } from '../../storage/json-store.ts';
import type { DelegationReports } from '../delegations/delegation-reports.ts';

/** Work that a conversation started in another thread, and whose outcome it still has to hear of. */
export interface OrchestrationDispatchEntry {
  runThreadId: string;
  /** When it was instructed. */
  at: number;
  requestingProjectId: string;
  requestingThreadId: string;
  title: string;
  vantleName: string;
  /** An assistant that works for Orvo. Its answer itself is shown in the conversation, and no agent is asked to tell it. */
  teammate?: MessageAuthor;
  /** Who waits for it knows that the work broke off with the app, and hears of it again should it go on. */
  isBrokenOff?: true;
}

const OUTCOMES: Partial<Record<ThreadStatus, string>> = {
  completed: 'finished successfully',
  failed: 'failed',
  interrupted: 'was interrupted',
};

export function buildOrchestrationReportPrompt(
  { title, vantleName, runThreadId }: OrchestrationDispatchEntry,
  status: ThreadStatus | undefined,
): string {
  if (!status)
    return `The thread of the work you dispatched as "${title}" on ${vantleName} was deleted. Tell the user, and do not start the work again.`;
  return [
    `The work you dispatched as "${title}" on ${vantleName} has ${OUTCOMES[status] ?? `settled with status "${status}"`}.`,
    `Read that thread with tdl_orchestrate_status (threadId ${runThreadId}) and report its result to the user.`,
    'Do not dispatch anything new, and do not start the work again.',
  ].join(' ');
}

interface OwedReportsDocument {
  version: 1;
  reports: OrchestrationDispatchEntry[];
}

/** The outcomes that conversations still have to hear of, beyond the end of the app: one for each that set a thread to work. */
export class OwedReports {
  readonly #host: ChatEngine;
  readonly #teammates: Pick<DelegationReports, 'tell' | 'tellStatus'>;
  readonly #store: JsonStore<OwedReportsDocument>;
  /** A thread may settle again while somebody is still being told. */
  readonly #settling = new KeyedQueue();
  /** Threads of teammates whose next answer the user asked for themselves. */
  readonly #directReplies = new Set<string>();
  /** Of those whose end couldn't be told yet. */
  readonly #untold = new Set<string>();

  constructor(host: ChatEngine, teammates: Pick<DelegationReports, 'tell' | 'tellStatus'>) {
    this.#host = host;
    this.#teammates = teammates;
    this.#store = new JsonStore(host.storage, {
      path: 'orchestration/owed-reports.json',
      empty: () => ({ version: 1, reports: [] }),
      parse: (value) => ({
        version: 1,
        reports: isRecord(value) && Array.isArray(value['reports']) ? value['reports'] : [],
      }),
      damaged: 'aside',
    });
  }

  /** Answers the way back, for work that did not start after all. */
  async add(entry: OrchestrationDispatchEntry): Promise<() => Promise<void>> {
    let former: OrchestrationDispatchEntry | undefined;
    this.#untold.delete(keyOf(entry));
    await this.#change(entry, (current) => {
      former = current;
      return entry;
    });
    return () => this.#takeOut(entry, former);
  }

  /** The thread's work is done, or the thread is gone and has no status any more. */
  settle(runThreadId: string, status?: ThreadStatus): Promise<void> {
    const isReadElsewhere = this.takeDirectReply(runThreadId);
    return this.#settling.run(runThreadId, async () => {
      const entries = await this.#of(runThreadId);
      await Promise.all(entries.map((entry) => this.#settle(entry, status, isReadElsewhere)));
    });
  }

  async #settle(entry: OrchestrationDispatchEntry, status: ThreadStatus | undefined, isReadElsewhere: boolean) {
    const { teammate } = entry;
    const run = this.#host.threadManager.findThread(entry.runThreadId);
    const isBrokenOff = status === 'interrupted' && run !== undefined && brokeOff(run);
    if (isBrokenOff && entry.isBrokenOff) return;
    // Deleted, it can't go on.
    if (!status && entry.isBrokenOff) return this.#takeOut(entry);
    const told = !teammate
      ? this.#report(entry, status)
      : isReadElsewhere || !status || this.#teammates.tell({ ...entry, teammate }, status);
    if (await told) await this.#takeOut(entry, isBrokenOff ? { ...entry, isBrokenOff } : undefined);
    else this.#untold.add(keyOf(entry));
    await reviewWork(this.#host, entry.requestingThreadId);
  }

  /** The work of a teammate waits for something that passes by itself. */
  async tellWait(runThreadId: string, reason: string): Promise<void> {
    for (const { teammate, ...entry } of await this.#of(runThreadId))
      if (teammate) await this.#teammates.tellStatus({ ...entry, teammate }, `Waiting to retry: ${reason}`);
  }

  markDirectReply(runThreadId: string): void {
    this.#directReplies.add(runThreadId);
  }

  takeDirectReply(runThreadId: string): boolean {
    return this.#directReplies.delete(runThreadId);
  }

  /** What came to rest while nobody could be told, of all threads or of these. */
  async settleLeftBehind(threadIds?: readonly string[]): Promise<void> {
    const { reports } = await this.#store.read();
    await Promise.all(
      reports.map(async ({ runThreadId }) => {
        if (threadIds && !threadIds.includes(runThreadId)) return;
        const run = this.#host.threadManager.findThread(runThreadId);
        if (run && !isWorkDone(run)) return;
        await this.settle(runThreadId, run && endOfWork(run));
      }),
    );
  }

  /** What one conversation, or any, couldn't hear before: it had failed too often, or was archived. */
  async tellUntold(requestingThreadId?: string): Promise<void> {
    if (this.#untold.size === 0) return;
    const { reports } = await this.#store.read();
    const untold = reports.filter(
      (each) =>
        each.requestingThreadId === (requestingThreadId ?? each.requestingThreadId) && this.#untold.delete(keyOf(each)),
    );
    if (untold.length > 0) await this.settleLeftBehind(untold.map(({ runThreadId }) => runThreadId));
  }

  /** What conversations wait for. One that was archived waits for nothing. */
  async open(): Promise<OrchestrationDispatchEntry[]> {
    const { reports } = await this.#store.read();
    const open = reports.filter(
      (each) => !each.isBrokenOff && !this.#untold.has(keyOf(each)) && !this.#directReplies.has(each.runThreadId),
    );
    const { threadManager } = this.#host;
    const waiting = await Promise.all(
      open.map((each) => threadManager.getVisibleThread(each.requestingProjectId, each.requestingThreadId)),
    );
    return open.filter((_each, index) => waiting[index]);
  }

  /** Has the agent of the conversation tell the user what became of the work. Never rejects. */
  async #report(entry: OrchestrationDispatchEntry, status?: ThreadStatus): Promise<boolean> {
    const { requestingProjectId, requestingThreadId } = entry;
    try {
      const thread = await this.#host.threadManager.getThread(requestingProjectId, requestingThreadId);
      if (thread && hasUsedUpTries(thread)) return false;
      const text = buildOrchestrationReportPrompt(entry, status);
      if (thread?.settings)
        await this.#host.sendInternalPrompt(requestingProjectId, requestingThreadId, thread.settings, text, {
          untilHeard: true,
        });
      return true;
    } catch (error) {
      this.#host.log.dev('Orchestration dispatch report skipped:', errorText(error));
      return false;
    }
  }

  async #of(runThreadId: string): Promise<OrchestrationDispatchEntry[]> {
    return (await this.#store.read()).reports.filter((each) => each.runThreadId === runThreadId);
  }

  /** Something newer that the conversation is owed for that thread by now stays. */
  #takeOut(entry: OrchestrationDispatchEntry, instead?: OrchestrationDispatchEntry): Promise<void> {
    return this.#change(entry, (current) => (current?.at === entry.at ? instead : current));
  }

  async #change(
    entry: OrchestrationDispatchEntry,
    change: (current?: OrchestrationDispatchEntry) => OrchestrationDispatchEntry | undefined,
  ): Promise<void> {
    await this.#store.update(({ reports }) => {
      const current = reports.find((each) => keyOf(each) === keyOf(entry));
      const next = change(current);
      if (next === current) return undefined;
      return { version: 1, reports: [...reports.filter((each) => each !== current), ...(next ? [next] : [])] };
    });
  }
}

const keyOf = ({ runThreadId, requestingThreadId }: OrchestrationDispatchEntry): string =>
  `${runThreadId} ${requestingThreadId}`;
