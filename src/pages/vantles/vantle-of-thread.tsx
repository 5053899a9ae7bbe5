import { Monitor, Server } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { staysWithTurn } from '../../lib/workspace/thread-needs.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { ComeHomeDialog, type Departure } from './come-home-dialog.tsx';
import { MoveThreadDialog } from './move-thread-dialog.tsx';
import { PortDialog } from './port-dialog.tsx';
import { VantleMark } from './vantle-mark.tsx';
import { vantlesOf } from './vantles.ts';

/** Which machine the thread works on, once there is more than one. */
export function VantleOfThread({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const vantles = vantlesOf(workspace);
  const registry = useStore(vantles.registry);
  const [dialog, setDialog] = useState<{ moveTo: string } | { leave: Departure } | 'port'>();
  const { vantleId = LOCAL_VANTLE_ID, vantlePath } = thread.settings ?? {};
  useEffect(() => {
    // Another window may have added it.
    if (!vantles.named(vantleId)) void vantles.load();
  }, [vantles, vantleId]);
  const isRemote = isRemoteVantleId(vantleId);
  const project = useSelected(workspace.projects.list, () => workspace.projects.get(thread.projectId));
  if (!thread.settings || !registry || (registry.vantles.length < 2 && !isRemote)) return null;

  const isBusy = staysWithTurn(thread);
  const vantle = registry.vantles.find(({ id }) => id === vantleId);
  const name = vantle?.name ?? 'A removed Vantle';
  const comeBack = () => {
    // Where no turn has run yet, nothing is left behind.
    if (vantlePath) setDialog({ leave: { thread, vantleId, root: vantlePath, name } });
    else void vantles.moveThread(thread, LOCAL_VANTLE_ID);
  };
  // A project that lies on one machine alone is worked on there.
  const home = project?.source === 'ssh' ? project : undefined;
  const entries: MenuEntry[] = [
    ...registry.vantles
      .filter(({ id }) => !home?.vantleId || id === home.vantleId)
      .map(({ id, name }, key) => ({
        key,
        label: name,
        checked: id === vantleId,
        disabled: isBusy && id !== vantleId,
        run: () => {
          if (home?.vantleId) {
            if (id !== vantleId) void vantles.moveThread(thread, id, home.path);
          }
          // The same machine once more is for another folder there.
          else if (isRemoteVantleId(id)) setDialog(isBusy ? undefined : { moveTo: id });
          else if (id !== vantleId) comeBack();
        },
      })),
    ...(isRemote ? [{ label: 'Preview a port…', apart: true, run: () => setDialog('port') }] : []),
    { label: 'All Vantles', apart: !isRemote, run: () => workspace.navigation.openSettings('vantles') },
  ];
  const Icon = isRemote ? Server : Monitor;
  const close = () => setDialog(undefined);
  return (
    <>
      <Menu
        align="start"
        entries={entries}
        about={
          home
            ? 'The project lies on this machine alone, so its threads work there. They go on while this computer is off, until they need an answer.'
            : isBusy
              ? 'The thread can go to another machine once its turn is over.'
              : 'A Vantle is another machine of yours that agents can work on. They go on there while this one is off, until they need an answer.'
        }
        trigger={
          <button type="button" className="quiet branch" title="The machine that this thread works on">
            {vantle?.kind === 'ssh' ? <VantleMark vantle={vantle} /> : <Icon className="i" />}
            <span className="cut">{name}</span>
          </button>
        }
      />
      {dialog === 'port' && <PortDialog vantleId={vantleId} thread={thread} onClose={close} />}
      {typeof dialog === 'object' && 'moveTo' in dialog && (
        <MoveThreadDialog thread={thread} vantleId={dialog.moveTo} onClose={close} />
      )}
      {typeof dialog === 'object' && 'leave' in dialog && <ComeHomeDialog from={dialog.leave} onClose={close} />}
    </>
  );
}
