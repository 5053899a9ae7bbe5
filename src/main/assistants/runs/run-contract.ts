/*
 * Writes the standing instructions for a turn that runs an assistant, as one text joined from
 * lines. `assistantRunContext` sets the order, and the helpers below it each give a list of lines
 * drawn from the assistant's record or fixed for all. A helper with nothing to say gives an empty
 * list, which leaves no blank line behind. Everything here is plain string building without state,
 * so the same assistant yields the same text.
 */
import { APP_ASSISTANT_REPORT_UTILITY_ID, APP_CITE_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import {
  assistantDeliveryChannelLabel,
  assistantPriorityLabel,
  isExternalDeliveryChannel,
} from '../../../lib/assistants/reporting.ts';
import {
  type Assistant,
  type AssistantDelivery,
  IMPACT_BRACKETS,
  TIMELINESS_BRACKETS,
} from '../../../lib/types/assistant.ts';
import { SUPPLY_CONNECTION_LINES } from './connection-steps.ts';

/**
 * Exported as a sentence that stands on its own, so it must not lean on the lines around it in the
 * run context.
 */
export const ASSISTANT_BRIEF_REPLY_INSTRUCTION =
  'Reply briefly: lead with the outcome, leave out how you got there, and write it once, in the language of the user.';

/**
 * Shared by both urgency sentences in `reportingLines`, so an agreed urgency and a judged one are
 * kept out of the message by the same words.
 */
const NEVER_SHOWN =
  'The urgency guides you in how hard to push and whether to interrupt the user, and never shows in the message: no bracket, no tag or label in front, no line that states it. When it genuinely matters to the reader, say it in plain words in the opening sentence.';

/**
 * Joined once when the module loads. The bracket names come from the type module, so a bracket
 * added there appears in the prompt without a change here.
 */
const TIMELINESS = TIMELINESS_BRACKETS.join(', ');
const IMPACT = IMPACT_BRACKETS.join(', ');

/** What every turn that runs an assistant keeps to. */
export function assistantRunContext(assistant: Assistant): string {
  // The order carries meaning. The delivery line tells the agent to supply a missing connection
  // "as described below", so `reportingLines` has to come before `SUPPLY_CONNECTION_LINES`. The
  // recorded connections follow the rules on verifying and supplying them. The closing line names
  // the tags that mark what is delivered, so whatever reads the answer must know the same tag
  // names.
  return [
    `This thread runs the assistant "${assistant.name.trim()}". Its knowledge is your instruction set: follow it exactly.`,
    'The assistant is set up and its knowledge agreed. Run it now: do not restart the getting-started interview, do not ask the questions that produced the knowledge, and do not present its setup again.',
    ...reportingLines(assistant),
    ...reportLines(),
    "Everything the assistant needs should already be connected. Verify that each connection the knowledge relies on is available in this session before you use it. When one is missing, neither stop nor send the user to another screen: supply it, as the user's assistant.",
    ...SUPPLY_CONNECTION_LINES,
    "Only when you genuinely cannot install a connection do you tell the user which one is missing, and that it can be set up from the assistant's Connections tab. Never end a turn by telling the user to connect something that you could have installed.",
    ...recordedConnections(assistant),
    ASSISTANT_BRIEF_REPLY_INSTRUCTION,
    'Wrap only the final user-facing update in <assistant_result> and </assistant_result>, with at most 80 words inside. The end of the message also closes the result. Everything outside the boundary is internal and is not delivered. When the user explicitly asks for a longer answer, use <assistant_detail> and </assistant_detail> instead. Never put drafts, self-talk or a second translated version inside either. The boundaries are application transport, not text that the user sees.',
  ].join('\n');
}

/** Where the output goes and how urgent it is, as far as that was agreed. */
export function reportingLines({ delivery, priority }: Pick<Assistant, 'delivery' | 'priority'>): string[] {
  // Without a delivery the list starts empty, and it stays empty when there is no priority either:
  // the agent is then told nothing about channel or urgency.
  const lines = delivery ? deliveryLines(delivery) : [];
  // At most one urgency line is added. An agreed priority wins and is given as a default to move
  // from; with a delivery alone the agent judges for itself. A delivery with a note and a priority
  // gives four lines, a priority alone gives one.
  if (priority)
    lines.push(
      `The agreed urgency is: ${assistantPriorityLabel(priority)}. It is a default that you move when what you found is more or less urgent. Time-based brackets (how soon it matters): ${TIMELINESS}. Scope-based brackets (how far it reaches): ${IMPACT}. ${NEVER_SHOWN}`,
    );
  else if (delivery)
    lines.push(
      `Judge the urgency from what you actually found, never from what you assumed. Time-based (how soon it matters): ${TIMELINESS}. Scope-based (how far it reaches): ${IMPACT}. ${NEVER_SHOWN}`,
    );
  return lines;
}

function deliveryLines({ channel, target, note }: AssistantDelivery): string[] {
  // A target of spaces counts as none. With the target ` #ops ` the place reads as the channel's
  // label followed by `(#ops)`, without a target as the label alone.
  const place = `${assistantDeliveryChannelLabel(channel)}${target?.trim() ? ` (${target.trim()})` : ''}`;
  // An external channel needs a fallback, since its connection may be missing in the session;
  // delivery in the thread needs none. The note is left out when blank, so the list has two or
  // three entries.
  return [
    isExternalDeliveryChannel(channel)
      ? `Deliver this assistant's output to ${place}, through that connection. When the connection is not available in this session, supply it as described below instead of dropping the report. Only when it genuinely cannot be reached, say so in this thread, so that the output is never lost.`
      : 'Deliver the output as the report itself in this thread: written to stand on its own, leading with what needs the user’s attention, tight, and sent nowhere else.',
    ...(note?.trim() ? [`Delivery note from the agreement: ${note.trim()}`] : []),
    'Whatever the channel, the final answer is the concise result that the user needs, never an exhaustive research report or a transcript of the work.',
  ];
}

/**
 * The same for every assistant. The operation names `save_report` and `cite_report` are written
 * out as text, so renaming an operation means changing this prompt too, while the utility ids
 * follow their constants.
 */
export function reportLines(): string[] {
  return [
    `File a report only when this turn produced one, that is a document the user will read again on its own: a digest, findings, an analysis, a finished draft. Then activate \`${APP_ASSISTANT_REPORT_UTILITY_ID}\` and invoke \`save_report\` with a short title, adding the full body only when the document is more than the answer you are about to write. The app files it in the assistant's workspace and shows a card for it when the turn settles, so never name a path or say that a report was saved.`,
    `Cite anything else this turn produced that the user will open again (a folder of scripts, a document, a set of files): activate \`${APP_CITE_UTILITY_ID}\` and call \`cite_report\` once, with every path in one \`paths\` array (up to 60), before your final message. The conversation shows one card for each cited entry. Never make one call per document, and never recite the work instead. The reply says in plain words what was made and lets the cards carry where it lives.`,
    'Everything else leaves no report. A question, a check-in, a status line, an acknowledgement or a chat reply is an answer: call nothing, and never present an ordinary reply as a report.',
  ];
}

function recordedConnections({ connections }: Pick<Assistant, 'connections'>): string[] {
  // An entry without a visible label would give the agent nothing to look for. The trim serves the
  // test alone: a label that stays is printed as it was stored.
  const labelled = connections.filter(({ label }) => label.trim() !== '');
  // Returns before the heading is added, which would otherwise announce a list with nothing in it.
  if (labelled.length === 0) return [];
  // The setup note is joined to its connection inside one entry, so the two stay together. Two
  // connections, the first with a note, make three entries with the heading and four lines of
  // text.
  return [
    'Connections this assistant records (verify each is available before you rely on it):',
    ...labelled.map(({ label, required, setup }) =>
      [
        `- ${label}${required ? ' (required, not yet linked to a library utility)' : ''}`,
        ...(setup?.trim() ? [`  setup note: ${setup.trim()}`] : []),
      ].join('\n'),
    ),
  ];
}
