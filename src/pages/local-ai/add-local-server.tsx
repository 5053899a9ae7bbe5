/*
 * Offers a button that opens a dialog for adding a model server to this computer's list. What is
 * typed is either a path or a repository reference; `modelOf` tells them apart, and a reference is
 * inspected first, which may reject it or settle the engine. `servers.add` then picks the id and
 * the port, and the caller gets the id of the new list item.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { localAiModelCopy } from '../../lib/local-ai/server-entry.ts';
import type { LocalAiEngine } from '../../lib/types/local-ai.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Pick } from '../ui/pick.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useUnsavedForm } from '../ui/use-unsaved.ts';
import { localItemId } from './local-items.ts';
import { localServersOf, modelOf } from './local-servers.ts';

/**
 * The `Record` type demands a name for each engine, so a new engine can't be added without one.
 */
export const ENGINE_NAMES: Readonly<Record<LocalAiEngine, string>> = { 'llama.cpp': 'llama.cpp', mlx: 'MLX' };

export function AddLocalServer({ onAdded }: { onAdded: (itemId: string) => void }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton label="Add a local model" icon={Plus} onClick={() => setOpen(true)} />
      {isOpen && <AddDialog onAdded={onAdded} onClose={() => setOpen(false)} />}
    </>
  );
}

function AddDialog({ onAdded, onClose }: { onAdded: (itemId: string) => void; onClose: () => void }) {
  const workspace = useWorkspace();
  const servers = localServersOf(workspace);
  // Null until the engines have been looked for; until then the choice of engine stays hidden.
  const engines = useStore(servers.engines) ?? [];
  const { form, change, drop, settle } = useUnsavedForm('new local model', {
    model: '',
    name: '',
    runtime: 'llama.cpp' as LocalAiEngine,
  });
  const { model, name, runtime } = form;
  const copy = localAiModelCopy(runtime);
  // It is enough that MLX is reported for a Mac; it needn't be installed to be picked.
  const hasMlx = engines.some((engine) => engine.runtime === 'mlx' && engine.platform === 'darwin');

  async function add(isShown: Shown): Promise<void> {
    const text = model.trim();
    const source = modelOf(text);
    // For a path `modelReference` is empty, so nothing is inspected and the engine picked in the
    // form stands. For a repository, a decision of kind `engine` overrides that pick.
    const decision = source.modelReference && (await workspace.api.invoke('localAi:inspectRepo', repositoryOf(text)));
    // Thrown before `servers.add`, so a model that can't run leaves no row behind.
    if (decision && decision.kind === 'unsupported') throw new Error(decision.message);
    const added = await servers.add({
      runtime: decision && decision.kind === 'engine' ? decision.engine : runtime,
      name: name.trim() || nameOf(text),
      ...source,
      host: '127.0.0.1',
      extraFlags: '',
    });
    // The list knows its rows by item id, not by the bare id of the server.
    if (isShown.current) onAdded(localItemId(added.id));
  }

  async function choose(): Promise<void> {
    const path = await workspace.api.invoke('localAi:pickModel', runtime);
    // Null means that no path came back; what was typed before stays.
    if (path !== null) change({ model: path });
  }

  return (
    <FormDialog
      title="Add a local model"
      confirm="Add it"
      ready={model.trim() !== ''}
      onSubmit={(isShown) => add(isShown).then(settle)}
      onCancel={drop}
      onClose={onClose}
    >
      {hasMlx && (
        <div className="line">
          Engine
          <Pick
            label="Engine"
            choices={(['llama.cpp', 'mlx'] as const).map((value) => ({ value, label: ENGINE_NAMES[value] }))}
            value={runtime}
            onChange={(next) => change({ runtime: next })}
          />
        </div>
      )}
      <TextLine
        label="Model"
        autoFocus
        value={model}
        placeholder={copy.referencePlaceholder}
        onChange={(next) => change({ model: next })}
      />
      <p className="fact">A repository on Hugging Face, which is downloaded at the first start, or a model here.</p>
      <div className="line">
        On this computer
        <button type="button" className="plain" onClick={() => void workspace.notices.attempt(choose)}>
          Choose…
        </button>
      </div>
      <TextLine label="Name" value={name} placeholder="As the model" onChange={(next) => change({ name: next })} />
    </FormDialog>
  );
}

/** `owner/name`, as far as the text names one. */
function repositoryOf(reference: string): string {
  const path = reference.replace(/^https?:\/\/[^/]+\//i, '');
  // Keeps the first two parts only: `owner/name:Q4` becomes `owner/name`.
  return path.split(/[:/]/, 2).join('/');
}

function nameOf(model: string): string {
  // Skips empty parts, so that `owner/name/` still gives `name`.
  const last = model.split(/[/\\]/).findLast(Boolean) ?? model;
  // `/models/Mine.gguf` becomes `Mine`, cut to 120 characters if it is longer.
  return last.replace(/\.gguf$/i, '').slice(0, 120);
}
