/*
 * Shows one film as an editor, with a preview, a pane of its parts, a side panel and a player
 * below. The place read from the subject decides which FilmEdit is made, and the stores of that
 * object feed everything drawn here. Buttons and keys call FilmEdit or FilmActions, and what they
 * change comes back as new state. The playhead is also such a store: a seek writes it at once, and
 * the time reported by the playing page writes it only while no seek is under way. While a save is
 * refused, a question takes the place of the player.
 */
import { Pause, Play, Redo2, SkipBack, Undo2, ZoomIn, ZoomOut } from 'lucide-react';
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { keyOf } from '../../lib/key-chords.ts';
import { snapEditTime } from '../../lib/video/edit-model.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { openStudio } from '../studio/open-studio.ts';
import { usePlayback } from '../studio/playback.tsx';
import { keyOfWork, type WorkPlace } from '../studio/work-history.ts';
import { Decide, Frame, Page } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { atTime, dayAndTime } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { ExportDialog, useExport } from './export-dialog.tsx';
import { FilmActions } from './film-actions.ts';
import { FilmEdit, type FilmState } from './film-edit.ts';
import { FilmPane } from './film-pane.tsx';
import { FilmSide } from './film-side.tsx';
import { filmTime } from './film-time.ts';
import { FilmView } from './film-view.tsx';
import { readFilmPlace } from './open-film.ts';
import { PictureMenu } from './picture-menu.tsx';
import { Timeline } from './timeline.tsx';
import './video.css';

/**
 * Pixels for one second of film, as the scale that fits is a width divided by a duration. Both the
 * fitted scale and a chosen one are held between these two.
 */
const MIN_SCALE = 2;
const MAX_SCALE = 400;
/** Where letters are words, or find an entry of a list. */
const TYPED_IN = 'input:not([type=range]), textarea, [role=dialog], [role=menu], [role=combobox], [role=listbox]';
/** What takes the keys for the page that shows the film. */
const PICTURE = '[data-foreign-keys]';

/** Where the user cuts a film that an agent has written, and sees what the agent changed. */
export function FilmPage({ subject }: SubjectProps) {
  const place = readFilmPlace(subject);
  // Another place gives another key, so React mounts a new editor. Without it the FilmEdit made
  // for the first place would stay in use for the next one.
  return <FilmEditor key={keyOfWork(place)} place={place} />;
}

function FilmEditor({ place }: { place: WorkPlace }) {
  const { api, notices } = useWorkspace();
  // The function form makes one FilmEdit per mount. A plain value would build a new one on each
  // render and throw it away.
  const [film] = useState(() => new FilmEdit(api, place, (message) => notices.add({ kind: 'error', message })));
  const state = useStore(film.state);
  const failure = useStore(film.failure);
  // What open returns goes to React as the cleanup of the effect, so the arrow must stay without
  // braces.
  useEffect(() => film.open(), [film]);
  const name = place.directory.split('/').at(-1) ?? 'Film';
  const { manifest } = state ?? {};
  const about = manifest ? `${manifest.width} × ${manifest.height}, ${manifest.fps} frames a second` : undefined;
  return (
    <Page title={name} back about={about}>
      {state ? (
        <Opened place={place} film={film} state={state} />
      ) : (
        <Frame>
          {failure ? <StateLine mark="fail">{failure}</StateLine> : <WorkingLine>Reading the film</WorkingLine>}
        </Frame>
      )}
    </Page>
  );
}

