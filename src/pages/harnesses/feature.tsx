/*
 * Describes what the harnesses bring to the app: a settings page, a section on it, two commands,
 * an overlay and a hook for messages. The views are wrapped in `later` around dynamic imports, so
 * their modules are not imported along with this one. The overlay follows the `connecting` store,
 * so setting a connection there opens the dialog from anywhere.
 */
import { SquareTerminal } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { holdPastedKey } from './pasted-key.ts';

const ConnectProvider = later(async () => (await import('./connect-provider.tsx')).ConnectProvider);

/**
 * Null in the store draws nothing. The dialog closes itself by setting that same store back to
 * null.
 */
function Overlay() {
  const connection = useStore(useWorkspace().harnesses.connecting);
  return connection && <ConnectProvider {...connection} />;
}

export const harnesses: Feature = {
  settingsPages: [
    {
      id: 'harnesses',
      name: 'Harnesses',
      about: 'The coding agents on this machine',
      icon: SquareTerminal,
      plainly: 'agents',
      Body: later(async () => (await import('./harness-settings.tsx')).HarnessSettings),
      Actions: later(async () => (await import('./harnesses-head.tsx')).HarnessesHead),
    },
  ],
  settingsSections: [
    {
      page: 'harnesses',
      Section: later(async () => (await import('./heartbeats.tsx')).Heartbeats),
      settings: [{ name: 'Heartbeats', also: 'ping schedule limit window' }],
    },
  ],
  Overlay,
  holdMessage: holdPastedKey,
  commands: [
    {
      title: 'Sign in to an agent',
      also: 'login account connect',
      run: ({ navigation }) => navigation.openSettings('harnesses'),
    },
    { title: 'Look for agents on this machine', run: (workspace) => void workspace.harnesses.lookAgain() },
  ],
};
