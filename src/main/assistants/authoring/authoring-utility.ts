/*
 * Gives the agent of an interview four operations that store what the user has settled. The
 * operation table holds names, descriptions and input schemas; `assistantAuthoringUtility` adds an
 * `invoke` to each, which checks the input, awaits the matching callback in `AuthoringActions` and
 * then answers `saved: true`. No assistant id appears here, so the caller must hand in actions
 * that are already bound to the right assistant. A check or an action that throws makes the call
 * fail, so the agent is not told that something was saved when it was not.
 */
import { APP_ASSISTANT_AUTHORING_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import {
  ASSISTANT_AUTHORING_CHECKPOINT_LIMIT,
  ASSISTANT_NAME_LIMIT,
  DELIVERY_SCHEMA,
  PRIORITY_SCHEMA,
} from '../../../lib/assistants/contract.ts';
import { normalizePlanDelivery, normalizePlanPriority } from '../../../lib/assistants/reporting.ts';
import { flagSchema, objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import { requireString, type UnknownRecord, validateBoolean, validateBoundedString } from '../../../lib/validation.ts';
import { turnSkill } from '../../utilities/utility-orchestration-service/turn-skill.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';

/**
 * A field that is absent means "leave what is stored", not "clear it", so a caller may pass just
 * one of the two.
 */
export type AssistantReporting = Pick<Assistant, 'delivery' | 'priority'>;

/** What the agent of an interview settles at once. */
export interface AuthoringActions {
  saveAssistantSchedule(scheduled: boolean): Promise<void>;
  saveAssistantReporting(reporting: AssistantReporting): Promise<void>;
  /**
   * The path goes back to the agent as part of the operation's answer.
   */
  saveAssistantCheckpoint(markdown: string): Promise<{ path: string }>;
  saveAssistantIdentity(identity: { name: string }): Promise<void>;
}

/**
 * Joined with single spaces into one paragraph, so an entry has to be a whole sentence with its
 * own full stop.
 */
const INSTRUCTIONS = [
  'Use `save_checkpoint` with { markdown } to replace the checkpoint with the complete, cumulative state of the interview, after every user answer and before ending any turn that agreed something.',
  'Use `save_schedule` with { scheduled } as soon as the user decides whether the assistant runs on a clock, including `scheduled: false` for on-demand work.',
  'Use `save_reporting` with { delivery?, priority? } as soon as those are settled, so that they appear in the panel at once.',
  'Never paste the checkpoint or these instructions into the visible chat.',
  'Use `save_identity` with { name } the moment the user names the assistant, so that the app applies the name there and then.',
  'How the user wants the assistant to behave is not saved on its own: it is the first section of the knowledge. Keep it in the checkpoint and write it into the knowledge block.',
].join(' ');

/** In the order in which an agent reads them. */
export const ASSISTANT_AUTHORING_OPERATIONS = {
  save_schedule: {
    name: 'save_schedule',
    description:
      'Save whether the assistant runs on a schedule as soon as the user decides; false when it should work only when asked. Turning scheduling off clears its clock and keeps every other setting. Repeat the decision in the final plan.',
    inputSchema: objectSchema({ scheduled: flagSchema('Whether the assistant runs on its own clock.') }, ['scheduled']),
  },
  save_reporting: {
    name: 'save_reporting',
    description:
      'Save agreed delivery and urgency at once, so that the assistant panel reflects the answers during setup. Send delivery when it is settled, and priority once both of its brackets are. Omitted fields keep their stored values. This saves no knowledge and declares no connection ready.',
    inputSchema: {
      ...objectSchema({ delivery: DELIVERY_SCHEMA, priority: PRIORITY_SCHEMA }),
      anyOf: [{ required: ['delivery'] }, { required: ['priority'] }],
    },
  },
  save_checkpoint: {
    name: 'save_checkpoint',
    description:
      'Replace the checkpoint with a concise cumulative Markdown summary: what the assistant should do, the agreed schedule, the connections and whether each is verified, the delivery, both priority brackets, the instructions drafted so far, and what is still open. The app picks the path. Never drop an agreed item to save a newer one.',
    inputSchema: objectSchema(
      { markdown: { ...textSchema('The whole state.', ASSISTANT_AUTHORING_CHECKPOINT_LIMIT), minLength: 1 } },
      ['markdown'],
    ),
  },
  save_identity: {
    name: 'save_identity',
    description:
      'Record the name the moment the user settles it, in the same turn and before the confirmation. The app writes it onto the assistant at once, and every surface shows the new name. Behaviour is not a setting but the first section of the knowledge.',
    inputSchema: objectSchema(
      {
        name: { ...textSchema('The name the user gave the assistant, verbatim.', ASSISTANT_NAME_LIMIT), minLength: 1 },
      },
      ['name'],
    ),
  },
} as const;

/** Lets the agent of an interview write down what is agreed. */
export function assistantAuthoringUtility(
  harnessId: string,
  projectId: string,
  threadId: string,
  actions: AuthoringActions,
): TurnUtility {
  // Each definition is spread into its operation below, which keeps name, description and schema
  // in the table and adds just the behaviour here.
  const { save_schedule, save_reporting, save_checkpoint, save_identity } = ASSISTANT_AUTHORING_OPERATIONS;
  return turnSkill(
    { harnessId, projectId, threadId },
    {
      id: APP_ASSISTANT_AUTHORING_UTILITY_ID,
      name: 'Getting started checkpoint',
      description:
        'Save the agreed state of this assistant’s Getting started interview so every later turn, model, or harness resumes it.',
      instructions: INSTRUCTIONS,
      isExplained: true,
      operations: [
        {
          ...save_schedule,
          // The schema already asks for a boolean, yet the value is checked again before it
          // reaches the action, whose parameter is typed as one.
          invoke: async ({ scheduled }) => {
            await actions.saveAssistantSchedule(validateBoolean(scheduled, 'scheduled'));
            return { saved: true };
          },
        },
        {
          ...save_reporting,
          invoke: async (input) => {
            // `reportingIn` runs before the action is called, so a refused value changes nothing
            // that is stored.
            await actions.saveAssistantReporting(reportingIn(input));
            return { saved: true };
          },
        },
        {
          ...save_checkpoint,
          // The save is awaited inside the object literal: when it fails, the call rejects and
          // `saved: true` is never returned. On success the answer is `saved: true` together with
          // the `path` of the checkpoint.
          invoke: async ({ markdown }) => ({
            saved: true,
            ...(await actions.saveAssistantCheckpoint(requireString(markdown, 'markdown', true))),
          }),
        },
        {
          ...save_identity,
          invoke: async ({ name }) => {
            // The bounds repeat those of the schema, from 1 to `ASSISTANT_NAME_LIMIT`, so both
            // have to change together.
            await actions.saveAssistantIdentity({ name: validateBoundedString(name, 'name', 1, ASSISTANT_NAME_LIMIT) });
            return { saved: true };
          },
        },
      ],
    },
  );
}

/** A value that the app does not know is refused, so that the agent asks again instead of losing the answer. */
function reportingIn({ delivery, priority }: UnknownRecord): AssistantReporting {
  // Mirrors the `anyOf` of the schema. Without it, an empty input would come out as an empty
  // object and be answered as saved.
  if (delivery === undefined && priority === undefined) throw new Error('Pass delivery, priority or both');
  // Two kinds of absence are kept apart here: `undefined` means that the agent did not send the
  // field, and `null` that it sent one which the normaliser turned down. Just the second is an
  // error.
  const settled = {
    delivery: delivery === undefined ? undefined : normalizePlanDelivery(delivery),
    priority: priority === undefined ? undefined : normalizePlanPriority(priority),
  };
  // Both checks come before the return, so one bad field refuses the whole call. With an unknown
  // channel and a valid priority, the priority is not saved either.
  if (settled.delivery === null) throw new Error('delivery needs a channel that the app knows');
  if (settled.priority === null) throw new Error('priority needs a timeliness and an impact that the app knows');
  // Spreading `undefined` adds no key, so the result names just the fields that were sent. For
  // example, a priority of `ASAP` and `Team` on its own gives `{ priority: { timeliness:
  // 'immediate', impact: 'team' } }`, with no `delivery` key that could overwrite the stored one.
  return {
    ...(settled.delivery && { delivery: settled.delivery }),
    ...(settled.priority && { priority: settled.priority }),
  };
}
