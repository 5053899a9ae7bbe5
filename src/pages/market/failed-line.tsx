/*
 * Draws a failure with a button that calls `onRetry`; trying again is left to the caller.
 */
import { StateLine } from '../ui/state-line.tsx';

export function FailedLine({ children, onRetry }: { children: string; onRetry: () => void }) {
  const action = (
    <button type="button" className="plain" onClick={onRetry}>
      Try again
    </button>
  );
  return (
    <StateLine mark="fail" action={action}>
      {children}
    </StateLine>
  );
}
