/*
 * Draws one moment of an edit onto a canvas and, while a preview transport plays, keeps the clips'
 * media elements running beside it. A render call picks the clips due at that second, gets their
 * elements from the cache, puts each at its source time, then paints background, clips and regions
 * before the overlay follows. Elements and grade filters outlive a call, and both are aged by the
 * cache's pass number. The set of wanted keys is rebuilt in each call, and it decides which
 * elements may go on playing.
 */
import type {
  VideoCaptionAppearance,
  VideoEdit,
  VideoEditAsset,
  VideoEditClip,
  VideoEditorSelection,
  VideoEditRect,
  VideoStudioDocument,
} from '../../../../lib/types/video.ts';
import { ClipSound } from './clip-sound.ts';
import { isAt, isSeen, sourceSecond, trackOf, withinEdit } from './clip-time.ts';
import { EditOverlay } from './edit-overlay.ts';
import { drawClip, drawRegion, onFrame } from './edit-picture.ts';
import { GradeFilters } from './grade-filters.ts';
import { MediaCache } from './media-cache.ts';
import { PLAYBACK_SEEK_TOLERANCE, seekMedia, sourceUrl } from './media.ts';
import { previewTransport, type Transport } from './transport.ts';

/** What begins this soon is loaded while the film plays. */
const AHEAD_SECONDS = 1.5;

export interface RendererHooks {
  /** Where a caption is, in fractions of the frame. */
  captionBounds(index: number, width: number, height: number): VideoEditRect | null;
  captionAppearance(index: number): VideoCaptionAppearance | null;
}

/**
 * A clip together with its asset, so later steps need not look the asset up or handle its absence.
 */
interface Shown {
  clip: VideoEditClip;
  asset: VideoEditAsset;
}

