/*
 * Registers the extensions page, loaded by a dynamic import when later calls for it, and a command
 * that opens it.
 */
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const extensions: Feature = {
  pages: [{ id: 'extensions', Page: later(async () => (await import('./extensions-page.tsx')).ExtensionsPage) }],
  commands: [
    {
      title: 'Show the browser’s extensions',
      also: 'add-ons plug-ins install chrome web store',
      run: ({ navigation }) => navigation.openPage('extensions'),
    },
  ],
};
