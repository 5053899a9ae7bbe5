/*
 * Shows one line with a stop button while a dictation or a reading goes on out of sight. It joins
 * the stores of both with the place on the screen, and draws nothing when neither is away.
 */
import { IconButton } from '../ui/icon-button.tsx';
import './speech.css';
import { Square } from 'lucide-react';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { readAloudOf } from './read-aloud.ts';

/** Ends a dictation or a reading whose conversation is not on the screen. */
export function SoundLine() {
  const workspace = useWorkspace();
  const aloud = readAloudOf(workspace);
  const spoken = useStore(workspace.spoken);
  const read = useStore(aloud.now);
  const { sheet } = useStore(workspace.navigation.place);
  const open = useSelected(workspace.threads.all, () => workspace.currentThread()?.id);
  const titleOf = (threadId: string | undefined) => threadId && workspace.threads.get(threadId)?.title;
  // An open sheet counts as away even for the current conversation, since it takes its place on
  // the screen.
  const away = (threadId: string | undefined) => sheet !== null || threadId !== open;
  // A dictation goes before a reading. One that has no `stop` is passed over, and the reading may
  // show instead.
  const sound =
    spoken?.stop && away(spoken.threadId)
      ? { does: 'Listening', title: titleOf(spoken.threadId), stop: spoken.stop }
      : read && away(read.threadId)
        ? { does: 'Reading aloud', title: titleOf(read.threadId), stop: () => aloud.stop() }
        : undefined;
  if (!sound) return null;
  return (
    <div className="sound-line">
      <b>{sound.does}</b>
      <span className="cut">{sound.title}</span>
      <IconButton label={`Stop: ${sound.does}`} icon={Square} title="Stop" onClick={sound.stop} />
    </div>
  );
}
