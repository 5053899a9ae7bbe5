import type {
  AssignmentTaskReference,
  ProjectPromptReference,
  PromptReference,
} from '../../lib/types/prompt-reference.ts';
import type { Draft, DraftReference } from './drafts.ts';
import { toReference } from './element-comments.ts';

const MOST_PATHS = 20;
const LONGEST_LABEL = 100;

/** What a message still names when it is sent: somebody may have written over a name again. */
export function referencesOf({ text, references = [], comments = [] }: Draft): {
  /** Other conversations, and elements of pages. */
  selections: PromptReference[];
  paths: ProjectPromptReference[];
  tasks: AssignmentTaskReference[];
} {
  const named = references.filter(
    ({ word }, index) => text.includes(`@${word}`) && references.findIndex((each) => each.word === word) === index,
  );
  return {
    selections: [...named.flatMap(toThread), ...comments.map(toReference)],
    paths: named.flatMap(toPath).slice(0, MOST_PATHS),
    tasks: named.flatMap((each) =>
      each.kind === 'task' ? [{ assignmentId: each.assignmentId, taskId: each.taskId }] : [],
    ),
  };
}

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
