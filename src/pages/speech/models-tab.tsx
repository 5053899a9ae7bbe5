/*
 * Shows the speech models by what they do, with ways to download, import and remove them, and
 * below them the engines that run them and the times after which they are unloaded. The
 * workspace's speech models hold the report of what is installed, the catalog and the running
 * downloads; the parts here subscribe to these and send their actions back. An entry of the
 * catalog moves between offer, progress and installed as that shared state changes. The engines
 * are asked for their status separately, and again when models or downloads change.
 */
import { useState } from 'react';
import { size } from '../../lib/sizes.ts';
import type {
  InstalledSpeechArtifact,
  SpeechCapability,
  SpeechDownloadProgress,
  SpeechModelArtifact,
} from '../../lib/types/speech.ts';
import { LlamaEngine } from '../local-ai/engines.tsx';
import { UnloadTime } from '../local-ai/unload-time.tsx';
import { SectionHead, Setting } from '../settings/setting.tsx';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { DownloadScale } from '../ui/download-scale.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { ImportDialog } from './import-dialog.tsx';
import { capabilityOf, isOnlyListed, nameOfImport, speechModelsOf } from './speech-models.ts';
import { useSoundSettings } from './use-sound-settings.ts';
import { valueOf } from './value-of.ts';

/**
 * The order here is the order of the sections on the page. The capability decides which models a
 * section gets.
 */
const GROUPS: readonly { capability: SpeechCapability; name: string }[] = [
  { capability: 'asr', name: 'Understand speech' },
  { capability: 'cleanup', name: 'Clean up what was heard' },
  { capability: 'tts', name: 'Read aloud' },
];

/** Models to get, those that are here, and what runs them. */
export function ModelsTab() {
  const { state } = speechModelsOf(useWorkspace());
  const known = useStore(state);
  const [isImporting, setImporting] = useState(false);
  // Without a loaded state there is neither a report nor a catalog to draw from, so the whole tab
  // stays empty, engines included.
  if (!known) return null;
  const { report, catalog } = known;
  // What the report says about this computer. It narrows only the catalog's entries; imported
  // models are listed whatever the platform, ahead of the catalog's in their section.
  const { platform, architecture } = report.target;
  return (
    <>
      {GROUPS.map(({ capability, name }) => (
        <section key={capability} aria-label={name}>
          <h2>{name}</h2>
          {report.installedArtifacts
            .filter((model) => model.source === 'import' && capabilityOf(model, catalog) === capability)
            .map((model) => (
              <Installed key={model.artifactId} model={model} name={nameOfImport(model)} note="Imported." />
            ))}
          {catalog.artifacts
            .filter((each) => each.capability === capability && each.qualification.status !== 'retired')
            .filter((each) => each.platforms.includes(platform) && each.architectures.includes(architecture))
            .map((artifact) => (
              <Artifact
                key={artifact.id}
                artifact={artifact}
                installed={report.installedArtifacts.find(({ artifactId }) => artifactId === artifact.id)}
              />
            ))}
        </section>
      ))}
      <Setting name="Import a model" note="One that you have already. It stays where it lies.">
        <button type="button" className="plain" onClick={() => setImporting(true)}>
          Import…
        </button>
      </Setting>
      {isImporting && <ImportDialog onClose={() => setImporting(false)} />}
      <Engines />
    </>
  );
}

/**
 * One entry of the catalog. A running download comes first, then the installed model, and only
 * then the offer to download. So progress is shown even where the report already lists the model,
 * and a failed or cancelled download no longer matters once the model is installed.
 */
