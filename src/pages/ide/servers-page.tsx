/*
 * Lists the configured language servers beside the detail of the chosen one, and offers a dialog
 * that adds another. The servers come from the settings, while what is installed and what is being
 * installed come from stores of `Ide`; the two sides are joined by server id when the list is
 * drawn. A look at the computer happens when the page opens and again when an id or a command
 * changes. The dialog saves through `ide.save` and hands the new id back, which then becomes the
 * choice.
 */
import { Plus } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { slugOf } from '../../lib/slug.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type { IdeInstallation } from '../../lib/types/ide.ts';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextBlock, TextLine } from '../ui/text-line.tsx';
import { UntilRead } from '../ui/until-read.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { ideOf, type Ide } from './ide.ts';
import { ServerDetail } from './server-detail.tsx';
import { readLanguages } from './server-fields.ts';
import './ide.css';

/** The language servers of IDE Mode. Opened at one, by its id. */
export function ServersPage({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const ide = ideOf(workspace);
  const servers = ide.servers(useStore(workspace.settings.config));
  const installations = useStore(ide.installations);
  const installing = useStore(ide.installing);
  // `subject` only seeds the choice; after that, clicks in the list and newly added servers set
  // it.
  const [chosenId, choose] = useState(subject);
  const [isAdding, setAdding] = useState(false);
  const [isChecking, setChecking] = useState(false);
  // Holds just what makes an earlier look outdated: renaming a server or switching it off leaves
  // the key as it was, another command changes it.
  const key = JSON.stringify(servers.map(({ id, command }) => [id, command]));
  const look = (action: 'inventory' | 'check') => workspace.notices.attempt(() => ide.look(action));
  // Reads `installations` without making it a dependency of the effect, where each new value would
  // start another look. While nothing has been read yet it does nothing, because `UntilRead` below
  // does the first look and is mounted anew with the same key.
  const lookAgain = useEffectEvent(() => installations && look('inventory'));
  useEffect(() => void lookAgain(), [key]);
  // An id that is no longer in the list falls back to the first server; with an empty list this is
  // undefined and the hint to add one is shown.
  const chosen = servers.find(({ id }) => id === chosenId) ?? servers[0];
  const stateOf = ({ id }: IdeLanguageServer) => installations?.find(({ serverId }) => serverId === id);
  const check = () => {
    setChecking(true);
    void look('check').finally(() => setChecking(false));
  };
  return (
    <List
      label="Language servers"
      search
      groups={[
        {
          items: servers.map((server) =>
            itemOf(
              server,
              stateOf(server),
              installing.get(server.id)?.endedAt === undefined && installing.has(server.id),
            ),
          ),
        },
      ]}
      chosen={chosen?.id}
      onChoose={choose}
      actions={
        <>
          <button type="button" className="quiet" disabled={isChecking} onClick={check}>
            {isChecking ? 'Looking for newer versions' : 'Look for newer versions'}
          </button>
          <button type="button" className="quiet" onClick={() => setAdding(true)}>
            <Plus className="i" />
            Add a language server
          </button>
        </>
      }
    >
      {!installations && (
        <UntilRead key={key} read={() => ide.look('inventory')}>
          Looking for language servers
        </UntilRead>
      )}
      {chosen ? (
        <ServerDetail key={chosen.id} server={chosen} installation={stateOf(chosen)} />
      ) : (
        <StateLine mark="todo">
          No language server is set up. Add one, and the editor in Files knows its language.
        </StateLine>
      )}
      {isAdding && <AddServerDialog ide={ide} taken={servers} onAdded={choose} onClose={() => setAdding(false)} />}
    </List>
  );
}

/**
 * The order of the cases decides: a running installation hides that the server is off, and being
 * off hides whatever was found on the computer.
 */
function itemOf(
  { id, name, enabled, languages }: IdeLanguageServer,
  installation: IdeInstallation | undefined,
  isInstalling: boolean,
): ListItem {
  const also = languages.map(({ extension }) => extension).join(' ');
  if (isInstalling) return { id, name, also, mark: 'run', fact: 'Installing' };
  if (!enabled) return { id, name, also, mark: 'stop', markLabel: 'Switched off', fact: 'Off', tone: 'past' };
  if (!installation) return { id, name, also, mark: 'todo', markLabel: 'Not looked for yet' };
  const { source, version, latestVersion } = installation;
  if (source === 'missing') return { id, name, also, mark: 'todo', markLabel: 'Not installed', fact: 'Not installed' };
  // Only a difference counts, not which version is higher: 1.2.0 against 1.3.0 shows "Update". If
  // either is unknown, the row shows the version it has, or "Found".
  const isOld = version !== undefined && latestVersion !== undefined && version !== latestVersion;
  return { id, name, also, mark: 'done', markLabel: 'Installed', fact: isOld ? 'Update' : (version ?? 'Found') };
}

function AddServerDialog({
  ide,
  taken,
  onAdded,
  onClose,
}: {
  ide: Ide;
  taken: readonly IdeLanguageServer[];
  onAdded: (id: string) => void;
  onClose: () => void;
}) {
  const { form, change, drop, settle } = useUnsavedForm('new language server', {
    name: '',
    command: '',
    args: '--stdio',
    languages: '',
  });
  // Ties one text field to one key of the form, so that each input below needs only its key.
  const field = (key: keyof typeof form) => ({
    value: form[key],
    onChange: (value: string) => change({ [key]: value }),
  });
  const add = async (isShown: Shown): Promise<void> => {
    // A name that leaves an empty slug becomes "server". The cut at 70 comes before the number is
    // appended, so a suffix is never cut off.
    const base = slugOf(form.name).slice(0, 70) || 'server';
    let id = base;
    // Counts up until the id is free: with `elixir` and `elixir-2` taken, the new one is
    // `elixir-3`.
    for (let number = 2; taken.some((each) => each.id === id); number += 1) id = `${base}-${number}`;
    await ide.save(id, {
      id,
      name: form.name,
      enabled: true,
      command: form.command,
      args: form.args.split(/\s+/).filter(Boolean),
      languages: readLanguages(form.languages),
      env: {},
      rootMarkers: [],
      initializationOptions: {},
      settings: {},
    });
    // The dialog may have gone while the save ran; then the choice in the list stays where the
    // user has put it.
    if (isShown.current) onAdded(id);
  };
  // `settle` follows only a save that succeeded; when `add` rejects, it is skipped.
  return (
    <FormDialog
      title="Add a language server"
      confirm="Add it"
      ready={Boolean(form.name.trim() && form.command.trim() && form.languages.trim())}
      onSubmit={(isShown) => add(isShown).then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      <TextLine label="Name" {...field('name')} autoFocus placeholder="Elixir" />
      <TextLine label="Executable" {...field('command')} placeholder="Its name, or an absolute path" />
      <TextLine label="Arguments" {...field('args')} />
      <TextBlock label="Files" spellCheck={false} {...field('languages')} rows={2} placeholder=".ex elixir" />
    </FormDialog>
  );
}
