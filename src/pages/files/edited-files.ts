import type { EditorState, TransactionSpec } from '@codemirror/state';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { errorText } from '../../lib/error-text.ts';
import { isWithinDirectory } from '../../lib/path-text.ts';
import type { ProjectTextFile } from '../../lib/types/project-file.ts';
import { isAnswerLost } from '../../lib/vantles/lost-answer.ts';
import { type Notices, sentenceOf } from '../state/notices.ts';
import { Patience } from '../state/patience.ts';
import { Store } from '../state/store.ts';
import type { FileDisk } from './file-disk.ts';
import { isAnotherText, joinTexts, UNKNOWN } from './joined-texts.ts';
import { lastOf, nameWithoutEnding } from './path-names.ts';
import type { UnsavedTexts } from './unsaved-texts.ts';

/** Of a file that grows while it is saved. */
const MOST_JOINS = 20;

/** Another text of the file, which somebody wrote to the disk. */
export interface OtherText extends ProjectTextFile {
  /** The same, with what was written here in passages that it leaves alone. */
  offered: string;
  /** It only has the name now of the file that was written in here, which is found there. */
  movedTo?: string;
  /** Nothing has that name now. */
  isGone?: true;
}

/** An editor that shows a file. */
interface OpenEditor {
  state: EditorState;
  dispatch(change: TransactionSpec): void;
}

export interface EditedFile {
  /** As it was read or saved last, with what has joined the text since; null for what is no text. */
  saved: ProjectTextFile | null;
  /** When a picture or a document last changed. */
  changedAt?: number;
  /** Text, cursor and history, once an editor has shown it. */
  editor?: EditorState;
  /** What the app did not live to save. */
  recovered?: string;
  dirty: boolean;
  /** What stands on the disk now, while a passage of it was also changed here. */
  theirs?: OtherText;
}

type ChangedFile = { [Key in keyof EditedFile]: EditedFile[Key] | undefined };

export type FileMap = ReadonlyMap<string, EditedFile>;

/** Of the notice that a file was not saved. */
const idOf = (path: string): string => `save ${path}`;

/** Whoever moved it has another copy now. */
const wasGone = (path: string): string => `${path} had been moved or deleted. It is there again, with your text.`;

/** The files that somebody looked at or changed here. What is not saved stays until it is, or until it is given up. */
export class EditedFiles {
  readonly all = new Store<FileMap>(new Map());
  readonly shown = new Store<string | null>(null);
  /** Changes with every letter, of which only those hear who show the text beside its editor. */
  readonly typed = new Store<EditorState | null>(null);
  /** Once all that was left unsaved stands here again. */
  readonly recovered: Promise<unknown>;
  readonly #disk: FileDisk;
  readonly #notices: Notices;
  readonly #unsaved: UnsavedTexts;
  readonly #patience = new Patience();
  readonly #looks = new SingleFlight<void>();
  readonly #writtenAt = new Map<string, number | undefined>();
  readonly #editors = new Map<string, OpenEditor>();
  /** What is read while a save is on its way would pass for somebody else's text. */
  readonly #turns = new KeyedQueue();
  /** How often what others wrote has joined a text. */
  readonly #joins = new Map<string, number>();

  constructor(disk: FileDisk, notices: Notices, unsaved: UnsavedTexts) {
    this.#disk = disk;
    this.#notices = notices;
    this.#unsaved = unsaved;
    this.recovered = unsaved
      .paths()
      .then((paths) => Promise.all(paths.map((path) => this.refresh(path))))
      .then(() => this.shown.update((shown) => shown ?? this.unsaved()[0] ?? null));
  }

  async show(path: string | null): Promise<void> {
    this.shown.set(path);
    if (path !== null) await this.refresh(path);
  }

