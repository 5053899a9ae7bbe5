import type { EditorState } from '@codemirror/state';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isWithinDirectory } from '../../lib/path-text.ts';
import type { ProjectTextFile } from '../../lib/types/project-file.ts';
import type { Notices } from '../state/notices.ts';
import { Patience } from '../state/patience.ts';
import { Store } from '../state/store.ts';
import type { FileDisk } from './file-disk.ts';
import type { UnsavedTexts } from './unsaved-texts.ts';

export interface EditedFile {
  /** As it was read or saved last; null for what is no text. */
  saved: ProjectTextFile | null;
  /** Text, cursor and history, once an editor has shown it. */
  editor?: EditorState;
  /** What the app did not live to save. */
  recovered?: string;
  dirty: boolean;
  /** What stands on the disk now, when that is not what the editor began with. */
  theirs?: ProjectTextFile;
}

type ChangedFile = { [Key in keyof EditedFile]: EditedFile[Key] | undefined };

export type FileMap = ReadonlyMap<string, EditedFile>;

/** Of the notice that a file was not saved. */
const idOf = (path: string): string => `save ${path}`;

/** The files that somebody looked at or changed here. What is not saved stays until it is, or until it is given up. */
export class EditedFiles {
  readonly all = new Store<FileMap>(new Map());
  readonly shown = new Store<string | null>(null);
  /** Once all that was left unsaved stands here again. */
  readonly recovered: Promise<unknown>;
  readonly #disk: FileDisk;
  readonly #notices: Notices;
  readonly #unsaved: UnsavedTexts;
  readonly #patience = new Patience();
  readonly #writtenAt = new Map<string, number | undefined>();
  /** What is read while a save is on its way would pass for somebody else's text. */
  readonly #turns = new KeyedQueue();

  constructor(disk: FileDisk, notices: Notices, unsaved: UnsavedTexts) {
    this.#disk = disk;
    this.#notices = notices;
    this.#unsaved = unsaved;
    this.recovered = unsaved.paths().then((paths) => Promise.all(paths.map((path) => this.refresh(path))));
  }

  async show(path: string | null): Promise<void> {
    this.shown.set(path);
    if (path !== null) await this.refresh(path);
  }

