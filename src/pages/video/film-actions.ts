/*
 * Turns commands of the film page into changes of the film. Each method reads the playhead or the
 * selection, refuses with a message or returns quietly where it can't act, and otherwise changes
 * the document through `FilmEdit`, which also saves it and keeps the steps back. The functions
 * that mutate get a copy of the document, so they look up clips and tracks by id in that copy and
 * not in what they read before.
 */
import type { VideoEdit, VideoEditAsset, VideoEditorSelection } from '../../lib/types/video.ts';
import { freePlace, moveVideoEditClip, videoTrackFor } from '../../lib/video/arrange-clips.ts';
import { roomForCaption } from '../../lib/video/captions.ts';
import { cutFromFilm } from '../../lib/video/cut-from-film.ts';
import {
  newVideoEditClip,
  removeVideoEditClip,
  snapEditTime,
  splitVideoEditClip,
  trimVideoEditClip,
} from '../../lib/video/edit-model.ts';
import { MAX_TIMELINE_SECONDS } from '../../lib/video/fields.ts';
import type { FilmEdit } from './film-edit.ts';

const LOCKED = 'This lies on a locked track. Unlock the track to change it.';
const AN_HOUR = 'A film holds at most an hour';

/** What the toolbar and the keys do, to what is selected or lies under the playhead. */
export class FilmActions {
  readonly #film: FilmEdit;
  readonly #fps: number;
  readonly #tell: (message: string) => void;

  /** `tell` is for what isn't done, or only in part. */
  constructor(film: FilmEdit, fps: number, tell: (message: string) => void) {
    this.#film = film;
    this.#fps = fps;
    this.#tell = tell;
  }