  /**
   * What others write joins the text, and a passage that was changed here keeps its words until somebody has chosen. Whoever is in
   * the middle of a word is asked when saving.
   */
  refresh(path: string, asks = true): Promise<void> {
    return this.#turns.run(path, async () => {
      const read = await this.#read(path);
      const known = this.all.get().get(path);
      // Out of reach, it stays as it was read.
      if (read === undefined && known) return;
      const now = read ?? null;
      const changedAt = now ? undefined : await this.#disk.changedAt(path).catch(() => undefined);
      if (!known?.editor && (await this.#recover(path, now))) return;
      // It has its name again.
      if (now && known?.theirs?.isGone) this.#change(path, { ...known, theirs: undefined });
      if (known && (known.theirs ?? known.saved)?.revision === now?.revision && known.changedAt === changedAt) return;
      // Somebody may have begun to write while the disk answered.
      const { saved, editor, dirty = false } = this.all.get().get(path) ?? {};
      // An agent may be about to give the files each other's names.
      if (dirty && !asks && saved && now && isAnotherText(saved.content, now.content)) return;
      if (saved && now && (dirty ? !this.#disk.merges : editor)) await this.#join(path, saved, now, asks);
      else if (!dirty) this.#change(path, { saved: now, changedAt, dirty });
    });
  }

  /** For whoever comes back to it, which may be often before a slow machine answers once. */
  comeBack(path: string): Promise<void> {
    return this.#looks.run(`back ${path}`, () => this.refresh(path));
  }

  /** Brings back what the app did not live to save, also of a file that is gone or out of reach. */
  async #recover(path: string, now: ProjectTextFile | null): Promise<boolean> {
    const left = this.#unsaved.find(path);
    if (!left) return false;
    const { text: recovered, revision, began, modifiedAt = 0 } = left;
    const saved = { ...(now ?? { path, content: began ?? '', size: 0 }), modifiedAt, revision };
    const isSaved = recovered === now?.content;
    this.#change(path, isSaved ? { saved: now, dirty: false } : { saved, recovered, dirty: true });
    if (now && now.revision !== revision && !isSaved && !this.#disk.merges)
      await this.#join(path, { ...saved, content: began ?? UNKNOWN }, now);
    return true;
  }

  /** Brings what others made of a text into what it has become here, and answers that unless both wrote in one passage. */
  async #join(path: string, began: ProjectTextFile, now: ProjectTextFile, asks = true): Promise<string | undefined> {
    const isLost = this.all.get().get(path)?.dirty && isAnotherText(began.content, now.content);
    const movedTo = isLost ? await this.#find(path, began) : undefined;
    const { editor, recovered, dirty } = this.all.get().get(path) ?? {};
    const mine = editor?.sliceDoc() ?? recovered ?? began.content;
    // It was given up meanwhile.
    if (isLost && !dirty && mine !== began.content) return undefined;
    // Whoever numbers chapters anew gives each the name of another. New words must not end up in that one.
    if (movedTo !== undefined && mine !== began.content) {
      const theirs = { ...now, offered: now.content, movedTo };
      this.#change(path, { saved: began, editor, recovered, dirty: true, theirs });
      return undefined;
    }
    const isFoundAgain = began.content === UNKNOWN && began.revision === now.revision;
    const from = isFoundAgain ? now : began;
    // Of a text that was emptied, is half written or was cut short, nobody wants what is missing to go from here, too.
    const isCut = isLost && !isAnotherText(now.content, began.content);
    const { text, base, isWhole } = isCut
      ? { text: mine, base: from.content, isWhole: mine === now.content }
      : joinTexts(from.content, mine, now.content);
    const shown = text === mine ? { editor, recovered } : this.#write(path, text, 'join');
    if (text !== mine) this.#joins.set(path, (this.#joins.get(path) ?? 0) + 1);
    const theirs = isWhole || !asks ? undefined : { ...now, offered: joinTexts(base, now.content, text).text };
    const saved = isWhole ? now : { ...from, content: base };
    this.#change(path, { saved, ...shown, dirty: text !== now.content, theirs });
    if (text !== now.content) this.#keepUnsaved(path, saved, () => text);
    return isWhole ? text : undefined;
  }

  /** Puts another text into the editor, which changes only what differs. */
  #write(path: string, text: string, userEvent: 'join' | 'replace'): Pick<ChangedFile, 'editor' | 'recovered'> {
    const { editor } = this.all.get().get(path) ?? {};
    if (!editor) return { recovered: text };
    const change = { changes: { from: 0, to: editor.doc.length, insert: text }, userEvent };
    const open = this.#editors.get(path);
    if (!open) return { editor: editor.update(change).state };
    open.dispatch(change);
    return { editor: this.all.get().get(path)?.editor };
  }

