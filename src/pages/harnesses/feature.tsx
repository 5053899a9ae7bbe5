import { SquareTerminal } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const harnesses: Feature = {
  settingsPages: [
    {
      id: 'harnesses',
      name: 'Harnesses',
      about: 'The coding agents on this machine',
      icon: SquareTerminal,
      Body: later(async () => (await import('./harness-settings.tsx')).HarnessSettings),
      Actions: later(async () => (await import('./harnesses-head.tsx')).HarnessesHead),
    },
  ],
  commands: [{ title: 'Look for agents on this machine', run: (workspace) => void workspace.harnesses.lookAgain() }],
};
