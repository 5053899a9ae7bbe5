import { APP_FOLLOW_UP_UTILITY_ID } from '../utilities/app-utility-ids.ts';
import { objectSchema, textSchema } from '../gateway/tool-definition.ts';

export const FOLLOW_UP_MIN_LEAD_MS = 60_000;
export const FOLLOW_UP_MAX_HORIZON_MS = 30 * 24 * 60 * 60_000;
export const FOLLOW_UP_NOTE_LIMIT = 160;
export const FOLLOW_UP_PROMPT_LIMIT = 2_000;

export const FOLLOW_UP_CAPABILITY_NAME = APP_FOLLOW_UP_UTILITY_ID;

export const FOLLOW_UP_CAPABILITY_SUMMARY =
  'Schedule a reminder that wakes this thread once, at a time the user agreed to, for work that waits on someone else: closed support hours, a promised callback, an e-mailed ticket, a refund or review window, maintenance that has to finish. The thread resumes with its browser pages still open and a self-contained instruction that you write. It asks the user first, is cancelled with the thread, and never runs early.';

export const FOLLOW_UP_CAPABILITY_DOCS = `# Wake this thread later

Some work cannot finish inside one turn, because the next step belongs to someone else's clock. Waiting is no reason to hand the work back to the user.

## When to use it

- Only when the next step is blocked until a time that you can name.
- Always state that time first, in the user's own time zone, and ask whether the user wants you to pick it up then. Never arm a wake silently, or one the user did not agree to.
- Not for something that the user should do, and not to poll a page that you can poll within this turn.

## How to schedule one

Call \`tdl_util_use\` with \`utility_id\` "${APP_FOLLOW_UP_UTILITY_ID}", \`operation\` "schedule_followup" and \`input\` {"minutesFromNow", "note", "prompt"}, or \`at\` in place of \`minutesFromNow\` for an exact time in epoch milliseconds.

- \`prompt\` is the entire instruction of a future turn that does not see this conversation. Write it as an order to yourself: name the counterparty, the ticket or case reference, what was asked and already tried, the page or tab to poll, and what counts as a resolution.
- The wake resumes this very thread with its browser pages open, so say which page to check.
- One follow-up for each thing you wait for. \`list_followups\` shows what is armed; call \`cancel_followup\` when the answer came early or the user changed their mind.

## Saying it to the user

Name the time, say what you will do then, and tell the user that they do not have to watch anything.`;

export const FOLLOW_UP_OPERATIONS = [
  {
    name: 'schedule_followup',
    description:
      'Wake this thread once at a time the user agreed to. Pass minutesFromNow (the usual form: a desk that reopens in nine hours is 540) or at, with a note and a self-contained prompt that names what to check and what counts as resolved.',
    inputSchema: objectSchema(
      {
        minutesFromNow: {
          type: 'number',
          minimum: FOLLOW_UP_MIN_LEAD_MS / 60_000,
          maximum: FOLLOW_UP_MAX_HORIZON_MS / 60_000,
        },
        at: { type: 'number', description: 'Epoch milliseconds.' },
        note: {
          ...textSchema('What the wake is for, in one line the user reads.', FOLLOW_UP_NOTE_LIMIT),
          minLength: 1,
        },
        prompt: { ...textSchema('The whole instruction of that turn.', FOLLOW_UP_PROMPT_LIMIT), minLength: 1 },
      },
      ['note', 'prompt'],
    ),
  },
  {
    name: 'list_followups',
    description: 'List the wakes that are armed on this thread, with id, time and purpose.',
    inputSchema: objectSchema({}),
  },
  {
    name: 'cancel_followup',
    description: 'Cancel an armed wake of this thread by the id that list_followups gave.',
    inputSchema: objectSchema({ id: { ...textSchema('The id of the wake.'), minLength: 1 } }, ['id']),
  },
];
