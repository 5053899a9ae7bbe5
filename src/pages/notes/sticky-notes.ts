import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { pickRandomColor } from '../../lib/workspace/project-colors.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { StickyNoteAppearance, StickyNoteSummary } from '../../lib/types/note.ts';
import type { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import { perWorkspace } from '../state/per-workspace.ts';

/** What a note is called until somebody names it. */
export const UNNAMED = 'New note';

/** Notes that belong to no thread. They are at hand wherever the reader is. */
class StickyNotes {
  readonly list = new Store<readonly StickyNoteSummary[]>([]);
  readonly openId = new Store<string | null>(null);
  readonly #deleted = new Set<string>();
  readonly #changes = new KeyedQueue();
  readonly #api: PageApi;
  readonly #notices: Notices;

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    // Another instance of the app may have changed them.
    addEventListener('focus', () => void this.load());
  }

  async load(): Promise<void> {
    const before = this.list.get();
    const now = await this.#notices.attempt(() => this.#api.invoke('note:listSticky'));
    if (!now) return;
    // What was done here meanwhile may not be in it.
    if (this.list.get() !== before) return this.load();
    this.list.set(now);
  }

  async add(): Promise<void> {
    const before = this.openId.get();
    await this.#notices.attempt(async () => {
      const { body: _body, ...note } = await this.#api.invoke('note:createSticky', {
        title: UNNAMED,
        color: pickRandomColor(),
        iconType: 'sticky-note',
        customSvg: null,
        imagePath: null,
      });
      this.list.update((list) => [...list, note]);
      this.openId.update((open) => (open === before ? note.id : open));
    });
  }

  /** Answers whether it is kept. */
  change(note: StickyNoteSummary, change: Partial<StickyNoteAppearance>): Promise<boolean> {
    const { id } = note;
    // Whoever leaves the title for a colour changes both, and each stores all of them.
    const save = async () => {
      const now = this.list.get().find((each) => each.id === id) ?? note;
      const { title, color, iconType, customSvg, imagePath } = now;
      const look = { title, color, iconType, customSvg, imagePath, ...change };
      await this.#api.invoke('note:updateSticky', id, look);
      this.list.update((list) => list.map((each) => (each.id === id ? { ...each, ...look } : each)));
    };
    return this.#notices.succeeds(() => this.#changes.run(id, save));
  }

  /** Another window may have deleted it. Whoever writes in it keeps it, unless they have thrown it away themselves. */
  async write(note: StickyNoteSummary, body: string): Promise<void> {
    if (this.#deleted.has(note.id)) return;
    const { title, color, iconType, customSvg, imagePath } = note;
    await this.#api.invoke('note:saveStickyBody', note.id, body, { title, color, iconType, customSvg, imagePath });
    if (!this.list.get().some(({ id }) => id === note.id)) await this.load();
  }

  async sort(notes: readonly StickyNoteSummary[]): Promise<void> {
    const before = this.list.get();
    this.list.set(notes);
    const done = await this.#notices.succeeds(() =>
      this.#api.invoke(
        'note:reorderSticky',
        notes.map(({ id }) => id),
      ),
    );
    if (!done) this.list.set(before);
  }

  async delete(id: string): Promise<void> {
    await this.#notices.attempt(async () => {
      await this.#api.invoke('note:deleteSticky', id);
      this.#deleted.add(id);
      this.openId.update((open) => (open === id ? null : open));
      this.list.update((list) => list.filter((note) => note.id !== id));
    });
  }
}

export const stickyNotesOf = perWorkspace(({ api, notices }) => new StickyNotes(api, notices));
