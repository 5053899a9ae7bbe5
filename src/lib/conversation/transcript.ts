/*
 * Renders a conversation as Markdown and words the message for a failed history sync. Messages are
 * first grouped into turns, each opened by a user prompt; every turn then becomes a section with
 * the prompt, the joined answer texts and, on request, a folded trace. The trace is built part by
 * part, and helpers that have nothing to show return `undefined` or an empty list, which the
 * callers flatten away.
 */
import type {
  ActivityStatus,
  AgentMessage,
  AgentPart,
  ReasoningPart,
  SubagentPart,
  ToolPart,
} from '../types/agent-message.ts';
import { textOfParts } from './text-of-parts.ts';

const FENCE = '```';
const STATUS_LABELS: Readonly<Record<ActivityStatus, string>> = {
  pending: 'pending',
  running: 'running',
  completed: 'completed',
  error: 'error',
  aborted: 'stopped',
};
/**
 * Counted with the ellipsis: a longer detail keeps 239 characters and gets `…` as the 240th.
 */
const MAX_FAILURE_DETAIL = 240;

export interface TranscriptOptions {
  /** Add what the agent did on its way to each answer. */
  includeTrace?: boolean;
}

type ConversationMessage = Pick<AgentMessage, 'role' | 'parts'>;

interface Turn {
  prompt: string;
  /** Of all the turn's assistant messages. */
  parts: AgentPart[];
}

/** A conversation as Markdown, one section per turn; empty when the user said nothing. */
export function buildTranscriptMarkdown(
  messages: readonly ConversationMessage[],
  { includeTrace = false }: TranscriptOptions = {},
): string {
  const sections = turnsOf(messages).map((turn) => section(turn, includeTrace));
  return sections.length === 0 ? '' : `${sections.join('\n\n')}\n`;
}

/** What the user reads when a thread falls back to its stored messages. */
export function historyMirrorFailureMessage(rawError: string): string {
  // An error such as `Bad answer: {"a":1}` is cut before its JSON. At index 0 nothing would
  // remain, so the text is then kept whole; -1 means there is no payload.
  const payload = rawError.indexOf(': {');
  // Line breaks and runs of spaces collapse before the length is measured, so the limit applies to
  // what is shown.
  const detail = (payload > 0 ? rawError.slice(0, payload) : rawError).replace(/\s+/g, ' ');
  const shown = detail.length > MAX_FAILURE_DETAIL ? `${detail.slice(0, MAX_FAILURE_DETAIL - 1)}…` : detail;
  return `The agent finished, but Reroruv could not sync the conversation history. ${shown} Retry the connection to load the latest messages.`;
}

function turnsOf(messages: readonly ConversationMessage[]): Turn[] {
  const turns: Turn[] = [];
  for (const { role, parts } of messages) {
    // OpenCode keeps notes of its own in the place of prompts.
    const isNote = parts.some(({ type }) => type === 'compaction' || type === 'subagent');
    // Anything that opens no turn goes to the latest one, including notes under the user role.
    // Before the first prompt `at(-1)` is undefined and the parts are dropped.
    if (role === 'user' && !isNote) turns.push({ prompt: userText(parts).trim(), parts: [] });
    else turns.at(-1)?.parts.push(...parts);
  }
  return turns;
}

function section({ prompt, parts }: Turn, includeTrace: boolean): string {
  // Texts from several assistant messages are joined by single line breaks; commentary is left to
  // neither answer nor trace.
  const answer = parts
    .flatMap((part) => (part.type === 'text' && part.phase !== 'commentary' ? [part.text] : []))
    .join('\n')
    .trim();
  // `?? []` lets `flatMap` drop the parts that have no trace form, so an empty trace adds no
  // `<details>` block.
  const trace = includeTrace ? parts.flatMap((part) => tracePart(part) ?? []) : [];
  return [
    '### User:',
    ...(prompt ? [withoutTrailingSpace(prompt)] : []),
    // Right below the words, the line would make them a heading.
    '',
    '---',
    '',
    '### Agent:',
    ...(answer ? ['', withoutTrailingSpace(answer)] : []),
    ...(trace.length > 0
      ? ['', '<details>', '<summary>Working trace</summary>', '', trace.join('\n\n'), '', '</details>']
      : []),
  ].join('\n');
}

function userText(parts: readonly AgentPart[]): string {
  // A presentation says how the prompt is to be shown, so it wins over the texts of the same
  // message. An empty action or body is filtered out along with its blank line.
  const shown = parts.find((part) => part.type === 'user-presentation');
  if (shown) return [shown.presentation.action, shown.presentation.body].filter(Boolean).join('\n\n');
  return textOfParts(parts);
}

function tracePart(part: AgentPart): string | undefined {
  switch (part.type) {
    case 'reasoning':
      return reasoning(part);
    case 'tool':
      return toolCall(part);
    case 'subagent':
      return subagent(part);
    default:
      return undefined;
  }
}

function reasoning({ text }: ReasoningPart): string | undefined {
  if (text.trim() === '') return undefined;
  // Each line needs its own `>`, or a blank line within the reasoning would end the quote.
  return ['> **Reasoning**', '>', ...text.split('\n').map((line) => `> ${line}`)].join('\n');
}

function toolCall({ tool, state }: ToolPart): string {
  // Output of nothing but white space counts as none and gets no block.
  const output = state.output?.trim() ?? '';
  return [
    `**Tool call: ${state.title ?? tool}** _(${statusLabel(state.status)})_`,
    ...(Object.keys(state.input ?? {}).length > 0
      ? ['', `${FENCE}json`, JSON.stringify(state.input, null, 2), FENCE]
      : []),
    ...(output ? ['', output.startsWith(FENCE) ? output : fenced(output)] : []),
    ...errorLines(state.error),
  ].join('\n');
}

function subagent({ activity }: SubagentPart): string {
  const output = activity.output?.trim() ?? '';
  return [
    `**Sub-agent: ${activity.agent}** _(${statusLabel(activity.status)})_\n> ${activity.description}`.trim(),
    ...(output ? ['', fenced(output)] : []),
    ...errorLines(activity.error),
  ].join('\n');
}

/**
 * The leading empty string separates the error from the lines above; a blank error adds nothing.
 */
function errorLines(error: string | undefined): string[] {
  const text = error?.trim();
  return text ? ['', `> Error: ${text}`] : [];
}

function fenced(text: string): string {
  return `${FENCE}\n${text}\n${FENCE}`;
}

/**
 * A call without a status reads as `pending`.
 */
function statusLabel(status: ActivityStatus | undefined): string {
  return (status && STATUS_LABELS[status]) ?? 'pending';
}

function withoutTrailingSpace(text: string): string {
  // Matches white space other than line breaks, at the end of each line. Two trailing spaces would
  // otherwise be a hard break in Markdown.
  return text.replace(/[^\S\n]+$/gm, '');
}
