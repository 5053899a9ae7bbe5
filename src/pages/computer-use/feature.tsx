/*
 * Shows a small picture of the program that an agent operates while the workspace's store holds a
 * frame, and offers a command that opens its settings.
 */
import type { Feature } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { pictureOf } from './picture.ts';

const ProgramPicture = later(async () => (await import('./program-picture.tsx')).ProgramPicture);

export const computerUse: Feature = {
  Overlay: function WatchedProgram() {
    const frame = useStore(pictureOf(useWorkspace()));
    // A null frame comes back as it is, and React draws nothing for null.
    return frame && <ProgramPicture frame={frame} />;
  },
  commands: [
    {
      title: 'Let agents operate other programs',
      also: 'computer use desktop cua driver click',
      run: ({ navigation }) => navigation.openSettings('utilities', 'computer-use'),
    },
  ],
};
