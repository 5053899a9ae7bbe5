/*
 * Follows and steers a film that plays inside a browser tab, and can put a picture of one moment
 * into a thread's message. The tab holds the real time, so the hook keeps asking for its state and
 * the controls draw the last reply. Commands go to the tab and their reply replaces that state. A
 * captured moment passes through the marks dialog before it changes the draft.
 */
import { ImagePlus, Pause, Play, Repeat } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { TransportCommand } from '../../lib/design/composition-scripts.ts';
import type { CompositionFrameCapture, CompositionPlayback } from '../../lib/types/browser/playback.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { draftFile } from '../composer/attachments.ts';
import type { PictureMark } from '../state/picture-marks.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';
import { Pick } from '../ui/pick.tsx';
import { clock } from '../ui/times.ts';
import './studio.css';

/** Often enough for the eye while it plays. */
const PLAYING_MS = 100;
/**
 * Looking goes on at rest too, so a film started or moved by something other than these controls
 * is still noticed.
 */
const RESTING_MS = 1_000;
const MarksDialog = later(async () => (await import('../composer/marks-dialog.tsx')).MarksDialog);
const RATES = [0.25, 0.5, 1, 1.5, 2];

/** The page that a tab shows keeps the film's time; this follows it. */
export function usePlayback(tabId: string): {
  playback: CompositionPlayback | null;
  run: (command: TransportCommand, value?: number | boolean) => Promise<void>;
} {
  const { api, notices } = useWorkspace();
  const [playback, setPlayback] = useState<CompositionPlayback | null>(null);
  // Kept as a plain boolean for the effect below. Depending on the whole playback object would
  // restart the looking after every reply.
  const isPlaying = playback?.playing === true;
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isShown = true;
    const look = async (): Promise<void> => {
      // A failed look counts as no playback: the main controls are disabled, and looking continues
      // at the resting pace until the tab answers.
      const now = await api.invoke('browser:transportState', tabId).catch(() => null);
      // A reply can arrive after the cleanup, when there was no timer to clear. Without this check
      // it would set stale state and start a timer that nobody stops.
      if (!isShown) return;
      setPlayback(now);
      // The next look is set only after a reply, so the looks of one run don't overlap. If a reply
      // takes 30 ms during play, the next look begins about 130 ms after the last.
      timer = setTimeout(() => void look(), now?.playing ? PLAYING_MS : RESTING_MS);
    };
    void look();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
    // Looks at once after it has begun or stopped.
  }, [api, tabId, isPlaying]);
  // The reply is shown at once instead of at the next look. If it changes isPlaying, the effect
  // starts over, so a film just begun doesn't wait out the rest of a resting second.
  const run = (command: TransportCommand, value?: number | boolean): Promise<void> =>
    notices.attempt(async () => setPlayback(await api.invoke('browser:transport', tabId, command, value)));
  return { playback, run };
}

/** Plays the film that a tab shows. With the thread whose message stands beside it, its moments can go into that. */
export function Playback({ tabId, thread }: { tabId: string; thread?: Thread | undefined }) {
  const { playback, run } = usePlayback(tabId);
  const isPlaying = playback?.playing === true;
  // Stand in while there is no playback, so the slider has valid bounds and the clock shows zero.
  // The times are in seconds and are multiplied by 1,000 for clock.
  const { time = 0, duration = 0, loop = false, rate = 1, error } = playback ?? {};
  const label = isPlaying ? 'Pause' : 'Play';
  return (
    <div className="toolbar playback">
      <IconButton
        label={label}
        icon={isPlaying ? Pause : Play}
        disabled={!playback}
        onClick={() => void run('toggle')}
      />
      <input
        type="range"
        aria-label="Time"
        min={0}
        max={duration}
        step="any"
        value={time}
        disabled={!playback}
        onChange={({ target }) => void run('seek', target.valueAsNumber)}
      />
      <span className="fact" title={error ?? undefined}>
        {error ? 'This picture failed' : `${clock(time * 1_000)} of ${clock(duration * 1_000)}`}
      </span>
      <IconButton
        label="Begin again at the end"
        icon={Repeat}
        aria-pressed={loop}
        onClick={() => void run('loop', !loop)}
      />
      <Pick
        label="Speed"
        choices={RATES.map((value) => ({ value, label: `${value}×` }))}
        value={rate}
        onChange={(value) => void run('rate', value)}
      />
      {thread && <MomentButton tabId={tabId} thread={thread} time={playback?.time} />}
    </div>
  );
}

/**
 * Time is undefined without a playback, which disables the button; zero is a valid moment and
 * keeps it enabled.
 */
function MomentButton({ tabId, thread, time }: { tabId: string; thread: Thread; time: number | undefined }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const [moment, setMoment] = useState<CompositionFrameCapture | null>(null);
  const capture = (seconds: number): Promise<void> =>
    notices.attempt(async () => {
      const captured = await api.invoke('browser:captureFrame', tabId, seconds);
      // Thrown inside attempt, so a missing picture is handled like a failed call and the dialog
      // doesn't open.
      if (!captured) throw new Error('The picture of this moment could not be kept.');
      // Holding a capture is what opens the marks dialog. The draft stays untouched until that is
      // saved.
      setMoment(captured);
    });
  return (
    <>
      <IconButton
        label="Add this moment to the message"
        icon={ImagePlus}
        disabled={time === undefined}
        onClick={() => void capture(time ?? 0)}
      />
      {moment && (
        <MarksDialog
          title={`${moment.directory} at ${moment.timecode}`}
          path={moment.absolutePath}
          confirm="Add to the message"
          onSave={(marks) => addMoment(workspace, thread, moment, marks)}
          onClose={() => setMoment(null)}
        />
      )}
    </>
  );
}

/** The words name the moment, and its picture goes along. */
function addMoment(
  { drafts }: Workspace,
  thread: Thread,
  { absolutePath, directory, timecode, frame }: CompositionFrameCapture,
  marks: readonly PictureMark[],
): void {
  // Read when the marks are saved and not when the picture was taken, so text written in between
  // is kept.
  const draft = drafts.of(thread).get();
  // The words go on a line of their own after the draft's text, and an empty draft gets no leading
  // line break. They end with a colon and a space, ready for the user to write on. A file with the
  // same path is replaced, so adding the same picture again leaves one file with the newest marks.
  const words = `At ${timecode} (frame ${frame}) of ${directory}: `;
  drafts.change(thread, {
    ...draft,
    text: [draft.text.trimEnd(), words].filter(Boolean).join('\n'),
    files: [...draft.files.filter(({ path }) => path !== absolutePath), { ...draftFile(absolutePath), marks }],
  });
}