function Opened({ place, film, state }: { place: WorkPlace; film: FilmEdit; state: FilmState }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const { document, manifest, savedAt, refusal } = state;
  // Snapping and frame steps need a rate even while there is no manifest. With 30, one frame lasts
  // 1/30 of a second.
  const fps = manifest?.fps ?? 30;
  // The rate is handed over when the actions are made, so a manifest with another rate has to
  // bring new ones.
  const actions = useMemo(
    () => new FilmActions(film, fps, (message) => notices.add({ id: 'film-action', kind: 'info', message })),
    [film, fps, notices],
  );
  const selection = useStore(film.selection);
  const { job, start } = useExport(place);
  const [isExporting, setExporting] = useState(false);
  const { projectId, threadId, directory } = place;
  const latest = useAnswer(
    keyOfWork(place),
    () => api.invoke('video:latestExport', projectId, threadId, directory),
    job?.state,
  )?.value;
  const startExport = async (): Promise<void> => {
    // Handed to start as a check instead of being run here; the dialog opens only if start then
    // answers with yes.
    const isSaved = async (): Promise<boolean> => {
      await film.save();
      // Read from the store and not from the state above, which still holds what was drawn before
      // the save. A film with no state counts as not saved, since undefined is not null.
      return film.state.get()?.refusal === null;
    };
    if (await start(isSaved)) setExporting(true);
  };
  const enable = (): void => void notices.attempt(() => film.enable());
  const show = useCallback(() => film.show(), [film]);
  const now = useNow(null);
  // Parts that do not apply are false, null or undefined and are filtered out. With a save time
  // the line reads "Saved …, exporting, 40%" for a progress of 0.4; without one the export comes
  // first, and the replace below makes it "Exporting, 40%".
  const facts = [
    savedAt !== null && `Saved ${atTime(savedAt)}`,
    job?.state === 'running'
      ? `exporting, ${Math.round(job.progress * 100)}%`
      : // What was changed since is not in it.
        latest && `exported ${dayAndTime(latest, now)}`,
  ].filter(Boolean);
  // The frame is built inside FilmView because Player needs the tab id that is handed out there.
  // Swapping Player for the question about a refused save also unmounts it, so its key listeners
  // are gone until the save is settled, and a chosen zoom is forgotten.
  return (
    <FilmView place={place} onShown={show}>
      {(tabId, stage) => (
        <Frame
          actions={
            <>
              <span className="fact">{facts.join(', ').replace(/^e/, 'E')}</span>
              <button
                type="button"
                className="quiet"
                onClick={() => openStudio(workspace, projectId, { kind: 'video', directory })}
              >
                History
              </button>
              <button
                type="button"
                className="primary"
                onClick={() => (job?.state === 'running' ? setExporting(true) : void startExport())}
              >
                Export
              </button>
            </>
          }
          pane={<FilmPane place={place} film={film} document={document} actions={actions} />}
          paneLabel="Parts of the film"
          // Its words are written there.
          about={selection?.kind === 'caption' ? `caption ${selection.index}` : undefined}
          side={
            (document.edit || (selection?.kind === 'caption' && document.captions[selection.index])) && (
              <FilmSide film={film} document={document} fps={fps} actions={actions} />
            )
          }
          bar={
            refusal === null ? (
              <Player
                place={place}
                film={film}
                state={state}
                tabId={tabId}
                fps={fps}
                actions={actions}
                onEnable={enable}
              />
            ) : (
              <Decide question="Your last change is not saved." note={refusal}>
                <button type="button" className="primary" onClick={() => void film.saveAgain()}>
                  Save again
                </button>
                <button type="button" className="plain" onClick={() => void film.read()}>
                  Reload without it
                </button>
              </Decide>
            )
          }
        >
          {stage}
          <PictureMenu film={film} actions={actions} />
          {isExporting && (
            <ExportDialog
              place={place}
              job={job}
              onAgain={() => void startExport()}
              onClose={() => setExporting(false)}
            />
          )}
        </Frame>
      )}
    </FilmView>
  );
}

interface PlayerProps {
  place: WorkPlace;
  film: FilmEdit;
  state: FilmState;
  tabId: string;
  fps: number;
  actions: FilmActions;
  /**
   * Called by the button that is there only while the document has no edit. The timeline appears
   * once the state brings one.
   */
  onEnable: () => void;
}

