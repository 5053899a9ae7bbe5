/*
 * Plays the model behind the agents: the number in the newest task decides between a shell
 * command, a question, a long slow answer, an error and a short answer.
 */
import type { ModelRequest, ModelStep } from '../support/model-server.ts';

/** A list that says the same again and again. */
export const LIST = Array.from({ length: 900 }, (_, at) => `Cheese costs ${47 + (at % 5)} cents in the shop.`).join(
  ' ',
);

const choice = (label: string) => ({ label, description: `It is ${label}` });
const QUESTION = {
  questions: [
    { question: 'Which bread?', header: 'Bread', multiSelect: false, options: [choice('rye'), choice('wheat')] },
  ],
};

/** What an agent does is in the number of its task. */
export function playModel({ text }: ModelRequest): ModelStep {
  const asked = [...text.matchAll(/Do [\w-]+ as (0\.\d+)/g)].at(-1);
  // Tool results before the newest task belong to older ones and must not end this one. Without a
  // task the whole text is searched, and pick becomes 1.
  const since = text.slice(asked?.index);
  const pick = Number(asked?.[1] ?? 1);
  if (since.includes('tool_result')) return { text: 'That is done.' };
  if (pick < 0.4) return { run: `rm -r src/old.ts; echo ${pick}` };
  if (pick < 0.5) return { tool: 'AskUserQuestion', input: QUESTION };
  if (pick < 0.85) return { text: LIST, paceMs: 15 };
  if (pick < 0.9) return { status: 500, error: 'The kitchen is closed' };
  return { text: 'The prices are **right**.' };
}