  /** An untouched text follows the disk; a changed one keeps its words and learns of the others. */
  refresh(path: string): Promise<void> {
    return this.#turns.run(path, async () => {
      const read = await this.#read(path);
      const known = this.all.get().get(path);
      // Out of reach, it stays as it was read.
      if (read === undefined && known) return;
      const now = read ?? null;
      const recovered = known?.editor ? undefined : this.#recover(path, now);
      if (recovered) return this.#change(path, recovered);
      if (known && known.saved?.revision === now?.revision) return this.#change(path, { ...known, theirs: undefined });
      if (known?.dirty && now) return this.#change(path, { ...known, theirs: this.#disk.merges ? undefined : now });
      if (!known?.dirty) this.#change(path, { saved: now, dirty: false });
    });
  }

  /** What the app did not live to save, also of a file that is gone or out of reach. */
  #recover(path: string, now: ProjectTextFile | null): ChangedFile | undefined {
    const left = this.#unsaved.find(path);
    if (!left) return undefined;
    if (left.text === now?.content) return { saved: now, dirty: false };
    const { text: recovered, revision } = left;
    const saved = { ...(now ?? { path, content: '', size: 0, modifiedAt: 0 }), revision };
    const theirs = now && now.revision !== revision && !this.#disk.merges ? now : undefined;
    return { saved, recovered, dirty: true, theirs };
  }

  /** Agents write while somebody reads. Who writes too is told when saving, not in the middle of a word. */
  async follow(path: string): Promise<void> {
    if (this.all.get().get(path)?.dirty !== false || !this.#patience.isDue()) return;
    const changedAt = await this.#disk.changedAt(path).catch(() => undefined);
    // It may just be gone.
    if (changedAt === undefined && (await this.#read(path)) === undefined) return this.#patience.failed();
    this.#patience.succeeded();
    if (changedAt === this.#writtenAt.get(path)) return;
    this.#writtenAt.set(path, changedAt);
    await this.refresh(path);
  }

  keep(path: string, editor: EditorState, dirty: boolean): void {
    const known = this.all.get().get(path);
    // Whoever has taken over all that differed has nothing left to choose, or to save.
    if (known?.theirs && known.theirs.content === editor.sliceDoc())
      return this.#change(path, { saved: known.theirs, editor, dirty: false });
    const revision = known?.saved?.revision;
    if (dirty && revision !== undefined) this.#unsaved.keep(path, () => ({ text: editor.sliceDoc(), revision }));
    // Nobody needs to hear of every letter.
    if (known?.dirty === dirty) known.editor = editor;
    else if (known) this.#change(path, { ...known, editor, dirty });
  }

  /** Files with changes that only this window has. */
  unsaved(): string[] {
    return [...this.all.get()].filter(([, { dirty }]) => dirty).map(([path]) => path);
  }

  /** What meets another text on the disk stays unsaved, and shows both. */
  async saveAll(): Promise<void> {
    for (const path of this.unsaved()) {
      const { editor, recovered } = this.all.get().get(path) ?? {};
      const text = editor?.sliceDoc() ?? recovered;
      if (text !== undefined) await this.save(path, text);
    }
  }

  /** The user lets what is not saved go with the window. */
  leaveUnsaved(): void {
    for (const path of this.unsaved()) this.#unsaved.forget(path);
  }

  /** What stood under an old name, or in a folder of that name, goes on under the new one. */
  moved(from: string, to: string): void {
    const now = (path: string) => (isWithinDirectory(from, path) ? to + path.slice(from.length) : path);
    for (const path of this.unsaved()) this.#unsaved.move(path, now(path));
    this.all.update((all) => new Map([...all].map(([path, file]) => [now(path), file])));
    this.shown.update((shown) => shown && now(shown));
  }

  /**
   * Answers whether it is saved. Should the file have changed meanwhile, both versions stand in the editor then.
   * Only the version that somebody saw there and chose to replace is written over.
   */
  save(path: string, text: string, replaced?: ProjectTextFile): Promise<boolean> {
    return this.#turns.run(path, async () => {
      const known = this.all.get().get(path);
      if (!known?.saved) return false;
      const { revision } = (known.theirs && replaced) ?? known.saved;
      const write = () =>
        this.#disk.write(path, text, revision).catch(async (error: unknown) => {
          const now = await this.#read(path);
          if (now && now.revision !== revision) {
            this.#change(path, { ...(this.all.get().get(path) ?? known), dirty: true, theirs: now });
            return undefined;
          }
          // Out of reach, it would be asked for in vain again and again before anybody hears of it.
          const anew = now === null ? await this.#writeAnew(path, text) : undefined;
          if (!anew) this.#notices.fail(error, idOf(path));
          return anew;
        });
      const waits = `${path} is not saved yet: its machine has not answered.`;
      const written = await (this.#disk.isFar ? this.#notices.whileSlow(idOf(path), waits, write) : write());
      if (!written) return false;
      this.#notices.dismiss(idOf(path));
      const { editor } = this.all.get().get(path) ?? {};
      // Whoever writes on while it is saved has something new to save.
      this.#change(path, { saved: written, editor, dirty: editor !== undefined && editor.sliceDoc() !== text });
      return true;
    });
  }

  /** Lets go of what is not saved. An editor that shows it takes the file's text, and one step back brings the other. */
  async giveUp(path: string): Promise<void> {
    const { editor, theirs, saved } = this.all.get().get(path) ?? {};
    const text = theirs ?? saved;
    this.#notices.dismiss(idOf(path));
    this.#change(path, editor && text ? { saved: { ...text }, editor, dirty: false } : undefined);
    await this.refresh(path);
  }

  /** A file, or all in a folder. */
  forget(gone: string): void {
    for (const path of this.all.get().keys()) if (isWithinDirectory(gone, path)) this.#unsaved.forget(path);
    this.all.update((all) => new Map([...all].filter(([path]) => !isWithinDirectory(gone, path))));
    this.shown.update((shown) => (shown !== null && isWithinDirectory(gone, shown) ? null : shown));
  }

  /** A file that was deleted meanwhile is there again. */
  async #writeAnew(path: string, text: string): Promise<ProjectTextFile | undefined> {
    const created = await this.#disk.create?.(path).catch(() => null);
    const empty = created ? await this.#read(path) : null;
    return empty ? this.#disk.write(path, text, empty.revision).catch(() => undefined) : undefined;
  }

  /** Null for what is gone or no text, undefined for what is out of reach. */
  #read(path: string): Promise<ProjectTextFile | null | undefined> {
    return this.#disk.read(path).catch(() => undefined);
  }

  #change(path: string, file: ChangedFile | undefined): void {
    const next = new Map(this.all.get());
    if (!file?.dirty) this.#unsaved.forget(path);
    if (file)
      next.set(path, {
        saved: file.saved ?? null,
        dirty: file.dirty ?? false,
        ...(file.editor && { editor: file.editor }),
        ...(file.recovered !== undefined && { recovered: file.recovered }),
        ...(file.theirs && { theirs: file.theirs }),
      });
    else next.delete(path);
    this.all.set(next);
  }
}
