/*
 * Shows the fields for whatever is selected in the film, or the film's own length when nothing is.
 * The selection store decides the section, and the clip, region or caption it names is then looked
 * up in the document passed in. The fields don't write to that document: they hand a mutation to
 * `film.changeEdit` or, for captions, `film.change`, and show the new values once drawn again with
 * the changed document. Plain fields such as fades, frames and frequencies are limited here, while
 * moves, trims and caption times go through the helpers in `lib/video`.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import type {
  VideoCaption,
  VideoEditAsset,
  VideoEditClip,
  VideoEditRect,
  VideoEditRegion,
  VideoStudioDocument,
} from '../../lib/types/video.ts';
import { VIDEO_CAPTION_TRANSITIONS, VIDEO_CLIP_TRANSITIONS, VIDEO_REGION_KINDS } from '../../lib/types/video.ts';
import { moveVideoEditClip } from '../../lib/video/arrange-clips.ts';
import { timeVideoCaption } from '../../lib/video/captions.ts';
import { trimVideoEditClip, VIDEO_EDIT_RECT } from '../../lib/video/edit-model.ts';
import { useStore } from '../state/store.ts';
import { Pick } from '../ui/pick.tsx';
import { PercentField, Row, Slider, TimeField, ValueField } from './fields.tsx';
import type { FilmActions } from './film-actions.ts';
import type { FilmEdit } from './film-edit.ts';

/**
 * Takes a share, not a percentage: 0.256 gives `26%`.
 */
const percent = (value: number): string => `${Math.round(value * 100)}%`;
/**
 * For settings with their middle at zero: 0.3 gives `+30`, -0.3 gives `−30`, and exactly 0 has no
 * sign.
 */
const signed = (value: number): string =>
  value === 0 ? '0' : `${value > 0 ? '+' : '−'}${Math.round(Math.abs(value) * 100)}`;
/**
 * Keeps the literal type of the values, so a picked kind can be stored without a cast, and gives
 * the labels a capital.
 */
const choices = <T extends string>(values: readonly T[]) =>
  values.map((value) => ({ value, label: value[0]?.toUpperCase() + value.slice(1) }));

/** What is selected, with all that can be set of it. */
export function FilmSide({
  film,
  document,
  fps,
  actions,
}: {
  film: FilmEdit;
  document: VideoStudioDocument;
  fps: number;
  actions: FilmActions;
}) {
  // The selection can name something the document no longer has. The lookups below then find
  // nothing, and control falls through to the film's own section instead of failing.
  const selection = useStore(film.selection);
  const { edit, captions } = document;
  if (selection?.kind === 'clip') {
    const clip = edit?.clips.find(({ id }) => id === selection.id);
    if (clip) {
      const asset = edit?.assets.find(({ id }) => id === clip.assetId);
      // The `key` makes React build the section anew for another clip. Without it, state held
      // inside the fields, such as half typed text, could carry over from the clip before.
      return <ClipSide key={clip.id} film={film} clip={clip} asset={asset} fps={fps} />;
    }
  }
  if (selection?.kind === 'region') {
    const region = edit?.regions.find(({ id }) => id === selection.id);
    if (region) return <RegionSide key={region.id} film={film} region={region} />;
  }
  if (selection?.kind === 'caption') {
    // A caption is selected by its index, as it has no id. Captions lie beside `edit`, not in it,
    // so this case also has to work in a document without a timeline, and must stand before the
    // return for a missing `edit`.
    const caption = captions[selection.index];
    if (caption)
      return (
        <CaptionSide key={selection.index} film={film} caption={caption} index={selection.index}>
          {/* Above a timeline it stands with the other tools. */}
          {!edit && (
            <div className="answers">
              <button type="button" className="plain" onClick={() => actions.remove(false)}>
                Remove
              </button>
            </div>
          )}
        </CaptionSide>
      );
  }
  if (!edit) return null;
  // Where the last clip ends, which need not be the clip at the end of the list. The extra 0
  // covers an empty list, for which `Math.max` would give minus infinity.
  const last = Math.max(...edit.clips.map(({ start, duration }) => start + duration), 0);
  // The film can't be made shorter than its clips, and lasts from 0.1 s to an hour. With clips up
  // to 8 s, a wanted 5 becomes 8 and 12 stays 12; without clips, 0 becomes 0.1. The limit of 3,600
  // is applied last, so it wins over the others.
  const setLength = (seconds: number): void =>
    film.changeEdit((next) => {
      next.duration = Math.min(3_600, Math.max(last, seconds, 0.1));
    });
  // With clips on the timeline, either the button or the sentence about the clips shows, not both.
  // The thousandth of a second absorbs rounding: clips up to 8 s in a film of 8.0005 s count as
  // filling it, so no button offers a cut nobody could see.
  return (
    <section>
      <div className="label">
        <h2>The film</h2>
      </div>
      <Row name="Length">
        <TimeField label="Length of the film" value={edit.duration} onChange={setLength} />
      </Row>
      {last > 0 && last < edit.duration - 0.001 && (
        <div className="answers">
          <button type="button" className="plain" onClick={() => setLength(last)}>
            End with the last clip
          </button>
        </div>
      )}
      {last > 0 && last >= edit.duration - 0.001 && (
        <p>It lasts as long as its clips. For a shorter film, shorten the last ones.</p>
      )}
      <p>Choose a clip, a caption or a covered area, on the timeline or on the picture, to change it.</p>
    </section>
  );
}

