import type { Feature } from '../feature.ts';

export const palette: Feature = {
  commands: [
    {
      id: 'palette',
      title: 'Search and every command',
      keys: 'Mod K',
      run: ({ navigation }) => navigation.togglePalette(),
    },
  ],
};
