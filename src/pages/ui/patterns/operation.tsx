import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { Mark, type MarkName } from '../mark.tsx';
import { Scale } from '../scale.tsx';
import { clock, duration } from '../times.ts';
import { useNow } from '../use-now.ts';

const MARKS = {
  waiting: 'todo',
  running: 'run',
  done: 'done',
  skipped: 'stop',
  failed: 'fail',
  /** Somebody has to look at what came of it. */
  review: 'review',
} satisfies Record<string, MarkName>;

export interface OperationStep {
  id: string;
  name: string;
  state: keyof typeof MARKS;
  /** What it does or did; of a failed step, why. */
  sentence?: ReactNode;
  /** From 0 to 1, while it runs. */
  progress?: number | undefined;
  startedAt?: number | undefined;
  endedAt?: number | undefined;
  /** Hangs below the step while it is the open one. */
  log?: ReactNode;
  /** A button in place of the time. */
  action?: ReactNode;
}

/** Steps with mark, sentence and time, in a `Detail` or a dialog. The one that runs or failed is open until the reader opens another. */
export function Operation({
  label,
  steps,
  onRetry,
}: {
  label: string;
  steps: readonly OperationStep[];
  onRetry?: (id: string) => void;
}) {
  const [chosen, choose] = useState<string | null>();
  const current = steps.find(({ state }) => state === 'running') ?? steps.find(({ state }) => state === 'failed');
  const open = chosen === undefined ? current?.id : chosen;
  return (
    <ol className="operation" aria-label={label}>
      {steps.map((step) => (
        <li key={step.id} aria-current={step === current ? 'step' : undefined} data-state={step.state}>
          <Mark name={MARKS[step.state]} {...(step.state === 'skipped' && { label: 'Skipped' })} />
          {step.log ? (
            <button
              type="button"
              className="step cut"
              aria-expanded={step.id === open}
              onClick={() => choose(step.id === open ? null : step.id)}
            >
              {step.name}
            </button>
          ) : (
            <b className="step cut" title={step.name}>
              {step.name}
            </b>
          )}
          <Sentence step={step} />
          {step.state === 'failed' && onRetry ? (
            <button type="button" className="plain" onClick={() => onRetry(step.id)}>
              Try again
            </button>
          ) : (
            (step.action ?? <Time step={step} />)
          )}
          {step.id === open && step.log && <Log name={step.name}>{step.log}</Log>}
        </li>
      ))}
    </ol>
  );
}

function Sentence({ step: { state, sentence, progress } }: { step: OperationStep }) {
  if (state === 'failed')
    return (
      <span className="why" role="alert">
        {sentence}
      </span>
    );
  if (state !== 'running' || progress === undefined) return <span className="cut">{sentence}</span>;
  const percent = `${Math.round(progress * 100)}%`;
  return (
    <span className="limit">
      <Scale value={progress} ticks={20} label={`${percent} done`} />
      <b>{percent}</b>
      <span className="cut">{sentence}</span>
    </span>
  );
}

function Time({ step: { state, startedAt, endedAt } }: { step: OperationStep }) {
  const now = useNow(state === 'running' && startedAt ? 1_000 : null);
  if (!startedAt) return <span />;
  return <span>{state === 'running' ? clock(now - startedAt) : endedAt ? duration(endedAt - startedAt) : ''}</span>;
}

/** Its end stays in view while the reader is there. */
function Log({ name, children }: { name: string; children: ReactNode }) {
  const log = useRef<HTMLPreElement>(null);
  const follows = useRef(true);
  useLayoutEffect(() => {
    if (log.current && follows.current) log.current.scrollTop = log.current.scrollHeight;
  });
  return (
    <pre
      ref={log}
      className="log"
      role="group"
      aria-label={`Log of ${name}`}
      tabIndex={0}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        follows.current = scrollHeight - scrollTop - clientHeight < 8;
      }}
    >
      {children}
    </pre>
  );
}
