import { errorText } from '../../../lib/error-text.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { isGiven, optionalText } from './tool-input.ts';

const MAX_RUN_STEPS = 25;
/** By these an answer tells whether the page took the operation. */
const OUTCOMES = ['ok', 'clicked', 'typed', 'selected', 'checked', 'scrolled', 'uploaded'];

/** Steps behind a refused one would send a form without what it was for. */
const isRefused = (answer: UnknownRecord): boolean => OUTCOMES.some((name) => answer[name] === false);

type Execute = (operation: string, input: UnknownRecord) => Promise<UnknownRecord>;

export function stepsOf({ steps }: UnknownRecord): unknown[] {
  if (!Array.isArray(steps) || steps.length === 0)
    throw new TypeError('steps must be a list of {"op": "click", ...} operations to run in order');
  if (steps.length <= MAX_RUN_STEPS) return steps;
  throw new TypeError(
    `A run carries at most ${MAX_RUN_STEPS} steps. Split the flow into two calls rather than one long one.`,
  );
}

/** One after the other. What was done before a failure stays in the answer. */
export async function runSteps(input: UnknownRecord, execute: Execute): Promise<UnknownRecord> {
  const given = stepsOf(input);
  const page = isGiven(input['page']) && { page: input['page'] };
  const steps: UnknownRecord[] = [];
  let failed = false;
  for (const [step, record] of given.entries()) {
    const { op: name, ...own } = isRecord(record) ? record : {};
    const op = optionalText(name);
    try {
      if (!op) throw new TypeError('each step needs an "op" naming the operation to run');
      if (op === 'run') throw new TypeError('a run cannot contain another run');
      const answer = await execute(op, { ...own, ...page });
      steps.push({ step, op, ...stepSummary(answer) });
      if (!isRefused(answer)) continue;
    } catch (error) {
      steps.push({ step, op, error: errorText(error) });
    }
    failed = true;
    if (input['stopOnError'] !== false) break;
  }
  const stopped = failed && input['stopOnError'] !== false;
  return { result: { steps: steps.length, requested: given.length, failed, ...(stopped && { stopped }) }, steps };
}

/** Without what the run's own answer says once for all. */
function stepSummary(answer: UnknownRecord): UnknownRecord {
  const repeated = ['tabId', 'projectId', 'threadId', 'page', 'userPage', 'threadBrowser'];
  return Object.fromEntries(
    Object.entries(answer).filter(([name, value]) => value !== undefined && !repeated.includes(name)),
  );
}