interface ClipProps {
  film: FilmEdit;
  clip: VideoEditClip;
  /**
   * Undefined when no asset has the clip's `assetId`. The times and the picture, speed and
   * transition included, can still be set then, while the sound section needs an asset that has
   * audio.
   */
  asset: VideoEditAsset | undefined;
  fps: number;
}

function ClipSide(props: ClipProps) {
  const { asset } = props;
  return (
    <>
      <ClipTimes {...props} />
      {asset?.kind !== 'audio' && <ClipPicture {...props} />}
      {asset?.hasAudio && <ClipSound {...props} />}
    </>
  );
}

/** Changes to one field of a clip, one after the other, are taken back in one step. */
const clipSetter =
  ({ film, clip }: ClipProps) =>
  (field: string, mutate: (clip: VideoEditClip) => void): void =>
    film.changeEdit(({ clips }) => {
      // The clip in the props is the one that was drawn. The one to change is found by its id in
      // the edit handed to the callback, and nothing happens if it is gone.
      const changed = clips.find(({ id }) => id === clip.id);
      if (changed) mutate(changed);
    }, `${clip.id} ${field}`);

/**
 * Start, length and speed go through the move and trim helpers, which get the frame rate. Fades
 * and the transition are fields of this one clip and are set directly.
 */
