import { errorText } from '../../lib/error-text.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { addressedPlace, type FilePlace, keyOfPlace } from './file-place.ts';
import { saysTheSame } from './says-the-same.ts';
import { Store } from './store.ts';

export interface Notice {
  id: string;
  /** When it asks, somebody waits for the reader elsewhere; when it runs, what it tells of is not done yet. What is only heard is plain to see. */
  kind: 'info' | 'runs' | 'asks' | 'error' | 'heard';
  message: string;
  /** More than fits a sentence: what a program printed, or a list. */
  details?: string;
  action?: { label: string; run: () => void };
  /** Another way out. */
  also?: { label: string; run: () => void };
  /** Where it arose. It goes with that, and a reader who is elsewhere is told its name. */
  place?: FilePlace;
  /** What the main process was asked for in vain. The notice goes once that is done after all. */
  failed?: Failed;
  /** The ids of others that it tells of as well. */
  covers?: readonly string[];
}

type Asked = readonly [channel: string, ...args: unknown[]];

interface Failed {
  asked: Asked;
  at: number;
}

const failures = new WeakMap<object, Failed>();

/** A failure that comes with the way out of it. */
export class FailureWithStep extends Error {
  readonly action: NonNullable<Notice['action']>;

  constructor(message: string, action: NonNullable<Notice['action']>) {
    super(message);
    this.action = action;
  }
}

const INFO_MS = 6_000;
/** What takes longer than this is worth a word about what it waits for. */
const SLOW_MS = 2_000;
/** Long enough to notice a slip and to reach the button. */
const ACTION_MS = 20_000;

/** How long a notice stays in view; one without an end is closed by its reader. */
export const lifetimeOf = ({ kind, details, action }: Notice): number | undefined =>
  kind === 'error' || (kind === 'runs' && !action) || details ? undefined : action ? ACTION_MS : INFO_MS;

let added = 0;

/** Short news that belongs to no place on the page. Errors, and what takes longer to read, stay until they are closed. */
export class Notices {
  readonly list: Store<readonly Notice[]>;
  readonly #place: FilePlace | undefined;

  constructor(list = new Store<readonly Notice[]>([]), place?: FilePlace) {
    this.list = list;
    this.#place = place;
  }

  /** The same list, for whoever works in one place and gives ids there. */
  in(place: FilePlace): Notices {
    return new Notices(this.list, place);
  }

  /**
   * The same way to the main process. What is done there the second time takes away the notice that it had failed, which can be
   * read before: the page may have tried again by itself.
   */
  following(api: PageApi): PageApi {
    const invoke = async (...asked: Asked): Promise<unknown> => {
      try {
        const answer: unknown = await Reflect.apply(api.invoke, api, asked);
        for (const notice of this.list.get()) {
          const { failed } = notice;
          if (failed?.asked[0] === asked[0] && saysTheSame(failed.asked, asked))
            setTimeout(() => this.#removeWhere((each) => each === notice), failed.at + INFO_MS - Date.now());
        }
        return answer;
      } catch (error) {
        if (error instanceof Error) failures.set(error, { asked, at: Date.now() });
        throw error;
      }
    };
    // The contracts type what each channel answers.
    return { ...api, invoke: invoke as PageApi['invoke'] };
  }

  add(news: Omit<Notice, 'id'> & { id?: string }): void {
    const notice = {
      ...(this.#place && { place: this.#place }),
      ...news,
      id: this.#idOf(news.id ?? `notice-${(added += 1)}`),
      // The main process passes on what the system and the agents' programs said, too.
      message: (news.kind !== 'heard' && failureInWords(news.message)) || news.message,
    };
    // What is only heard, such as the words of a web page, takes nothing out of sight.
    const isSame = ({ kind, message, place }: Notice): boolean =>
      message === notice.message && saysTheSame(place, notice.place) && (notice.kind !== 'heard' || kind === 'heard');
    this.list.update((list) => [...list.filter((each) => each.id !== notice.id && !isSame(each)), notice]);
  }

  has(id: string): boolean {
    return this.list.get().some((each) => each.id === this.#idOf(id));
  }

  dismiss(id: string): void {
    this.#removeWhere((each) => each.id === this.#idOf(id));
  }

  /** One of the list, as its reader saw it. */
  close({ id, covers = [] }: Notice): void {
    this.#removeWhere((each) => each.id === id || covers.includes(each.id));
  }

  #idOf(id: string): string {
    return this.#place ? `${keyOfPlace(this.#place)} ${id}` : id;
  }

  #removeWhere(isOver: (notice: Notice) => boolean): void {
    if (this.list.get().some(isOver)) this.list.update((list) => list.filter((each) => !isOver(each)));
  }

  /** A project, a scope or a thread is gone. */
  forgetOf(owner: string): void {
    this.#removeWhere(({ place }) => place !== undefined && Object.values(addressedPlace(place)).includes(owner));
  }

  /** Does the work and tells the reader why it failed; answers nothing then. With an id, that goes once the same work succeeds. */
  async attempt<T>(work: () => Promise<T>, id?: string): Promise<T | undefined> {
    try {
      const answer = await work();
      if (id) this.dismiss(id);
      return answer;
    } catch (error) {
      this.fail(error, id);
      return undefined;
    }
  }

  /** The same for work whose answer doesn't matter: whether it was done. */
  async succeeds(work: () => Promise<unknown>, id?: string): Promise<boolean> {
    return (await this.attempt(() => work().then(() => true), id)) ?? false;
  }

  /** Says what the work waits for while it takes long. */
  async whileSlow<T>(id: string, message: string, work: () => Promise<T>): Promise<T> {
    const timer = setTimeout(() => this.add({ id, kind: 'runs', message }), SLOW_MS);
    try {
      return await work();
    } finally {
      clearTimeout(timer);
      this.#removeWhere((each) => each.id === this.#idOf(id) && each.kind === 'runs');
    }
  }

  /** Tells those who hear the window what others see happen. */
  say(message: string, id?: string): void {
    // The same words are heard again only as a new line.
    if (id) this.#removeWhere((each) => each.kind === 'heard' && each.id.startsWith(`${this.#idOf(id)} `));
    this.add({ ...(id && { id: `${id} ${(added += 1)}` }), kind: 'heard', message });
  }

  /** Tells what is gone, with the way back. */
  removed(message: string, restore: () => Promise<unknown>, id?: string): void {
    const action = { label: 'Bring it back', run: () => void restore() };
    this.add({ ...(id && { id }), kind: 'info', message, action });
  }

  fail(error: unknown, id?: string): void {
    const failed = error instanceof Error && failures.get(error);
    this.add({
      ...(id && { id }),
      ...(failed && { failed }),
      kind: 'error',
      message: sentenceOf(error),
      ...(error instanceof FailureWithStep && { action: error.action }),
    });
  }
}

export function sentenceOf(error: unknown): string {
  const text = errorText(error);
  return (failureInWords(text) ?? text).trim() || 'Something went wrong, and no reason was given.';
}