  /**
   * A clip that merely touches the playhead is left whole: one from 2 to 5 is split at 3, but not
   * at 2 or 5.
   */
  split(): void {
    const at = this.#film.playhead.get();
    this.#film.changeEdit((edit) => {
      // The ids are collected once before the loop, so a piece that a split adds is not visited in
      // the same go.
      for (const id of this.#clipsAt(edit, at)) splitVideoEditClip(edit, id, at, this.#fps);
    });
  }

  /** With `close`, what follows on the track moves up. */
  remove(close: boolean): void {
    const selection = this.#film.selection.get();
    if (!selection || selection.kind === 'brush') return;
    if (this.#isLocked(selection)) return this.#tell(LOCKED);
    // Uses `change` and not `changeEdit`, because captions lie beside the edit and exist without
    // one.
    this.#film.change(({ edit, captions }) => {
      if (selection.kind === 'caption') captions.splice(selection.index, 1);
      else if (edit && selection.kind === 'clip') removeVideoEditClip(edit, selection.id, close);
      else if (edit) edit.regions = edit.regions.filter(({ id }) => id !== selection.id);
    });
    // A caption is selected by its index, which after the removal would point at the one that
    // followed.
    this.#film.select(null);
  }

  /** Of the selected clip, with all that lies over it. */
  cut(): void {
    const selection = this.#film.selection.get();
    if (selection?.kind !== 'clip') return;
    if (this.#isLocked(selection)) return this.#tell(LOCKED);
    this.#film.change((document) => cutFromFilm(document, selection.id));
    this.#film.select(null);
  }

  /**
   * Cuts at the playhead what `split` would divide: the selected clip if it is crossed, or else
   * each crossed clip on an open track.
   */
  trim(edge: 'start' | 'end'): void {
    const at = this.#film.playhead.get();
    this.#film.changeEdit((edit) => {
      for (const id of this.#clipsAt(edit, at)) trimVideoEditClip(edit, id, edge, at, this.#fps);
    });
  }

  /**
   * Negative frames move the clip towards the start, where it stops at 0. At 30 frames a second, 3
   * frames move a clip from 2 to 2.1 seconds. The key names the clip, so quick presses in a row
   * are one step back.
   */
  nudge(frames: number): void {
    const selection = this.#film.selection.get();
    if (selection?.kind !== 'clip') return;
    if (this.#isLocked(selection)) return this.#tell(LOCKED);
    this.#film.changeEdit((edit) => {
      const start = edit.clips.find(({ id }) => id === selection.id)?.start ?? 0;
      moveVideoEditClip(edit, selection.id, Math.max(0, start + frames / this.#fps), this.#fps);
    }, `nudge ${selection.id}`);
  }

  /** Where there is no room for one, the last caption is shown, which takes it. */
  addCaption(): void {
    const state = this.#film.state.get();
    if (!state) return;
    const { captions, edit } = state.document;
    // Without a timeline the end comes from the manifest, and without that from the longest film
    // there can be.
    const filmEnd = edit?.duration ?? state.manifest?.duration ?? MAX_TIMELINE_SECONDS;
    const room = roomForCaption(captions, this.#film.playhead.get(), filmEnd);
    if (!room) return this.#film.select({ kind: 'caption', index: captions.length - 1 });
    // The index says where the caption goes among the others; the rest of `room` becomes part of
    // the caption itself.
    const { index, ...times } = room;
    this.#film.change((next) => {
      const trackId = next.edit && videoTrackFor(next.edit, 'caption').id;
      next.captions.splice(index, 0, { text: 'New caption', ...times, ...(trackId !== undefined && { trackId }) });
    });
    // Marks it as just added, which a plain `select` would not, so that `takeNewCaption` can
    // answer true for it once.
    this.#film.selectNewCaption(index);
  }

  /** At the playhead, or as near as there is room on the first track that fits. */
  place(asset: VideoEditAsset, at = this.#film.playhead.get(), trackId?: string): void {
    // Both are filled inside the change, which runs before `changeEdit` returns. Without a
    // timeline they stay empty, and nothing is told or selected.
    let added: string | undefined;
    let loss = '';
    this.#film.changeEdit((edit) => {
      // A file that is used in several clips is listed once.
      if (!edit.assets.some(({ id }) => id === asset.id)) edit.assets.push(asset);
      // Pictures go on a video track too.
      const kind = asset.kind === 'audio' ? 'audio' : 'video';
      const track = edit.tracks.find(({ id }) => id === trackId) ?? videoTrackFor(edit, kind);
      const clip = newVideoEditClip(asset, track.id, snapEditTime(at, this.#fps));
      // At the end of the hour nothing is left of it.
      const start = clip.duration < 1 / this.#fps ? undefined : freePlace(edit, clip, clip.start);
      if (start === undefined) {
        loss = `${AN_HOUR}, and this track has no room for ${asset.name}.`;
        return;
      }
      // An image has no end that could be lost, so it is left out of this comparison.
      if (asset.kind !== 'image' && clip.duration < asset.duration)
        loss = `${AN_HOUR}, so the end of ${asset.name} is left out.`;
      clip.start = start;
      edit.clips.push(clip);
      // The film grows to hold the clip but does not shrink: 4 seconds become 2,400 with a clip of
      // that length at 0, and stay 4 with one that ends at 3.
      edit.duration = Math.max(edit.duration, start + clip.duration);
      added = clip.id;
    });
    if (loss) this.#tell(loss);
    if (added) this.#film.select({ kind: 'clip', id: added });
  }

  /**
   * Without a timeline there are no tracks and nothing is locked. The same goes for a selection
   * that is no longer there or names no track, as undefined equals no track's id.
   */
  #isLocked(selection: Exclude<VideoEditorSelection, { kind: 'brush' }>): boolean {
    const { edit, captions = [] } = this.#film.state.get()?.document ?? {};
    if (!edit) return false;
    const selected =
      selection.kind === 'caption'
        ? captions[selection.index]
        : [...edit.clips, ...edit.regions].find(({ id }) => id === selection.id);
    return edit.tracks.some(({ id, locked }) => locked && id === selected?.trackId);
  }

  /** The selected clip, if it is there; otherwise all that the playhead crosses on open tracks. */
  #clipsAt({ clips, tracks }: VideoEdit, at: number): string[] {
    const locked = new Set(tracks.filter((track) => track.locked).map(({ id }) => id));
    const there = clips.filter(
      ({ start, duration, trackId }) => start < at && at < start + duration && !locked.has(trackId),
    );
    const selection = this.#film.selection.get();
    // Chosen from those the playhead crosses, so a selected clip that lies elsewhere or on a
    // locked track doesn't count, and the others are taken instead.
    const chosen = there.filter(({ id }) => selection?.kind === 'clip' && selection.id === id);
    return (chosen.length > 0 ? chosen : there).map(({ id }) => id);
  }
}
