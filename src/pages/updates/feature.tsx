/*
 * Ties updates into the app: a line in the footer, the install question as an overlay, a section
 * on the about page and a command. The components are imported on demand, and all work from what
 * `updatesOf` holds for the workspace.
 */
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { notePresence } from './note-presence.ts';
import { updatesOf } from './updates.ts';

export const updates: Feature = {
  start(workspace) {
    // Called for its effect: creating it subscribes to the updater's events and asks for the first
    // status.
    updatesOf(workspace);
    notePresence(workspace.api);
  },
  FooterLine: later(async () => (await import('./update-line.tsx')).UpdateLine),
  Overlay: later(async () => (await import('./install-question.tsx')).InstallQuestion),
  settingsSections: [
    {
      page: 'about',
      Section: later(async () => (await import('./update-settings.tsx')).UpdateSettings),
      settings: [{ name: 'Updates', also: 'new version release upgrade check install' }],
    },
  ],
  commands: [
    {
      title: 'Check for updates',
      also: 'new version release upgrade',
      // Settings open first, so that the outcome of the check can be read there. No check is made
      // while the status is still null.
      run: (workspace) => {
        workspace.navigation.openSettings('about', 'Updates');
        const updates = updatesOf(workspace);
        // Any other build says there what to do.
        if (updates.status.get()?.canAutoUpdate) void updates.check();
      },
    },
  ],
};
