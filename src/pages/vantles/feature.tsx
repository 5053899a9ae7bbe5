/*
 * Registers what the app shows about other machines: a settings page, a part of the thread head, a
 * command and an overlay. Larger components are imported when they are first needed, while the
 * host trust store is set up through start, so that it can listen before any dialog is loaded.
 */
import { Server } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { hostTrustOf } from './host-trust.ts';

const OpenFolder = later(async () => (await import('./open-folder.tsx')).OpenFolder);
const HostTrustDialog = later(async () => (await import('./host-trust-dialog.tsx')).HostTrustDialog);

export const vantles: Feature = {
  start: hostTrustOf,
  settingsPages: [
    {
      id: 'vantles',
      name: 'Vantles',
      about: 'The machines that agents work on',
      icon: Server,
      plainly: 'other machines',
      Page: later(async () => (await import('./vantles-page.tsx')).VantlesPage),
      settings: [
        { name: 'Add a Vantle', also: 'ssh remote machine server host' },
        { name: 'Register agent', also: 'registration code installer script' },
      ],
    },
  ],
  ThreadHead: later(async () => (await import('./vantle-of-thread.tsx')).VantleOfThread),
  commands: [
    {
      title: 'Show the Vantles',
      also: 'ssh remote machines servers',
      run: ({ navigation }) => navigation.openSettings('vantles'),
    },
  ],
  // Both parts render nothing until their store holds a question.
  Overlay: () => (
    <>
      <HostTrust />
      <FolderQuestion />
    </>
  ),
};

function FolderQuestion() {
  const asked = useStore(useWorkspace().asksForFolder);
  return asked && <OpenFolder on={asked.on} />;
}

function HostTrust() {
  // Takes the oldest question. The key gives the next one a fresh dialog instead of reusing the
  // state of the last.
  const [question] = useStore(hostTrustOf(useWorkspace()).questions);
  return question && <HostTrustDialog key={question.requestId} question={question} />;
}
