/*
 * Turns an agent's named request into one completion by a model the user picked. The executor
 * validates the input, loads the experts for the thread, resolves the name, then tries the named
 * expert and after it the others that produce the same thing, one at a time, until one answers.
 * Each failed attempt is kept as text, which goes out with a later answer or in the final error.
 * Refusals are thrown as sentences addressed to the agent, so their wording steers its next step.
 */
import { DESIGN_CRAFTS, isMediaCraft } from '../../../lib/design/crafts.ts';
import {
  designAssignmentReference,
  type EffectiveExperts,
  resolveDesignAssignment,
} from '../../../lib/design/experts.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { DesignAssignment } from '../../../lib/types/app-config.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type {
  DesignAssignmentRequest,
  DesignAssignmentResult,
} from '../../planning/assignments/chat-engine-assignment-run.ts';

export interface DelegationContext {
  projectId: string;
  threadId: string;
}

export interface DelegationResult {
  assignment: string;
  label: string;
  produces: string;
  /**
   * Built from what the answer reports, not from the selection, for example `codex/openai/one`.
   */
  model: string;
  output: string;
  /**
   * Absent, not empty, when no attempt failed; otherwise one entry per failed attempt, in the
   * order tried.
   */
  fell_back_from?: string[];
  note: string;
}

/**
 * `run` signals a failed model by rejecting, and the executor then moves on to the next expert
 * whatever the error was.
 */
interface DelegationOptions {
  experts(context: DelegationContext): Promise<EffectiveExperts>;
  run(request: DesignAssignmentRequest): Promise<DesignAssignmentResult>;
}

const MAX_NAME_LENGTH = 120;
const MAX_PROMPT_LENGTH = 60_000;
const ASK_IN_SETTINGS = 'Never choose a model yourself.';

/** Carries out `delegate`: a model that the user assigned writes what an agent asks for. */
export function createDesignAssignmentExecutor({ experts, run }: DelegationOptions) {
  return async (operation: string, input: UnknownRecord, context: DelegationContext): Promise<DelegationResult> => {
    if (operation !== 'delegate')
      throw new Error(
        `The design delegation exposes one operation, "delegate", and no operation named "${operation}".`,
      );
    const name = requireField(input, 'assignment', MAX_NAME_LENGTH);
    const prompt = requireField(input, 'prompt', MAX_PROMPT_LENGTH);
    // Comes after both field checks, so malformed input never causes a lookup. `availability` is
    // read only when the list is empty, to choose between the muted and the unassigned wording.
    const { availability, assignments } = await experts(context);
    const named = resolveDesignAssignment({ assignments }, name);
    if (!named) {
      if (assignments.length === 0) throw new Error(refusalForNoExpert(availability));
      throw new Error(
        `There is no expert named "${name}". The user assigned ${assignments.map(designAssignmentReference).join(', ')}; delegate one of those, or ask them to add the work you need in Settings, Design.`,
      );
    }
    const { produces = 'text' } = named;
    const { work } = DESIGN_CRAFTS[produces];
    if (isMediaCraft(produces))
      throw new Error(
        `"${named.label}" produces ${work} by generation rather than by a completion. Call the \`generate\` operation with kind "${produces}", and the model the user assigned to that craft produces the file; never write the asset yourself.`,
      );
    // Compares by reference, so it relies on the resolver returning an element of this same list;
    // a copy would be tried twice. A missing `produces` counts as text on both sides.
    const others = assignments.filter((each) => each !== named && (each.produces ?? 'text') === produces);
    const failures: string[] = [];
    for (const { id, label, instructions, selection } of [named, ...others]) {
      // An expert without a selection is skipped and leaves no entry in `failures`.
      if (!selection) continue;
      try {
        // Missing or blank instructions drop out, leaving the prompt alone. With ` Be brief. ` and
        // `A headline` the result is `Be brief.`, a blank line, then `A headline`. The length
        // limit was applied to the prompt before this, so instructions come on top of it.
        const guided = [instructions?.trim(), prompt].filter(Boolean).join('\n\n');
        // The `await` must stay inside the `try`: a promise returned without it would reject past
        // the `catch` and end the fallback.
        const answer = await run({ selection, label, prompt: guided, ...context });
        const told =
          failures.length > 0
            ? 'The first choice failed, so another expert of the same craft answered.'
            : 'This is the expert’s answer.';
        return {
          assignment: id,
          label,
          produces,
          model: `${answer.harnessId}/${answer.providerId}/${answer.modelId}`,
          output: answer.text,
          ...(failures.length > 0 && { fell_back_from: failures }),
          note: `${told} It did not see this conversation, so it knew only what the prompt carried.`,
        };
      } catch (error) {
        failures.push(`${label} (${id}): ${errorText(error)}`);
      }
    }
    // Reached when no candidate answered. If `copy` and `names` both fail, their entries are
    // joined with `; `. If no other expert has a selection, the single failure is quoted, or
    // nothing when the named expert had none either, and `trim` removes the space left behind.
    throw new Error(
      others.some(isRunnable)
        ? `Every model the user assigned for ${work} failed. ${failures.join('; ')}`
        : `The model assigned to "${named.label}" did not answer. ${failures[0] ?? ''}`.trim(),
    );
  };
}

function refusalForNoExpert(availability: EffectiveExperts['availability']): string {
  return availability === 'muted'
    ? `The user turned the experts off for this thread, so nothing is delegated here. Do the work with your own tools when you can, and where it genuinely needs a model, tell the user plainly which work needs one and that they can turn the experts back on for this thread from the design coordinator. ${ASK_IN_SETTINGS}`
    : `No expert is assigned yet: the user has not put a model on any of the work a design or a composition needs. Do the work with your own tools when you can, and when the work needs something you cannot produce, tell the user plainly which work needs a model and that they assign it in Settings, Design. ${ASK_IN_SETTINGS}`;
}

function isRunnable({ selection }: DesignAssignment): boolean {
  return selection !== undefined;
}

/**
 * A missing or non-string value becomes empty text and is rejected like a blank one. Length is
 * measured after trimming and the limit is inclusive, so a name of 120 characters with spaces
 * around it passes and one of 121 fails. The error names the field but not its value.
 */
function requireField(input: UnknownRecord, field: string, maxLength: number): string {
  const value = input[field];
  const text = typeof value === 'string' ? value.trim() : '';
  if (text === '' || text.length > maxLength || text.includes('\0')) throw new Error(`${field} is invalid`);
  return text;
}
