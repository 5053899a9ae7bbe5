import { overwrittenInWords, warningsOf } from '../../lib/conversation/undo-words.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { InvokeChannel } from '../../lib/ipc/contracts.ts';
import type { LeftFile, UndoPlan } from '../../lib/types/turn-undo.ts';
import { isRecord } from '../../lib/validation.ts';

/** What the ids in a call's arguments stand for. */
export interface NamedTargets {
  project: string;
  thread: string;
  /** What the call would do to the files of a turn, as far as that is known. */
  undo?: UndoPlan | undefined;
  /** What it would leave as it is, were it not to be done anyway. */
  left?: readonly LeftFile[] | undefined;
}

const MAX_LISTED = 300;

/** What is asked for, what comes of it, and why the person is asked where that is not the agent's word for their yes. */
export type DestructiveCall = readonly [deed: string, effect: string, reason?: string];

const CALLS: Partial<Record<InvokeChannel, (names: NamedTargets, args: readonly unknown[]) => DestructiveCall>> = {
  'project:delete': ({ project }, [, deletesFolder]) =>
    deletesFolder === true
      ? ['delete a project', `The project ${project}, its conversations and its folder on the disk are deleted.`]
      : ['remove a project', `The project ${project} and its conversations are removed from the app.`],
  'project:create': (_names, [input]) => {
    const { path, host } = isRecord(input) ? input : {};
    const folder = [`The folder ${String(path)}`, typeof host === 'string' && `on ${host}`].filter(Boolean).join(' ');
    return [
      'add a project',
      `${cutText(folder, MAX_LISTED, '…')} becomes a project.`,
      'Agents may then read and write there without asking.',
    ];
  },
  'project:clearIcon': ({ project }) => ['remove an icon', `The project ${project} loses its icon.`],
  'thread:delete': ({ thread, project }) => [
    'delete a conversation',
    `The conversation ${thread} of ${project} is deleted.`,
  ],
  'agent:deleteMessages': ({ thread }) => ['delete messages', `Messages of the conversation ${thread} are deleted.`],
  'checkpoint:rollback': ({ project, undo, left = [] }) => [
    'undo changes',
    warned(goBack(project, undo?.paths, undo), overwrittenInWords(left, true)),
  ],
  'checkpoint:rollbackPaths': ({ project, undo }, [, , , paths]) => ['undo changes', goBack(project, paths, undo)],
  'checkpoint:redo': ({ project, undo, left = [] }) => [
    'redo changes',
    warned(`Files of ${project} get undone changes back${listed(undo?.paths)}`, overwrittenInWords(left, false)),
  ],
  'checkpoint:redoPaths': ({ project }, [, , , paths]) => [
    'redo changes',
    `Files of ${project} get undone changes back${listed(paths)}`,
  ],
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

function goBack(project: string, paths: unknown, undo: UndoPlan | undefined): string {
  return warned(`Files of ${project} go back to an earlier state${listed(paths)}`, undo && warningsOf(undo));
}

const warned = (deed: string, warning: string | false | undefined): string =>
  warning ? `${deed.replace(/\.$/, '')}. ${warning}` : deed;

function listed(paths: unknown): string {
  const texts = Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
  return texts.length > 0 ? `: ${cutText(texts.join(', '), MAX_LISTED, '…')}` : '.';
}
