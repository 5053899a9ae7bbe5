/*
 * Adds the side chat to the dock: a tab whose panel is imported separately, and a command that
 * opens this tab. The string 'aside' ties the two together.
 */
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { later } from '../ui/later.tsx';

export const aside: Feature = {
  dockTabs: [
    {
      id: 'aside',
      name: 'Ask',
      about: 'A question beside the work, which goes on',
      command: 'ask-aside',
      Panel: later(async () => (await import('./side-chat-panel.tsx')).AsidePanel, { ahead: true }),
    },
  ],
  commands: [
    {
      id: 'ask-aside',
      title: 'Ask something beside this thread',
      also: 'side chat question',
      keys: 'Mod Shift A',
      when: hasThread,
      run: ({ navigation }) => navigation.openDock('aside'),
    },
  ],
};