function Artifact({
  artifact,
  installed,
}: {
  artifact: SpeechModelArtifact;
  installed: InstalledSpeechArtifact | undefined;
}) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const models = speechModelsOf(workspace);
  // Downloads are kept by artifact id; undefined means that none is known for this one.
  const download = useStore(models.downloads).get(artifact.id);
  const { id, label, description, byteSize, license } = artifact;
  const about = `${size(byteSize)}. ${description}`;
  if (download?.state === 'downloading' || download?.state === 'verifying')
    return (
      <Setting
        name={label}
        note={
          download.state === 'verifying'
            ? 'Looks whether it arrived whole'
            : `${size(download.bytesReceived)} of ${size(download.totalBytes)}`
        }
      >
        <DownloadScale
          of={label}
          received={download.bytesReceived}
          total={download.totalBytes}
          onStop={() => void notices.attempt(() => valueOf(api.invoke('speech:cancelDownload', id)))}
        />
      </Setting>
    );
  if (installed) return <Installed model={installed} name={label} note={about} />;
  // After a failure the button stays and only its word changes. The error then takes the place of
  // size, description and license.
  const does = nextStep(download);
  return (
    <Setting
      name={label}
      note={download?.state === 'failed' ? <span role="alert">{download.error.message}</span> : `${about} ${license}.`}
    >
      <button
        type="button"
        className="plain"
        aria-label={`${does}: ${label}`}
        onClick={() => void notices.attempt(() => models.download(id))}
      >
        {does}
      </button>
    </Setting>
  );
}

/**
 * A cancelled download with bytes already received reads “Go on”; one cancelled at 0 bytes reads
 * “Download” like one that was never begun. A failure reads “Try again” however much had arrived.
 */
function nextStep(download: SpeechDownloadProgress | undefined): string {
  if (download?.state === 'failed') return 'Try again';
  return download?.state === 'cancelled' && download.bytesReceived > 0 ? 'Go on' : 'Download';
}

/**
 * Used for imports and for the catalog's models alike. An import is forgotten at once, while a
 * model from the catalog is deleted only after the question is confirmed, since getting it back
 * means another download.
 */
function Installed({ model, name, note }: { model: InstalledSpeechArtifact; name: string; note: string }) {
  const workspace = useWorkspace();
  const { asked, notices } = workspace;
  const isImport = model.source === 'import';
  // Reports its own failure through notices.attempt, so it can be run straight from the click or
  // handed to the question.
  const remove = () => void notices.attempt(() => speechModelsOf(workspace).remove(model));
  return (
    <Setting name={name} note={aboutInstalled(model, note)}>
      <button
        type="button"
        className="quiet"
        aria-label={`${isImport ? 'Forget' : 'Delete'} ${name}`}
        onClick={() =>
          isImport
            ? remove()
            : asked.set({
                title: `Delete ${name}?`,
                text: 'It can be downloaded again.',
                confirm: 'Delete',
                run: remove,
              })
        }
      >
        {isImport ? 'Forget' : 'Delete'}
      </button>
    </Setting>
  );
}

/**
 * A model that cannot be used gives its reason, or the plain note where no reason is known.
 * “Ready” is withheld from a model that is only listed, because clean-up would not use it.
 */
function aboutInstalled(model: InstalledSpeechArtifact, note: string): string {
  if (!model.available) return model.unavailableReason ?? note;
  return isOnlyListed(model) ? `${note} Clean-up only uses the models below.` : `Ready. ${note}`;
}

/** What runs the models, and how long they stay in memory. */
function Engines() {
  // Until there are sound settings only the engines are drawn, without the unload times.
  const [sound, change] = useSoundSettings();
  return (
    <>
      <SectionHead title="Engines">{null}</SectionHead>
      <SpeechEngine />
      <MetalEngine />
      <LlamaEngine />
      {sound && (
        <>
          <Setting name="Unload what understands speech" note="When nobody has used it for so long.">
            <UnloadTime
              label="Unload what understands speech"
              value={sound.asrUnload}
              onChange={(asrUnload) => void change({ asrUnload })}
            />
          </Setting>
          <Setting name="Unload what cleans up">
            <UnloadTime
              label="Unload what cleans up"
              value={sound.cleanupUnload}
              onChange={(cleanupUnload) => void change({ cleanupUnload })}
            />
          </Setting>
          <Setting name="Unload what reads aloud">
            <UnloadTime
              label="Unload what reads aloud"
              value={sound.ttsUnload}
              onChange={(ttsUnload) => void change({ ttsUnload })}
            />
          </Setting>
        </>
      )}
    </>
  );
}

