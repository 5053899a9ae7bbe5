/*
 * Shows one language server in the settings: whether it is installed, how its installation goes,
 * and the fields of its definition. Every edit builds a complete definition from `server` and
 * hands it to `ide.save`, which replaces the entry with that id. Installing goes through
 * `ide.install`, whose progress returns through the `installing` store and is drawn by `Progress`.
 */
import { Ellipsis } from 'lucide-react';
import { DEFAULT_IDE_LANGUAGE_SERVERS, packagesForCommand } from '../../lib/language-servers.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type { IdeInstallation } from '../../lib/types/ide.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { Operation } from '../ui/patterns/operation.tsx';
import { Tick } from '../ui/tick.tsx';
import { ideOf, type Installing } from './ide.ts';
import { SERVER_FIELDS } from './server-fields.ts';

/** One language server: whether it is there, and how it is started. */
export function ServerDetail({
  server,
  installation,
}: {
  server: IdeLanguageServer;
  installation: IdeInstallation | undefined;
}) {
  const workspace = useWorkspace();
  const { notices, asked } = workspace;
  const ide = ideOf(workspace);
  const { id, name, enabled, command } = server;
  const installing = useSelected(ide.installing, (all) => all.get(id));
  const builtIn = DEFAULT_IDE_LANGUAGE_SERVERS.find((each) => each.id === id);
  // `enabled` is set to true for the comparison, so a server that was merely switched off does not
  // count as changed; this relies on the built-in entry being enabled. As texts are compared, the
  // order of keys matters too.
  const isChanged = builtIn !== undefined && JSON.stringify({ ...server, enabled: true }) !== JSON.stringify(builtIn);
  // Null removes the entry. The switch and the menu go through `notices.attempt`, while the fields
  // below pass the promise of `ide.save` on to `SavedField`.
  const save = (next: IdeLanguageServer | null) => void notices.attempt(() => ide.save(id, next));
  const packages = packagesForCommand(command);
  const isRunning = installing !== undefined && installing.endedAt === undefined;
  const { version, latestVersion } = installation ?? {};
  // Any difference counts, without asking which version is higher: 1.2.0 beside 1.3.0 offers an
  // update. If either version is unknown, none is offered.
  const isOld = version !== undefined && latestVersion !== undefined && latestVersion !== version;
  // False also while nothing is known about the installation, so no Install button appears before
  // the server has been looked for.
  const isMissing = installation?.source === 'missing';
  const install = () => void ide.install(id);
  return (
    <Detail
      title={name}
      lead={leadOf(installation, packages !== undefined, name)}
      actions={
        <>
          {packages && (isMissing || isOld) && (
            <button type="button" className="primary" disabled={isRunning} onClick={install}>
              {isMissing ? 'Install' : 'Update'}
            </button>
          )}
          <span className="server-switch">
            <Tick checked={enabled} onChange={(on) => save({ ...server, enabled: on })}>
              Switched on
            </Tick>
          </span>
          {(!builtIn || isChanged) && (
            <Menu
              trigger={<IconButton label={`More for ${name}`} icon={Ellipsis} />}
              entries={[
                builtIn
                  ? { label: 'Back to the default', run: () => save({ ...builtIn, enabled }) }
                  : {
                      label: 'Delete…',
                      // Opens a question first; the entry is removed only by the inner `run`. A
                      // built-in server is never offered for deletion, only its default, and going
                      // back to that keeps the switch as it is.
                      run: () =>
                        asked.set({
                          title: `Delete ${name}?`,
                          text: 'Only its entry here goes; the program stays on this machine.',
                          confirm: 'Delete',
                          run: () => save(null),
                        }),
                    },
              ]}
            />
          )}
        </>
      }
    >
      {installing && <Progress name={name} installing={installing} packages={packages ?? []} retry={install} />}
      {installation?.executable && (
        <dl className="facts server-facts">
          <dt>Program</dt>
          <dd>
            <code>{installation.executable}</code>
          </dd>
          {installation.version && (
            <>
              <dt>Version</dt>
              <dd>
                {installation.version}
                {installation.updateError && `. ${installation.updateError}`}
                {isOld && `, and ${latestVersion} is there`}
              </dd>
            </>
          )}
        </dl>
      )}
      <DetailHeading title="How it is started" />
      {SERVER_FIELDS.map((field) => (
        <SavedField
          key={field.name}
          name={field.name}
          {...(!field.lines && { of: id })}
          {...(field.note && { note: field.note })}
          {...(field.lines && { kind: 'lines' })}
          value={field.write(server)}
          onSave={(text) => ide.save(id, { ...server, ...field.read(text) })}
        />
      ))}
    </Detail>
  );
}

function Progress({
  name,
  installing: { startedAt, endedAt, failure },
  packages,
  retry,
}: {
  name: string;
  installing: Installing;
  packages: readonly string[];
  retry: () => void;
}) {
  // Failure is tested first, because a failed installation has an `endedAt` as well and would
  // otherwise pass for done.
  const state = failure !== undefined ? 'failed' : endedAt === undefined ? 'running' : 'done';
  const names = new Intl.ListFormat('en').format(packages.map((each) => each.replace(/(?<=.)@.*$/, '')));
  return (
    <Operation
      label={`Installation of ${name}`}
      steps={[
        {
          id: 'install',
          name: 'Install',
          state,
          sentence: failure ?? (state === 'done' ? `npm has installed ${names}` : `npm loads ${names}`),
          startedAt,
          endedAt,
        },
      ]}
      onRetry={retry}
    />
  );
}

/**
 * The lead stays empty until the installation is known. Any source other than 'managed' or
 * 'external' is treated as not installed, and `isManaged` then decides whether the app offers to
 * install it or leaves that to the user.
 */
function leadOf(installation: IdeInstallation | undefined, isManaged: boolean, name: string): string {
  if (!installation) return '';
  if (installation.source === 'managed') return 'Installed by the app, apart from your projects.';
  if (installation.source === 'external') return 'Found on this machine.';
  return isManaged
    ? 'Not installed. The app can install it, apart from your projects.'
    : `Not installed. Install ${name} yourself, or give the path of its program.`;
}
