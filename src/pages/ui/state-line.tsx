import { useEffect, useState, type ReactNode } from 'react';
import { Mark, type MarkName } from './mark.tsx';

/** Stands where content would be: what is the matter, and the next step. Where nothing has begun, the ring of that mark would look like a button. */
export function StateLine({ mark, children, action }: { mark: MarkName; children: ReactNode; action?: ReactNode }) {
  return (
    <div className="state" role={mark === 'fail' ? 'alert' : 'status'}>
      {mark === 'todo' ? <span className="m" /> : <Mark name={mark} />}
      <span className="said">{children}</span>
      {action}
    </div>
  );
}

/** In the middle of a page that holds nothing yet: what belongs there, and the first step. */
export function EmptyPage({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className="empty-page" role="status">
      <p>{children}</p>
      {action}
    </div>
  );
}

/** Something could not be read or done, and may be tried again. */
export function FailedLine({ children, onRetry }: { children: ReactNode; onRetry: () => void }) {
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

/** Why there is no answer, and the way to ask once more where the question was put here. */
export function FailedAnswer({ of: { failure, again } }: { of: { failure: string; again?: () => void } }) {
  return again ? <FailedLine onRetry={again}>{failure}</FailedLine> : <StateLine mark="fail">{failure}</StateLine>;
}

const PATIENCE_MS = 300;

/** Most work is done before anybody would have read that it is under way. */
export function useLate(): boolean {
  const [late, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  return late;
}

/** Stands where content is about to be, also before it is seen. */
export function WorkingLine({ children }: { children: ReactNode }) {
  return (
    <div className="state working" role="status" hidden={!useLate()}>
      <Mark name="run" />
      <span className="said">{children}</span>
    </div>
  );
}
