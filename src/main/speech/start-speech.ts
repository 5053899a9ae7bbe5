/*
 * Starts speech for the app: it builds the service with the engines of this device, connects it to
 * settings, window, toasts and the list of running work, and returns it. The local AI has to be up
 * first, because its llama server also serves speech. Stored data is read before the handlers are
 * registered, so no request from the window meets a service that is not ready. If that reading
 * fails, the function rejects and nothing after it is set up.
 */
import { join } from 'node:path';
import { speechTarget } from '../../lib/speech/speech-runtimes.ts';
import { parseSpeechModelCatalog } from '../../lib/speech/speech-model-catalog.ts';
import type { SpeechSettings } from '../../lib/types/app-config.ts';
import type { Work } from '../../lib/types/work.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { LocalAi } from '../local-ai/start-local-ai.ts';
import type { AuxiliaryUsage } from '../memory/auxiliary-usage.ts';
import { NativeSpeechCapture } from './capture/native-speech-capture.ts';
import { ChatEngineSpeech } from './chat-engine-speech.ts';
import { CoreMlSpeechBackend } from './engine/core-ml-speech-backend.ts';
import { MlxSpeechBackend } from './engine/mlx-speech-backend.ts';
import { SherpaSpeechBackend } from './engine/sherpa-speech-backend.ts';
import { SpeechArtifactDownloader } from './engine/speech-artifact-downloader.ts';
import { SpeechEngineProvisioning } from './engine/speech-engine-provisioning.ts';
import shippedCatalog from '../../lib/speech/model-catalog.json' with { type: 'json' };
import { LlamaServerSpeechBackend } from './runtimes/llama-server-speech-backend.ts';
import { registerSpeechIpc } from './speech-handlers.ts';
import { SpeechService } from './speech-service.ts';

export async function startSpeech(
  core: Core,
  localAi: FirstUse<LocalAi>,
  usage: AuxiliaryUsage | undefined,
): Promise<SpeechService> {
  const { configRoot, ipc, shell, storage, hooks } = core;
  const workers = join(shell.app.paths.app, 'resources');
  const engines = new SpeechEngineProvisioning(join(workers, 'mlx-worker'), configRoot);
  const catalog = parseSpeechModelCatalog(shippedCatalog);
  const { llama, runtimes } = await localAi.get();
  // Reads the config at each call and keeps nothing, so its users below see the settings as they
  // are at that moment.
  const settings = async (): Promise<SpeechSettings> => (await storage.getConfig()).sound;
  const service = new SpeechService({
    root: join(configRoot, 'speech'),
    catalog,
    target: speechTarget(process.platform, process.arch),
    backends: [
      new SherpaSpeechBackend(engines.sherpa, { processes: shell.utilityProcess, toasts: core.toasts }),
      new MlxSpeechBackend(engines.mlx),
      new CoreMlSpeechBackend(join(workers, 'coreml-worker')),
      new LlamaServerSpeechBackend({
        runtimes,
        // Asked for when a program is needed and not fixed here, so a later change of the selected
        // llama build is respected.
        program: async () => (await llama.status()).selectedPath,
        // Has the spawned server watched like the agents' processes; it belongs to no particular
        // agent, hence the undefined.
        onSpawn: (pid, command, cwd) => core.agentProcesses.watchProcess(undefined, pid, command, cwd),
      }),
    ],
    native: new NativeSpeechCapture({
      // Called with true when the microphone goes and with false when it is back. Both messages
      // use one toast id, as they tell of the same incident.
      onMissing: (isMissing) =>
        core.toasts.broadcastAppToast({
          id: 'microphone-lost',
          type: 'error',
          message: isMissing
            ? 'The microphone is lost. What you say is not recorded until it is back.'
            : 'The microphone was lost for a while. What you said meanwhile is missing from your dictation.',
        }),
    }),
    conversation: new ChatEngineSpeech(core.chatEngine, usage),
    historyLimit: async () => (await settings()).historyLimit,
    // The window is looked up for each event, because it may be closed or opened anew while the
    // service lives on.
    emit: (event) => sendToRenderer(core.mainWindow()?.contents, 'speech:event', event),
    // Runs inside the constructor of the service, as its last step. The three members taken here
    // are already set by then; a member assigned later would be undefined.
    downloads: ({ storage: files, models, emit }) =>
      new SpeechArtifactDownloader(files, {
        engines,
        catalog: () => catalog,
        emitDownload: ({ id }, progress) => emit({ kind: 'download', artifactId: id, progress }),
        recordInstalled: (artifact, installedAt) => models.recordInstalled(artifact, installedAt),
      }),
  });
  await service.initialize();
  // Translates the names of the settings into capabilities. It runs once at the start and again
  // after a change.
  const applyUnload = ({ asrUnload, cleanupUnload, ttsUnload }: SpeechSettings): void =>
    service.updateUnloadOptions({ asr: asrUnload, cleanup: cleanupUnload, tts: ttsUnload });
  applyUnload(await settings());
  hooks.settingsChanged.add((config, patch) => {
    // Changes to other settings leave the unloading alone. After a change of sound the whole
    // section is applied, not just the changed part.
    if (patch.sound) applyUnload(config.sound);
  });
  // A function, so the list is made anew whenever it is asked for. One recording and two running
  // transcriptions give three entries of kind 'dictation'. These end with the window, while
  // downloads go on until the app ends.
  core.work.add(() => [
    ...service.downloads.active.map((name): Work => ({ kind: 'download', name, endsWith: 'app' })),
    ...Array.from({ length: service.dictation.recording() + service.dictation.transcribing() }, (): Work => ({
      kind: 'dictation',
      name: 'Dictation',
      endsWith: 'window',
    })),
  ]);
  registerSpeechIpc({
    ipc,
    shell,
    service,
    engines,
    // Looked up at each request, so switching the setting off takes effect at once.
    mayShareRecordings: async () => (await settings()).voiceRecordingEnabled,
  });
  return service;
}
