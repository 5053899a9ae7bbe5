/*
 * Ties memory into the app: it listens for toasts about memory proposals, and hands over the
 * offers, the context section, a settings page and a command. The listeners raise the change
 * counter of Remembered, and the views that watch it read anew. The components are imported on
 * demand, inside the functions given to later.
 */
import { Bookmark } from 'lucide-react';
import { MEMORY_PROPOSAL_NOTICE } from '../../lib/types/memory.ts';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { rememberedOf } from './remembered.ts';

export const memory: Feature = {
  start: (workspace) => {
    workspace.api.on('app:toast:dismiss', (id) => {
      if (id === MEMORY_PROPOSAL_NOTICE) rememberedOf(workspace).changed();
    });
    workspace.api.on('app:toast', ({ id, action }) => {
      if (id !== MEMORY_PROPOSAL_NOTICE) return;
      // Comes before the check of the thread, so that offers are read anew whichever conversation
      // the toast names.
      rememberedOf(workspace).changed();
      // The offer stands in the conversation itself.
      if (workspace.currentThread()?.id === action?.threadId) workspace.notices.dismiss(id);
    });
  },
  Offers: later(async () => (await import('./memory-offers.tsx')).MemoryOffers),
  ContextSection: later(async () => (await import('./context-memory.tsx')).ContextMemory),
  settingsPages: [
    {
      id: 'memory',
      name: 'Memory',
      icon: Bookmark,
      Page: later(async () => (await import('./memory-page.tsx')).MemoryPage),
      settings: [
        { name: 'Add a memory', also: 'remember preference rule learned' },
        { name: 'Learning', also: 'memory off in projects chats verdane decision service api key' },
      ],
    },
  ],
  commands: [
    {
      title: 'Show what agents remember',
      also: 'memory preferences rules',
      run: ({ navigation }) => navigation.openSettings('memory'),
    },
  ],
};
