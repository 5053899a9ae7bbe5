import { errorText } from '../../lib/error-text.ts';
import { systemFailuresInWords } from '../../lib/failure-words.ts';
import { Store } from './store.ts';

export interface Notice {
  id: string;
  /** When it asks, somebody waits for the reader elsewhere; when it runs, what it tells of is not done yet. */
  kind: 'info' | 'runs' | 'asks' | 'error';
  message: string;
  /** More than fits a sentence: what a program printed, or a list. */
  details?: string;
  action?: { label: string; run: () => void };
  /** Another way out. */
  also?: { label: string; run: () => void };
}

/** A failure that comes with the way out of it. */
export class FailureWithStep extends Error {
  readonly action: NonNullable<Notice['action']>;

  constructor(message: string, action: NonNullable<Notice['action']>) {
    super(message);
    this.action = action;
  }
}

const INFO_MS = 6_000;
/** Long enough to notice a slip and to reach the button. */
const ACTION_MS = 20_000;

/** How long a notice stays in view; one without an end is closed by its reader. */
export const lifetimeOf = ({ kind, details, action }: Notice): number | undefined =>
  kind === 'error' || details ? undefined : action ? ACTION_MS : INFO_MS;

/** Short news that belongs to no place on the page. Errors, and what takes longer to read, stay until they are closed. */
export class Notices {
  readonly list = new Store<readonly Notice[]>([]);
  #count = 0;

  add(notice: Omit<Notice, 'id'> & { id?: string }): void {
    const id = notice.id ?? `notice-${(this.#count += 1)}`;
    // The main process passes on what the system said, too.
    const message = systemFailuresInWords(notice.message);
    this.list.update((list) => [
      ...list.filter((each) => each.id !== id && each.message !== message),
      { ...notice, message, id },
    ]);
  }

  dismiss(id: string): void {
    this.list.update((list) => list.filter((each) => each.id !== id));
  }

  /** Does the work and tells the reader why it failed; answers nothing then. */
  async attempt<T>(work: () => Promise<T>): Promise<T | undefined> {
    try {
      return await work();
    } catch (error) {
      this.fail(error);
      return undefined;
    }
  }

  /** The same for work whose answer doesn't matter: whether it was done. */
  async succeeds(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      this.fail(error);
      return false;
    }
  }

  /** Tells what is gone, with the way back. */
  removed(message: string, restore: () => Promise<unknown>): void {
    this.add({ kind: 'info', message, action: { label: 'Bring it back', run: () => void restore() } });
  }

  fail(error: unknown): void {
    this.add({
      kind: 'error',
      message: sentenceOf(error),
      ...(error instanceof FailureWithStep && { action: error.action }),
    });
  }
}

export function sentenceOf(error: unknown): string {
  const text = systemFailuresInWords(errorText(error));
  return text.trim() || 'Something went wrong, and no reason was given.';
}
