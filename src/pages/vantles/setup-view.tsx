import { useState } from 'react';
import type { VantleSetupProgressEvent, VantleSetupStep } from '../../lib/types/vantle-setup.ts';
import type { PresentedVantleEntry } from '../../lib/types/vantle.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { UnderWay } from '../ui/patterns/frame.tsx';
import { Operation, type OperationStep } from '../ui/patterns/operation.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { atTime, clock } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { SetupChoices } from './setup-choices.tsx';
import { type FollowedSetup, isActive, vantlesOf } from './vantles.ts';

const STATES: Record<VantleSetupStep['status'], OperationStep['state']> = {
  pending: 'waiting',
  running: 'running',
  succeeded: 'done',
  failed: 'failed',
  blocked: 'failed',
  interrupted: 'failed',
  skipped: 'skipped',
  cancelled: 'skipped',
};
const STAGES = { starting: 'Starting', downloading: 'Downloading', verifying: 'Verifying' };

/** The set-up that runs or ran last, or the choices for one. */
export function SetupView({ vantle }: { vantle: PresentedVantleEntry }) {
  const vantles = vantlesOf(useWorkspace());
  const { id } = vantle;
  const setup = useSelected(vantles.setups, (setups) => setups.get(id));
  const isAsked = useSelected(vantles.asked, (asked) => asked.has(id));
  const [isChoosing, setIsChoosing] = useState(false);
  const operation = setup?.operation;
  if (!setup) return null;
  if (!operation || isChoosing)
    return <SetupChoices vantle={vantle} previous={operation?.configuration} onBegun={() => setIsChoosing(false)} />;
  const isRunning = isActive(operation);
  // The machine is looked at before the steps go on.
  const isTrying = isAsked && !isRunning;
  const lacking = operation.steps.find(({ id }) => id === 'verify')?.detail;
  // The step itself says why.
  const reason = operation.steps.some(({ status }) => status === 'failed')
    ? 'Setup stopped at the step that failed. What was done is kept.'
    : operation.error;
  return (
    <>
      <Operation
        label={`Setup of ${vantle.name}`}
        steps={operation.steps.map((step) => {
          const shown = stepOf(step, setup);
          return isTrying && shown.state === 'failed' ? { id: step.id, name: step.name, ...TRYING } : shown;
        })}
        {...(!isRunning && { onRetry: () => void vantles.retry(id) })}
      />
      {isRunning || isTrying ? (
        <p className="fact">Setup goes on when you leave this page. Cancelling keeps the steps that are done.</p>
      ) : (
        <StateLine
          mark={operation.status !== 'succeeded' ? 'fail' : lacking ? 'review' : 'done'}
          action={
            <button type="button" className="plain" onClick={() => setIsChoosing(true)}>
              Set up again…
            </button>
          }
        >
          {operation.status === 'succeeded' && lacking
            ? `Setup has done what it could. ${lacking}`
            : (END_WORDS[operation.status] ?? reason ?? 'Setup did not come to its end.')}
        </StateLine>
      )}
    </>
  );
}

const TRYING = { state: 'running', sentence: 'Trying again' } as const;
const END_WORDS: Partial<Record<string, string>> = {
  succeeded: 'This machine is ready for agents.',
  cancelled: 'Setup was cancelled. What was done is kept.',
  interrupted: 'The app was closed while setup ran. What was done is kept.',
};

/** At the foot of the page, while a set-up runs. */
export function SetupBar({ vantleId }: { vantleId: string }) {
  const vantles = vantlesOf(useWorkspace());
  const operation = useSelected(vantles.setups, (setups) => setups.get(vantleId)?.operation);
  const now = useNow(operation && isActive(operation) ? 1_000 : null);
  if (!operation || !isActive(operation)) return null;
  const { steps, startedAt } = operation;
  const current = steps.find(({ status }) => status === 'running');
  const done = steps.filter(({ status }) => status !== 'running' && status !== 'pending').length;
  return (
    <UnderWay what={current?.name ?? 'Setting up'} steps={{ done, of: steps.length }}>
      <span className="fact">{clock(now - startedAt)}</span>
      <button type="button" className="quiet" onClick={() => void vantles.cancel(vantleId)}>
        Cancel
      </button>
    </UnderWay>
  );
}

function stepOf(step: VantleSetupStep, { events }: FollowedSetup): OperationStep {
  const { id, name, status, error, skippedReason, detail, installProgress, startedAt, finishedAt, output } = step;
  const log = status === 'running' || status === 'failed' ? logOf(id, events) : [];
  const words =
    error ?? skippedReason ?? (installProgress && status === 'running' ? STAGES[installProgress.stage] : detail);
  return {
    id,
    name,
    state: STATES[status],
    sentence: status === 'cancelled' ? 'Cancelled' : words,
    progress: installProgress?.percent === undefined ? undefined : installProgress.percent / 100,
    startedAt,
    endedAt: finishedAt,
    ...((output || log.length > 1) && { log: output ?? log.join('\n') }),
  };
}

/** Each line is news: what the step began with, how an installer went on, and why it failed. */
function logOf(stepId: string, events: readonly VantleSetupProgressEvent[]): string[] {
  const lines: string[] = [];
  let last = '';
  for (const { currentStepId, steps, message } of events) {
    const step = steps.find(({ id }) => id === stepId);
    if (currentStepId !== stepId || !step) continue;
    const stage = step.installProgress && STAGES[step.installProgress.stage];
    const words =
      message === undefined ? (stage ?? (step.status === 'running' ? 'Starting' : '')) : `Failed: ${message}`;
    if (words === '' || words === last) continue;
    last = words;
    lines.push(`${atTime(step.finishedAt ?? step.startedAt ?? 0)}  ${words}`);
  }
  return lines;
}
