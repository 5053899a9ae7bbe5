import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { PiClient, PiPrompt } from './pi-client.ts';
import type { StopReason } from './pi-markers.ts';
import { PiStreamFold } from './pi-stream-fold.ts';

/** What Pi has and its model does not. */
export interface QueuedWords {
  userMessageId: string | undefined;
  prompt: PiPrompt;
  /** Its model reads them now, or never will. */
  settle(isRead: boolean): void;
}

/** One turn of the app, which may take several of Pi's runs. It ends when no run is on and nothing holds it. */
export class PiTurn {
  readonly session: CliSessionRecord;
  readonly projectPath: string;
  readonly fold: PiStreamFold;
  /** Unknown for a run that one of the user's extensions began. */
  settings: ThreadSettings | undefined;
  /** Steps of the driver's own that are under way, such as a prompt on its way or a compaction. */
  holds = 0;
  isRunning = false;
  /** How many runs have begun. */
  runs = 0;
  /** The last run was cut short, so its failure is none. */
  wasAborted = false;
  stopReason: StopReason | undefined;
  isOver = false;
  /** It was ended here alone. */
  goesOnThere = false;
  /** In the order in which Pi takes them. */
  queue: QueuedWords[] = [];
  /** Why the driver has Pi compact. */
  compaction: 'manual' | 'threshold' | undefined;
  /** Since the last answer that succeeded. */
  silentContinues = 0;
  checkpoints = 0;
  /** Pi's next request goes without what made the last too large. */
  isRecovering = false;
  /** Settles when the first step is over: before, Pi has neither the turn's model nor its rights. */
  opening: Promise<unknown> = Promise.resolve();
  /** Settles when the last prompt has been taken or refused. */
  delivery: Promise<unknown> = Promise.resolve();

  constructor(session: CliSessionRecord, projectPath: string) {
    this.session = session;
    this.projectPath = projectPath;
    this.fold = new PiStreamFold(session.id, () => session.messages, { numbersTaken: session.numbersTaken });
  }

  get isWanted(): boolean {
    return this.stopReason === undefined && !this.isOver;
  }

  noteRead(text: string): void {
    const read = this.queue.find(({ prompt }) => prompt.message === text);
    if (read) this.settleQueued([read], true);
  }

  settleQueued(settled: readonly QueuedWords[], isRead: boolean): void {
    this.queue = this.queue.filter((words) => !settled.includes(words));
    for (const words of settled) words.settle(isRead);
  }

  /** Starts a run or joins the one that is on. The caller holds the turn meanwhile. */
  async prompt(client: PiClient, prompt: PiPrompt): Promise<void> {
    if (!this.isWanted) return;
    const { runs } = this;
    const started = client.prompt(prompt);
    this.delivery = started.catch(() => undefined);
    // Pi answers before the run begins, but the whole run may have been read with that answer.
    if ((await started) && this.runs === runs) this.isRunning = true;
  }
}
