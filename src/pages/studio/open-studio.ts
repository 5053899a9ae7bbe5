import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** What the project's studio is opened at. */
export interface StudioSubject {
  kind?: AuthoredWorkKind;
  directory?: string | undefined;
  screen?: string | undefined;
}

/** What the user wants to see beside a thread, until its agent shows something else. */
interface WantedWork {
  kind: AuthoredWorkKind;
  directory: string | undefined;
  /** The folder that the agent had shown by then. */
  insteadOf: string | undefined;
}

export const wantedWorkOf = perWorkspace(() => new Store<ReadonlyMap<string, WantedWork>>(new Map()));

export function wantWork(workspace: Workspace, threadId: string, wanted: WantedWork): void {
  wantedWorkOf(workspace).update((all) => new Map(all).set(threadId, wanted));
}

export function openStudio({ navigation }: Workspace, projectId: string, subject: StudioSubject): void {
  const fields = Object.entries(subject).filter((field): field is [string, string] => Boolean(field[1]));
  navigation.openProject(projectId, 'studio', new URLSearchParams(fields).toString());
}

export function readStudioSubject(subject: string | undefined): StudioSubject & { kind: AuthoredWorkKind } {
  const fields = new URLSearchParams(subject);
  return {
    kind: fields.get('kind') === 'video' ? 'video' : 'design',
    directory: fields.get('directory') ?? undefined,
    screen: fields.get('screen') ?? undefined,
  };
}