function ClipTimes(props: ClipProps) {
  const { film, clip, asset, fps } = props;
  const { id } = clip;
  const set = clipSetter(props);
  /** The clip shows the same part of its file, in more time or less. */
  const setSpeed = (speed: number): void =>
    film.changeEdit((next) => {
      const changed = next.clips.find((each) => each.id === id);
      if (!changed) return;
      // Duration times speed is the length of file the clip uses, and dividing by the new speed
      // gives the time it now needs. From 6 s at 1×, a speed of 2× asks for an end 3 s after the
      // start, and 0.5× for one 12 s after it. This has to be worked out before `duration` and
      // `speed` are overwritten.
      const end = changed.start + (changed.duration * changed.speed) / speed;
      // A faster clip is shortened before its speed is stored; 6 s at 2× would otherwise claim 12
      // s of a file of which it used 6. A slower clip keeps its duration here, and the trim below
      // is asked to lengthen it.
      changed.duration = Math.min(changed.duration, (changed.duration * changed.speed) / speed);
      changed.speed = speed;
      trimVideoEditClip(next, id, 'end', end, fps);
    }, `${id} speed`);
  return (
    <section>
      <div className="label">
        <h2 className="cut">{asset?.name}</h2>
        <span className="fact">clip</span>
      </div>
      <Row name="Start, length">
        <TimeField
          label="Start"
          value={clip.start}
          onChange={(start) => film.changeEdit((next) => void moveVideoEditClip(next, id, start, fps))}
        />
        <ValueField
          label="Length"
          value={clip.duration}
          show={(value) => `${value.toFixed(2)} s`}
          read={(text) => Number.parseFloat(text.replace(',', '.'))}
          onChange={(length) => film.changeEdit((next) => trimVideoEditClip(next, id, 'end', clip.start + length, fps))}
        />
      </Row>
      {asset?.kind !== 'image' && (
        <Slider
          name="Speed"
          min={0.25}
          max={4}
          step={0.05}
          value={clip.speed}
          show={(value) => `${value.toFixed(2)}×`}
          onChange={setSpeed}
        />
      )}
      <Row name="Fade in, out">
        {(['fadeIn', 'fadeOut'] as const).map((fade) => (
          <ValueField
            key={fade}
            label={fade === 'fadeIn' ? 'Fade in' : 'Fade out'}
            value={clip[fade]}
            show={(value) => `${value.toFixed(2)} s`}
            read={(text) => Number.parseFloat(text.replace(',', '.'))}
            onChange={(seconds) =>
              set(fade, (changed) => {
                // A fade can't be negative or outlast its clip: 5 s on a clip of 3 s becomes 3 s.
                changed[fade] = Math.min(Math.max(0, seconds), changed.duration);
              })
            }
          />
        ))}
      </Row>
      {asset?.kind !== 'audio' && (
        <Row name="Arrives by">
          <Pick
            label="Transition"
            choices={choices(VIDEO_CLIP_TRANSITIONS)}
            value={clip.transition.kind}
            onChange={(kind) =>
              set('transition', (changed) => {
                // Another kind keeps the duration set before. Coming from `none`, that is 0, which
                // `||` turns into half a second, and a clip of 0.3 s limits it to 0.3. Back at
                // `none` it is 0 again, so the former duration is not remembered.
                const duration = kind === 'none' ? 0 : Math.min(changed.duration, changed.transition.duration || 0.5);
                changed.transition = { kind, duration };
              })
            }
          />
        </Row>
      )}
    </section>
  );
}

function ClipPicture(props: ClipProps) {
  const { clip } = props;
  const { rect, crop, grade } = clip;
  const set = clipSetter(props);
  return (
    <section>
      <div className="label">
        <h2>Picture</h2>
        <span className="push" />
        <button
          type="button"
          className="quiet"
          onClick={() =>
            set('whole', (changed) => {
              // Position and crop go back together as one change. Both get their own copy, as
              // later changes to one must reach neither the other nor the shared constant.
              changed.rect = { ...VIDEO_EDIT_RECT };
              changed.crop = { ...VIDEO_EDIT_RECT };
            })
          }
        >
          Whole frame
        </button>
      </div>
      <RectFields
        name="Picture"
        of={rect}
        onChange={(next) =>
          set('rect', (changed) => {
            // The position is kept from -1 to 1 and the size from 0.01 to 2, so the picture may
            // lie partly outside the frame or be larger than it, but can't shrink to nothing.
            const within = (length: number): number => Math.min(2, Math.max(0.01, length));
            const [x, y] = [Math.min(1, Math.max(-1, next.x)), Math.min(1, Math.max(-1, next.y))];
            changed.rect = { x, y, width: within(next.width), height: within(next.height) };
          })
        }
      />
      <RectFields
        name="Crop"
        of={crop}
        onChange={(next) =>
          set('crop', (changed) => {
            // The corner is limited first, because the size depends on it. Stopping at 0.99 leaves
            // at least a hundredth of the picture to show.
            const [x, y] = [Math.min(0.99, Math.max(0, next.x)), Math.min(0.99, Math.max(0, next.y))];
            // Keeps the crop inside the picture: from a left edge of 0.8, a width of 0.5 becomes
            // 0.2. Moving the left edge of a full crop to 0.3 therefore also cuts its width to
            // 0.7, and moving it back does not widen it again.
            const within = (length: number, from: number): number => Math.min(1 - from, Math.max(0.01, length));
            changed.crop = { x, y, width: within(next.width, x), height: within(next.height, y) };
          })
        }
      />
      <Slider
        name="Opacity"
        value={clip.opacity}
        show={percent}
        onChange={(opacity) =>
          set('opacity', (changed) => {
            changed.opacity = opacity;
          })
        }
      />
      {(['temperature', 'brightness', 'contrast', 'saturation'] as const).map((name) => (
        <Slider
          key={name}
          name={name[0]?.toUpperCase() + name.slice(1)}
          min={-1}
          value={grade[name]}
          show={signed}
          onChange={(value) =>
            set(name, (changed) => {
              changed.grade[name] = value;
            })
          }
        />
      ))}
    </section>
  );
}

