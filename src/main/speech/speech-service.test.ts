/*
 * Runs a real SpeechService in a temporary folder and checks what dictation, reading aloud,
 * captions and imported models do from end to end. The fixture gives it a mocked sherpa-onnx
 * engine, whose answers a test can change, and a llama server backend that launches a small
 * program written into the same folder. Most tests install a model, record or stage some sound,
 * call the service and then compare the result with what the storage, the events or the disk hold.
 * Each call of the fixture makes its own folder and service, so tests share no state, and both are
 * torn down when the test finishes.
 */
import { cp, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeLlamaServer } from '../../../test/support/llama-server.ts';
import type { SpeechEvent, SpeechModelArtifact } from '../../lib/types/speech.ts';
import { LocalAiRuntimeRegistry } from '../local-ai/llama/local-ai-runtime-registry.ts';
import { SpawnedLlamaServer } from '../local-ai/llama/spawned-llama-server.ts';
import { NativeSpeechCapture } from './capture/native-speech-capture.ts';
import { LlamaServerSpeechBackend } from './runtimes/llama-server-speech-backend.ts';
import type { SpeechBackend } from './speech-backend.ts';
import type { ConversationSpeech } from './speech-context.ts';
import { SpeechService, type SpeechServiceOptions } from './speech-service.ts';
import { speechOptions } from './test-speech.ts';

/**
 * The runtime, model and language that transcribe takes in this order after the attempt id; as a
 * const tuple it can be spread into the call.
 */
const WHISPER = ['sherpa-onnx', 'whisper-base-int8', 'auto'] as const;
const scope = { kind: 'project', projectId: 'shop', threadId: 'basket' } as const;

/**
 * Builds a service whose one installed model is whisper-base-int8. No cleanup model is there at
 * first, so a test that wants cleaned text has to install one itself.
 */
async function fixture(options: Partial<SpeechServiceOptions> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'speech-service-'));
  const program = await writeLlamaServer(folder);
  const hooks = { registerProcess() {}, unregisterProcess() {}, listServer: () => () => undefined };
  const runtimes = new LocalAiRuntimeRegistry(SpawnedLlamaServer.launch, hooks, '30m');
  // The spaces around the text are deliberate: the tests expect 'um, buy milk' without them, so
  // they also prove that a transcript is trimmed.
  const transcribe = vi.fn<SpeechBackend['transcribe']>().mockResolvedValue(' um, buy milk ');
  // Writes the text itself where the sound would go, so a test can read from the audio bytes which
  // words were handed to the engine.
  const synthesize = vi.fn<SpeechBackend['synthesize']>(({ outputPath, text }) => writeFile(outputPath, text));
  const engine: SpeechBackend = {
    runtime: 'sherpa-onnx',
    capabilities: async () => ['asr', 'tts'],
    transcribe,
    synthesize,
    cleanup: async () => '',
    isResident: () => true,
    dispose: async () => undefined,
  };
  // Collects what the service emits, in order. A test that passes its own emit would leave this
  // list empty, because the options are spread last and win.
  const events: SpeechEvent[] = [];
  const cleaner = new LlamaServerSpeechBackend({ runtimes, program: async () => program, onSpawn: () => undefined });
  const service = new SpeechService({
    ...speechOptions(folder),
    backends: [engine, cleaner],
    emit: (event) => events.push(event),
    ...options,
  });
  await service.initialize();
  // Makes a catalog model count as installed without a download: a folder with a tiny file in it,
  // then the record. The id must be in the catalog, since the lookup is not checked.
  const install = async (id: string): Promise<SpeechModelArtifact> => {
    const artifact = service.catalog.artifacts.find((each) => each.id === id)!;
    await mkdir(service.storage.modelDirectory(id), { recursive: true });
    await writeFile(join(service.storage.modelDirectory(id), 'model.gguf'), 'GGUF');
    await service.models.recordInstalled(artifact, 1);
    return artifact;
  };
  await install('whisper-base-int8');
  // The service goes first because it still uses the llama runtimes and the files; the folder can
  // be removed once nothing works in it any more.
  onTestFinished(async () => {
    await service.dispose();
    await runtimes.dispose();
    await rm(folder, { recursive: true, force: true });
  });
  // Records three bytes as a finished capture of 500 ms and returns the attempt id, which is what
  // transcribe, retry and discard work with. The session id matters only while the capture is
  // open.
  const record = async (): Promise<string> => {
    const { sessionId, attemptId } = await service.dictation.beginCapture(scope, 'audio/webm');
    await service.dictation.appendCapture(sessionId, Uint8Array.of(1, 2, 3));
    await service.dictation.finishCapture(sessionId, 500);
    return attemptId;
  };
  return { folder, service, install, record, events, transcribe, synthesize };
}

