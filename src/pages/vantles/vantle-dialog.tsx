import { useEffect, useState } from 'react';
import type { PresentedVantleEntry, VantleAuthentication, VantleSettingsInput } from '../../lib/types/vantle.ts';
import { PROJECT_COLORS } from '../../lib/workspace/project-colors.ts';
import { typedNumber } from '../../lib/formats/typed-number.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { Tick } from '../ui/tick.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { ConnectionTest } from './connection-test.tsx';
import { vantlesOf } from './vantles.ts';

const LOGINS: readonly { value: VantleAuthentication; label: string }[] = [
  { value: 'agent', label: 'The keys that SSH has here' },
  { value: 'identity', label: 'A key file' },
  { value: 'vault', label: 'A pasted key' },
  { value: 'password', label: 'A password' },
];

interface Fields {
  name: string;
  host: string;
  user: string;
  port: string;
  authentication: VantleAuthentication;
  identityFile: string;
  allowsClassical: boolean;
}

/** Undefined while nobody has touched them: what is stored stays. */
interface Secrets {
  privateKey?: string;
  passphrase?: string;
  password?: string;
}

/** Adds a machine, or changes how one is reached. */
export function VantleDialog({
  vantle,
  onSaved,
  onClose,
}: {
  vantle?: PresentedVantleEntry;
  onSaved?: (vantleId: string) => void;
  onClose: () => void;
}) {
  const vantles = vantlesOf(useWorkspace());
  const canKeepSecrets = useSelected(vantles.registry, (registry) => registry?.secureStorageAvailable !== false);
  // Its keyring may have been opened since.
  useEffect(() => void vantles.load(), [vantles]);
  const { form, change, drop, settle } = useUnsavedForm(`vantle ${vantle?.id ?? 'new'}`, fieldsOf(vantle));
  // These are written down nowhere but in the vault.
  const [secrets, setSecrets] = useState<Secrets>({});
  const { name, host, user, port, authentication, allowsClassical } = form;
  const settings = settingsOf({ ...form, ...secrets }, vantle);
  const stored = (has: boolean | undefined) => (has ? 'Stays as it is' : '');
  const isReady = host.trim() !== '' && typedNumber(port) > 0;
  const save = async (isShown: Shown) => {
    const saved = await vantles.api.invoke('vantle:save', settings);
    await vantles.load();
    // What stands in the way may be mended now.
    void vantles.look(saved.id, true);
    if (isShown.current) onSaved?.(saved.id);
  };
  return (
    <FormDialog
      title={vantle ? `Connection to ${vantle.name}` : 'Add a Vantle'}
      confirm={vantle ? 'Save' : 'Add'}
      ready={isReady}
      onSubmit={(isShown) => save(isShown).then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      {!canKeepSecrets && (
        <StateLine mark="review">
          This desktop has no unlocked keyring, so no password, passphrase or pasted key can be kept. Keys that lie on
          this computer work all the same.
        </StateLine>
      )}
      <TextLine
        label="Host"
        autoFocus
        placeholder="An address, or a name that SSH knows"
        value={host}
        onChange={(text) => change({ host: text })}
      />
      <TextLine label="Port" inputMode="numeric" value={port} onChange={(text) => change({ port: text })} />
      <TextLine label="User" placeholder="As SSH does it" value={user} onChange={(text) => change({ user: text })} />
      <TextLine label="Name" placeholder={host} value={name} onChange={(text) => change({ name: text })} />
      <div className="line">
        Sign in with
        <Pick
          label="Sign in with"
          choices={LOGINS}
          value={authentication}
          onChange={(login) => change({ authentication: login })}
        />
      </div>
      {authentication === 'identity' && (
        <TextLine
          label="Key file"
          placeholder="~/.ssh/id_ed25519"
          value={form.identityFile}
          onChange={(text) => change({ identityFile: text })}
        />
      )}
      {authentication === 'vault' && (
        <TextBlock
          label="Private key"
          rows={4}
          spellCheck={false}
          disabled={!canKeepSecrets}
          placeholder={stored(vantle?.hasPrivateKey) || '-----BEGIN OPENSSH PRIVATE KEY-----'}
          value={secrets.privateKey ?? ''}
          onChange={(privateKey) => setSecrets({ ...secrets, privateKey })}
        />
      )}
      {(authentication === 'identity' || authentication === 'vault') && (
        <TextLine
          label="Passphrase"
          type="password"
          disabled={!canKeepSecrets}
          autoComplete="off"
          placeholder={stored(vantle?.hasPassphrase) || 'None'}
          value={secrets.passphrase ?? ''}
          onChange={(passphrase) => setSecrets({ ...secrets, passphrase })}
        />
      )}
      {authentication === 'password' && (
        <TextLine
          label="Password"
          type="password"
          disabled={!canKeepSecrets}
          autoComplete="off"
          placeholder={stored(vantle?.hasPassword)}
          value={secrets.password ?? ''}
          onChange={(password) => setSecrets({ ...secrets, password })}
        />
      )}
      <Tick
        checked={allowsClassical}
        note="Only for a machine whose SSH server is too old for a key exchange that quantum computers cannot undo."
        onChange={(isOn) => change({ allowsClassical: isOn })}
      >
        Allow classical key exchange
      </Tick>
      <ConnectionTest
        key={JSON.stringify(settings)}
        isReady={isReady}
        test={(requestId) => vantles.api.invoke('vantle:testConnection', requestId, settings)}
      />
    </FormDialog>
  );
}

function fieldsOf(vantle: PresentedVantleEntry | undefined): Fields {
  const { host = '', user = '', port = 22, authentication = 'agent', identityFile = '' } = vantle?.connection ?? {};
  return {
    name: vantle?.name ?? '',
    host,
    user,
    port: String(port),
    authentication,
    identityFile,
    allowsClassical: vantle?.connection.allowClassicalKeyExchange === true,
  };
}

function settingsOf(fields: Fields & Secrets, vantle: PresentedVantleEntry | undefined): VantleSettingsInput {
  const { authentication, privateKey, passphrase, password, allowsClassical } = fields;
  const [host, user] = [fields.host.trim(), fields.user.trim()];
  const hasKey = authentication === 'identity' || authentication === 'vault';
  return {
    ...(vantle && { id: vantle.id }),
    name: fields.name.trim() || host,
    icon: vantle?.icon ?? 'server',
    color: vantle?.color ?? PROJECT_COLORS[0]?.value ?? '#6b7280',
    ...(vantle?.customSvg !== undefined && { customSvg: vantle.customSvg }),
    connection: {
      host,
      ...(user !== '' && { user }),
      port: typedNumber(fields.port),
      authentication,
      ...(authentication === 'identity' && { identityFile: fields.identityFile.trim() }),
      ...(allowsClassical && { allowClassicalKeyExchange: true }),
    },
    ...(authentication === 'vault' && privateKey && { privateKey }),
    ...(hasKey && passphrase !== undefined && { passphrase }),
    ...(authentication === 'password' && password && { password }),
  };
}
