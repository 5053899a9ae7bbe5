/*
 * Registers the utilities settings page, the words it can be found by, and two commands that open
 * it at a tab. The page is imported dynamically, so registering it does not load its code.
 */
import { Blocks } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const utilities: Feature = {
  settingsPages: [
    {
      id: 'utilities',
      name: 'Utilities',
      icon: Blocks,
      plainly: 'tools and skills',
      Page: later(async () => (await import('./utilities-page.tsx')).UtilitiesPage),
      settings: [
        { name: 'Add a utility', also: 'mcp server skill web search fetch exa brave firecrawl tool credential' },
        { name: 'Computer use', also: 'desktop programs click type cua driver operate' },
        { name: 'Image descriptor', also: 'vision model pictures describe' },
      ],
    },
  ],
  commands: [
    {
      title: 'Open the skill market',
      also: 'install update skills',
      // The second argument must equal a tab id in `TABS` of the page; an id that is not there
      // ends at the installed tab.
      run: ({ navigation }) => navigation.openSettings('utilities', 'market'),
    },
    {
      title: 'Show the plugins',
      also: 'install marketplace',
      run: ({ navigation }) => navigation.openSettings('utilities', 'plugins'),
    },
  ],
};
