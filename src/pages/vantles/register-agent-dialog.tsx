import { useState } from 'react';
import type { VantleAgentScriptRequest } from '../../lib/types/vantle.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { Segments } from '../ui/segments.tsx';
import { FailedAnswer } from '../ui/state-line.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { ConnectionTest } from './connection-test.tsx';
import { vantlesOf } from './vantles.ts';

const PLATFORMS: readonly { value: VantleAgentScriptRequest['platform']; label: string }[] = [
  { value: 'linux', label: 'Linux' },
  { value: 'darwin', label: 'macOS' },
  { value: 'win32', label: 'Windows' },
];

/** For a machine that the user sits at: an installer to run there, and the place for the code that it prints. */
export function RegisterAgentDialog({
  onRegistered,
  onClose,
}: {
  onRegistered: (vantleId: string) => void;
  onClose: () => void;
}) {
  const vantles = vantlesOf(useWorkspace());
  const { api } = vantles;
  const [request, setRequest] = useState<VantleAgentScriptRequest>({
    platform: 'linux',
    identity: true,
    bootstrapNode: true,
  });
  const [code, setCode] = useState('');
  const [host, setHost] = useState<string>();
  const [name, setName] = useState<string>();
  const preview = useAnswer(code, async () => (code.trim() ? api.invoke('vantle:agent:preview', code) : null));
  const found = preview?.value;
  const registration = { code, ...(host !== undefined && { host }), ...(name !== undefined && { name }) };
  const save = async (isShown: Shown) => {
    const { vantle } = await api.invoke('vantle:agent:register', registration);
    await vantles.load();
    if (isShown.current) onRegistered(vantle.id);
  };
  const download = async () => {
    const script = await vantles.attempt(() => api.invoke('vantle:agent:script', request));
    if (script) saveText(script.filename, script.content);
  };
  return (
    <FormDialog title="Register agent" confirm="Register" ready={Boolean(found)} onSubmit={save} onClose={onClose}>
      <p>Run this installer on the machine. It needs no connection from here, and prints a registration code.</p>
      <div className="line">
        System
        <Segments
          label="System"
          choices={PLATFORMS}
          value={request.platform}
          onChange={(platform) => setRequest({ ...request, platform })}
        />
      </div>
      <Tick
        checked={request.identity}
        note="The code then carries a key that opens the machine: treat it like a password."
        onChange={(identity) => setRequest({ ...request, identity })}
      >
        Make a login for this app
      </Tick>
      <Tick checked={request.bootstrapNode} onChange={(bootstrapNode) => setRequest({ ...request, bootstrapNode })}>
        Install Node.js if it is missing
      </Tick>
      <div className="line">
        <button type="button" className="plain" onClick={() => void download()}>
          Save the installer
        </button>
      </div>
      <TextBlock label="Registration code" rows={3} spellCheck={false} value={code} onChange={setCode} />
      {preview?.failure && <FailedAnswer of={preview} />}
      {found && (
        <>
          <TextLine label="Name" value={name ?? found.name} onChange={setName} />
          <TextLine
            label="Host"
            list="agent-addresses"
            value={host ?? found.addresses[0] ?? found.host}
            onChange={setHost}
          />
          <datalist id="agent-addresses">
            {found.addresses.map((address) => (
              <option key={address} value={address} />
            ))}
          </datalist>
          <p className="fact">
            {found.user} on {found.hostname}, {found.platform} {found.architecture}, Node.js {found.nodeVersion}.{' '}
            {found.identityFingerprint
              ? `With a login of its own: ${found.identityFingerprint}`
              : 'It is reached with the keys that SSH has here.'}
          </p>
          <ConnectionTest
            key={JSON.stringify(registration)}
            isReady
            test={(requestId) => api.invoke('vantle:agent:test', requestId, registration)}
          />
        </>
      )}
    </FormDialog>
  );
}

function saveText(name: string, text: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([text], { type: 'text/plain' }));
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
