/*
 * Draws a film's edit as rows on one time axis and turns pointer work on them into changes of that
 * edit. Times are in seconds and are multiplied by the scale to get pixels; pointer distances are
 * divided by it to get back. A press on a piece records where the drag began, and later moves
 * report a wanted time, which is snapped and then written through the film's change calls. The
 * chosen piece is kept in the film's store, which clips, captions and regions compare themselves
 * with.
 */
import { Eye, EyeOff, Lock, LockOpen, Volume2, VolumeX } from 'lucide-react';
import { useRef, type CSSProperties, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react';
import type {
  VideoEdit,
  VideoEditChange,
  VideoEditClip,
  VideoEditTrack,
  VideoStudioDocument,
} from '../../lib/types/video.ts';
import { moveVideoEditClip } from '../../lib/video/arrange-clips.ts';
import { SHORTEST_DRAGGED, timeVideoCaption } from '../../lib/video/captions.ts';
import { snapEditTime, trimVideoEditClip } from '../../lib/video/edit-model.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { keyOfWork, type WorkPlace } from '../studio/work-history.ts';
import { clock } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import type { FilmActions } from './film-actions.ts';
import type { FilmEdit } from './film-edit.ts';
import { DRAGGED_ASSET } from './film-pane.tsx';
import { filmTime } from './film-time.ts';

/** In pixels: what is moved this near to an edge or to the playhead snaps to it. */
const SNAP = 7;
const MIN_MARK_WIDTH = 64;
/**
 * In seconds and ascending, because the search takes the first step that is wide enough.
 */
const MARK_STEPS = [0.1, 0.5, 1, 2, 5, 10, 30, 60, 300];
const THUMB_WIDTH = 72;
const MAX_THUMBS = 12;

interface Props {
  place: WorkPlace;
  film: FilmEdit;
  document: VideoStudioDocument;
  edit: VideoEdit;
  fps: number;
  actions: FilmActions;
  /** Pixels of a second. */
  scale: number;
  playhead: number;
  onSeek: (seconds: number) => void;
}

/**
 * The floor of 2 pixels keeps a very short piece visible: 0.05 s at 20 pixels a second would be 1
 * pixel wide.
 */
const at = (start: number, duration: number, scale: number): CSSProperties => ({
  left: start * scale,
  width: Math.max(2, duration * scale),
});

/** Every track in its row, the first on top, as on the picture. */
export function Timeline(props: Props) {
  const { film, edit, scale, playhead, onSeek } = props;
  const scrub = useRef(false);
  // The captured pointer may run past either end of the lane, so the result is held between 0 and
  // the film's duration.
  const secondAt = ({ clientX, currentTarget }: PointerEvent<HTMLElement>): number =>
    Math.min(edit.duration, Math.max(0, (clientX - currentTarget.getBoundingClientRect().left) / scale));
  // At 20 pixels a second the steps give 2, 10, 20, 40 and then 100 pixels, so marks come every 5
  // s. When no step in the list is wide enough, they come every 600 s.
  const step = MARK_STEPS.find((each) => each * scale >= MIN_MARK_WIDTH) ?? 600;
  const marks = Array.from({ length: Math.floor(edit.duration / step) + 1 }, (_, index) => index * step);
  const width = edit.duration * scale + 80;
  return (
    <div className="film-tracks" role="group" aria-label="Timeline">
      <div className="film-track film-ruler">
        <span className="film-track-head" />
        <div
          className="film-lane"
          style={{ width }}
          role="slider"
          tabIndex={0}
          aria-label="Playhead"
          aria-valuemin={0}
          aria-valuemax={edit.duration}
          aria-valuenow={playhead}
          aria-valuetext={filmTime(playhead)}
          onPointerDown={(event) => {
            scrub.current = true;
            event.currentTarget.setPointerCapture(event.pointerId);
            onSeek(secondAt(event));
          }}
          onPointerMove={(event) => scrub.current && onSeek(secondAt(event))}
          onPointerUp={() => {
            scrub.current = false;
          }}
        >
          {marks.map((second) => (
            <span key={second} className="film-mark" style={{ left: second * scale }}>
              {step < 1 ? filmTime(second) : clock(second * 1_000)}
            </span>
          ))}
          <i className="film-playhead" style={{ left: playhead * scale }} />
        </div>
      </div>
      {edit.changes.length > 0 && (
        <div className="film-track film-changes">
          <span className="film-track-head">Changes</span>
          <div className="film-lane" style={{ width }}>
            {latestChanges(edit.changes).map((change) => (
              <button
                key={change.id}
                type="button"
                className="film-change cut"
                data-new={!change.reviewed || undefined}
                style={at(change.start, change.end - change.start, scale)}
                onClick={() => {
                  onSeek(change.start);
                  film.markReviewed(change);
                }}
              >
                {change.label}
                {!change.reviewed && ', not looked at yet'}
              </button>
            ))}
          </div>
        </div>
      )}
      {edit.tracks.map((track) => (
        <Track key={track.id} {...props} track={track} width={width} />
      ))}
    </div>
  );
}

/** The agent's that wait to be looked at, and the last of the user's own. */
function latestChanges(changes: readonly VideoEditChange[]): VideoEditChange[] {
  // The user's last change comes first, reviewed or not; without one, just the waiting ones
  // remain.
  const waiting = changes.filter(({ reviewed }) => !reviewed);
  const own = changes.findLast(({ author }) => author === 'user');
  return own ? [own, ...waiting] : waiting;
}

function Track({ track, width, ...props }: Props & { track: VideoEditTrack; width: number }) {
  const { film, document, edit, fps, scale, playhead, actions } = props;
  const selection = useStore(film.selection);
  const { id, kind, name, locked, muted, hidden } = track;
  // Looks the track up by id in the edit being changed. If it is gone, the assignment lands on a
  // throwaway object and nothing changes.
  const set = (change: Partial<VideoEditTrack>): void =>
    film.changeEdit(({ tracks }) => void Object.assign(tracks.find((each) => each.id === id) ?? {}, change));
  const toggle = (label: string, isOn: boolean, icon: ReactNode, change: Partial<VideoEditTrack>) => (
    <button
      type="button"
      className="icon small"
      aria-label={`${label}: ${name}`}
      title={label}
      aria-pressed={isOn}
      onClick={() => set(change)}
    >
      {icon}
    </button>
  );
  const isSound = kind === 'audio';
  // A region that names no track falls to a single fallback row, so it is not repeated in the
  // others.
  const regions = edit.regions.filter(({ trackId }) => (trackId ?? firstOverlay(edit)) === id);
  return (
    <div className="film-track" data-kind={kind} data-off={hidden || undefined}>
      <span className="film-track-head">
        <span className="cut">{name}</span>
        {isSound
          ? toggle('Mute', muted, muted ? <VolumeX className="i" /> : <Volume2 className="i" />, { muted: !muted })
          : toggle('Hide', hidden, hidden ? <EyeOff className="i" /> : <Eye className="i" />, { hidden: !hidden })}
        {toggle('Lock', locked, locked ? <Lock className="i" /> : <LockOpen className="i" />, { locked: !locked })}
      </span>
      <div
        className="film-lane"
        data-track={id}
        style={{ width }}
        onDragOver={(event) => event.dataTransfer.types.includes(DRAGGED_ASSET) && event.preventDefault()}
        onDrop={(event) => {
          // During dragover the browser tells the types but not the data, so the asset's fit can
          // only be checked here: audio goes on audio tracks, other kinds elsewhere, and a locked
          // or caption track takes none.
          const asset = edit.assets.find((each) => each.id === event.dataTransfer.getData(DRAGGED_ASSET));
          if (!asset || locked || (asset.kind === 'audio') !== isSound || kind === 'caption') return;
          event.preventDefault();
          const left = event.currentTarget.getBoundingClientRect().left;
          actions.place(asset, Math.max(0, (event.clientX - left) / scale), id);
        }}
      >
        {edit.clips
          .filter(({ trackId }) => trackId === id)
          .map((clip) => (
            <Clip
              key={clip.id}
              {...props}
              clip={clip}
              isLocked={locked}
              isChosen={selection?.kind === 'clip' && selection.id === clip.id}
            />
          ))}
        {kind === 'caption' &&
          document.captions.map(({ text, start, end }, index) => (
            <Piece
              key={index}
              name={text}
              start={start}
              duration={end - start}
              scale={scale}
              isLocked={locked}
              isChosen={selection?.kind === 'caption' && selection.index === index}
              onChoose={() => film.select({ kind: 'caption', index })}
              onDrag={(part, wanted, key) =>
                film.change(({ captions }) => timeVideoCaption(captions, index, part, snapEditTime(wanted, fps)), key)
              }
            />
          ))}
        {regions.map((region) => (
          <Piece
            key={region.id}
            name={region.kind === 'blur' ? 'Blurred area' : 'Covered area'}
            start={region.start}
            duration={region.duration}
            scale={scale}
            isLocked={locked}
            isChosen={selection?.kind === 'region' && selection.id === region.id}
            onChoose={() => film.select({ kind: 'region', id: region.id })}
            onDrag={(part, wanted, key) =>
              film.changeEdit((next) => timeRegion(next, region.id, part, snapEditTime(wanted, fps)), key)
            }
          />
        ))}
        <i className="film-playhead" style={{ left: playhead * scale }} />
      </div>
    </div>
  );
}

const firstOverlay = ({ tracks }: VideoEdit): string | undefined =>
  (tracks.find(({ kind }) => kind === 'overlay') ?? tracks[0])?.id;

/**
 * Changes the region in place. In a film of 10 s with a region from 2 to 5, moving it whole to 9
 * stops at 7, so its 3 s still fit, and pulling its end to 12 stops at 10, which makes it 8 s
 * long.
 */
function timeRegion({ regions, duration }: VideoEdit, id: string, part: Part, wanted: number): void {
  const region = regions.find((each) => each.id === id);
  if (!region) return;
  const end = region.start + region.duration;
  if (part === 'all') region.start = Math.max(0, Math.min(wanted, duration - region.duration));
  else if (part === 'end') region.duration = Math.max(SHORTEST_DRAGGED, Math.min(wanted, duration) - region.start);
  else {
    // Pulling the start must leave the end where it was, so the end is worked out before the start
    // is overwritten, and the new duration follows from it.
    region.start = Math.max(0, Math.min(wanted, end - SHORTEST_DRAGGED));
    region.duration = end - region.start;
  }
}

type Part = 'start' | 'end' | 'all';

interface Grip {
  pointer: number;
  part: Part;
  from: number;
  key: string;
}

/** Tells where the pointer takes a piece, or one of its ends. All of one drag has the same key. */
function useGrip(
  { start, duration, scale, isLocked }: { start: number; duration: number; scale: number; isLocked: boolean },
  onChoose: () => void,
  onDrag: (part: Part, wanted: number, key: string, event: PointerEvent<HTMLElement>) => void,
) {
  // A ref outlives the renders that come during a drag. Null means that nothing is held, so moves
  // without a press do nothing.
  const grip = useRef<Grip | null>(null);
  const release = (): void => {
    grip.current = null;
  };
  return {
    onPointerDown(event: PointerEvent<HTMLElement>): void {
      if (event.button !== 0) return;
      onChoose();
      // A locked piece can still be chosen, but gets no grip.
      if (isLocked) return;
      // Read at the press, while the target is still the handle under the pointer: after the
      // capture, events are aimed at the button itself.
      const edge = event.target instanceof HTMLElement ? event.target.dataset['edge'] : undefined;
      event.currentTarget.setPointerCapture(event.pointerId);
      grip.current = {
        pointer: event.clientX,
        part: edge === 'start' || edge === 'end' ? edge : 'all',
        from: edge === 'end' ? start + duration : start,
        key: `drag ${crypto.randomUUID()}`,
      };
    },
    onPointerMove(event: PointerEvent<HTMLElement>): void {
      const held = grip.current;
      // Counts from the press, not from the last move, so snapping adds no drift. A piece at 4 s,
      // pressed at x 200 and now held at x 260, is wanted at 7 s if a second has 20 pixels.
      if (held) onDrag(held.part, held.from + (event.clientX - held.pointer) / scale, held.key, event);
    },
    onPointerUp: release,
    onPointerCancel: release,
  };
}

interface PieceProps {
  name: string;
  start: number;
  duration: number;
  scale: number;
  isLocked: boolean;
  isChosen: boolean;
  onChoose: () => void;
  /**
   * The wanted time is the new end when the part is 'end' and otherwise the new start, neither
   * snapped nor limited yet.
   */
  onDrag: (part: Part, wanted: number, key: string) => void;
}

/** A caption or a covered area. */
function Piece({ name, isChosen, onChoose, onDrag, ...place }: PieceProps) {
  const grip = useGrip(place, onChoose, onDrag);
  return (
    <button
      type="button"
      className="film-piece cut"
      aria-pressed={isChosen}
      style={at(place.start, place.duration, place.scale)}
      onClick={onChoose}
      onKeyDown={stopButtonKeys}
      {...grip}
    >
      {name}
      <i data-edge="start" />
      <i data-edge="end" />
    </button>
  );
}

function Clip({
  place,
  film,
  document,
  edit,
  fps,
  scale,
  playhead,
  clip,
  isLocked,
  isChosen,
}: Props & { clip: VideoEditClip; isLocked: boolean; isChosen: boolean }) {
  const asset = edit.assets.find(({ id }) => id === clip.assetId);
  const isHeardOnly =
    asset?.kind === 'audio' || edit.tracks.some((each) => each.id === clip.trackId && each.kind === 'audio');
  const { id, start, duration, speed } = clip;
  const snap = (seconds: number): number => {
    // The clip's own edges are left out, or it would stick to where it already is. Clips on other
    // tracks count too, so cuts can be lined up across rows.
    const edges = edit.clips.flatMap((each) => (each.id === id ? [] : [each.start, each.start + each.duration]));
    // At 20 pixels a second, SNAP reaches 0.35 s: 4.8 is drawn to an edge at 5, while 4.6 stays.
    // Of several in reach the nearest wins.
    const near = [0, playhead, ...edges]
      .filter((edge) => Math.abs(edge - seconds) * scale <= SNAP)
      .toSorted((one, other) => Math.abs(one - seconds) - Math.abs(other - seconds));
    return near[0] ?? seconds;
  };
  const drag = (part: Part, wanted: number, key: string, event: PointerEvent<HTMLElement>): void => {
    // The capture makes the clip the event's target wherever the pointer goes, so the lane is
    // found by position instead. The prop called document hides the page's own, hence globalThis.
    // With no lane under the pointer, the track stays undefined.
    const lane = globalThis.document
      .elementsFromPoint(event.clientX, event.clientY)
      .find((element) => element instanceof HTMLElement && element.dataset['track']);
    const trackId = lane instanceof HTMLElement ? lane.dataset['track'] : undefined;
    film.changeEdit((next) => {
      if (part !== 'all') return trimVideoEditClip(next, id, part, snap(wanted), fps);
      // The end counts only if snapping leaves the start unmoved. For a clip of 3 s wanted at 4,
      // with the only near edge at 7.2, the end is drawn from 7 to 7.2, so the clip starts at 4.2.
      const end = snap(wanted + duration);
      const target = snap(wanted) === wanted && end !== wanted + duration ? end - duration : snap(wanted);
      // A track that takes no such clip leaves it on its own.
      if (!moveVideoEditClip(next, id, Math.max(0, target), fps, trackId))
        moveVideoEditClip(next, id, Math.max(0, target), fps);
    }, key);
  };
  const grip = useGrip({ start, duration, scale, isLocked }, () => film.select({ kind: 'clip', id }), drag);
  const name = `${asset?.name ?? 'Clip'}${speed === 1 ? '' : `, ${speed.toFixed(2)}×`}`;
  return (
    <button
      type="button"
      className="film-piece film-clip"
      aria-pressed={isChosen}
      aria-label={`${name}, from ${filmTime(start)} for ${duration.toFixed(2)} s`}
      style={at(start, duration, scale)}
      {...grip}
      onFocus={() => !isChosen && film.select({ kind: 'clip', id })}
      onKeyDown={stopButtonKeys}
    >
      <span className="cut">{name}</span>
      {asset &&
        (isHeardOnly ? (
          <Wave place={place} source={asset.source} clip={clip} />
        ) : (
          <Thumbs place={place} document={document} clip={clip} scale={scale} />
        ))}
      <i data-edge="start" />
      <i data-edge="end" />
    </button>
  );
}

/** Space plays the film, as everywhere on the page. */
function stopButtonKeys(event: KeyboardEvent): void {
  // Keeps the browser from pressing the focused button. The event still bubbles to listeners
  // further up, and Enter goes on pressing the button.
  if (event.key === ' ') event.preventDefault();
}

function Thumbs({
  place,
  document,
  clip,
  scale,
}: {
  place: WorkPlace;
  document: VideoStudioDocument;
  clip: VideoEditClip;
  scale: number;
}) {
  const { api } = useWorkspace();
  const { id, assetId, start, sourceStart, duration, speed, crop, grade } = clip;
  // 10 s at 20 pixels a second are 200 pixels, which rounds to 3 thumbnails. Even the shortest
  // clip gets one.
  const count = Math.min(MAX_THUMBS, Math.max(1, Math.round((duration * scale) / THUMB_WIDTH)));
  // Written as text so that crop and grade compare by content. The clip's start is left out, so
  // the text stays the same while a clip is merely moved.
  const look = JSON.stringify([assetId, sourceStart, duration, speed, crop, grade, count]);
  // Each time lies just inside its equal share of the clip: for 6 s from 10 with 3 thumbnails they
  // are 10.02, 12.02 and 14.02. The last argument pairs each time with this clip's id.
  const strip = useAnswer(
    `${keyOfWork(place)} ${id}`,
    () =>
      api.invoke(
        'video:frameStrip',
        place.projectId,
        place.threadId,
        place.directory,
        Array.from({ length: count }, (_, index) => start + ((index + 0.01) * duration) / count),
        document,
        Array.from({ length: count }, () => id),
      ),
    look,
  );
  return (
    <span className="film-strip">
      {strip?.value?.map((source, index) => (
        <img key={index} src={source} alt="" draggable={false} />
      ))}
    </span>
  );
}

function Wave({ place, source, clip }: { place: WorkPlace; source: string; clip: VideoEditClip }) {
  const { api } = useWorkspace();
  const { id, sourceStart, duration, speed } = clip;
  // The clip's duration is counted on the timeline, so it is multiplied by the speed to get the
  // stretch of source: 4 s at double speed use 8 s of sound.
  const wave = useAnswer(
    `${keyOfWork(place)} ${id}`,
    () =>
      api.invoke(
        'video:waveform',
        place.projectId,
        place.threadId,
        place.directory,
        source,
        sourceStart,
        duration * speed,
      ),
    `${sourceStart} ${duration} ${speed}`,
  )?.value;
  // The answer is used as a mask, so the element stays hidden until there is one to give it its
  // shape.
  return <span className="film-wave" style={wave ? { maskImage: `url(${wave})` } : { visibility: 'hidden' }} />;
}
