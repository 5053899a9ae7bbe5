import { Ellipsis, SquareTerminal } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { PresentedVantleEntry } from '../../lib/types/vantle.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { ConnectionView } from './connection-view.tsx';
import { CopyFolderDialog } from './copy-folder-dialog.tsx';
import { HarnessList } from './harness-list.tsx';
import { RemoveVantle } from './remove-vantle.tsx';
import { SetupView } from './setup-view.tsx';
import { ShellDialog } from './shell-dialog.tsx';
import { VantleDialog } from './vantle-dialog.tsx';
import { VantleLook } from './vantle-look.tsx';
import { VantleMark } from './vantle-mark.tsx';
import { vantlesOf } from './vantles.ts';

const TABS = [
  { id: 'setup', name: 'Setup' },
  { id: 'harnesses', name: 'Agents' },
  { id: 'connection', name: 'Connection' },
] as const;
type TabId = (typeof TABS)[number]['id'];

/** One other machine. */
export function VantleDetail({ vantle }: { vantle: PresentedVantleEntry }) {
  const workspace = useWorkspace();
  const vantles = vantlesOf(workspace);
  const { id, name, connection } = vantle;
  const peek = useSelected(vantles.peeks, (peeks) => peeks.get(id));
  const registry = useStore(vantles.registry);
  const ids = (registry?.vantles ?? []).flatMap((each) => (each.kind === 'ssh' ? [each.id] : []));
  const at = ids.indexOf(id);
  const isChecking = useSelected(vantles.checking, (checking) => checking.has(id));
  const [tab, setTab] = useState<TabId>('setup');
  const [dialog, setDialog] = useState<'connection' | 'look' | 'shell' | 'copy' | 'remove'>();
  const close = () => setDialog(undefined);
  useEffect(() => {
    void vantles.look(id);
    void vantles.follow(id);
  }, [vantles, id]);
  const address = `${connection.user ? `${connection.user}@` : ''}${connection.host}`;
  const system = peek?.preflight?.report;
  const move = (to: number) => {
    const order = ids.toSpliced(at, 1).toSpliced(to, 0, id);
    void vantles.change((api) => api.invoke('vantle:reorder', order));
  };
  const entries = [
    { label: 'Check again', disabled: isChecking, run: () => void vantles.look(id, true) },
    { label: 'Open a folder…', run: () => workspace.asksForFolder.set({ on: id }) },
    { label: 'Copy a folder…', run: () => setDialog('copy') },
    { label: 'Change the connection…', apart: true, run: () => setDialog('connection') },
    { label: 'Colour and icon…', run: () => setDialog('look') },
    ...(ids.length > 1
      ? [
          { label: 'Move up', disabled: at === 0, run: () => move(at - 1) },
          { label: 'Move down', disabled: at === ids.length - 1, run: () => move(at + 1) },
        ]
      : []),
    { label: 'Remove…', apart: true, run: () => setDialog('remove') },
  ];
  return (
    <Detail
      title={
        <>
          <VantleMark vantle={vantle} /> {name}
        </>
      }
      lead={
        <>
          <code>{address}</code>
          {system && `, ${system.osName}, ${system.architecture}`}
        </>
      }
      actions={
        <>
          <button type="button" className="quiet" onClick={() => setDialog('shell')}>
            <SquareTerminal className="i" />
            Terminal
          </button>
          <Menu entries={entries} trigger={<IconButton label={`More about ${name}`} icon={Ellipsis} title="More" />} />
        </>
      }
    >
      {peek?.error !== undefined && !isChecking && (
        <StateLine
          mark="fail"
          action={
            <button type="button" className="plain" onClick={() => void vantles.look(id, true)}>
              Check Vantle
            </button>
          }
        >
          {peek.error}
        </StateLine>
      )}
      <Tabs label={name} tabs={TABS} value={tab} onChange={setTab} />
      {tab === 'setup' && <SetupView vantle={vantle} />}
      {tab === 'harnesses' && <HarnessList vantleId={id} />}
      {tab === 'connection' && <ConnectionView vantle={vantle} onChange={() => setDialog('connection')} />}
      {dialog === 'connection' && <VantleDialog vantle={vantle} onClose={close} />}
      {dialog === 'look' && <VantleLook vantle={vantle} onClose={close} />}
      {dialog === 'shell' && <ShellDialog vantleId={id} name={name} onClose={close} />}
      {dialog === 'copy' && <CopyFolderDialog target={{ vantleId: id }} onClose={close} />}
      {dialog === 'remove' && <RemoveVantle vantle={vantle} onClose={close} />}
    </Detail>
  );
}
