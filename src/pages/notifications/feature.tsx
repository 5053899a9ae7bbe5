import { Bell } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { followAlerts } from './alerts.ts';
import { inboxOf } from './inbox.ts';

export const notifications: Feature = {
  start(workspace) {
    followAlerts(workspace);
    workspace.api.on('thread:deleted', (thread) => inboxOf(workspace).forget(thread));
    workspace.api.on('notification:threadClicked', (news) => void workspace.openNews(news));
  },
  // A notice goes after a while, and lies many stops of Tab away.
  commandsNow: ({ notices }) =>
    notices.list.get().flatMap(({ id, message, action, also }) =>
      [action, also].flatMap((way) => {
        const run = () => {
          way?.run();
          notices.dismiss(id);
        };
        return way ? [{ title: way.label, where: message, also: 'notice undo', run }] : [];
      }),
    ),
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
