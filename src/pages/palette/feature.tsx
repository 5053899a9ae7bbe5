/*
 * Offers two commands with the same effect under two shortcuts. Their ids both begin with
 * "palette", by which the palette keeps them out of its own list.
 */
import type { Feature } from '../feature.ts';

export const palette: Feature = {
  commands: [
    {
      id: 'palette',
      title: 'Search and every command',
      keys: 'Mod K',
      run: ({ navigation }) => navigation.togglePalette(),
    },
    {
      // Shells need the other one.
      id: 'palette-anywhere',
      title: 'Search and every command, also from a terminal',
      keys: 'Mod Shift K',
      run: ({ navigation }) => navigation.togglePalette(),
    },
  ],
};
