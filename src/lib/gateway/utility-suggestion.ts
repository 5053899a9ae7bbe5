/*
 * Turns a suggested set of utilities into a question for the user, and the user’s answer back into
 * a decision. The option labels double as the values that the answer is compared with, so question
 * and resolution must share the same constants. Separately, it words in one line what a utility
 * runs or connects to.
 */
import { APP_NAME } from '../brand.ts';
import { posixWord } from '../commands/shell-words.ts';
import type { AgentQuestion, UtilitySuggestionEntry } from '../types/agent-message.ts';
import type { UtilitySuggestionResolution } from '../types/pending-question.ts';
import type { KindAndConfig, McpUtilityConfig } from '../types/utility.ts';

export const UTILITY_SUGGESTION_INSTALL_ANSWER = `Install in ${APP_NAME}`;
export const UTILITY_SUGGESTION_DECLINE_ANSWER = 'Not now';

/**
 * Drops undefined and empty parts, so a missing endpoint leaves no dangling separator.
 */
const joined = (separator: string, ...parts: (string | undefined)[]): string => parts.filter(Boolean).join(separator);

/** With its variables, since those alone can make a harmless program run anything. */
export function startingCommand({ command = '', args = [], environment = {} }: McpUtilityConfig): string {
  const variables = Object.entries(environment).map(([name, value]) => `${name}=${posixWord(value)}`);
  // Assignments must precede the command for a shell to read them as variables: A=1 npx -y tool,
  // where no word needs quoting.
  return [...variables, ...[command, ...args].map(posixWord)].join(' ');
}

/** One line naming what a utility runs or connects to; never a stored credential. */
export function utilityInstallSource(definition: KindAndConfig): string {
  switch (definition.kind) {
    case 'mcp': {
      const { transport, url } = definition.config;
      return joined(' · ', transport, transport === 'stdio' ? startingCommand(definition.config) : url);
    }
    case 'skill':
      return 'skill instructions';
    case 'web_search':
    case 'web_fetch':
      // An empty provider counts as missing too, which ?? would not catch.
      return joined(' · ', definition.config.provider || 'built-in', definition.config.endpoint);
    case 'computer_use':
      return joined(' · ', definition.config.backend, definition.config.endpoint);
    case 'provider':
      return joined(' · ', definition.config.providerId, definition.config.defaultModel);
    // Takes the kinds without a case above. A kind added later lands here and needs either these
    // three ids or its own case.
    default:
      return `${definition.config.harnessId} · ${definition.config.providerId}/${definition.config.modelId}`;
  }
}

export function utilitySuggestionQuestion(entry: UtilitySuggestionEntry): AgentQuestion {
  const { name, kinds } = entry;
  return {
    prompt: kinds.length > 0 ? `Install ${name} (${kinds.join(', ')})?` : `Install ${name}?`,
    header: 'Suggested capability',
    description: utilitySuggestionDescription(entry),
    richOptions: [
      {
        label: UTILITY_SUGGESTION_INSTALL_ANSWER,
        description: `Add ${name} to Utilities so it is available on every harness, present and future.`,
      },
      {
        label: UTILITY_SUGGESTION_DECLINE_ANSWER,
        description: 'Leave it out for now. You can install it yourself from Utilities later.',
      },
    ],
    utilitySuggestion: entry,
  };
}

function utilitySuggestionDescription({ reason, utilities }: UtilitySuggestionEntry): string {
  if (utilities.length === 0) return reason.trim();
  // Two lines per utility; the indent keeps the source inside its Markdown bullet.
  const lines = utilities.flatMap(({ name, kind, description, source }) => [
    `- **${name}** (${kind})${description ? `: ${description}` : ''}`,
    `  \`${source}\``,
  ]);
  const heading = `**Installs ${utilities.length === 1 ? 'this tool' : 'these tools'}**`;
  return [reason.trim(), '', heading, '', ...lines].join('\n');
}

/** Nothing but the install option accepts. */
export function utilitySuggestionResolution(answers: readonly string[] = []): UtilitySuggestionResolution {
  // The first answer that is not blank counts: ["  ", " Not now "] gives "Not now". With none at
  // all the result is a decline, so silence installs nothing.
  const answer = answers.map((each) => each.trim()).find(Boolean) ?? UTILITY_SUGGESTION_DECLINE_ANSWER;
  if (answer === UTILITY_SUGGESTION_INSTALL_ANSWER) return { decision: 'accepted' };
  // The match is exact, so "not now" in lower case comes back as an alternative with its text.
  return answer === UTILITY_SUGGESTION_DECLINE_ANSWER ? { decision: 'declined' } : { decision: 'alternative', answer };
}