test('whoever speaks is told how much of it is in no recording', async () => {
  // The assigned functions become own properties of the instance and so win over methods of its
  // class: no real recorder is started, and the file holds just a word.
  const native = Object.assign(new NativeSpeechCapture(), {
    startAhead: async () => undefined,
    isAvailable: async () => true,
    start: (_sessionId: string, path: string) => writeFile(path, 'sound'),
    // The recorder reports 16,000 frames, which count as 1,000 ms. The test ends the capture at
    // 10,000 ms, so 10,000 - 1,000 = 9,000 ms are in no recording.
    stop: async () => ({ framesWritten: 16_000, engineRestarts: 0 }),
  });
  const { service, events } = await fixture({ native });
  const { sessionId, attemptId } = await service.dictation.beginNativeCapture(scope);
  await service.dictation.finishNativeCapture(sessionId, 10_000);
  expect(events).toContainEqual({
    kind: 'capture',
    capture: { state: 'stopping', sessionId, attemptId, missingMs: 9_000 },
  });
});

test('a dictation becomes clean text, and a correction is kept to by the next one', async () => {
  const { service, install, record, events } = await fixture();
  const first = await record();
  // Without a cleanup model the dictation still succeeds: the final text is the trimmed
  // transcript, 'um' included, and the provenance says that the model was missing.
  expect(await service.dictation.transcribe(first, ...WHISPER)).toMatchObject({ finalTranscript: 'um, buy milk' });
  expect(service.storage.getAttempt(first)?.cleanupProvenance).toMatchObject({ mode: 'none', modelMissing: true });

  // The same calls now give cleaned text. No cleanup mode is passed in either case, so the
  // installed model alone makes the difference.
  await install('qwen3-0.6b-q8-0');
  const second = await record();
  expect(await service.dictation.transcribe(second, ...WHISPER)).toMatchObject({
    rawTranscript: 'um, buy milk',
    finalTranscript: 'buy milk',
  });
  // What was inserted and what was sent differ only in case. From that pair the service derives a
  // lesson, in the same scope that the recordings are made in.
  const correction = { insertedText: 'buy milk', sentText: 'BUY MILK', scope, sentAt: 1 };
  const [lesson] = await service.lessons.observe(correction);
  const third = await record();
  expect(await service.dictation.transcribe(third, ...WHISPER)).toMatchObject({ finalTranscript: 'BUY MILK' });
  // The provenance names the lesson that was applied, so a stored dictation can be traced back to
  // the correction that shaped it.
  expect(service.storage.getAttempt(third)).toMatchObject({
    stage: 'completed',
    cleanedTranscript: 'BUY MILK',
    cleanupProvenance: { mode: 'local', appliedLessonIds: [lesson?.id], failed: false },
  });
  // Three dictations give three history events; learning the lesson in between adds none.
  expect(events.filter(({ kind }) => kind === 'history')).toHaveLength(3);
  expect((await service.capabilities()).runtimes).toEqual([
    { runtime: 'sherpa-onnx', available: true },
    { runtime: 'gguf', available: true },
  ]);
});

test('a dictation that is too long for the model that cleans it stands whole, as it was heard', async () => {
  const { service, install, record, transcribe } = await fixture();
  await install('qwen3-0.6b-q8-0');
  // 13 characters repeated 2,000 times make 26,000, or 25,999 once the last space is trimmed. The
  // trim keeps the text equal to what the service returns.
  const speech = 'um, buy milk '.repeat(2_000).trim();
  transcribe.mockResolvedValueOnce(speech);
  expect(await service.dictation.transcribe(await record(), ...WHISPER)).toMatchObject({
    finalTranscript: speech,
    cleanupFailure: 'The text is too long for the cleanup model.',
  });
});

test('a failure keeps the recording, which a retry transcribes', async () => {
  const { service, record, transcribe } = await fixture();
  const attempt = await record();
  // A transcript of nothing but spaces is empty after trimming and is treated as an error, not as
  // a dictation without words.
  transcribe.mockResolvedValueOnce(' ');
  const empty = 'The speech runtime returned an empty transcript.';
  await expect(service.dictation.transcribe(attempt, ...WHISPER)).rejects.toThrow(empty);
  await service.dictation.markAttemptFailure(attempt, empty);
  // The attempt itself is at 'failed', while the error in its list keeps the step that went wrong,
  // here 'transcribing'.
  expect(service.storage.getAttempt(attempt)).toMatchObject({ stage: 'failed', errors: [{ stage: 'transcribing' }] });
  // The single blank answer is used up, so the mock gives its usual text again. Cleaning is
  // disabled, hence the final text keeps its 'um' and equals the raw one of the retry.
  await service.dictation.retryTranscription(attempt, ...WHISPER, { kind: 'disabled' });
  expect(service.storage.getAttempt(attempt)).toMatchObject({
    stage: 'completed',
    finalTranscript: 'um, buy milk',
    retries: [{ state: 'succeeded', rawTranscript: 'um, buy milk' }],
  });
  // The runtime is there but this model was never installed, so the call is refused even though
  // the attempt already has a transcript.
  const missing = service.dictation.transcribe(attempt, 'sherpa-onnx', 'parakeet-tdt-0.6b-v3-int8', 'auto');
  await expect(missing).rejects.toThrow('The selected model is not installed.');
});

