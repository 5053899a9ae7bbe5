import { Cloud } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

/** The containers themselves are a view of the project page's Deployments. */
export const cloud: Feature = {
  settingsPages: [
    {
      id: 'cloud-accounts',
      name: 'Cloud accounts',
      about: 'Where your projects are deployed',
      icon: Cloud,
      Page: later(async () => (await import('./accounts-page.tsx')).AccountsPage),
      settings: [{ name: 'Add a cloud account', also: 'coolify deployment container token' }],
    },
  ],
};