/**
 * Four fields for one rectangle. A change in one hands over the whole rectangle with the other
 * three values as drawn, and limits are left to the caller, since position and crop have different
 * ones.
 */
function RectFields({
  name,
  of,
  onChange: change,
}: {
  name: 'Picture' | 'Crop';
  of: VideoEditRect;
  onChange: (next: VideoEditRect) => void;
}) {
  return (
    <>
      <Row name={name === 'Crop' ? 'Crop from' : 'Position'}>
        <PercentField label={`${name} left`} value={of.x} onChange={(x) => change({ ...of, x })} />
        <PercentField label={`${name} top`} value={of.y} onChange={(y) => change({ ...of, y })} />
      </Row>
      <Row name={name === 'Crop' ? 'Crop size' : 'Size'}>
        <PercentField label={`${name} width`} value={of.width} onChange={(width) => change({ ...of, width })} />
        <PercentField label={`${name} height`} value={of.height} onChange={(height) => change({ ...of, height })} />
      </Row>
    </>
  );
}

function ClipSound(props: ClipProps) {
  const { clip } = props;
  const { audio } = clip;
  const set = clipSetter(props);
  return (
    <section>
      <div className="label">
        <h2>Sound</h2>
      </div>
      <Slider
        name="Volume"
        max={2}
        value={clip.volume}
        show={percent}
        onChange={(volume) =>
          set('volume', (changed) => {
            changed.volume = volume;
          })
        }
      />
      {(['pan', 'compression', 'deess'] as const).map((name) => (
        <Slider
          key={name}
          name={{ pan: 'Pan', compression: 'Compression', deess: 'Soften S' }[name]}
          min={name === 'pan' ? -1 : 0}
          value={audio[name]}
          show={(value) =>
            value === 0 ? (name === 'pan' ? 'centre' : 'off') : name === 'pan' ? signed(value) : percent(value)
          }
          onChange={(value) =>
            set(name, (changed) => {
              changed.audio[name] = value;
            })
          }
        />
      ))}
      <Row name="Keep, in Hz">
        {(['highpass', 'lowpass'] as const).map((name) => (
          <ValueField
            key={name}
            label={name === 'highpass' ? 'Lowest frequency' : 'Highest frequency'}
            value={audio[name]}
            onChange={(value) =>
              set(name, (changed) => {
                // Held between 20 Hz and 20,000 Hz: 5 becomes 20, and 30,000 becomes 20,000.
                changed.audio[name] = Math.min(20_000, Math.max(20, value));
              })
            }
          />
        ))}
      </Row>
    </section>
  );
}