  /** Answers what to do when the editor closes. Its text may have gone on under another name by then. */
  opened(path: string, editor: OpenEditor): () => void {
    this.#editors.set(path, editor);
    this.keep(path, editor.state);
    return () => {
      if (this.#editors.get(path) !== editor) return;
      this.keep(path, editor.state);
      this.#editors.delete(path);
    };
  }

  /**
   * Agents write while somebody reads or writes. What both wrote is asked about when saving. A machine out of reach would
   * find one question for each look, and answer them all before a save.
   */
  follow(path: string): Promise<void> {
    return this.#looks.run(path, () => this.#follow(path));
  }

  async #follow(path: string): Promise<void> {
    const known = this.all.get().get(path);
    if (known?.theirs?.isGone) return this.refresh(path, false);
    if (!known || known.theirs || !this.#patience.isDue()) return;
    const began = Date.now();
    const changedAt = await this.#disk.changedAt(path).catch(() => undefined);
    // It may just be gone.
    const failure = changedAt === undefined ? await this.#disk.read(path).then(() => '', sentenceOf) : '';
    if (failure) return this.#patience.failed(failure);
    this.#patience.succeeded(Date.now() - began);
    const rests = changedAt === this.#writtenAt.get(path);
    this.#writtenAt.set(path, changedAt);
    const shown = this.all.get().get(path)?.changedAt;
    // A picture or a document may be half written until it rests.
    if (shown === undefined ? !rests : rests && changedAt !== shown) await this.refresh(path, false);
  }

  /** Whoever shows both versions tells whether one is chosen of each passage. */
  keep(path: string, editor: EditorState, isChosen = false): void {
    const known = this.all.get().get(path);
    // An editor that closes because its file is gone leaves nothing to save.
    if (known?.saved === null) return;
    const dirty = !editor.doc.eq(editor.toText(known?.saved?.content ?? ''));
    const { theirs } = known ?? {};
    // Where another text has the name now, only the answer to that question replaces it.
    if (theirs && ((isChosen && theirs.movedTo === undefined) || theirs.offered === editor.sliceDoc()))
      return this.#choose(path, theirs, editor.sliceDoc(), editor);
    if (dirty && known?.saved) this.#keepUnsaved(path, known.saved, () => editor.sliceDoc());
    // The lists of files needn't hear of every letter.
    if (known?.dirty === dirty) known.editor = editor;
    else if (known) this.#change(path, { ...known, editor, dirty });
    this.typed.set(editor);
  }

  #choose(path: string, theirs: OtherText, text: string, editor: EditorState | undefined): void {
    const { offered: _, ...now } = theirs;
    this.#change(path, { saved: now, editor, dirty: text !== now.content });
    if (text !== now.content) this.#keepUnsaved(path, now, () => text);
  }

