import { cutText } from '../../lib/text-bounds.ts';
import type { InvokeChannel } from '../../lib/ipc/contracts.ts';

/** What the ids in a call's arguments stand for. */
export interface NamedTargets {
  project: string;
  thread: string;
}

const MAX_LISTED = 300;

/** What is asked for, and what comes of it. */
export type DestructiveCall = readonly [deed: string, effect: string];

const CALLS: Partial<Record<InvokeChannel, (names: NamedTargets, args: readonly unknown[]) => DestructiveCall>> = {
  'project:delete': ({ project }, [, deletesFolder]) =>
    deletesFolder === true
      ? ['delete a project', `The project ${project}, its conversations and its folder on the disk are deleted.`]
      : ['remove a project', `The project ${project} and its conversations are removed from the app.`],
  'project:clearIcon': ({ project }) => ['remove an icon', `The project ${project} loses its icon.`],
  'thread:delete': ({ thread, project }) => [
    'delete a conversation',
    `The conversation ${thread} of ${project} is deleted.`,
  ],
  'agent:deleteMessages': ({ thread }) => ['delete messages', `Messages of the conversation ${thread} are deleted.`],
  'checkpoint:rollback': ({ project }) => ['undo changes', `The files of ${project} go back to an earlier state.`],
  'checkpoint:rollbackPaths': ({ project }, [, , , paths]) => [
    'undo changes',
    `Files of ${project} go back to an earlier state${listed(paths)}`,
  ],
  'checkpoint:redoPaths': ({ project }, [, , , paths]) => [
    'redo changes',
    `Files of ${project} get undone changes back${listed(paths)}`,
  ],
  'note:delete': ({ project }) => ['delete a note', `A note of ${project} is deleted.`],
  'note:deleteSticky': () => ['delete a note', 'A sticky note is deleted.'],
  'notification:clearInbox': () => ['clear notifications', 'Your notifications are cleared.'],
  'git:discard': ({ project }, [, paths]) => [
    'throw changes away',
    `Changes of ${project} that are not committed are lost${listed(paths)}`,
  ],
};

/** What a call of the app does for good, as the person who must allow it reads it. */
export function destructiveCall(operation: string, names: NamedTargets, args: readonly unknown[]): DestructiveCall {
  return CALLS[operation as InvokeChannel]?.(names, args) ?? ['steer the app', `The agent carries out “${operation}”.`];
}

function listed(paths: unknown): string {
  const texts = Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
  return texts.length > 0 ? `: ${cutText(texts.join(', '), MAX_LISTED, '…')}` : '.';
}