function RegionSide({ film, region }: { film: FilmEdit; region: VideoEditRegion }) {
  // Merges the given fields into the region. If it is gone, they land in a throwaway object and
  // the edit stays as it was. The names of the fields go into the text that marks the change, so a
  // new colour and a new amount are told apart.
  const set = (change: Partial<VideoEditRegion>): void =>
    film.changeEdit(
      ({ regions }) => void Object.assign(regions.find(({ id }) => id === region.id) ?? {}, change),
      `${region.id} ${Object.keys(change).join(' ')}`,
    );
  return (
    <section>
      <div className="label">
        <h2>Covered area</h2>
      </div>
      <Row name="Start, length">
        <TimeField label="Start" value={region.start} onChange={(start) => set({ start })} />
        <TimeField
          label="Length"
          value={region.duration}
          onChange={(duration) => set({ duration: Math.max(0.05, duration) })}
        />
      </Row>
      <Row name="By">
        <Pick
          label="How it is covered"
          choices={choices(VIDEO_REGION_KINDS)}
          value={region.kind}
          onChange={(kind) => set({ kind })}
        />
        {region.kind === 'cover' && (
          <input
            type="color"
            aria-label="Colour"
            value={region.color}
            onChange={({ target }) => set({ color: target.value })}
          />
        )}
      </Row>
      <Slider
        name="Amount"
        max={100}
        step={1}
        value={region.amount}
        show={(value) => `${value}%`}
        onChange={(amount) => set({ amount })}
      />
    </section>
  );
}

function CaptionSide({
  film,
  caption,
  index,
  children,
}: {
  film: FilmEdit;
  caption: VideoCaption;
  index: number;
  children: ReactNode;
}) {
  const text = useRef<HTMLTextAreaElement>(null);
  // Read so that the effect below runs again on a new selection. The section is keyed by index, so
  // a new caption at the same index would not mount it anew.
  const selection = useStore(film.selection);
  // Puts the cursor into a caption that was just added and selects its text, so typing replaces
  // it. For a caption that was merely chosen, the focus stays where it is.
  useEffect(() => {
    if (!film.takeNewCaption()) return;
    text.current?.focus();
    text.current?.select();
  }, [film, selection]);
  // Goes through `film.change`, as captions belong to the document and not to the edit. The index
  // must still point at this caption when the change is made; beyond the end of the list nothing
  // happens.
  const set = (key: string, mutate: (caption: VideoCaption) => void): void =>
    film.change(({ captions }) => {
      const changed = captions[index];
      if (changed) mutate(changed);
    }, `caption ${index} ${key}`);
  // The helper gets the whole list and the index, not just the caption, and the wanted time goes
  // to it without limits set here.
  const setTime = (edge: 'start' | 'end', wanted: number): void =>
    film.change(({ captions }) => timeVideoCaption(captions, index, edge, wanted));
  return (
    <section>
      <div className="label">
        <h2>Caption</h2>
      </div>
      <textarea
        ref={text}
        className="field film-caption"
        aria-label="Text of the caption"
        maxLength={2_048}
        value={caption.text}
        onChange={({ target }) =>
          set('text', (changed) => {
            changed.text = target.value;
            // They tell when each word of the former text was spoken.
            delete changed.words;
          })
        }
      />
      <Row name="From, to">
        <TimeField label="From" value={caption.start} onChange={(start) => setTime('start', start)} />
        <TimeField label="To" value={caption.end} onChange={(end) => setTime('end', end)} />
      </Row>
      <Row name="Arrives by">
        <Pick
          label="How the caption arrives"
          choices={choices(VIDEO_CAPTION_TRANSITIONS)}
          value={caption.transition?.kind ?? 'cut'}
          onChange={(kind) =>
            set('transition', (changed) => {
              // A cut takes no time, and the other kinds get 0.3 s. A caption without a transition
              // shows as `cut` until one is picked.
              changed.transition = { kind, duration: kind === 'cut' ? 0 : 0.3 };
            })
          }
        />
      </Row>
      {children}
    </section>
  );
}
