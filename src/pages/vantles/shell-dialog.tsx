import '../terminal/terminal.css';
import { Dialog } from '@base-ui/react/dialog';
import { lazy, Suspense, useState } from 'react';
import { terminalsOf } from '../terminal/terminals.ts';
import { WayOut } from '../terminal/way-out.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { openServed } from './open-port.ts';

const TerminalView = lazy(() => import('../terminal/terminal-view.tsx'));

/** A login shell on a machine, beside any thread. */
export function ShellDialog({ vantleId, name, onClose }: { vantleId: string; name: string; onClose: () => void }) {
  const workspace = useWorkspace();
  const [id] = useState(() => `terminal-${crypto.randomUUID()}`);
  const [hasEnded, setHasEnded] = useState(false);
  const close = () => {
    terminalsOf(workspace).close(id);
    onClose();
  };
  return (
    <Dialog.Root
      open
      onOpenChange={(open) => {
        if (!open) close();
      }}
      disablePointerDismissal
    >
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog terminal-dialog">
          <Dialog.Title>{name}</Dialog.Title>
          <Suspense fallback={null}>
            <TerminalView
              id={id}
              start={({ cols, rows }) => workspace.api.invoke('pty:createVantle', id, vantleId, cols, rows)}
              onEnd={() => setHasEnded(true)}
              opens={(address) => openServed(workspace, undefined, vantleId, address)}
            />
          </Suspense>
          <div className="answers">
            <span>{hasEnded ? 'The shell has ended.' : 'What you start here ends with this window.'}</span>
            <span className="push" />
            <WayOut />
            <Dialog.Close className={hasEnded ? 'primary' : 'plain'}>Close</Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
