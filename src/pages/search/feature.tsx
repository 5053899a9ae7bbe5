/*
 * Adds the search by meaning to the app as a feature: findByMeaning supplies palette hits, and a
 * settings page, whose code is imported on demand, manages the model behind it.
 */
import { Search } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { findByMeaning } from './find-by-meaning.ts';

export const search: Feature = {
  paletteHits: findByMeaning,
  settingsPages: [
    {
      id: 'search',
      name: 'Search',
      about: 'Finding threads by what they are about',
      icon: Search,
      Body: later(async () => (await import('./search-settings.tsx')).SearchSettings),
      settings: [
        {
          name: 'Search by meaning',
          also: 'semantic intent embedding llama local model index rebuild import gguf file',
        },
      ],
    },
  ],
};
