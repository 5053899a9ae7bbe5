import { errorText } from '../../../lib/error-text.ts';
import { GeneratedJsonParseError, parseGeneratedJson } from '../../../lib/planning/generated-json.ts';
import { GeneratedOutputError } from '../../../lib/planning/generated-output-error.ts';
import type { AssignmentPlanContent } from '../../../lib/types/planning/assignment.ts';
import { isRecord } from '../../../lib/validation.ts';
import { parseGeneratedAssignmentContent } from '../assignments/generated-assignment.ts';
import type { GeneratedOutput } from '../generation/generation-session.ts';

/** An answer that was to be a task graph and is none. */
export class GeneratedAssignmentOutputError extends GeneratedOutputError {
  override readonly name = 'GeneratedAssignmentOutputError';
}

/** The task graph that a model answered with. */
export function readGeneratedAssignment({ value, text }: GeneratedOutput): AssignmentPlanContent {
  try {
    return parseGeneratedAssignmentContent(
      value ?? parseGeneratedJson(text, 'The Sr. Engineer returned invalid Assignment JSON'),
    );
  } catch (error) {
    const rejected = value === undefined ? text : JSON.stringify(value, null, 2);
    throw new GeneratedAssignmentOutputError(errorText(error), rejected);
  }
}

/** What a turn of a discussion ended with, if that is meant as a task graph and not as part of the talk. */
export function submittedAssignment({ value, text }: GeneratedOutput): unknown {
  if (value !== undefined) return value;
  try {
    const found = parseGeneratedJson(text, 'The Assignment agent returned invalid JSON');
    return isRecord(found) && 'phases' in found && 'tasks' in found ? found : undefined;
  } catch (error) {
    if (error instanceof GeneratedJsonParseError) return undefined;
    throw error;
  }
}
