import shippedCatalog from '../../src/lib/speech/model-catalog.json' with { type: 'json' };
import { parseSpeechModelCatalog } from '../../src/lib/speech/speech-model-catalog.ts';
import type {
  InstalledSpeechArtifact,
  SherpaRuntimeStatus,
  SpeechAttempt,
  SpeechCapabilityReport,
  SpeechLesson,
  SpeechResult,
} from '../../src/lib/types/speech.ts';

/**
 * Builds the successful form of `SpeechResult`. A failed call is acted out through `failing` in
 * `StandIn` instead.
 */
const well = <Value>(value: Value): SpeechResult<Value> => ({ ok: true, value });

const installed = (artifactId: string): InstalledSpeechArtifact => ({
  artifactId,
  runtime: 'sherpa-onnx',
  installedAt: 1,
  source: 'download',
  externalReference: false,
  available: true,
});

/**
 * One model of each kind: Whisper turns speech into text, Kokoro reads text aloud.
 */
const REPORT: SpeechCapabilityReport = {
  target: { platform: 'linux', architecture: 'x64' },
  runtimes: [{ runtime: 'sherpa-onnx', available: true }],
  recommendedRuntime: 'sherpa-onnx',
  selectedRuntime: 'sherpa-onnx',
  installedArtifacts: [installed('whisper-base-int8'), installed('kokoro-en-v0.19')],
};

const ENGINE: SherpaRuntimeStatus = {
  runtimeDirectory: '/tmp',
  version: '1',
  supported: true,
  prepared: true,
  available: true,
  downloadRequired: false,
};

/**
 * Newest first. The times count back from the loading of the module, one minute and one hour, so
 * the recordings look recent on any day. One failed and one finished, to have both to show.
 */
const RECORDINGS: SpeechAttempt[] = [
  {
    id: 'attempt-2',
    createdAt: Date.now() - 60_000,
    updatedAt: Date.now(),
    stage: 'failed',
    scope: { kind: 'global' },
    audioAvailable: true,
    byteSize: 40_000,
    durationMs: 8_000,
    retries: [],
    errors: [
      {
        stage: 'transcribing',
        occurredAt: Date.now(),
        error: { code: 'cancelled', message: 'The app ended during the recording.', retryable: true },
      },
    ],
  },
  {
    id: 'attempt-1',
    createdAt: Date.now() - 3_600_000,
    updatedAt: Date.now(),
    stage: 'completed',
    scope: { kind: 'global' },
    audioAvailable: true,
    byteSize: 40_000,
    durationMs: 12_000,
    rawTranscript: 'um retry after an hour no after half an hour',
    finalTranscript: 'Retry after half an hour.',
    retries: [],
    errors: [],
  },
];

const LESSON: SpeechLesson = {
  id: 'lesson-1',
  kind: 'vocabulary',
  instruction: 'The product is called Ledger.',
  examples: [{ from: 'letcher', to: 'Ledger' }],
  scope: { kind: 'inbox' },
  confidence: 0.8,
  evidenceCount: 2,
  enabled: true,
  createdAt: 1,
  updatedAt: 1,
  lastReinforcedAt: 1,
};

/** A machine that understands speech and reads aloud. */
export const SPEECH_ANSWERS = {
  'speech:getCapabilities': () => well(REPORT),
  'speech:getCatalog': () => well(parseSpeechModelCatalog(shippedCatalog)),
  'speech:getSherpaRuntimeStatus': () => well(ENGINE),
  'speech:getHistory': () => well({ items: RECORDINGS, total: RECORDINGS.length }),
  'speech:getLessons': () => well([LESSON]),
};
