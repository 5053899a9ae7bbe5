/*
 * Offers to read one turn's answer aloud, or to stop while that same turn is being read. The state
 * comes from the workspace's reader, so when another turn is read this button goes back to
 * offering.
 */
import { Square, Volume2 } from 'lucide-react';
import { useContext } from 'react';
import { AnswerWords } from '../conversation/answer-words.ts';
import { answerOf, type Turn } from '../conversation/turns.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { readAloudOf } from './read-aloud.ts';

/** Below an answer. */
export function ReadAloudButton({ turn }: { turn: Turn }) {
  const workspace = useWorkspace();
  const aloud = readAloudOf(workspace);
  const isRead = useSelected(aloud.now, (now) => now?.id === turn.lastId);
  const answer = answerOf(turn, useContext(AnswerWords).said);
  // Without words there is nothing to read. The hooks stand above this return, so they run on
  // every render.
  if (answer === '') return null;
  const label = isRead ? 'Stop reading' : 'Read aloud';
  const Icon = isRead ? Square : Volume2;
  return (
    <IconButton
      label={label}
      icon={Icon}
      onClick={() => (isRead ? aloud.stop() : void workspace.notices.attempt(() => aloud.read(turn.lastId, answer)))}
    />
  );
}
