import type { PageApi } from '../../lib/ipc/page-api.ts';
import { isTypedFor } from '../../lib/workspace/typed-for.ts';
import { onLeaving } from './leaving.ts';
import { UnheardFile } from './unheard-file.ts';

/** Texts can be long, so they are not written down with every letter. */
const KEEP_MS = 1_000;
/** What earlier versions left in the browser's storage. */
const FORMER_KEYS = /^(unsaved|unsaved-text|unsent-github-text)\//;

/** What somebody typed, until it is where it belongs. The main process writes it down: the browser takes up to a minute for its own storage. */
export class KeptTexts {
  /** Nothing of the page before this one is known earlier. */
  readonly loaded: Promise<void>;
  readonly #api: PageApi;
  readonly #texts = new Map<string, () => string>();
  readonly #changed = new Set<string>();
  /** Of which the main process hasn't said that it has them; null for one that is given up. */
  readonly #unheard = new Map<string, string | null>();
  readonly #file = new UnheardFile('kept-texts.json', () => Object.fromEntries(this.#unheard));
  readonly #keepers: ((owner: string) => void)[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(api: PageApi) {
    this.#api = api;
    this.loaded = this.#load();
    onLeaving(api, () => this.#send());
    api.on('thread:deleted', ({ id }) => this.forgetOf(id));
    api.on('project:deletionProgress', ({ projectId, status }) => status === 'done' && this.forgetOf(projectId));
  }

  keysFrom(prefix: string): string[] {
    return [...this.#texts.keys()].filter((key) => key.startsWith(prefix));
  }

  get(key: string): string | undefined {
    return this.#texts.get(key)?.();
  }

  /** Files of a project or a scope whose text is not saved, in whichever window it was typed. */
  unsavedFilesOf(owner: string): Promise<string[]> {
    this.#send();
    return this.#api.invoke('app:listUnsavedFiles', owner);
  }

  /** `read` is asked when the text is written down, unless a later one has taken its place. */
  keep(key: string, read: () => string): void {
    this.#texts.set(key, read);
    this.#changed.add(key);
    // Whoever types without a pause is not kept waiting.
    this.#timer ??= setTimeout(() => this.#send(), KEEP_MS);
  }

  /** At once: the window may be about to close, and what was given up must not come back. */
  forget(key: string): void {
    if (!this.#texts.delete(key)) return;
    this.#changed.add(key);
    this.#send();
  }

  /** Of a project, a scope or a thread that is gone: nobody could save them any more. */
  forgetOf(owner: string): void {
    for (const forget of this.#keepers) forget(owner);
    for (const key of this.#texts.keys()) if (isTypedFor(owner, key)) this.forget(key);
  }

  /** Whoever holds such texts in another form, too, hears whose are to be forgotten. */
  onForget(forget: (owner: string) => void): void {
    this.#keepers.push(forget);
  }

  async #load(): Promise<void> {
    const [kept, unheard] = await Promise.all([this.#api.invoke('app:getKeptTexts'), this.#file.read()]);
    for (const [key, text] of Object.entries({ ...kept, ...unheard })) {
      if (this.#texts.has(key) || this.#changed.has(key)) continue;
      if (typeof text === 'string') this.#texts.set(key, () => text);
      if (key in unheard) this.#changed.add(key);
    }
    this.#send();
    for (const key of Object.keys(localStorage).filter((each) => FORMER_KEYS.test(each))) {
      const text = localStorage.getItem(key) ?? '';
      this.keep(key, () => text);
      localStorage.removeItem(key);
    }
  }

  #send(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#changed.size === 0) return;
    const changes = [...this.#changed].map((key) => [key, this.get(key) ?? null] as const);
    this.#changed.clear();
    for (const [key, text] of changes) this.#unheard.set(key, text);
    const answer = this.#api.invoke('app:keepTexts', Object.fromEntries(changes));
    this.#file.during(answer).then(
      () => {
        for (const [key, text] of changes) if (this.#unheard.get(key) === text) this.#unheard.delete(key);
        this.#file.update();
      },
      // The window closes, or the next page sends them.
      () => undefined,
    );
  }
}
