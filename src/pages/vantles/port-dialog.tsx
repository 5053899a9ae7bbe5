import { useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { plainDigits, typedNumber } from '../../lib/formats/typed-number.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { openPort } from './open-port.ts';

/** Shows what a development server on the machine serves, in the browser beside the thread. */
export function PortDialog({ vantleId, thread, onClose }: { vantleId: string; thread: Thread; onClose: () => void }) {
  const workspace = useWorkspace();
  const [port, setPort] = useState('');
  const open = () => openPort(workspace, thread, vantleId, typedNumber(port));
  return (
    <FormDialog
      title="Preview a port"
      confirm="Open"
      ready={/^\d{1,5}$/.test(plainDigits(port))}
      onSubmit={open}
      onClose={onClose}
    >
      <TextLine label="Port" inputMode="numeric" autoFocus placeholder="3000" value={port} onChange={setPort} />
      <p className="fact">The server stays on the machine; only this computer can open the preview.</p>
    </FormDialog>
  );
}
