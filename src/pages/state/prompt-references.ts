/*
 * Translates between the @ names in a message's text and the structured references that travel
 * with it. On sending, referencesOf lets namedIn decide which chosen references the text still
 * names, then sorts those by kind into threads, paths and tasks and adds the comments. In the
 * other direction referencesIn rebuilds the draft's references from a sent message. Both
 * directions depend on the word that stands behind the @, which wordOfTitle derives for a thread,
 * so a changed rule there would leave older texts without a match.
 */
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { ProjectPromptReference, PromptReference } from '../../lib/types/prompt-reference.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Draft, DraftReference } from './drafts.ts';
import { commentOf, toReference } from './element-comments.ts';
import { saysTheSame } from './says-the-same.ts';

const MOST_PATHS = 20;
/**
 * Only the label is cut to this; the text keeps the whole title.
 */
const LONGEST_LABEL = 100;

/** What a message still names when it is sent: somebody may have written over a name again. */
export function referencesOf({ text, references = [], comments = [] }: Draft) {
  const named = namedIn(text, references);
  return {
    promptReferences: [...named.flatMap(toThread), ...comments.map(toReference)],
    projectReferences: named.flatMap(toPath).slice(0, MOST_PATHS),
    taskReferences: named.flatMap((each) =>
      each.kind === 'task' ? [{ assignmentId: each.assignmentId, taskId: each.taskId }] : [],
    ),
  };
}

/** Behind each @ the longest name counts. Two conversations may have one title: then what was chosen last is meant. */
function namedIn(text: string, references: readonly DraftReference[]): DraftReference[] {
  const words = references.map(({ word }) => word).toSorted((a, b) => b.length - a.length);
  const named = [...text.matchAll(/@/g)].map(({ index }) => words.find((word) => text.startsWith(word, index + 1)));
  // Of equal references only the last stays, so choosing one thing twice does not use up two
  // mentions.
  const chosen = references.filter((each, index) => !references.slice(index + 1).some((one) => saysTheSame(one, each)));
  return chosen.filter(({ word }, index) => {
    // Counts this one and the later ones with its word. Two threads share a word that is named
    // once: the first has 2 > 1 and goes, the second 1 <= 1 and stays.
    const since = chosen.slice(index).filter((each) => each.word === word).length;
    return since <= named.filter((each) => each === word).length;
  });
}

/** What a message named when it was sent, to be named again. */
export function referencesIn(
  { references = [], projectReferences = [] }: AgentMessage,
  text: string,
  { assignmentId = '' }: Thread,
): Pick<Draft, 'references' | 'comments'> {
  const selections: readonly PromptReference[] = references.map((reference, index) => ({
    id: `reference-${index}`,
    ...reference,
  }));
  const threads = selections.flatMap(({ threadId, projectId, text: title }): DraftReference[] =>
    threadId && projectId ? [{ kind: 'thread', word: wordOfTitle(title), threadId, projectId, title }] : [],
  );
  const paths = projectReferences.map(({ kind = 'file', path }): DraftReference => ({ kind, word: path, path }));
  const tasks = [...text.matchAll(/@(task:([\w-]+))/g)].map(([, word = '', taskId = '']): DraftReference => ({
    kind: 'task',
    word,
    assignmentId,
    taskId,
  }));
  // A task's word is found in the text alone, so without the thread's assignmentId there is
  // nothing to tie it to.
  const named = [...threads, ...paths, ...(assignmentId ? tasks : [])];
  const comments = selections.flatMap(commentOf);
  return { ...(named.length > 0 && { references: named }), ...(comments.length > 0 && { comments }) };
}

/** How a text names a conversation behind an @. */
export const wordOfTitle = (title: string): string =>
  title
    .trim()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
    .slice(0, 60);

function toThread(reference: DraftReference, index: number): PromptReference[] {
  if (reference.kind !== 'thread') return [];
  const { threadId, projectId, title } = reference;
  return [
    { id: `thread-${index}`, kind: 'thread', label: title.slice(0, LONGEST_LABEL), text: title, threadId, projectId },
  ];
}

function toPath(reference: DraftReference, index: number): ProjectPromptReference[] {
  if (reference.kind === 'thread' || reference.kind === 'task') return [];
  const { kind, path } = reference;
  return [{ id: `path-${index}`, name: path.split('/').at(-1) ?? path, path, kind }];
}
