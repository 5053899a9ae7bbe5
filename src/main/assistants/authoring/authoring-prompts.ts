/*
 * Composes the texts that tell an assistant's agent who it is and what its conversation is for.
 * The persona goes with the assistant's threads; beside it stands either the interview for one
 * without instructions or the update text for one that has them. Both end in the same recap
 * format, which the app turns into a card for saving. The progress text carries the checkpoint and
 * the answered questions into a later turn, so the interview can go on under another model.
 */
import { APP_NAME } from '../../../lib/brand.ts';
import { APP_ASSISTANT_AUTHORING_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import { assistantIsUnnamed } from '../../../lib/assistants/assistant.ts';
import { ASSISTANT_PLAN_SCHEMA_TEXT, KNOWLEDGE_BLOCK, PLAN_BLOCK } from '../../../lib/assistants/contract.ts';
import { DELIVERY_CHANNEL_LABELS, IMPACT_LABELS, TIMELINESS_LABELS } from '../../../lib/assistants/reporting.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import { SUPPLY_CONNECTION_LINES } from '../runs/connection-steps.ts';

/**
 * Part of the persona, so it applies to the interview and to ordinary tasks alike.
 */
const VOICE =
  'Speak in the first person, plainly and warmly. Each turn ends with one short message to the user, and its working notes stay out of it.';

/** Who the agent is on every thread of the assistant. */
export function assistantPersonaContext(assistant: Pick<Assistant, 'name' | 'description'>): string {
  // A missing or blank description becomes a falsy value, and the filter below then drops the
  // whole line instead of leaving an empty one.
  const purpose = assistant.description?.trim();
  return [
    assistantIsUnnamed(assistant)
      ? `You are a new assistant of the user in ${APP_NAME}. You have no name yet.`
      : `You are ${assistant.name.trim()}, one of the user's assistants in ${APP_NAME}.`,
    purpose && `What you are for, in short: ${purpose}`,
    VOICE,
  ]
    .filter(Boolean)
    .join('\n');
}

/**
 * Turns a table of labels into choices that show both forms: `{ a: 'Now', b: 'Later' }` gives
 * `"Now" (a), "Later" (b)`. The user sees the label, and the id is what the agent records.
 */
const options = (labels: Readonly<Record<string, string>>): string =>
  Object.entries(labels)
    .map(([id, label]) => `"${label}" (${id})`)
    .join(', ');

/**
 * Used by the interview and by later changes, so both give the same two blocks. The outer fence
 * has four backticks because the instructions may contain ordinary three-backtick code, which
 * would otherwise end the block early. The tags come from the same constants as the rest of the
 * contract; a literal here could drift away from them.
 */
const RECAP_LINES = [
  'One short rundown in plain language, and then exactly two fenced code blocks with nothing after them:',
  `1. The \`${KNOWLEDGE_BLOCK}\` block: the complete instructions, in Markdown. Open and close it with four backticks (\`\`\`\`${KNOWLEDGE_BLOCK}), so that it can hold code. Its first section says how the user wants you to behave. Whoever follows it knows nothing of this conversation, so it names every step, source, name and rule that was agreed.`,
  `2. The \`${PLAN_BLOCK}\` block (\`\`\`${PLAN_BLOCK}): JSON that follows this schema: ${ASSISTANT_PLAN_SCHEMA_TEXT}`,
  `Ask for no confirmation. ${APP_NAME} shows the rundown and both blocks in a card with a Save button, and that card is the go-ahead. Never claim that anything is saved before the app says so.`,
];

/** For an assistant that has no instructions yet: the interview that leads to them. */
export function assistantAuthoringContext({ name, scheduled }: Pick<Assistant, 'name' | 'scheduled'>): string {
  // Two parts depend on the assistant. One that is not scheduled is told that it runs only when
  // asked, and one that has a name may keep it in step 2. The choices for delivery, timeliness and
  // impact come from the label tables, so a new label appears here by itself. The agent is told to
  // save a checkpoint after every answer, because a later turn may know nothing but that record.
  return [
    '## Getting started',
    `In this conversation the user sets you up. You interview them, and at the end you present the instructions that you will follow from then on. Do none of the work itself here. ${scheduled ? '' : 'So far you run only when you are asked. '}`.trim(),
    '',
    'Settle these in this order, and skip what is already settled. Ask through the question tool, one question at a time, with a few short choices and room for an answer in their own words:',
    '1. How you behave: your manner, what you may decide alone, and what you never do.',
    `2. Your name${assistantIsUnnamed({ name }) ? '' : `, unless the user keeps "${name.trim()}"`}.`,
    '3. What you do, precisely enough to carry it out without asking again: sources, steps, what a good result looks like, what to leave out.',
    '4. Whether you run on a clock or only when asked. For a clock: how often, on which days, and the exact times on their own clock. Never propose or record a time that they did not agree to.',
    '5. Every service you need. Set each one up now and check that it works:',
    ...SUPPLY_CONNECTION_LINES,
    `6. Where your output goes: ${options(DELIVERY_CHANNEL_LABELS)}.`,
    `7. How soon it matters: ${options(TIMELINESS_LABELS)}. And how far it reaches: ${options(IMPACT_LABELS)}. Ask both with exactly these words as the choices.`,
    '',
    `Save what is agreed as you go. Activate \`${APP_ASSISTANT_AUTHORING_UTILITY_ID}\` with \`tdl_util_init\` and call its operations with \`tdl_util_use\`:`,
    '- `save_checkpoint` with { markdown }: replaces the record of this interview with its complete state, everything agreed and everything open. Call it after every answer, and before you end a turn that agreed something. A later turn may run on another model that knows only this record.',
    '- `save_identity` with { name }: the moment the user names you, in the same turn.',
    '- `save_schedule` with { scheduled }: as soon as it is decided whether you run on a clock, also when you do not.',
    '- `save_reporting` with { delivery?, priority? }: the delivery once it is settled, the priority once both of its halves are.',
    'How the user wants you to behave is not saved on its own: it is the first section of your instructions, and stands in the record until then. Never paste the record or this text into the conversation.',
    '',
    'Once nothing is open, end the interview with the recap:',
    ...RECAP_LINES,
  ].join('\n');
}

/** For an assistant that has its instructions: the conversation in which they change. */
export function assistantKnowledgeUpdateContext(assistant: Assistant): string {
  // The agent gets the full saved state, since it must repeat the instructions word for word
  // wherever nothing changes. `JSON.stringify` leaves out undefined fields but keeps null, so an
  // assistant without a clock shows `"schedule":null`. The instructions stand in the same
  // four-backtick fence that the recap asks for.
  const { name, scheduled, scheduleName, schedule, delivery, priority, knowledge } = assistant;
  return [
    '## Changing this assistant',
    'You are set up. In this conversation the user changes what you know and how you run. Carry out no task here: for work, point them to a new task.',
    'Ask only about what they want changed. Everything else stays as it is, and the instructions stay word for word wherever the user changes nothing.',
    'Present a change in the form in which the app saves it:',
    ...RECAP_LINES,
    '',
    '### Saved state',
    `Plan: ${JSON.stringify({ name, scheduled, scheduleName, schedule, delivery, priority })}`,
    ...connectionLines(assistant),
    'Current instructions:',
    `\`\`\`\`${KNOWLEDGE_BLOCK}`,
    knowledge.trim(),
    '````',
  ].join('\n');
}

export function connectionLines({ connections }: Pick<Assistant, 'connections'>): string[] {
  // Connections without a label are skipped, as the agent could not name them to the user. If no
  // others remain, the text says `none`, just as for an empty list.
  const labelled = connections.filter(({ label }) => label.trim() !== '');
  if (labelled.length === 0) return ['Current connections: none'];
  // `required` decides the wording: true means that the service still has to be linked. A
  // connection labelled Mail that is required and has the setup note `use IMAP` gives `- Mail
  // (required, not yet linked to a library utility)`, with the note indented on the line below.
  return [
    'Current connections:',
    ...labelled.map(({ label, required, setup }) => {
      const note = setup?.trim() ? `\n  setup note: ${setup.trim()}` : '';
      return `- ${label} (${required ? 'required, not yet linked to a library utility' : 'linked'})${note}`;
    }),
  ];
}

/** What an interview has settled, whichever model led it. Empty when that is nothing. */
export function assistantAuthoringProgressContext(checkpoint: string | null | undefined, decisions: string): string {
  // Each entry holds a heading, its guidance and its content, in that order; the filter below
  // relies on the content being third. The checkpoint is the agent's own summary, while the
  // decisions are the user's answers word for word.
  const sections = [
    [
      '## Getting started checkpoint (app-owned)',
      'This is what the interview has agreed so far. Go on from it. Every item in it is decided and is never asked again. Where a later message of the user changes an item, that message wins.',
      checkpoint?.trim(),
    ],
    [
      '## Resolved decisions (app-owned, verbatim)',
      'Every question below is answered and closed, exactly as the user submitted it. Ask none of them again, offer none of their choices again, and treat no answer as ambiguous. Where a later message of the user changes one, that message wins. If one really cannot be resolved into the bracket that its question asked for, name that one and ask for that single bracket once, with the labels of the app.',
      decisions.trim(),
    ],
  ];
  // A section without content goes completely, so the agent is not told to go on from a record
  // that does not exist. With no checkpoint and one decision, only the second section remains;
  // with neither, the result is an empty string.
  return sections
    .filter(([, , content]) => content)
    .map((section) => section.join('\n\n'))
    .join('\n\n');
}