test('a dropped dictation stops its transcription and leaves nothing', async () => {
  const { service, record, transcribe, folder } = await fixture();
  const attempt = await record();
  // This transcription ends only when its signal is aborted, and it passes on the reason of the
  // abort. The test would hang if discarding did not reach the signal.
  transcribe.mockImplementationOnce(
    (_input, signal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason));
      }),
  );
  const text = service.dictation.transcribe(attempt, ...WHISPER);
  // The expectation is attached before the discard, so the rejection has a handler by the time it
  // comes; awaiting it first would wait forever.
  const outcome = expect(text).rejects.toThrow('Speech operation cancelled.');
  // Waits until the engine is really at work, so the discard meets a running transcription and not
  // one that is still to start.
  await vi.waitFor(() => expect(transcribe).toHaveBeenCalled());
  await service.dictation.discardAttempt(attempt);
  await outcome;
  // The second case drops a capture that is still open and has sound in it. Discarding it twice
  // shows that a repeated call does no harm.
  const open = await service.dictation.beginCapture(scope, 'audio/webm');
  await service.dictation.appendCapture(open.sessionId, Uint8Array.of(1));
  await service.dictation.discardAttempt(open.attemptId);
  await service.dictation.discardAttempt(open.attemptId);
  expect((await service.storage.listHistory()).total).toBe(0);
  expect(await readdir(join(folder, 'speech/recordings'))).toEqual([]);
  expect([service.dictation.recording(), service.dictation.transcribing()]).toEqual([0, 0]);
});

test('a remote clean-up that fails leaves what was said, and asks no local model', async () => {
  const conversation: ConversationSpeech = {
    cleanupSpeechTranscript: vi.fn<ConversationSpeech['cleanupSpeechTranscript']>().mockRejectedValue(new Error('No.')),
    transcribeSpeechAudio: async () => ({ text: 'Heard.', modelId: 'm' }),
    learnSpeechLessons: async () => [],
  };
  const { service, install, record } = await fixture({ conversation });
  // A local model is installed on purpose: it could have cleaned the text, so the provenance
  // 'remote' below shows that there was no fallback to it.
  await install('qwen3-0.6b-q8-0');
  const attempt = await record();
  const mode = { kind: 'remote', selection: 'conversation' } as const;
  expect(await service.dictation.transcribe(attempt, ...WHISPER, mode)).toMatchObject({ cleanupFailure: 'No.' });
  const stored = service.storage.getAttempt(attempt);
  expect(stored).toMatchObject({
    stage: 'completed',
    finalTranscript: 'um, buy milk',
    cleanupProvenance: { mode: 'remote', failed: true, error: { code: 'cleanup-failed', message: 'No.' } },
    errors: [{ stage: 'cleaning' }],
  });
  // The failed cleaning leaves no cleaned text at all; the final transcript above is the raw one.
  expect(stored?.cleanedTranscript).toBeUndefined();
});

test('of two messages read aloud only the later is heard', async () => {
  const { service, install, synthesize, folder } = await fixture();
  await install('kokoro-en-v0.19');
  // A message made of a code block alone has nothing to read. The error is thrown by prepare
  // itself and not by a promise, hence the wrapping function.
  expect(() => service.readAloud.prepare('message', '```\ncode\n```', false)).toThrow('no readable text');
  const first = service.readAloud.prepare('first', 'One.', false);
  const request = { segmentIndex: 0, runtime: 'sherpa-onnx', artifactId: 'kokoro-en-v0.19', voiceId: '1' } as const;
  // A gate for the first synthesis: it writes its sound and then waits until speak is called, by
  // which time a second message has been prepared.
  const { promise: spoken, resolve: speak } = Promise.withResolvers<void>();
  synthesize.mockImplementationOnce(async ({ outputPath }) => {
    await writeFile(outputPath, 'old');
    await spoken;
  });
  const stale = service.readAloud.synthesize({ ...request, sessionId: first.sessionId });
  const outcome = expect(stale).rejects.toThrow('Playback session is stale.');
  // Preparing the second message makes the first session stale while its synthesis is pending, so
  // the late result is refused and not played.
  const { sessionId } = service.readAloud.prepare('second', '# Two', false);
  speak();
  await outcome;
  const { audio } = await service.readAloud.synthesize({ ...request, sessionId });
  // The heading '# Two' is spoken as 'Two.': the mark is dropped and a full stop is added. This is
  // the sole segment, so index 1 is not found.
  expect(Buffer.from(audio).toString()).toBe('Two.');
  await expect(service.readAloud.synthesize({ ...request, sessionId, segmentIndex: 1 })).rejects.toThrow('not found');
  // The first session is already replaced, so cancelling it by id changes nothing and gives false;
  // without an id the current session is cancelled.
  expect(service.readAloud.cancel(first.sessionId)).toBe(false);
  expect(service.readAloud.cancel()).toBe(true);
  expect(await readdir(join(folder, 'speech/staging'))).toEqual([]);
});

