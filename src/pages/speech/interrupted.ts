import type { Notice } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';

const KEY = 'speech-under-way';

/** Remembers that what is said has not reached its message yet. */
export function noteUnderWay(isUnderWay: boolean): void {
  if (isUnderWay) localStorage.setItem(KEY, 'yes');
  else localStorage.removeItem(KEY);
}

export const showRecordings = ({ navigation }: Workspace): NonNullable<Notice['action']> => ({
  label: 'Show it',
  run: () => navigation.openSettings('speech', 'recordings'),
});

/** Tells whoever dictated as the app ended where their words are. */
export function tellOfInterrupted(workspace: Workspace): void {
  if (!localStorage.getItem(KEY)) return;
  noteUnderWay(false);
  workspace.notices.add({
    kind: 'info',
    message: 'Your last dictation was interrupted. Its recording is kept.',
    action: showRecordings(workspace),
  });
}
