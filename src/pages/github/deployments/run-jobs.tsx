/*
 * Shows the jobs of a workflow run with their logs, and the bar that cancels the run or starts it
 * again. Each job becomes a step of one Operation; its log is either a plain list of its steps or
 * a component that fetches the text and splits it into sections. The bar changes the run through
 * the repository's write, which reports a failure as a notice and refreshes the readings on
 * success.
 */
import { useMemo } from 'react';
import type { DeploymentJob, WorkflowRun } from '../../../lib/types/source-control/workflow-run.ts';
import { useStore } from '../../state/store.ts';
import { Decide, UnderWay } from '../../ui/patterns/frame.tsx';
import type { MarkName } from '../../ui/mark.tsx';
import { Operation, type OperationStep } from '../../ui/patterns/operation.tsx';
import { useAnswer } from '../../ui/use-answer.ts';
import type { RepositoryProps } from '../github-repository.ts';
import { FailureLine } from '../reading-lines.tsx';
import { logSections } from './log-sections.ts';
import { standingOf } from './run-words.ts';

const STEP_STATES: Partial<Record<MarkName, OperationStep['state']>> = {
  done: 'done',
  fail: 'failed',
  run: 'running',
  stop: 'skipped',
};

/** A run's jobs, each with its log. GitHub has a log only once its job has ended; until then its steps stand there. */
export function RunJobs({ repository, jobs }: RepositoryProps & { jobs: readonly DeploymentJob[] }) {
  // Nor does it where they could not be read.
  if (jobs.length === 0)
    return <FailureLine failure="GitHub has told of no jobs of this run." onRetry={repository.refresh} />;
  const steps = jobs.map((job): OperationStep => {
    const { mark, words, isUnderWay } = standingOf(job);
    // The first step with the same mark as its job explains it. For a failed job with the steps
    // Build (success) and Test (failure) that is Test, giving “Failed at “Test””; a running job
    // shows the name of its running step. Where no step matches, the job's own words stand.
    const telling = job.steps.find((step) => standingOf(step).mark === mark);
    const stepLines = job.steps.map((step) => `${step.name}: ${standingOf(step).words}`).join('\n');
    // A missing or unreadable time parses to NaN, which the || turns into undefined. A skipped job
    // shows its steps too, so no log is asked for it.
    return {
      id: String(job.id),
      name: job.name,
      state: STEP_STATES[mark] ?? 'waiting',
      sentence:
        telling && mark === 'fail' ? `Failed at “${telling.name}”` : telling && mark === 'run' ? telling.name : words,
      startedAt: Date.parse(job.startedAt) || undefined,
      endedAt: Date.parse(job.completedAt ?? '') || undefined,
      log: isUnderWay || job.conclusion === 'skipped' ? stepLines : <JobLog repository={repository} jobId={job.id} />,
    };
  });
  return <Operation label="Jobs" steps={steps} />;
}

function JobLog({ repository: { api, args, changes }, jobId }: RepositoryProps & { jobId: number }) {
  const answer = useAnswer(String(jobId), () => api.invoke('deployment:jobLog', ...args, jobId), useStore(changes));
  const log = answer?.value?.log;
  const sections = useMemo(() => logSections(log ?? ''), [log]);
  // This return has to stay below the hooks, which must run in the same order on each render. No
  // answer yet means reading; an answer without a value means failure.
  if (!answer?.value) return answer ? `The log could not be read. ${answer.failure}` : 'Reading the log';
  return (
    <span ref={showEnd}>
      {sections.map(({ title, text, isError }, index) => {
        // Compared with undefined because a group may have an empty title and must still fold.
        if (title === undefined) return isError ? <b key={index}>{text}</b> : text;
        return (
          <details key={index}>
            <summary>{title}</summary>
            {text}
          </details>
        );
      })}
    </span>
  );
}

/** A failure shows at a log's end. */
function showEnd(content: HTMLElement | null): void {
  // As a ref this gets the element on mounting and null on unmounting. Being one function outside
  // the component, it is not called again on each render, which would pull a reader who scrolled
  // up back to the end.
  content?.parentElement?.scrollTo({ top: content.parentElement.scrollHeight });
}

/** Cancels a run, or runs it again. */
export function RunBar({
  repository,
  run,
  jobs,
}: RepositoryProps & { run: WorkflowRun; jobs: readonly DeploymentJob[] }) {
  const { workspace, api, args } = repository;
  const { mark, words, isUnderWay } = standingOf(run);
  const name = `${run.name} #${run.runNumber}`;
  if (isUnderWay) {
    const askToCancel = () =>
      workspace.asked.set({
        title: `Cancel ${name}?`,
        text: 'Its jobs stop where they are.',
        confirm: 'Stop it',
        // The promise can be dropped because write catches a refused or failed request and answers
        // false.
        run: () => void repository.write(() => api.invoke('deployment:cancelRun', ...args, run.id)),
      });
    // Completed counts whatever the outcome: one failed, one succeeded and one running job make 2
    // of 3.
    return (
      <UnderWay
        what={`${name} is ${words}`}
        steps={{ done: jobs.filter(({ status }) => status === 'completed').length, of: jobs.length }}
      >
        <button type="button" className="quiet" onClick={askToCancel}>
          Cancel the run
        </button>
      </UnderWay>
    );
  }
  const rerun = (mode: 'failed' | 'all') =>
    void repository.write(() => api.invoke('deployment:rerunRun', ...args, run.id, mode));
  // Repeating only the failed jobs is offered for any outcome marked fail, timed_out included. A
  // cancelled run is marked stop and can only be run again whole.
  return (
    <Decide question="Run it again?" note={`${name}: ${words}.`}>
      <button type="button" className="quiet" onClick={() => rerun('all')}>
        Run all jobs again
      </button>
      {mark === 'fail' && (
        <button type="button" className="plain" onClick={() => rerun('failed')}>
          Run the failed jobs again
        </button>
      )}
    </Decide>
  );
}