test('the user’s own model is used where it lies', async () => {
  const { service, folder, transcribe } = await fixture();
  const own = join(folder, 'own');
  await cp(service.storage.modelDirectory('whisper-base-int8'), own, { recursive: true });
  await writeFile(join(own, 'encoder.onnx'), '');
  const path = join(own, 'encoder.onnx');
  // Spaces around the path are ignored. The second registration of the same path, without a
  // capability, gives the same id and still knows that it is for 'asr'.
  const { artifactId } = await service.models.register(` ${path} `, 'asr');
  expect(await service.models.register(path)).toMatchObject({ artifactId, runtime: 'sherpa-onnx', capability: 'asr' });
  // One installed catalog model and one import: registering the path again added no third entry.
  expect(service.models.all).toHaveLength(2);
  expect(() => service.models.require(artifactId, 'sherpa-onnx', 'tts')).toThrow('incompatible');
  const clip = await service.playground.stage(Uint8Array.of(1), '');
  expect(await service.playgroundTranscribe(clip.token, 'sherpa-onnx', artifactId, 'de')).toMatchObject({
    finalTranscript: 'um, buy milk',
  });
  // The engine is pointed at the user's own folder, the parent of the registered file, and not at
  // a folder in the storage.
  expect(transcribe.mock.lastCall?.[0].artifact).toEqual({ id: artifactId, directory: own });
  await rm(own, { recursive: true });
  // An import whose files are gone stays in the report with a reason, unlike a catalog model, so
  // the user can see what became of it.
  expect((await service.capabilities()).installedArtifacts.at(-1)).toMatchObject({
    available: false,
    unavailableReason: 'The imported model path no longer exists on disk.',
  });
  // None of these three paths exists, yet the errors differ: the format is judged first, then the
  // platform, and whether the file exists comes after both.
  await expect(service.models.register(join(folder, 'gone'))).rejects.toThrow('Unsupported model format.');
  await expect(service.models.register(join(folder, 'gone.onnx'))).rejects.toThrow('does not exist');
  await expect(service.models.register(join(folder, 'x.mlpackage'))).rejects.toThrow('Apple Silicon');
  await service.models.unregister(artifactId);
  await expect(service.models.unregister(artifactId)).rejects.toThrow('Imported model was not found.');
});

test('models and recordings whose files are deleted are gone without a new start', async () => {
  const { service, folder, record } = await fixture();
  const id = await record();
  for (const kind of ['models', 'recordings']) await rm(join(folder, 'speech', kind), { recursive: true });
  expect((await service.capabilities()).installedArtifacts).toEqual([]);
  // The dictation itself stays in the history without its sound, since only the folder of the
  // recordings was deleted.
  expect((await service.storage.listHistory()).items).toMatchObject([{ id, audioAvailable: false }]);
});

test('captions know silence from a failure, and stop with their film', async () => {
  const { service, transcribe } = await fixture();
  const signal = new AbortController().signal;
  // This message is the one taken for silence, and it gives an empty caption. An unknown model is
  // still an error.
  transcribe.mockRejectedValueOnce(new Error('The recording contains no speech.'));
  expect(await service.transcribeVideoChunk('/a.wav', 'whisper-base-int8', 'auto', signal)).toEqual({ text: '' });
  await expect(service.transcribeVideoChunk('/a.wav', 'unknown', 'auto', signal)).rejects.toThrow('in Sounds first');
  const film = new AbortController();
  // This promise never settles, so the chunk can end only because the service itself listens to
  // the film's signal. It rejects with the reason of the abort.
  transcribe.mockReturnValueOnce(new Promise(() => undefined));
  const chunk = service.transcribeVideoChunk('/a.wav', 'whisper-base-int8', 'auto', film.signal);
  film.abort(new Error('Closed.'));
  await expect(chunk).rejects.toThrow('Closed.');
});

test('what is damaged is named and left alone', async () => {
  const { service, folder } = await fixture();
  const path = join(folder, 'speech/lessons.json');
  // An opening brace alone is not valid JSON. Initializing again reads the file anew, and the
  // error must give its path so that the user can find it.
  await writeFile(path, '{');
  await expect(service.initialize()).rejects.toThrow(`its file ${path} is damaged. Move it away`);
});
