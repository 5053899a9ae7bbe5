/*
 * Joins what came along with a prompt into one text with blank lines between: the free context,
 * the selections, the project paths and the Assignment context, in that order. Empty parts are
 * dropped, so an input without content gives an empty string.
 */
import type { MessageReference } from '../../../../lib/types/agent-message.ts';
import type { ProjectPromptReference } from '../../../../lib/types/prompt-reference.ts';

export interface PromptContextInput {
  promptContext?: string | undefined;
  promptReferences?: readonly MessageReference[] | undefined;
  projectReferences?: readonly ProjectPromptReference[] | undefined;
  /** What the app has to say about an Assignment. */
  assignmentContext?: string | undefined;
}

/** What the user pointed at, for the agent alone. */
export function promptContextText({
  promptContext,
  promptReferences = [],
  projectReferences = [],
  assignmentContext,
}: PromptContextInput): string {
  const selections = promptReferences.map(({ label, text, comment }) =>
    [`Selected from ${label}:`, text, comment && `Comment: ${comment}`].filter(Boolean).join('\n'),
  );
  const paths = projectReferences.map(({ path, kind }) => `- ${path}${kind === 'directory' ? '/' : ''}`);
  // False without paths, so that the filter below drops the heading too. A directory `src` is
  // listed as `- src/`.
  const named = paths.length > 0 && `Referenced in the project:\n${paths.join('\n')}`;
  return [promptContext, ...selections, named, assignmentContext].filter(Boolean).join('\n\n');
}
