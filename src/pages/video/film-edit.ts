import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CompositionManifest } from '../../lib/design/composition-manifest.ts';
import type {
  VideoCaptionAppearance,
  VideoEdit,
  VideoEditChange,
  VideoEditGesture,
  VideoEditorSelection,
  VideoEditPoint,
  VideoStudioDocument,
  VideoStudioState,
} from '../../lib/types/video.ts';
import { videoTrackFor } from '../../lib/video/arrange-clips.ts';
import { OUTDATED_FILM } from '../../lib/video/studio-document.ts';
import { onLeaving } from '../state/leaving.ts';
import { sentenceOf } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import type { WorkPlace } from '../studio/work-history.ts';
import { findCaption, mergeFilm } from './merge-film.ts';

const SAVE_MS = 600;
/** Whoever types without a pause is saved this often. Each time is a step of the film's history. */
const LONGEST_UNSAVED_MS = 10_000;
const MAX_STEPS = 200;
/** Changes of one thing that follow each other this soon are one step back. */
const ONE_STEP_MS = 1_000;

export interface FilmState {
  document: VideoStudioDocument;
  manifest: CompositionManifest | null;
  savedAt: number | null;
  /** Why the last change is not saved. */
  refusal: string | null;
  canUndo: boolean;
  canRedo: boolean;
}

/** One film while it is edited: every change shows at once, is saved a moment later and can be taken back. */
export class FilmEdit {
  readonly state = new Store<FilmState | null>(null);
  readonly failure = new Store<string | null>(null);
  readonly selection = new Store<VideoEditorSelection | null>(null);
  /** Of a caption that was just added. */
  #unwritten: VideoEditorSelection | null = null;
  /** In seconds. */
  readonly playhead = new Store(0);
  /** Where on the picture a menu was asked for, in fractions of it. */
  readonly menuAt = new Store<VideoEditPoint | null>(null);
  readonly #api: PageApi;
  readonly #at: readonly [projectId: string, threadId: string, directory: string];
  readonly #tellOfLoss: (sentence: string) => void;
  #revision = '';
  /** What that revision says. */
  #saved: VideoStudioDocument | undefined;
  #past: VideoStudioDocument[] = [];
  #future: VideoStudioDocument[] = [];
  #lastChange = { key: '', at: 0 };
  #timer: ReturnType<typeof setTimeout> | undefined;
  #saving: Promise<void> | undefined;
  #isDirty = false;
  /** Since when something is not saved. */
  #dirtySince = 0;
  /** Something may have changed the film while a change of the user's was on its way. */
  #readsAgain = false;
  /** What was asked for before the last answer may be older than it. */
  #answers = 0;
  #isShowing = false;
  #showAgain = false;
  #isClosed = false;

  /** `tellOfLoss` is called when a change is refused after the editor was closed, as one that an import has made. */
  constructor(api: PageApi, { projectId, threadId, directory }: WorkPlace, tellOfLoss: (sentence: string) => void) {
    this.#api = api;
    this.#tellOfLoss = tellOfLoss;
    this.#at = [projectId, threadId, directory];
  }