  #keepUnsaved(path: string, { content: began, revision, modifiedAt }: ProjectTextFile, read: () => string): void {
    this.#unsaved.keep(path, () => ({ text: read(), revision, began, modifiedAt }));
  }

  /** Files with changes that only this window has. */
  unsaved(): string[] {
    return [...this.all.get()].filter(([, { dirty }]) => dirty).map(([path]) => path);
  }

  /** What meets another text on the disk stays unsaved, and is shown with both. */
  async saveAll(): Promise<void> {
    for (const path of this.unsaved()) {
      const { editor, recovered } = this.all.get().get(path) ?? {};
      const text = editor?.sliceDoc() ?? recovered;
      if (text !== undefined) await this.save(path, text);
    }
    const left = this.unsaved();
    this.shown.update((shown) => (shown !== null && left.includes(shown) ? shown : (left[0] ?? shown)));
  }

  /** The user lets what is not saved go with the window. */
  leaveUnsaved(): void {
    for (const path of this.unsaved()) this.#unsaved.forget(path);
  }

  /** What stood under an old name, or in a folder of that name, goes on under the new one. */
  moved(from: string, to: string): void {
    const now = (path: string) => (isWithinDirectory(from, path) ? to + path.slice(from.length) : path);
    const unsaved = this.unsaved();
    const taken = new Set(unsaved.flatMap((path) => (now(path) === path ? [] : now(path))));
    for (const path of unsaved) if (now(path) === path && taken.has(path)) this.#setAside(path);
    for (const path of this.unsaved()) this.#unsaved.move(path, now(path));
    this.all.update((all) => {
      const next = new Map<string, EditedFile>();
      // A file that is gone may have had the new name. It takes the place of nothing that is not saved.
      for (const [path, file] of all) if (file.dirty || !next.get(now(path))?.dirty) next.set(now(path), file);
      return next;
    });
    this.shown.update((shown) => shown && now(shown));
  }

  /** Another unsaved text gets the name of one whose file is gone. */
  #setAside(path: string): void {
    const ending = lastOf(path).slice(nameWithoutEnding(lastOf(path)).length);
    let aside = path;
    while (this.all.get().has(aside)) aside = `${aside.slice(0, aside.length - ending.length)} (not saved)${ending}`;
    this.#editors.delete(path);
    this.#unsaved.move(path, aside);
    this.all.update((all) => new Map(Array.from(all, ([each, file]) => [each === path ? aside : each, file])));
    this.shown.update((shown) => (shown === path ? aside : shown));
  }

  /**
   * Answers whether it is saved. Should the file have changed meanwhile, both versions stand in the editor then.
   * Only the version that somebody saw there and chose to replace is written over.
   */
  save(path: string, text: string, replaced?: ProjectTextFile): Promise<boolean> {
    const save = () => this.#save(path, text, replaced);
    // Its machine may still owe an answer to what was asked before.
    const waits = `${path} is not saved yet: its machine has not answered.`;
    return this.#disk.isFar ? this.#notices.whileSlow(idOf(path), waits, save) : save();
  }

  #save(path: string, text: string, replaced?: ProjectTextFile): Promise<boolean> {
    const joins = this.#joins.get(path);
    return this.#turns.run(path, async () => {
      const known = this.all.get().get(path);
      if (!known?.saved) return false;
      const began = (known.theirs && replaced) ?? known.saved;
      // What has joined the text while this save waited for another must not go with it.
      let sent = joins === this.#joins.get(path) ? text : (known.editor?.sliceDoc() ?? known.recovered ?? text);
      let joined = 0;
      const write = (from: ProjectTextFile, isAgain = false): Promise<ProjectTextFile | undefined> =>
        this.#disk.write(path, sent, from.revision).catch(async (error: unknown) => {
          const now = await this.#read(path);
          if (now && now.revision !== from.revision) {
            const whole = await this.#join(path, from, now);
            if (whole === undefined) return undefined;
            sent = whole;
            joined += 1;
            if (joined < MOST_JOINS) return write(now);
            this.#notices.fail(new Error(`${path} is not saved: a program writes to it all the time.`), idOf(path));
            return undefined;
          }
          const reason = errorText(error);
          const isLost = isAnswerLost(reason);
          // Its machine is back, and has not heard of it.
          if (now && isLost && !isAgain) return write(from, true);
          const movedTo = now === null && !replaced ? await this.#find(path, from) : undefined;
          if (movedTo !== undefined) {
            const { editor, recovered } = this.all.get().get(path) ?? {};
            const theirs = { ...from, offered: from.content, movedTo, isGone: true } as const;
            this.#change(path, { saved: from, editor, recovered, dirty: true, theirs });
            return undefined;
          }
          // Out of reach, it would be asked for in vain again and again before anybody hears of it.
          const anew = now === null ? await this.#writeAnew(path, sent) : undefined;
          if (anew) this.#notices.add({ kind: 'info', message: wasGone(path) });
          else this.#notices.fail(isLost ? new Error(`${path} is not saved. ${reason}`) : error, idOf(path));
          return anew;
        });
      const written = await write(began);
      if (!written) return false;
      this.#notices.dismiss(idOf(path));
      const { editor } = this.all.get().get(path) ?? {};
      // Whoever writes on while it is saved has something new to save.
      const dirty = editor !== undefined && editor.sliceDoc() !== sent;
      // What others wrote may have joined it on the way. It joins the words that are new with their own save.
      if (dirty && this.#disk.merges)
        this.#change(path, { saved: { ...written, content: sent, revision: sent }, editor, dirty });
      else if (written.content !== sent) await this.#join(path, { ...written, content: sent }, written);
      else this.#change(path, { saved: written, editor, dirty });
      return true;
    });
  }

  /** Lets go of what is not saved. An editor that shows it takes the file's text, and one step back brings the other. */
  async giveUp(path: string): Promise<void> {
    const { editor, theirs, saved } = this.all.get().get(path) ?? {};
    const text = theirs ?? saved;
    this.#notices.dismiss(idOf(path));
    const shown = () => text && { saved: text, ...this.#write(path, text.content, 'replace'), dirty: false };
    this.#change(path, (editor && shown()) ?? undefined);
    await this.refresh(path);
  }

  /** Where both wrote, theirs stands; one step back brings the other. */
  takeTheirs(path: string): void {
    const { theirs } = this.all.get().get(path) ?? {};
    if (theirs) this.#choose(path, theirs, theirs.offered, this.#write(path, theirs.offered, 'replace').editor);
  }

  /** The text goes on in its file, under the name that this has now. What was not saved there waits here to follow its own. */
  async writeOn(path: string): Promise<void> {
    const { all } = this;
    const mine = all.get().get(path);
    const to = mine?.theirs?.movedTo;
    if (to === undefined) return;
    const other = all.get().get(to);
    this.#put(path, other?.dirty ? other : undefined);
    this.#put(to, mine);
    this.shown.set(to);
    await this.refresh(to);
    if (other?.dirty) await this.refresh(path);
  }

  #put(path: string, file: EditedFile | undefined): void {
    this.#editors.delete(path);
    this.#change(path, file && { ...file, theirs: undefined });
    const text = file?.editor?.sliceDoc() ?? file?.recovered;
    if (file?.saved && text !== undefined) this.#keepUnsaved(path, file.saved, () => text);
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

  async #find(path: string, text: ProjectTextFile): Promise<string | undefined> {
    return this.#disk.find?.(path, text).catch(() => undefined);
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
        ...(file.changedAt !== undefined && { changedAt: file.changedAt }),
        ...(file.editor && { editor: file.editor }),
        ...(file.recovered !== undefined && { recovered: file.recovered }),
        ...(file.theirs && { theirs: file.theirs }),
      });
    else next.delete(path);
    this.all.set(next);
  }
}