/** Plays the film, and holds its timeline once it is edited. */
function Player({ place, film, state, tabId, fps, actions, onEnable }: PlayerProps) {
  const { document, manifest, canUndo, canRedo } = state;
  const { edit } = document;
  const { playback, run } = usePlayback(tabId);
  // The edit decides the length as soon as there is one, since cuts change it. With neither edit
  // nor manifest it is 0, and each seek ends at 0.
  const duration = edit?.duration ?? manifest?.duration ?? 0;
  const playhead = useStore(film.playhead);
  // Seeks that have not been answered yet. It is a count and not a flag because they overlap:
  // after two quick ones it is 2, and the first answer leaves 1, so the playhead is still held.
  const seeks = useRef(0);
  // A report of 12.4 seconds in a film of 10 puts the playhead at 10. The count falling to 0
  // starts no render, so after a seek the playhead follows again with the next report.
  useEffect(() => {
    // What the page answers to an older wish would pull the playhead back.
    if (playback && seeks.current === 0) film.playhead.set(Math.min(playback.time, duration));
  }, [film, playback, duration]);
  /** To a whole frame, so that what is put there begins with it, as cuts do. */
  const seek = (seconds: number): void => {
    // Held within the film after the snap, so a wish past the end lands on the duration itself,
    // even if that is no whole frame.
    const target = Math.min(duration, Math.max(0, snapEditTime(seconds, fps)));
    // Set before the page answers, so a second arrow key steps on from the new place and not from
    // the old one.
    film.playhead.set(target);
    seeks.current += 1;
    // Counted down on failure too. Otherwise one failed seek would keep the playhead from
    // following for good.
    void run('seek', target).finally(() => {
      seeks.current -= 1;
    });
  };
  const wasPlaying = useRef(false);
  // Sees the current rate and duration without making the effect below depend on them.
  const settle = useEffectEvent((time: number): void => seek(time));
  // Playing can stop between two frames, so the change from playing to paused seeks to a whole
  // one. The old value has to be compared before it is overwritten. The seek itself starts no
  // further one, as wasPlaying is false by then.
  useEffect(() => {
    if (wasPlaying.current && playback?.playing === false) settle(playback.time);
    wasPlaying.current = playback?.playing === true;
  }, [playback]);
  const room = useRef<HTMLDivElement>(null);
  // Null means that the scale follows the width and the duration. At a width of 900, a film of 61
  // seconds gets 610 / 61 = 10; one of 600 seconds would get about 1 and is raised to 2. The first
  // zoom fixes the scale.
  const [chosenScale, setScale] = useState<number | null>(null);
  const [width, setWidth] = useState(900);
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => entry && setWidth(entry.contentRect.width));
    if (room.current) observer.observe(room.current);
    return () => observer.disconnect();
  }, []);
  // At first all of the film is in view.
  const scale = chosenScale ?? Math.min(MAX_SCALE, Math.max(MIN_SCALE, (width - 290) / Math.max(1, duration)));
  // Starts from the scale in view, so a first zoom in from a fitted 10 gives 15. From 300 it would
  // give 450 and stops at 400.
  const zoom = (by: number): void => setScale(Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale * by)));

  const onKey = useEffectEvent((event: KeyboardEvent): void => {
    const target = event.target instanceof HTMLElement ? event.target : null;
    // A picture that is edited has no keys of its own.
    const isOnPicture = edit !== undefined && target?.matches(PICTURE) === true;
    // A key pressed on the picture can come by twice, first through the capturing listener and
    // then through the other. Once an action has run, the event is marked as prevented, and the
    // second pass ends here.
    if (event.defaultPrevented || (!isOnPicture && target?.closest(TYPED_IN))) return;
    const isCommand = event.ctrlKey || event.metaKey;
    const isClip = target?.closest('.film-clip') !== null;
    // With Ctrl or Cmd only undo and redo are looked up, so Ctrl+S stays with the browser and does
    // not split. An entry that is false counts as no entry.
    const keys: Record<string, (() => void) | false> = isCommand
      ? { z: () => (event.shiftKey ? film.redo() : film.undo()), y: () => film.redo() }
      : {
          ' ': () => void (event.repeat || run('toggle')),
          s: () => actions.split(),
          // Shift passes true, as the button that also closes the gap does.
          delete: () => actions.remove(event.shiftKey),
          backspace: () => actions.remove(event.shiftKey),
          '[': () => actions.trim('start'),
          ']': () => actions.trim('end'),
          home: () => seek(0),
          end: () => seek(duration),
          arrowleft: () => arrow(-1),
          arrowright: () => arrow(1),
          // The next one leaves the film.
          escape: isOnPicture && (() => leavePicture()),
        };
    // On a clip they move it, and elsewhere the playhead.
    const arrow = (direction: number): void => {
      // Nudge takes frames and seek takes seconds. At 30 frames a second, Shift and the right
      // arrow at 2 seconds ask for 2 + 10 / 30, about 2.33.
      const frames = direction * (event.shiftKey ? 10 : 1);
      if (isClip) actions.nudge(frames);
      else seek(film.playhead.get() + frames / fps);
    };
    const leavePicture = (): void => {
      film.select(null);
      // If the picture kept the focus, it would be the target of the next Escape as well.
      target?.blur();
    };
    const action = keys[keyOf(event)];
    if (!action) return;
    // Also reached by a held space, whose repeats do not toggle again but must not scroll the page
    // either.
    event.preventDefault();
    // This runs at the window on the way down, so the picture does not get a key that was used
    // here.
    if (isOnPicture) event.stopPropagation();
    action();
  });
  // Registered once: onKey reads the values of the latest render by itself, so no dependencies are
  // needed.
  useEffect(() => {
    const listen = (event: KeyboardEvent): void => onKey(event);
    // The picture lets none of its keys through.
    const listenFirst = (event: KeyboardEvent): void => {
      if (event.target instanceof Element && event.target.matches(PICTURE)) onKey(event);
    };
    addEventListener('keydown', listen);
    addEventListener('keydown', listenFirst, true);
    return () => {
      // Removal compares the capture flag too, so the listener added with true must be removed
      // with true.
      removeEventListener('keydown', listen);
      removeEventListener('keydown', listenFirst, true);
    };
  }, []);

  const label = playback?.playing ? 'Pause' : 'Play';
  const selection = useStore(film.selection);
  // Without an edit a range input moves the playhead; its step is free because seek does the
  // snapping. The two zoom buttons multiply by 1.5 and by its inverse, so one of each restores the
  // scale unless a bound was hit.
  return (
    <div className="film-player" ref={room}>
      <div className="toolbar">
        <IconButton label="To the start" icon={SkipBack} onClick={() => seek(0)} />
        <IconButton
          label={label}
          icon={playback?.playing ? Pause : Play}
          disabled={!playback}
          onClick={() => void run('toggle')}
        />
        <span className="film-clock" title={playback?.error ?? undefined}>
          <b>{filmTime(playhead)}</b> of {filmTime(duration)}
          {playback?.error && ` · ${playback.error}`}
        </span>
        {edit ? (
          <>
            <i className="rule" />
            <button type="button" className="quiet" onClick={() => actions.split()}>
              Split
            </button>
            <button type="button" className="quiet" disabled={!selection} onClick={() => actions.remove(false)}>
              Remove
            </button>
            <button
              type="button"
              className="quiet"
              disabled={selection?.kind !== 'clip'}
              onClick={() => actions.remove(true)}
            >
              Remove and close the gap
            </button>
            <button type="button" className="quiet" disabled={selection?.kind !== 'clip'} onClick={() => actions.cut()}>
              Cut from all tracks
            </button>
            <i className="rule" />
            <button type="button" className="quiet" onClick={() => actions.addCaption()}>
              Caption
            </button>
            <button type="button" className="quiet" onClick={() => film.coverArea()}>
              Cover an area
            </button>
            <button
              type="button"
              className="quiet"
              aria-pressed={selection?.kind === 'brush'}
              onClick={() => film.select(selection?.kind === 'brush' ? null : { kind: 'brush', size: 0.04 })}
            >
              Paint over
            </button>
            <span className="push" />
            <IconButton label="Undo" icon={Undo2} disabled={!canUndo} onClick={() => film.undo()} />
            <IconButton label="Redo" icon={Redo2} disabled={!canRedo} onClick={() => film.redo()} />
            <IconButton label="Show more of the film" icon={ZoomOut} onClick={() => zoom(1 / 1.5)} />
            <IconButton label="Show less of the film" icon={ZoomIn} onClick={() => zoom(1.5)} />
          </>
        ) : (
          <>
            <input
              type="range"
              aria-label="Time"
              min={0}
              max={duration}
              step="any"
              value={playhead}
              onChange={({ target }) => seek(target.valueAsNumber)}
            />
            <button type="button" className="plain" onClick={onEnable}>
              Edit the film
            </button>
            <span className="fact">
              The timeline takes only the footage; History brings back what the agent’s page draws around it.
            </span>
          </>
        )}
      </div>
      {edit && (
        <Timeline
          place={place}
          film={film}
          document={document}
          edit={edit}
          fps={fps}
          actions={actions}
          scale={scale}
          playhead={playhead}
          onSeek={seek}
        />
      )}
    </div>
  );
}