/**
 * What both engines' answers have in common. Supported tells whether the engine can run on this
 * computer, available whether it is there already; only an engine that is supported and not
 * available gets an install button.
 */
interface EngineStatus {
  supported: boolean;
  available: boolean;
  unavailableReason?: string;
}

function SpeechEngine() {
  const { api } = useWorkspace();
  return (
    <FetchedEngine
      name="sherpa-onnx"
      note="Understands speech and reads aloud. It comes with the first model that needs it."
      ask={() => valueOf(api.invoke('speech:getSherpaRuntimeStatus'))}
      fetchIt={() => valueOf(api.invoke('speech:downloadSherpaRuntime'))}
    />
  );
}

function MetalEngine() {
  const { api } = useWorkspace();
  // Elsewhere the line is left out altogether. On a Mac that the engine does not support it stays,
  // and its note says why.
  if (api.windowInfo.platform !== 'darwin') return null;
  return (
    <FetchedEngine
      name="MLX"
      note="Runs models on the graphics of Apple silicon."
      ask={() => valueOf(api.invoke('speech:getMlxRuntimeStatus'))}
      fetchIt={() => valueOf(api.invoke('speech:downloadMlxRuntime'))}
    />
  );
}

/**
 * One engine with its status and, where it can be had, a button to install it. The caller supplies
 * both requests, so this part knows nothing of the particular engine. While the first answer is
 * pending it shows the usual note and no button.
 */
function FetchedEngine({
  name,
  note,
  ask,
  fetchIt,
}: {
  name: string;
  note: string;
  ask: () => Promise<EngineStatus>;
  fetchIt: () => Promise<EngineStatus>;
}) {
  const workspace = useWorkspace();
  const models = speechModelsOf(workspace);
  // Counts the finished attempts to install, only to make the key of the status request differ.
  const [fetched, setFetched] = useState(0);
  const [isBusy, setBusy] = useState(false);
  // A model's download may have brought it, also one that was stopped.
  const known = useStore(models.state);
  // Only the states are joined, without the byte counts. The text stays the same through a whole
  // “downloading” phase and changes when it turns to “verifying”, so progress alone does not ask
  // the engine again.
  const downloads = useSelected(models.downloads, (all) => [...all.values()].map(({ state }) => state).join());
  // With no install yet, two installed models and one download being verified the key is “0 2
  // verifying”. A change in any of the three parts asks for the status again.
  const answer = useAnswer(name, ask, `${fetched} ${known?.report.installedArtifacts.length} ${downloads}`);
  const status = answer?.value;
  const install = async () => {
    setBusy(true);
    try {
      await fetchIt();
      // An engine that has just arrived can change which models are usable, so the report is
      // loaded again before the button is released.
      await models.load();
    } finally {
      // In the finally block, so that a failed install also frees the button and has the status
      // read again. The error itself goes on to notices.attempt.
      setBusy(false);
      setFetched(fetched + 1);
    }
  };
  return (
    <Setting
      name={name}
      note={
        answer?.failure ?? status?.unavailableReason ?? (status?.supported === false ? 'It does not run here.' : note)
      }
    >
      {status?.available ? (
        <span className="fact">Ready</span>
      ) : (
        status?.supported && (
          <button
            type="button"
            className="plain"
            aria-label={`${isBusy ? 'Installing' : 'Install'} ${name}`}
            disabled={isBusy}
            onClick={() => void workspace.notices.attempt(install)}
          >
            {isBusy ? 'Installing' : 'Install'}
          </button>
        )
      )}
    </Setting>
  );
}
