/*
 * Puts the usage page among the settings pages; its component is loaded by a dynamic import, apart
 * from this entry.
 */
import { ChartColumn } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const usage: Feature = {
  settingsPages: [
    {
      id: 'usage',
      name: 'Usage',
      about: 'What agents used and what it cost',
      icon: ChartColumn,
      Body: later(async () => (await import('./usage-settings.tsx')).UsageSettings),
      settings: [{ name: 'Used on this machine', also: 'cost tokens money spent' }],
    },
  ],
};
