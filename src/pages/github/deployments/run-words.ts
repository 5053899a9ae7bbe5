/*
 * Turns GitHub's status words into a mark, words to read and whether work is still going on, for
 * runs, jobs, steps and deployments alike.
 */
import type { GitHubDeploymentStatus } from '../../../lib/types/source-control/workflow-run.ts';
import type { MarkName } from '../../ui/mark.tsx';

export interface Standing {
  mark: MarkName;
  words: string;
  isUnderWay: boolean;
}

const MARKS: Record<string, MarkName> = {
  success: 'done',
  failure: 'fail',
  error: 'fail',
  timed_out: 'fail',
  startup_failure: 'fail',
  action_required: 'pause',
  waiting: 'pause',
  in_progress: 'run',
  queued: 'todo',
  pending: 'todo',
  unknown: 'todo',
};
const WORDS: Record<string, string> = {
  success: 'succeeded',
  failure: 'failed',
  error: 'failed',
  in_progress: 'running',
  unknown: 'waiting',
};

function standing(word: string, isUnderWay: boolean): Standing {
  // Words without an entry still work: cancelled gets the stop mark, and timed_out reads as “timed
  // out”.
  return { mark: MARKS[word] ?? 'stop', words: WORDS[word] ?? word.replaceAll('_', ' '), isUnderWay };
}

/** Of a run, a job or a step. */
export function standingOf({ status, conclusion }: { status: string; conclusion: string | null }): Standing {
  // The conclusion wins once there is one, but only the status decides whether it is under way.
  return standing(conclusion ?? status, status !== 'completed');
}

export function deploymentStanding(status: GitHubDeploymentStatus | null): Standing {
  if (!status) return { mark: 'todo', words: 'status unknown', isUnderWay: false };
  // A waiting deployment is marked pause and is not under way.
  return standing(status.state, ['in_progress', 'queued', 'pending'].includes(status.state));
}

export const toneOf = ({ mark }: Standing) => (mark === 'fail' ? 'ended' : mark === 'stop' ? 'past' : undefined);
