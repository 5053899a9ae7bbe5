/*
 * Shows the engines found on this computer, each with the one button that helps it, if there is
 * one. `Engine` chooses between Homebrew and the app's own copy of llama.cpp. Either way ends by
 * detecting the engines anew, which updates the shared `engines` store and with it the rows here.
 * `Engines` only reads that store, while `LlamaEngine` also starts the detection itself.
 */
import { useEffect } from 'react';
import type { LocalAiRuntimeInfo } from '../../lib/types/local-ai.ts';
import { size } from '../../lib/sizes.ts';
import { SettingField } from '../settings/setting-field.tsx';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DownloadScale } from '../ui/download-scale.tsx';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { ENGINE_NAMES } from './add-local-server.tsx';
import { localServersOf } from './local-servers.ts';

/**
 * The names that Homebrew is given, which differ from the shown ones: MLX is installed as
 * `mlx-lm`.
 */
const FORMULAS = { 'llama.cpp': 'llama.cpp', mlx: 'mlx-lm' };

/** The programs that run models here, and how long a model stays in memory. */
export function Engines() {
  const workspace = useWorkspace();
  const engines = useStore(localServersOf(workspace).engines);
  return (
    <Detail title="Engines" lead="Programs that run models on this computer.">
      <div className="provider">
        <DetailHeading title="Found here" />
        {engines ? (
          engines.map((engine) => <Engine key={engine.runtime} engine={engine} />)
        ) : (
          <WorkingLine>Looking for engines</WorkingLine>
        )}
        <DetailHeading title="Memory" />
        <SettingField of="llamaCppUnload" />
      </div>
    </Detail>
  );
}

/** llama.cpp, for pages whose models need it. */
export function LlamaEngine({ isTooOld = false }: { isTooOld?: boolean }) {
  const workspace = useWorkspace();
  const servers = localServersOf(workspace);
  // Undefined both before the first detection and when it lists no llama.cpp; the working line
  // stands in either case.
  const engine = useStore(servers.engines)?.find(({ runtime }) => runtime === 'llama.cpp');
  // `void` keeps the promise from being returned, since React would take a returned value for a
  // cleanup function.
  useEffect(() => void workspace.notices.attempt(() => servers.findEngines()), [workspace, servers]);
  return engine ? <Engine engine={engine} isTooOld={isTooOld} /> : <WorkingLine>Looking for llama.cpp</WorkingLine>;
}

/**
 * Homebrew comes first when it is there and has something to install or update. Otherwise only
 * llama.cpp gets a button, when it is missing or too old: an installed copy that Homebrew can't
 * update, but that a page finds too old, ends up at `OwnCopy`.
 */
function Engine({ engine, isTooOld = false }: { engine: LocalAiRuntimeInfo; isTooOld?: boolean }) {
  const { runtime, version, detail, updateAvailable, latestVersion } = engine;
  const update = updateAvailable ? ` Version ${latestVersion} is out.` : '';
  return (
    <Setting name={ENGINE_NAMES[runtime]} note={`${version && `${version}. `}${detail}${update}`}>
      {engine.installer && (!engine.installed || updateAvailable) ? (
        <ByHomebrew engine={engine} />
      ) : (
        runtime === 'llama.cpp' && (isTooOld || !engine.installed) && <OwnCopy />
      )}
    </Setting>
  );
}

function ByHomebrew({ engine: { runtime, installed, installerPath } }: { engine: LocalAiRuntimeInfo }) {
  const workspace = useWorkspace();
  const does = installed ? 'Update' : 'Install';
  // The detection waits for the terminal run; if that rejects, it is skipped and `attempt` deals
  // with the error.
  const run = async () => {
    await workspace.terminals.run({
      kind: 'terminal',
      command: installerPath,
      args: [installed ? 'upgrade' : 'install', FORMULAS[runtime]],
      title: `${does} ${ENGINE_NAMES[runtime]}`,
    });
    await localServersOf(workspace).findEngines();
  };
  return (
    <button type="button" className="plain" onClick={() => void workspace.notices.attempt(run)}>
      {does} with Homebrew
    </button>
  );
}

/** The release that the app brings beside whatever the user has. */
function OwnCopy() {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const servers = localServersOf(workspace);
  // Filled by progress events from the app, not by the click, so a download started elsewhere
  // shows here too.
  const progress = useStore(servers.installing);
  const bytes = useAnswer('runtime', () => api.invoke('localAi:getRuntime'))?.value?.downloadByteSize;
  if (progress)
    return (
      <DownloadScale
        of={ENGINE_NAMES['llama.cpp']}
        received={progress.bytesReceived}
        total={progress.totalBytes}
        onStop={() => void notices.attempt(() => api.invoke('localAi:cancelInstall'))}
      />
    );
  // The button names its size, so it waits until that is known.
  if (bytes === undefined) return null;
  return (
    <button type="button" className="plain" onClick={() => void notices.attempt(() => servers.install())}>
      Install it ({size(bytes)})
    </button>
  );
}
