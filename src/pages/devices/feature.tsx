/*
 * Adds the Display tab, the screenshot key's settings and two commands to the app. The stores
 * behind them are created at start, while the panel and the settings section are imported through
 * later.
 */
import { callPanel } from '../dock/dock-focus.ts';
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { later } from '../ui/later.tsx';
import { displaysOf } from './displays.ts';
import { SCREENSHOT_KEY, screenshotsOf } from './screenshots.ts';

const DisplayPanel = later(async () => (await import('./display-panel.tsx')).DisplayPanel);

export const devices: Feature = {
  start(workspace) {
    // Called for its effect: creating the store subscribes to the display events, so an agent's
    // offer is taken even if the Display tab has never been opened.
    displaysOf(workspace);
    screenshotsOf(workspace);
  },
  dockTabs: [
    {
      id: 'display',
      name: 'Display',
      about: 'A phone, an emulator or a screen, live',
      // Keyed by thread, so a panel's local state doesn't carry over to the next conversation.
      Panel: ({ thread }) => <DisplayPanel key={thread.id} thread={thread} />,
    },
  ],
  settingsSections: [
    {
      page: 'keyboard',
      Section: later(async () => (await import('./screenshot-key.tsx')).ScreenshotKey),
      settings: [{ name: SCREENSHOT_KEY.title, also: 'screenshot capture region global shortcut' }],
    },
  ],
  commands: [
    {
      title: SCREENSHOT_KEY.title,
      also: 'screenshot capture region picture',
      run: (workspace) => void screenshotsOf(workspace).capture(),
    },
    {
      title: 'Watch a screen, a window or a device',
      also: 'display mirror phone android emulator simulator ios',
      when: hasThread,
      // Needs a thread to show the panel beside, hence the condition above.
      run: (workspace) => callPanel(workspace, 'display'),
    },
  ],
};