  /** Follows the film until the answer is called. */
  open(): () => void {
    this.#isClosed = false;
    const isThis = (projectId: string, directory: string): boolean =>
      projectId === this.#at[0] && directory === this.#at[2];
    const lookAgain = (): void => {
      if (this.#isDirty || this.#saving) this.#readsAgain = true;
      else void this.read();
    };
    const stops = [
      this.#api.on('video:gesture', (projectId, threadId, directory, gesture) => {
        if (threadId === this.#at[1] && isThis(projectId, directory)) this.#takeGesture(gesture);
      }),
      this.#api.on('design:historyChanged', (projectId) => {
        if (projectId === this.#at[0]) lookAgain();
      }),
      // Agents also write a film's files themselves.
      this.#api.on('design:filesChanged', lookAgain),
      // What was refused is tried once more, as the disk may have room by now.
      onLeaving(this.#api, () => this.saveAgain()),
    ];
    void this.read();
    return () => {
      this.#isClosed = true;
      for (const stop of stops) stop();
      // The same here, and its loss is told.
      void this.saveAgain().then(async () => {
        if (this.#isClosed) await this.#api.invoke('video:stopEditing', ...this.#at).catch(() => undefined);
      });
    };
  }

  /** Takes what is saved, in place of what is not. */
  async read(): Promise<void> {
    const asked = (this.#answers += 1);
    try {
      const next = await this.#api.invoke('video:studio', ...this.#at);
      if (asked !== this.#answers) return;
      if (!this.#isRefused() && (this.#isDirty || this.#saving)) {
        this.#readsAgain = true;
        return;
      }
      if (next.revision === this.#revision && !this.#isDirty) return;
      this.#isDirty = false;
      this.#take(next);
      this.show();
    } catch (error) {
      const refusal = sentenceOf(error);
      this.failure.set(refusal);
      if (this.#isRefused()) this.state.update((now) => now && { ...now, refusal });
    }
  }

  #isRefused(): boolean {
    return typeof this.state.get()?.refusal === 'string';
  }

  /** Saves what was refused once more. */
  async saveAgain(): Promise<void> {
    this.state.update((now) => now && { ...now, refusal: null });
    await this.save();
  }

  async enable(): Promise<void> {
    // The timeline is made of what is saved.
    await this.save();
    if (this.#isRefused()) return;
    this.#take(await this.#api.invoke('video:editorEnable', ...this.#at));
    this.show();
  }

  /** `key` names what is changed, so that a drag is one step. */
  change(mutate: (document: VideoStudioDocument) => void, key = ''): void {
    const state = this.state.get();
    if (!state) return;
    const next = structuredClone(state.document);
    mutate(next);
    if (JSON.stringify(next) === JSON.stringify(state.document)) return;
    const now = Date.now();
    const isSameStep = key !== '' && key === this.#lastChange.key && now - this.#lastChange.at < ONE_STEP_MS;
    this.#lastChange = { key, at: now };
    if (!isSameStep) this.#past = [...this.#past.slice(1 - MAX_STEPS), state.document];
    this.#future = [];
    this.#put(next);
  }

  changeEdit(mutate: (edit: VideoEdit) => void, key?: string): void {
    this.change(({ edit }) => edit && mutate(edit), key);
  }

  /** The user has looked at what was changed in that time, which is no step to take back. */
  markReviewed({ start, end }: Pick<VideoEditChange, 'start' | 'end'>): void {
    const document = structuredClone(this.state.get()?.document);
    const waiting = document?.edit?.changes.filter(
      (change) => !change.reviewed && change.start < end && change.end > start,
    );
    if (!document || !waiting?.length) return;
    for (const change of waiting) change.reviewed = true;
    this.#put(document);
  }

  undo(): void {
    this.#step(this.#past, this.#future);
  }

  redo(): void {
    this.#step(this.#future, this.#past);
  }

  select(selection: VideoEditorSelection | null): void {
    this.selection.set(selection);
    this.show();
  }

  /** Its words come next. */
  selectNewCaption(index: number): void {
    this.#unwritten = { kind: 'caption', index };
    this.select(this.#unwritten);
  }

  /** Whether the caption that is selected was just added; true once. */
  takeNewCaption(): boolean {
    const isNew = this.#unwritten !== null && this.#unwritten === this.selection.get();
    this.#unwritten = null;
    return isNew;
  }

  /** Shows what is not saved yet on the picture. Only the newest state matters. */
  show(): void {
    const state = this.state.get();
    if (!state?.document.edit || this.#isClosed) return;
    this.#showAgain = true;
    if (this.#isShowing) return;
    this.#isShowing = true;
    void (async () => {
      while (this.#showAgain && !this.#isClosed) {
        this.#showAgain = false;
        const { document } = this.state.get() ?? state;
        // What can't be shown can't be saved either, which tells why.
        await this.#api.invoke('video:preview', ...this.#at, document, this.selection.get()).catch(() => undefined);
      }
      this.#isShowing = false;
    })();
  }

  #put(document: VideoStudioDocument): void {
    const state = this.state.get();
    if (!state) return;
    const now = Date.now();
    if (!this.#isDirty) this.#dirtySince = now;
    this.#isDirty = true;
    this.state.set({ ...state, document, ...this.#steps() });
    this.show();
    clearTimeout(this.#timer);
    const wait = Math.min(SAVE_MS, this.#dirtySince + LONGEST_UNSAVED_MS - now);
    this.#timer = setTimeout(() => void this.save(), wait);
  }

  #step(from: VideoStudioDocument[], to: VideoStudioDocument[]): void {
    const state = this.state.get();
    const wanted = from.pop();
    if (!state || !wanted) return;
    to.push(state.document);
    this.#lastChange = { key: '', at: 0 };
    // What was changed when, and what was looked at, is no part of the film.
    const changes = state.document.edit?.changes;
    this.#put(wanted.edit && changes ? { ...wanted, edit: { ...wanted.edit, changes } } : wanted);
  }

  #steps(): Pick<FilmState, 'canUndo' | 'canRedo'> {
    return { canUndo: this.#past.length > 0, canRedo: this.#future.length > 0 };
  }

  /** Settles once everything is saved, or refused. */
  async save(): Promise<void> {
    clearTimeout(this.#timer);
    // Another save may begin as soon as one has ended.
    while (this.#saving) await this.#saving;
    const state = this.state.get();
    if (!state || !this.#isDirty || state.refusal !== null) return;
    this.#saving = this.#store(state)
      .catch((error: unknown) => {
        const refusal = sentenceOf(error);
        this.#isDirty = true;
        this.state.update((now) => now && { ...now, refusal });
        if (this.#isClosed) this.#tellOfLoss(`The last change to ${this.#at[2]} is not saved. ${refusal}`);
      })
      .finally(() => {
        this.#saving = undefined;
        if (!this.#readsAgain || this.#isDirty || this.#isClosed) return;
        this.#readsAgain = false;
        void this.read();
      });
    await this.#saving;
  }

  async #store(state: FilmState): Promise<void> {
    const { document } = state;
    this.#isDirty = false;
    let saved: VideoStudioState;
    try {
      saved = await this.#api.invoke('video:save', ...this.#at, document, this.#revision);
    } catch (error) {
      if (sentenceOf(error) !== OUTDATED_FILM) throw error;
      const theirs = await this.#api.invoke('video:studio', ...this.#at);
      const mine = (this.state.get() ?? state).document;
      this.#take(theirs, mergeFilm(this.#saved ?? mine, mine, theirs.document));
      this.show();
      await this.#store(this.state.get() ?? state);
      return;
    }
    this.#revision = saved.revision;
    this.#saved = saved.document;
    this.#answers += 1;
    const now = this.state.get() ?? state;
    // The user may have gone on meanwhile; only what the save itself has noted is new.
    const isCurrent = now.document === document;
    const changes = saved.document.edit?.changes;
    const edit = now.document.edit && changes ? { edit: { ...now.document.edit, changes } } : {};
    this.state.set({
      ...now,
      document: isCurrent ? saved.document : { ...now.document, ...edit },
      manifest: saved.manifest,
      savedAt: Date.now(),
    });
  }

  /** What is saved, and what the user has changed of it. */
  #take({ document: saved, manifest, revision }: VideoStudioState, document = saved): void {
    const selection = this.selection.get();
    const caption = selection?.kind === 'caption' && this.state.get()?.document.captions[selection.index];
    // Others may have put some before it.
    const found = caption && findCaption(document.captions, caption);
    if (caption) this.selection.set(found ? { kind: 'caption', index: document.captions.indexOf(found) } : null);
    this.#revision = revision;
    this.#saved = saved;
    this.#answers += 1;
    this.#lastChange = { key: '', at: 0 };
    this.#past = document === saved ? [] : [saved];
    this.#future = [];
    this.failure.set(null);
    this.state.set({ document, manifest, savedAt: null, refusal: null, ...this.#steps() });
  }

  #takeGesture({ selection, rect, kind, captionAppearance, stroke, brushSize, point }: VideoEditGesture): void {
    if (kind === 'paint' && selection.kind === 'region' && stroke && brushSize !== undefined) {
      this.selection.set(selection);
      this.#cover({ id: selection.id, ...rect, stroke, brushSize });
      return;
    }
    this.selection.set(selection);
    if (kind === 'context' && point) this.menuAt.set(point);
    if (kind !== undefined) return;
    this.change((document) => {
      const { edit, captions } = document;
      if (selection.kind === 'caption') {
        const caption = captions[selection.index];
        if (caption && captionAppearance) caption.appearance = captionAppearance;
      } else if (selection.kind === 'clip') {
        const clip = edit?.clips.find(({ id }) => id === selection.id);
        if (clip) clip.rect = rect;
      } else Object.assign(edit?.regions.find(({ id }) => id === selection.id) ?? {}, rect);
    });
  }

  #cover(
    region: Pick<VideoEdit['regions'][number], 'id' | 'x' | 'y' | 'width' | 'height'> &
      Partial<VideoEdit['regions'][number]>,
  ): void {
    this.changeEdit((edit) => {
      const start = Math.min(this.playhead.get(), Math.max(0, edit.duration - 0.1));
      edit.regions.push({
        kind: 'cover',
        amount: 100,
        color: '#000000',
        start,
        duration: Math.min(3, edit.duration - start),
        trackId: videoTrackFor(edit, 'overlay').id,
        ...region,
      });
    });
  }

  /** Hides the middle of the picture from the playhead on; the user then moves it. */
  coverArea(): void {
    const id = crypto.randomUUID();
    this.#cover({ id, x: 0.35, y: 0.35, width: 0.3, height: 0.3 });
    this.select({ kind: 'region', id });
  }

  setCaptionAppearance(appearance: Partial<VideoCaptionAppearance>, all: VideoCaptionAppearance): void {
    this.change((document) => {
      document.captionAppearance = { ...all, ...appearance };
    }, 'caption look');
  }
}
