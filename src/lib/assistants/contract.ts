/*
 * Describes, as JSON schemas, what an agent hands over to create or change an assistant: its
 * clock, connections, delivery and priority, joined in one plan schema. That schema is used as an
 * object for validation and, turned into text, in prompts. The descriptions therefore reach the
 * model, and rewording one changes what the model is told. Only `schedule` and `connections` are
 * required; the other fields are left out when nothing was said about them.
 */
import { objectSchema, textSchema, choiceSchema, flagSchema, type JsonSchema } from '../gateway/tool-definition.ts';
import { SCHEDULE_CADENCES } from '../types/assistant-schedule.ts';
import { DELIVERY_CHANNELS, IMPACT_BRACKETS, TIMELINESS_BRACKETS } from '../types/assistant.ts';

/** How the two blocks of a recap are marked, in which an agent presents an assistant for the user to save. */
export const KNOWLEDGE_BLOCK = 'knowledge';
/**
 * Marks the block that holds the plan as JSON; the knowledge block holds plain text.
 */
export const PLAN_BLOCK = 'assistant';

export const ASSISTANT_AUTHORING_CHECKPOINT_LIMIT = 24_000;
export const ASSISTANT_NAME_LIMIT = 200;

/**
 * An empty string fails, so a value that isn't known has to be left out instead of sent blank.
 */
const word = (description: string): JsonSchema => ({ type: 'string', minLength: 1, description });

/**
 * That `target` is never for in-app stands in its description only; the schema accepts the two
 * together.
 */
export const DELIVERY_SCHEMA = objectSchema(
  {
    channel: choiceSchema(DELIVERY_CHANNELS, 'in-app: the answer in the thread. Any other is reached by a connection.'),
    target: textSchema('Where on that channel: an address, a room, a person. Never for in-app.'),
    note: textSchema('What else was agreed about the delivery.'),
  },
  ['channel'],
);

/**
 * Given whole or not at all: one bracket without the other is refused.
 */
export const PRIORITY_SCHEMA = objectSchema(
  {
    timeliness: choiceSchema(TIMELINESS_BRACKETS, 'How soon its output matters.'),
    impact: choiceSchema(IMPACT_BRACKETS, 'How far its output reaches.'),
  },
  ['timeliness', 'impact'],
);

/**
 * The object part lists the fields, and `anyOf` ties them to the cadence: `daily` without `times`
 * fits no branch and is refused, while `hourly` needs nothing more. The branches rely on `cadence`
 * being required, since a `const` on a missing property passes. Times may lack the leading zero,
 * so `8:30` is accepted and `24:00` isn't. `weekly` without `weekdays` is valid too.
 */
const SCHEDULE_SCHEMA: JsonSchema = {
  ...objectSchema(
    {
      cadence: choiceSchema(
        SCHEDULE_CADENCES,
        'once: at onceAt. hourly: on the hour. daily: every day. weekdays: Monday to Friday. weekly: on the listed weekdays.',
      ),
      times: {
        type: 'array',
        minItems: 1,
        items: { type: 'string', pattern: '^([01]?\\d|2[0-3]):[0-5]\\d$' },
        description: 'Times of day on a 24-hour clock, such as "08:30". Required but for once and hourly.',
      },
      weekdays: {
        type: 'array',
        items: { type: 'integer', minimum: 0, maximum: 6 },
        description: 'For weekly: 0 is Sunday, 6 is Saturday. Omitted means every day.',
      },
      onceAt: { type: 'integer', description: 'For once: milliseconds since the epoch.' },
    },
    ['cadence'],
  ),
  anyOf: [
    { properties: { cadence: { const: 'hourly' } } },
    { properties: { cadence: { const: 'once' } }, required: ['onceAt'] },
    { properties: { cadence: { enum: ['daily', 'weekdays', 'weekly'] } }, required: ['times'] },
  ],
};

/**
 * A name is enough. `utilityId` and `setup` serve opposite cases, a service known to the library
 * and one that still has to be set up, but the schema doesn't exclude giving both.
 */
const CONNECTION_SCHEMA = objectSchema(
  {
    name: word('The service as a person writes it, such as "Slack".'),
    utilityId: word('The exact id in the utility library, when you know it.'),
    setup: word(
      'Only when you could not install it yourself: a ready prompt for the agent that sets utilities up. It names the capability, its source (official MCP address, npm package or skill) and what the user must supply.',
    ),
  },
  ['name'],
);

/** What an assistant is beside its knowledge: who, when, and with which connections. */
export const ASSISTANT_PLAN_JSON_SCHEMA = objectSchema(
  {
    name: word('The name that the user gave, verbatim. Omitted when they gave none.'),
    scheduled: flagSchema('Whether it runs on its own clock, or only when asked. Omitted when the user did not say.'),
    scheduleName: word('What the user calls the clock. Only when scheduled is true and they named it.'),
    schedule: {
      anyOf: [SCHEDULE_SCHEMA, { type: 'null' }],
      description: "When it runs, by the clock of the user's machine. Null for one that runs only on demand.",
    },
    connections: {
      type: 'array',
      items: CONNECTION_SCHEMA,
      description: 'Every service it needs. Empty when it needs none.',
    },
    delivery: DELIVERY_SCHEMA,
    priority: PRIORITY_SCHEMA,
  },
  ['schedule', 'connections'],
);

/** As it stands in prompts. */
export const ASSISTANT_PLAN_SCHEMA_TEXT = JSON.stringify(ASSISTANT_PLAN_JSON_SCHEMA);
