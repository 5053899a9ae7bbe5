import { useState, type ReactNode } from 'react';
import { FailureWithStep, sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine } from './state-line.tsx';
import { useIsShown } from './use-is-shown.ts';

/** Why a form was not taken. It stands in the form; whoever has left that meanwhile still hears of it. */
export function useFormFailure(): { line: ReactNode; tell: (error: unknown) => void; clear: () => void } {
  const { notices } = useWorkspace();
  const [failure, setFailure] = useState<{ error: unknown }>();
  const isShown = useIsShown();
  const step = failure?.error instanceof FailureWithStep && (
    <button type="button" className="plain" onClick={failure.error.action.run}>
      {failure.error.action.label}
    </button>
  );
  return {
    line: failure && (
      <StateLine mark="fail" action={step}>
        {sentenceOf(failure.error)}
      </StateLine>
    ),
    tell: (error) => (isShown.current ? setFailure({ error }) : notices.fail(error)),
    clear: () => setFailure(undefined),
  };
}
