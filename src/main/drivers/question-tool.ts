/*
 * Builds the JSON schema of a tool by which an agent asks the user questions, and words the reply
 * the agent reads once the user has decided. The fixed parts of the schema are put together once
 * at load from two small builders, and `questionTool` wraps them with a limit given per call.
 * `questionDecisionText` covers the way back and relies on answers standing in the same order as
 * their questions.
 */
import { QUESTION_DISMISSED } from '../../lib/conversation/agent-questions.ts';
import type { AgentQuestion } from '../../lib/types/agent-message.ts';

// The tool by which a harness that has none of its own asks the user.

export const QUESTION_TOOL_NAME = 'tdl_ask_user';

/**
 * An absent description adds no key at all, as spreading `false` adds nothing. An empty string
 * fails `minLength`.
 */
const text = (description?: string) => ({
  type: 'string',
  minLength: 1,
  ...(description !== undefined && { description }),
});
/**
 * With nothing required the `required` key is left out, as for `OPTION_VISUAL`, where each field
 * may be missing.
 */
const closed = (properties: Record<string, unknown>, required: string[] = []) => ({
  type: 'object',
  additionalProperties: false,
  properties,
  ...(required.length > 0 && { required }),
});

const OPTION_VISUAL = closed({
  html: text(
    'A self-contained HTML document (inline styles only, no scripts) drawing what this question or option means.',
  ),
  svg: text('Raw SVG markup drawing what this question or option means.'),
  image: text('A generated picture: a data URL, an http(s) URL, or a path inside the project.'),
  mermaid: text('A Mermaid diagram, when the point is a flow or a relationship.'),
  caption: text('One short line naming what the picture shows.'),
});
const QUESTION = closed(
  {
    question: text(),
    header: { ...text(), maxLength: 40 },
    options: {
      type: 'array',
      minItems: 2,
      maxItems: 3,
      items: closed({ label: text(), description: text(), instruction: text(), visual: OPTION_VISUAL }, [
        'label',
        'description',
      ]),
    },
    multiple: { type: 'boolean' },
  },
  ['question', 'header', 'options'],
);

/** With the user's own limit on questions at once. */
export function questionTool(maxItems: number) {
  return {
    name: QUESTION_TOOL_NAME,
    description:
      `Ask the user one to ${maxItems} structured questions in Reroruv and wait for their answers. Use this instead of writing a question or choices as ` +
      'assistant text.',
    inputSchema: closed({ questions: { type: 'array', minItems: 1, maxItems, items: QUESTION } }, ['questions']),
  };
}

/** What the model reads when the user has decided; without answers the question was dismissed. */
export function questionDecisionText(
  questions: readonly AgentQuestion[],
  answers?: readonly (readonly string[])[],
): string {
  // Only missing answers count as a dismissal; an empty array is truthy and goes on to the text
  // below.
  if (!answers) return `${QUESTION_DISMISSED} Continue the original task without an answer.`;
  // Pairs by position: two questions with the answers `[["A"]]` give the second one `answers: []`.
  return [
    '[Authoritative agent question answer]',
    'The user submitted these answers. Continue the original task using them.',
    JSON.stringify(questions.map(({ prompt }, index) => ({ question: prompt, answers: answers[index] ?? [] }))),
  ].join('\n');
}
