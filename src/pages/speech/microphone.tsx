/*
 * Draws the dictation controls of a thread's composer, and the running time and level of a
 * recording. The dictation is held per workspace, not per composer, so its current take is
 * compared with the thread at hand. A take of this thread shows its progress and a way to drop it;
 * a take of another thread only disables the button here.
 */
import { IconButton } from '../ui/icon-button.tsx';
import './speech.css';
import { Mic, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { clock } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { dictationOf } from './dictation.ts';
import { nameRecordingKey } from './recording-key.ts';
import type { Recording } from './recorder.ts';

/** In the composer. While it listens, the composer's own button stops it. */
export function Microphone({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const dictation = dictationOf(workspace);
  const take = useStore(dictation.take);
  const key = useStore(workspace.settings.config)?.sound.voiceRecordingShortcut;
  if (take?.recording && take.thread.id === thread.id)
    return (
      <>
        {take.phase === 'listening' ? <Listening recording={take.recording} /> : <span className="fact">Writing</span>}
        <IconButton
          label={take.phase === 'listening' ? 'Discard the recording' : 'Don’t write it down'}
          icon={X}
          onClick={() => dictation.leave()}
        />
      </>
    );
  // The microphone is being opened, and hears nothing yet.
  if (take?.thread.id === thread.id) return <span className="fact">One moment</span>;
  // Both cases of this thread's own take have returned above, so a take that is left here belongs
  // to another thread. That is why the title names that thread.
  return (
    <IconButton
      label="Dictate"
      icon={Mic}
      title={
        take
          ? `You are dictating in “${take.thread.title}”`
          : `Dictate${key ? `  ${nameRecordingKey(key, workspace.api.windowInfo.platform)}` : ''}`
      }
      disabled={take !== null || thread.userInputLocked}
      onClick={() => void dictation.start(thread)}
    />
  );
}

export function Listening({
  recording: { startedAt, levels },
}: {
  /**
   * Only these two fields are needed, so a clip that belongs to no thread can be shown as well.
   */
  recording: Pick<Recording, 'startedAt' | 'levels'>;
}) {
  // This clock moves in steps and can lie before startedAt just after the start. The difference is
  // therefore held at zero or above.
  const now = useNow(1_000);
  return (
    <>
      {levels && <Level levels={levels} />}
      <span className="fact" role="timer" aria-label="Length of the recording">
        {clock(Math.max(0, now - startedAt))}
      </span>
    </>
  );
}

const BARS = 8;
const QUIET_PX = 4;
/**
 * A level of 0 gives 4 px and a level of 1 gives 16 px; 0.5 gives 4 + 0.5 × 12 = 10 px.
 */
const LOUD_PX = 16;

/** Moves with the voice, so that the speaker sees whether they are heard. */
function Level({ levels }: { levels: () => readonly number[] }) {
  const bars = useRef<HTMLSpanElement>(null);
  // Writes the heights straight to the elements, so that the bars can move on every frame without
  // a React render.
  useEffect(() => {
    let frame = requestAnimationFrame(function draw() {
      // Read anew on each frame. A bar for which there is no level counts as 0 and stays at its
      // quiet height.
      const now = levels();
      for (const [index, bar] of [...(bars.current?.children ?? [])].entries())
        if (bar instanceof HTMLElement) bar.style.height = `${QUIET_PX + (now[index] ?? 0) * (LOUD_PX - QUIET_PX)}px`;
      // Keeps the latest request, since the cleanup must cancel the one still pending and not the
      // first.
      frame = requestAnimationFrame(draw);
    });
    return () => cancelAnimationFrame(frame);
  }, [levels]);
  return (
    <span ref={bars} className="level" role="img" aria-label="Microphone level">
      {Array.from({ length: BARS }, (_, index) => (
        <i key={index} />
      ))}
    </span>
  );
}
