/*
 * Joins notifications to the rest of the pages. At the start it hands the workspace to the alerts
 * and subscribes to two events: a deleted thread drops its news from the inbox, and a clicked
 * notification opens its news. While notices stand, it turns their actions into commands. The
 * section of the rail and the body of the settings page are loaded through dynamic imports.
 */
import { Bell } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { withOneFullDisk } from '../state/full-disk.ts';
import { lifetimeOf } from '../state/notices.ts';
import { later } from '../ui/later.tsx';
import { followAlerts } from './alerts.ts';
import { inboxOf } from './inbox.ts';

export const notifications: Feature = {
  start(workspace) {
    followAlerts(workspace);
    workspace.api.on('thread:deleted', (thread) => inboxOf(workspace).forget(thread));
    workspace.api.on('notification:threadClicked', (news) => void workspace.openNews(news));
  },
  // A notice goes after a while or covers what is below it, and lies many stops of Tab away.
  commandsNow: ({ notices }) =>
    withOneFullDisk(notices.list.get()).flatMap((notice) => {
      const { message, action, also } = notice;
      // A notice without a lifetime also gets a way to be closed. Its run does nothing, because
      // the wrapper below closes the notice after any way taken.
      const close = lifetimeOf(notice) === undefined && { label: 'Close the notice', run: () => undefined };
      return [action, also, close].flatMap((way) => {
        if (!way) return [];
        const run = () => {
          way.run();
          notices.close(notice);
        };
        return [{ title: way.label, where: message, also: 'notice undo', run }];
      });
    }),
  RailSection: later(async () => (await import('./unread.tsx')).Unread, { ahead: true }),
  settingsPages: [
    {
      id: 'notifications',
      name: 'Notifications',
      about: 'How you hear that an agent is done or needs you',
      icon: Bell,
      Body: later(async () => (await import('./notification-settings.tsx')).NotificationSettings),
      settings: [
        { name: 'Sounds', also: 'alert audio' },
        { name: 'Desktop notifications', also: 'notices alerts' },
      ],
    },
  ],
};
