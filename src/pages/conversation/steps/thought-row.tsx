/*
 * Shows an agent's reasoning as a foldable row: the first line of its summary, or of the text
 * where there is none, with the time taken once both ends are known, and the full text inside.
 */
import { memo } from 'react';
import type { ReasoningPart } from '../../../lib/types/agent-message.ts';
import { plainWords } from '../../state/plain-words.ts';
import { duration } from '../../ui/times.ts';
import { firstLine, StepRow, Told } from './step-row.tsx';

export const ThoughtRow = memo(function ThoughtRow({ part, running }: { part: ReasoningPart; running: boolean }) {
  const text = part.summary || part.text;
  const { start, end } = part.time ?? {};
  return (
    <StepRow
      mark={running ? 'run' : 'done'}
      verb="Thought"
      note={plainWords(firstLine(text))}
      figure={start && end ? duration(end - start) : ''}
    >
      {() => <Told text={part.text || text} />}
    </StepRow>
  );
});
