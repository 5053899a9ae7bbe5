import { cutText, lastText } from '../text-bounds.ts';
import type { AgentPart, AgentQuestion, SubagentPart, ToolPart } from '../types/agent-message.ts';

/** The longest text of a tool or child agent that a durable store keeps. */
export const PERSISTED_TEXT_BOUND = 100_000;

/** The end of an output often holds its result, so some of it stays. */
const KEPT_TAIL = 20_000;
const LONGEST_NOTE = 80;

/** Stands in the conversation in place of a secret the user entered. */
export const SECRET_ANSWER_NOTE = 'Secret stored';

/** The text itself when it is within the bound, so a caller sees by identity whether anything was cut. */
function boundPersistedText(text: string): string {
  if (text.length <= PERSISTED_TEXT_BOUND) return text;
  const head = cutText(text, PERSISTED_TEXT_BOUND - KEPT_TAIL - LONGEST_NOTE);
  const tail = lastText(text, KEPT_TAIL);
  return `${head}\n\n[… ${text.length - head.length - tail.length} characters left out …]\n\n${tail}`;
}

/** The part as a durable store keeps it: the very same part when nothing has to change. */
export function capPartPayload(part: AgentPart): AgentPart {
  switch (part.type) {
    case 'subagent':
      return capSubagentPayload(part);
    case 'tool':
      return capToolPayload(part);
    case 'question': {
      const question = withoutSecretAnswer(part.question);
      return question === part.question ? part : { ...part, question };
    }
    default:
      return part;
  }
}

function capSubagentPayload(part: SubagentPart): SubagentPart {
  const activity = boundTexts(part.activity, ['output', 'error', 'prompt']);
  return activity === part.activity ? part : { ...part, activity };
}

function capToolPayload(part: ToolPart): ToolPart {
  const metadata = part.state.metadata && boundTexts(part.state.metadata, Object.keys(part.state.metadata));
  const state = boundTexts(part.state, ['output']);
  if (state === part.state && metadata === part.state.metadata) return part;
  return { ...part, state: { ...state, ...(metadata && { metadata }) } };
}

function boundTexts<T extends object>(record: T, keys: readonly (keyof T)[]): T {
  let bounded = record;
  for (const key of keys) {
    const value = record[key];
    if (typeof value !== 'string') continue;
    const text = boundPersistedText(value);
    if (text !== value) bounded = { ...bounded, [key]: text };
  }
  return bounded;
}

/** A secret's value belongs in the vault and in no record of the conversation. */
function withoutSecretAnswer(question: AgentQuestion): AgentQuestion {
  if (!question.secretRequest || !question.answer || question.answer === SECRET_ANSWER_NOTE) return question;
  return { ...question, answer: SECRET_ANSWER_NOTE };
}
