import type { Workspace } from './workspace.ts';

// What the `when` of commands and pages asks most.

export const hasThread = (workspace: Workspace): boolean => workspace.currentThread() !== undefined;

export const showsConversation = (workspace: Workspace): boolean =>
  hasThread(workspace) && !workspace.navigation.place.get().sheet;
