import type { ReactNode } from 'react';
import { FailedAnswer, WorkingLine } from './state-line.tsx';
import { useAnswer } from './use-answer.ts';

/** Stands where a list that others hold, too, is missing: has it read, and says why it can't be. */
export function UntilRead({ read, children }: { read: () => Promise<unknown>; children: ReactNode }) {
  const answer = useAnswer('', read);
  return answer?.failure === undefined ? <WorkingLine>{children}</WorkingLine> : <FailedAnswer of={answer} />;
}
