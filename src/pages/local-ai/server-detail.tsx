/*
 * Draws the page of one local model server: how it stands, what it serves, its log and its
 * settings. The row brings the saved settings, while state, models and the last message come from
 * the standings store, looked up by the row's id. Edits leave through one patch function for that
 * id, and starting, stopping and removing go through the same shared servers object. Nothing is
 * copied into local state but the busy flag, so the page follows the row and the store.
 */
import { IconButton } from '../ui/icon-button.tsx';
import '../terminal/terminal.css';
import './local-ai.css';
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { localAiModelCopy } from '../../lib/local-ai/server-entry.ts';
import type { LocalAiServerEntry } from '../../lib/types/app-config.ts';
import { typedNumber } from '../../lib/formats/typed-number.ts';
import { SavedField } from '../settings/saved-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { ENGINE_NAMES } from './add-local-server.tsx';
import { localServersOf, modelOf } from './local-servers.ts';
import { ServerLog } from './server-log.tsx';

interface Props {
  row: LocalAiServerEntry;
  onUse: (provider: { name: string; address: string }) => void;
}

/**
 * One button serves both directions. Only `off` offers Start, so a server that is still loading
 * can be stopped as well. The settings stay editable while it runs.
 */
export function ServerDetail({ row, onUse }: Props) {
  const workspace = useWorkspace();
  const { api, notices, asked } = workspace;
  const servers = localServersOf(workspace);
  // A server without a standing reads as off, with no models and nothing said, so the page can be
  // drawn before anything is known of it.
  const { state = 'off', models = [], said = '' } = useStore(servers.standings).get(row.id) ?? {};
  const [isBusy, setBusy] = useState(false);
  // The model is named by a path or by a reference, and the path wins where one is shown: with an
  // empty path and the reference `a/b`, the Model field shows `a/b`.
  const { id, name, runtime, modelPath, modelReference, host, port } = row;
  const copy = localAiModelCopy(runtime);
  const address = servers.addressOf(row);
  // Start and stop run through here so that a second press finds the button disabled. The flag
  // falls in `finally`, which leaves the button usable after a failure too.
  const act = (run: () => Promise<void>) => {
    setBusy(true);
    void notices.attempt(run).finally(() => setBusy(false));
  };
  // A patch names just the keys that change; the rest of the row is not sent along.
  const save = (patch: Partial<LocalAiServerEntry>) => servers.change(id, patch);
  // A null path changes nothing. A chosen path clears the reference in the same patch, so that the
  // row does not name two models at once.
  const choose = async () => {
    const path = await api.invoke('localAi:pickModel', runtime);
    if (path !== null) await save({ modelPath: path, modelReference: '' });
  };
  // The call answers with a falsy value when it could not show the model. Throwing turns that into
  // a failure that `notices.attempt` can deal with.
  const reveal = async () => {
    if (!(await api.invoke('localAi:revealModel', modelPath))) throw new Error(`There is no model at ${modelPath}.`);
  };
  const entries: MenuEntry[] = [
    {
      label: 'Show its model in the file manager',
      disabled: modelPath === '',
      // Disabled above while there is no path, since a model known only by its reference gives
      // nothing to point at.
      run: () => void notices.attempt(reveal),
    },
    {
      label: 'Delete…',
      apart: true,
      // Choosing this only puts the question. The removal hangs on the question's own `run`, and
      // it takes the whole row, as stopping does.
      run: () =>
        asked.set({
          title: `Delete ${name}?`,
          text: 'A running server is stopped. Its model stays where it is.',
          confirm: 'Delete',
          run: () => void notices.attempt(() => servers.remove(row)),
        }),
    },
  ];
  return (
    <Detail
      title={name}
      lead={
        state === 'ready'
          ? `Answers at ${address}.`
          : state === 'loading'
            ? `It is starting. ${said && `${said}.`}`
            : `Runs its model with ${ENGINE_NAMES[runtime]} in a terminal.`
      }
      actions={
        <>
          <button
            type="button"
            className={state === 'off' ? 'primary' : 'plain'}
            disabled={isBusy}
            onClickCapture={dropSecondClick}
            onClick={() => act(() => (state === 'off' ? servers.start(id) : servers.stop(row)))}
          >
            {state === 'off' ? 'Start' : 'Stop'}
          </button>
          <Menu trigger={<IconButton label={`More for ${name}`} icon={Ellipsis} />} entries={entries} />
        </>
      }
    >
      <div className="provider">
        {state === 'ready' && (
          <>
            <DetailHeading title="Models" fact={count(models.length, 'model')} />
            {models.map((model) => (
              <Setting key={model} name={model} />
            ))}
            <Setting name="Use it with an agent" note="Adds its address as a provider.">
              <button type="button" className="plain" onClick={() => onUse({ name, address })}>
                Add a provider…
              </button>
            </Setting>
          </>
        )}
        <DetailHeading title="Log" />
        <ServerLog row={row} />
        <DetailHeading title="Server" fact={state === 'off' ? undefined : 'Changes count from the next start'} />
        <SavedField name="Name" of={row.id} value={name} onSave={(text) => save({ name: text.trim() })} />
        <SavedField
          name="Model"
          of={row.id}
          note={
            modelPath === '' ? 'A repository on Hugging Face. It is downloaded at the first start.' : copy.localHint
          }
          value={modelPath || modelReference}
          placeholder={copy.referencePlaceholder}
          onSave={(text) => save(modelOf(text.trim()))}
        />
        <Setting name={copy.localTitle}>
          <button type="button" className="plain" onClick={() => void notices.attempt(choose)}>
            Choose…
          </button>
        </Setting>
        <SavedField name="Host" of={row.id} value={host} onSave={(text) => save({ host: text.trim() })} />
        <SavedField name="Port" of={row.id} value={String(port)} onSave={(text) => save({ port: typedNumber(text) })} />
        <SavedField
          name="Extra flags"
          note="Given to the server as they are."
          placeholder="--ctx-size 8192"
          value={row.extraFlags}
          onSave={(extraFlags) => save({ extraFlags })}
        />
      </div>
    </Detail>
  );
}