/** Draws and plays an editable timeline, and lets the user take hold of what it shows. */
export function createVideoEditRenderer(hooks: RendererHooks) {
  const sound = new ClipSound();
  // The cache reports each audio or video element it gives up, so that the sound side can drop
  // what it holds for it.
  const cache = new MediaCache((element) => sound.release(element));
  const grades = new GradeFilters();
  const scratch = document.createElement('canvas');
  const overlay = new EditOverlay(hooks);

  // The callbacks run without a pause up to their first await, so every visible clip is in the
  // wanted set by the time this returns its promise. One failed load or seek rejects the whole,
  // and with it the render.
  const picturesAt = async (edit: VideoEdit, shown: readonly Shown[], seconds: number, transport?: Transport) =>
    Promise.all(
      shown
        .filter(({ clip, asset }) => isSeen(edit, clip, asset.kind))
        .map(async ({ clip, asset }) => {
          cache.wanted.add(clip.id);
          const source = sourceUrl(asset.source);
          if (asset.kind === 'image') return { clip, picture: await cache.load(clip.id, source, 'image') };
          const picture = await cache.load(clip.id, source, 'video');
          await follow(picture, clip, seconds, transport);
          return { clip, picture };
        }),
    );

  const playSound = async (edit: VideoEdit, { clip, asset }: Shown, seconds: number, transport: Transport) => {
    const track = trackOf(edit, clip.trackId);
    // Returning before the key is marked as wanted also silences a sound already playing: when a
    // track is muted midway, pauseUnwanted finds its element unwanted and pauses it.
    if (!asset.hasAudio || track?.muted === true || clip.volume === 0) return;
    // The picture's own element is silent: only another one can go through the filters.
    const key = `${clip.id} sound`;
    cache.wanted.add(key);
    const element = await cache.load(key, sourceUrl(asset.source), 'audio');
    sound.settings(element, clip, track?.volume ?? 1, seconds);
    await follow(element, clip, seconds, transport);
  };

  // Takes clips that begin strictly between now and 1.5 seconds on: at second 10, one starting at
  // 11.4 is loaded and one at 11.5 is not yet. A paused video is also moved to its first source
  // second, so that little seeking is left when its turn comes.
  const loadAhead = (edit: VideoEdit, seconds: number): void => {
    for (const { clip, asset } of shownClips(
      edit,
      (each) => each.start > seconds && each.start < seconds + AHEAD_SECONDS,
    )) {
      if (!isSeen(edit, clip, asset.kind)) continue;
      cache.wanted.add(clip.id);
      const source = sourceUrl(asset.source);
      // Whoever draws it hears of a failure.
      if (asset.kind === 'image') cache.load(clip.id, source, 'image').catch(() => {});
      else
        cache
          .load(clip.id, source, 'video')
          .then((element) => (element.paused ? seekMedia(element, clip.sourceStart) : undefined))
          .catch(() => {});
    }
  };

  return {
    /** `below` draws the page's own picture, once all media are ready. */
    async render(
      studio: VideoStudioDocument,
      canvas: HTMLCanvasElement,
      wanted: number,
      below?: () => unknown,
    ): Promise<void> {
      const { edit } = studio;
      if (!edit) return;
      const seconds = withinEdit(edit, wanted);
      const transport = previewTransport();
      // A paused transport counts as none, so elements are then paused and placed exactly.
      const playing = transport?.playing === true ? transport : undefined;
      // Must rise before anything is loaded, since the cache and the grade filters stamp what they
      // use with it and evict the lowest stamp first.
      cache.pass += 1;
      cache.wanted.clear();
      const shown = shownClips(edit, (clip) => isAt(clip, seconds));
      // Started but not awaited here: this already marks the wanted pictures, while loading and
      // seeking go on during the steps below.
      const pictures = picturesAt(edit, shown, seconds, playing);
      if (playing) {
        // A sound that can't be had leaves the picture.
        for (const each of shown) playSound(edit, each, seconds, playing).catch(() => {});
        loadAhead(edit, seconds);
      }
      // Has to follow all marking, or clips still due would be paused. It comes before the wait,
      // so that elements of past clips don't run on while new media load.
      cache.pauseUnwanted();
      const ready = await pictures;

      if (edit.background === 'composition') await below?.();
      onFrame(canvas, (context) => {
        if (edit.background === 'black') {
          context.fillStyle = '#000000';
          context.fillRect(0, 0, canvas.width, canvas.height);
        }
        // The first track is on top.
        for (const { id } of edit.tracks.toReversed())
          for (const { clip, picture } of ready)
            if (clip.trackId === id)
              drawClip(context, picture, clip, seconds, grades.temperatureFilter(clip, cache.pass));
        // Regions come after all clips, so they lie over every track whatever their own track's
        // place. A region whose track is not found is still drawn.
        for (const region of edit.regions)
          if (isAt(region, seconds) && trackOf(edit, region.trackId)?.hidden !== true)
            drawRegion(context, region, scratch);
      });
      overlay.follow(studio, canvas, seconds);
    },
    get editing(): boolean {
      return overlay.editing;
    },
    setSelection: (selection: VideoEditorSelection | null) => overlay.setSelection(selection),
    takeGesture: () => overlay.takeGesture(),
    stopEditing: () => overlay.stopEditing(),
    // Clearing the cache releases its elements through the sound, so the sound is closed last.
    dispose(): void {
      overlay.stopEditing();
      cache.clear();
      grades.clear();
      sound.close();
    },
  };
}

/**
 * Keeps the order of the edit's clips, and leaves out a clip whose asset is not in the edit.
 */
function shownClips(edit: VideoEdit, isWanted: (clip: VideoEditClip) => boolean): Shown[] {
  return edit.clips.filter(isWanted).flatMap((clip) => {
    const asset = edit.assets.find(({ id }) => id === clip.assetId);
    return asset ? [{ clip, asset }] : [];
  });
}

/** Stands at the second, or plays along from there. */
async function follow(
  element: HTMLMediaElement,
  clip: VideoEditClip,
  seconds: number,
  transport: Transport | undefined,
): Promise<void> {
  const target = sourceSecond(clip, seconds);
  // Pausing comes first because seekMedia reads the paused state: it then allows only 0.001
  // seconds of difference and waits for a video's new frame.
  if (!transport) {
    if (!element.paused) element.pause();
    return seekMedia(element, target);
  }
  // Kept within the rates that browsers such as Chromium accept, beyond which setting it throws. A
  // clip at speed 4 under a transport rate of 8 would ask for 32 and gets 16.
  element.playbackRate = Math.min(16, Math.max(0.0625, clip.speed * transport.state().rate));
  if (element.paused) {
    await seekMedia(element, target);
    // The transport leaves the time of such elements to this renderer.
    element.dataset['tdlClip'] = clip.id;
    // A refusal to play leaves the picture.
    if (transport.playing) element.play().catch(() => {});
  } else if (!element.seeking && Math.abs(element.currentTime - target) > PLAYBACK_SEEK_TOLERANCE)
    element.currentTime = target;
}
