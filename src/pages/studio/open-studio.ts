import type { AuthoredWorkKind } from '../../lib/types/thread.ts';
import type { Workspace } from '../state/workspace.ts';

/** What the project's studio is opened at. */
export interface StudioSubject {
  kind?: AuthoredWorkKind;
  directory?: string | undefined;
  screen?: string | undefined;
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
