/*
 * Declares the settings page for providers; its component sits behind a dynamic import, so that
 * listing the page does not pull in its code and styles.
 */
import { Plug } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const providers: Feature = {
  settingsPages: [
    {
      id: 'providers',
      name: 'Providers',
      about: 'Where agents get their models, by address and key',
      icon: Plug,
      Page: later(async () => (await import('./providers-page.tsx')).ProvidersPage),
      settings: [
        { name: 'Add a provider', also: 'base url endpoint api key custom model gateway proxy' },
        { name: 'Engines', also: 'add a local model server llama.cpp mlx gguf install unload memory' },
      ],
    },
  ],
};
