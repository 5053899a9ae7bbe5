/*
 * Connects the page's speech channels to the speech service. Each handler runs inside
 * `speechResult`, so a thrown error reaches the page as a failed result, and arguments are checked
 * there before the service gets them. Where something stored is deleted or a model unregistered,
 * the page first asks for a confirmation token, which the handler consumes right before it acts.
 * The one state kept here is the page whose recordings have to be ended when its document goes.
 */
import { speechResult } from '../../lib/speech/speech-error.ts';
import {
  DESTRUCTIVE_SPEECH_ACTIONS,
  SPEECH_CAPABILITIES,
  SPEECH_RUNTIMES,
  type SpeechRuntime,
} from '../../lib/types/speech.ts';
import type { PageContents, Shell } from '../../shell/index.ts';
import { replaceFile } from '../base/replace-file.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { checkSpeechModelPath } from './models/model-path-check.ts';
import type { SpeechEngines } from './speech-backend.ts';
import {
  boundedInteger,
  boundedString,
  entityId,
  oneOf,
  optional,
  validCleanupMode,
  validCorrection,
  validScope,
} from './speech-checks.ts';
import type { SpeechService } from './speech-service.ts';

const MAX_MESSAGE_CHARS = 2_000;
const MAX_PATH_CHARS = 4_096;
const MAX_MARKDOWN_CHARS = 2_000_000;
const MAX_SHORT_CHARS = 128;
/**
 * Limits both the size of a history page and the number of attempts a page may ask to keep.
 */
const MAX_HISTORY = 500;
const MAX_SEGMENTS = 100_000;
/**
 * The target in a confirmation for deleting everything. It has to pass `entityId`, since the page
 * sends it to `speech:requestConfirmation` like any other target.
 */
const ALL_HISTORY = 'all';

interface SpeechHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  service: SpeechService;
  engines: SpeechEngines;
  /** Whether the user lets recordings go to a conversation's model. */
  mayShareRecordings(): Promise<boolean>;
}

/** The channels of dictation, reading aloud and their models. */
export function registerSpeechIpc(context: SpeechHandlerContext): void {
  registerCaptures(context);
  registerTranscription(context);
  registerHistory(context);
  registerModels(context);
  registerLessons(context);
  registerReadAloud(context);
}

/**
 * Captures come in two sets of channels, one where the page sends the sound with
 * `speech:appendCapture` and a native one without such a channel. Both begin by noting the page as
 * owner; the later calls name the session or attempt by id.
 */
function registerCaptures({ ipc, service: { dictation, storage } }: SpeechHandlerContext): void {
  let owner: PageContents | undefined;
  /** Nobody ends the recording of a page that is gone. */
  const watchOwner = (page: PageContents): void => {
    // Without this, each new recording of the same page would add another listener.
    if (page === owner) return;
    owner = page;
    const forget = page.onDocumentEnded(() => {
      // The listener serves once. A page that is reloaded is registered anew by its next
      // recording.
      forget();
      // Another page may have become the owner since; its entry has to stay.
      if (owner === page) owner = undefined;
      // Not awaited, as no caller waits for it. It names no session: the service ends whatever
      // captures are open.
      void dictation.abandonOpenCaptures();
    });
  };
  ipc.handle('speech:beginCapture', (event, scope, mimeType) =>
    speechResult(() => {
      // Checked before the page is watched, so a refused request leaves no listener behind.
      const start = [validScope(scope), boundedString(mimeType, 'Media type', MAX_SHORT_CHARS)] as const;
      watchOwner(event.sender);
      return dictation.beginCapture(...start);
    }),
  );
  ipc.handle('speech:beginNativeCapture', (event, scope, pressedAt) =>
    speechResult(() => {
      const start = [
        validScope(scope),
        optional(pressedAt, (at) => boundedInteger(at, 'Press time', 0, Number.MAX_SAFE_INTEGER)),
      ] as const;
      watchOwner(event.sender);
      return dictation.beginNativeCapture(...start);
    }),
  );
  ipc.handle('speech:armNativeCapture', () => speechResult(() => dictation.armNativeCapture()));
  ipc.handle('speech:disarmNativeCapture', () => speechResult(() => dictation.disarmNativeCapture()));
  // The browser that shows the page asks the user where the system wants that.
  ipc.handle('speech:ensureMicrophoneAccess', () => speechResult(() => ({ granted: true })));
  // Goes to storage directly and takes a scope, not a session id: without permission there is no
  // capture to fail.
  ipc.handle('speech:recordPermissionFailure', (_event, scope, message) =>
    speechResult(() => storage.recordPermissionFailure(validScope(scope), messageOf(message))),
  );
  ipc.handle('speech:appendCapture', (_event, sessionId, audio) =>
    speechResult(() => {
      // `entityId` and its like have no check for bytes, so the type is tested here. A plain array
      // of numbers is refused.
      if (!(audio instanceof Uint8Array)) throw new RangeError('Audio is invalid.');
      return dictation.appendCapture(sessionOf(sessionId), audio);
    }),
  );
  ipc.handle('speech:finishCapture', (_event, sessionId, durationMs) =>
    speechResult(() => dictation.finishCapture(sessionOf(sessionId), durationOf(durationMs))),
  );
  ipc.handle('speech:finishNativeCapture', (_event, sessionId, durationMs) =>
    speechResult(() => dictation.finishNativeCapture(sessionOf(sessionId), durationOf(durationMs))),
  );
  // Both kinds of capture fail in the same way, so two channels share one handler.
  for (const channel of ['speech:failCapture', 'speech:failNativeCapture'] as const)
    ipc.handle(channel, (_event, sessionId, message) =>
      speechResult(() => dictation.failCapture(sessionOf(sessionId), messageOf(message))),
    );
  ipc.handle('speech:markAttemptFailure', (_event, attemptId, message) =>
    speechResult(() => dictation.markAttemptFailure(attemptOf(attemptId), messageOf(message))),
  );
  // Takes no confirmation token, unlike `speech:deleteHistory`.
  ipc.handle('speech:discardCapture', (_event, attemptId) =>
    speechResult(() => dictation.discardAttempt(attemptOf(attemptId))),
  );
}

/**
 * Most of these channels name a model by runtime and artifact, which `modelOf` checks as a pair
 * and the calls spread into two arguments. Leaving out `mode` passes `undefined` on, so what
 * happens then is up to the service.
 */
function registerTranscription({ ipc, service, mayShareRecordings }: SpeechHandlerContext): void {
  const { dictation, queue } = service;
  ipc.handle('speech:transcribe', (_event, attemptId, runtime, artifactId, language, mode) =>
    speechResult(() =>
      dictation.transcribe(
        attemptOf(attemptId),
        ...modelOf(runtime, artifactId),
        languageOf(language),
        optional(mode, validCleanupMode),
      ),
    ),
  );
  ipc.handle('speech:retryTranscription', (_event, attemptId, runtime, artifactId, language, mode) =>
    speechResult(() =>
      dictation.retryTranscription(
        attemptOf(attemptId),
        ...modelOf(runtime, artifactId),
        languageOf(language),
        optional(mode, validCleanupMode),
      ),
    ),
  );
  ipc.handle('speech:transcribeAudioToLlm', (_event, attemptId, scope, language, mode) =>
    speechResult(async () => {
      // The ids, scope and language are checked before the setting is asked for, so a malformed
      // request is reported as such even while sharing is off.
      const request = [attemptOf(attemptId), validScope(scope), languageOf(language)] as const;
      // Asked anew for each request, so a change of the setting counts from the next one. The
      // service gets the request only after a yes.
      if (!(await mayShareRecordings()))
        throw new Error('Sending recordings to a conversation model is switched off in Settings.');
      return dictation.transcribeAudioToLlm(...request, optional(mode, validCleanupMode));
    }),
  );
  ipc.handle('speech:preloadAsr', (_event, runtime, artifactId) =>
    speechResult(() => dictation.preloadAsr(...modelOf(runtime, artifactId))),
  );
  ipc.handle('speech:cancelJob', (_event, jobId) => speechResult(() => queue.cancel(entityId(jobId, 'Job id'))));
  ipc.handle('speech:playgroundTranscribe', (_event, token, runtime, artifactId, language, mode) =>
    speechResult(() =>
      service.playgroundTranscribe(
        entityId(token, 'Playground token'),
        ...modelOf(runtime, artifactId),
        languageOf(language),
        optional(mode, validCleanupMode),
      ),
    ),
  );
}

function registerHistory({ ipc, shell, service }: SpeechHandlerContext): void {
  const { storage, confirmations } = service;
  ipc.handle('speech:getHistory', (_event, cursor, limit) =>
    speechResult(() =>
      storage.listHistory(
        optional(cursor, (value) => boundedString(value, 'History cursor', MAX_SHORT_CHARS)),
        optional(limit, (value) => boundedInteger(value, 'History page size', 1, MAX_HISTORY)),
      ),
    ),
  );
  // The least limit is 1, so this channel can't be used to empty the history without a
  // confirmation.
  ipc.handle('speech:enforceHistoryLimit', (_event, limit) =>
    speechResult(() => storage.enforceHistoryLimit(boundedInteger(limit, 'History limit', 1, MAX_HISTORY))),
  );
  // A token is issued for one action on one target, and the deleting handler must name the same
  // pair. A token for `history-item` and `another` doesn't delete the attempt `abc`.
  ipc.handle('speech:requestConfirmation', (_event, action, targetId) =>
    speechResult(() =>
      confirmations.issue(
        oneOf(action, DESTRUCTIVE_SPEECH_ACTIONS, 'Destructive speech action'),
        entityId(targetId, 'Confirmation target'),
      ),
    ),
  );
  ipc.handle('speech:deleteHistory', (_event, attemptId, token) =>
    speechResult(async () => {
      const id = attemptOf(attemptId);
      // Throws when the token doesn't fit, so the deletion below isn't reached. The id is the
      // checked one that is deleted next, which keeps the confirmed and the deleted item the same.
      confirmations.consume(tokenOf(token), 'history-item', id);
      await service.deleteAttempt(id);
    }),
  );
  ipc.handle('speech:deleteAllHistory', (_event, token) =>
    speechResult(async () => {
      confirmations.consume(tokenOf(token), 'all-history', ALL_HISTORY);
      await storage.deleteAllAttempts();
    }),
  );
  ipc.handle('speech:readAudio', (_event, attemptId) =>
    speechResult(() => storage.readPlaybackAudio(attemptOf(attemptId))),
  );
  ipc.handle('speech:exportRecording', (_event, attemptId) =>
    speechResult(async () => {
      const id = attemptOf(attemptId);
      // Read before the dialog opens, so a recording that can't be read fails without first asking
      // the user for a place.
      const { bytes, extension } = await storage.readPlaybackAudio(id);
      // The extension comes with its dot, which a dialog filter doesn't take: `.webm` gives
      // `webm`, shown as "WEBM audio".
      const kind = extension.slice(1);
      const path = await shell.dialogs.showSave({
        title: 'Save recording',
        defaultPath: `recording-${id}${extension}`,
        filters: [{ name: `${kind.toUpperCase()} audio`, extensions: [kind] }],
        ...dialogParent(shell.windows),
      });
      // Closing the dialog is no error; the page gets `null` in place of a path.
      if (!path) return null;
      await replaceFile(path, bytes);
      return path;
    }),
  );
}

function registerModels({ ipc, service, engines }: SpeechHandlerContext): void {
  // `emit` is taken off the service and called without it, so it must not rely on `this`.
  const { models, downloads, confirmations, emit } = service;
  // Sends an event of kind `history` with the artifact's id as `attemptId`. Listeners can't assume
  // that this id names an attempt.
  const told = (artifactId: string): void => emit({ kind: 'history', attemptId: artifactId, stage: 'completed' });
  ipc.handle('speech:getCapabilities', () => speechResult(() => service.capabilities()));
  ipc.handle('speech:getCatalog', () => speechResult(() => service.catalog));
  ipc.handle('speech:validateModelPath', (_event, path) =>
    speechResult(() => checkSpeechModelPath(boundedString(path, 'Model path', MAX_PATH_CHARS), service.target)),
  );
  ipc.handle('speech:importModel', (_event, path, capability) =>
    speechResult(async () => {
      const artifact = await models.register(
        boundedString(path, 'Model path', MAX_PATH_CHARS),
        optional(capability, (value) => oneOf(value, SPEECH_CAPABILITIES, 'Speech capability')),
      );
      told(artifact.artifactId);
      return artifact;
    }),
  );
  ipc.handle('speech:unregisterModel', (_event, artifactId, token) =>
    speechResult(async () => {
      const id = artifactOf(artifactId);
      // Unregistering and deleting both use the action `model`, so a confirmation isn't tied to
      // one of the two channels.
      confirmations.consume(tokenOf(token), 'model', id);
      await models.unregister(id);
      told(id);
    }),
  );
  ipc.handle('speech:deleteArtifact', (_event, artifactId, token) =>
    speechResult(async () => {
      const id = artifactOf(artifactId);
      confirmations.consume(tokenOf(token), 'model', id);
      await models.delete(id);
    }),
  );
  // The default stands in for `undefined` only; `null` reaches `oneOf` and is refused.
  ipc.handle('speech:downloadArtifact', (_event, artifactId, mode = 'resume') =>
    speechResult(() => downloads.download(artifactOf(artifactId), oneOf(mode, ['resume', 'restart'], 'Download mode'))),
  );
  ipc.handle('speech:cancelDownload', (_event, artifactId) =>
    speechResult(() => downloads.cancel(artifactOf(artifactId))),
  );
  ipc.handle('speech:getMlxRuntimeStatus', () => speechResult(() => engines.mlxStatus()));
  ipc.handle('speech:downloadMlxRuntime', () => speechResult(() => engines.downloadMlx()));
  ipc.handle('speech:getSherpaRuntimeStatus', () => speechResult(() => engines.sherpaStatus()));
  ipc.handle('speech:downloadSherpaRuntime', () => speechResult(() => engines.downloadSherpa()));
}

function registerLessons({ ipc, service: { lessons, confirmations } }: SpeechHandlerContext): void {
  // Without a scope `list` gets `undefined`, while a malformed scope is refused.
  ipc.handle('speech:getLessons', (_event, scope) => speechResult(() => lessons.list(optional(scope, validScope))));
  ipc.handle('speech:observeCorrection', (_event, correction) =>
    speechResult(() => lessons.observe(validCorrection(correction))),
  );
  ipc.handle('speech:setLessonEnabled', (_event, lessonId, enabled) =>
    speechResult(() => lessons.setEnabled(lessonOf(lessonId), flagOf(enabled))),
  );
  ipc.handle('speech:deleteLesson', (_event, lessonId, token) =>
    speechResult(async () => {
      const id = lessonOf(lessonId);
      // As with history, the confirmation is consumed before the lesson goes, and for the same id.
      confirmations.consume(tokenOf(token), 'lesson', id);
      await lessons.delete(id);
    }),
  );
}

/**
 * Reading aloud takes two steps: `speech:preparePlayback` takes a message's text, then each
 * segment is synthesized by session id and index. The playground channels work by token instead,
 * which staging or importing hands out.
 */
function registerReadAloud({ ipc, service: { readAloud, playground } }: SpeechHandlerContext): void {
  ipc.handle('speech:preparePlayback', (_event, messageId, markdown, includeCodeBlocks) =>
    speechResult(() =>
      readAloud.prepare(
        entityId(messageId, 'Message id'),
        boundedString(markdown, 'Message', MAX_MARKDOWN_CHARS),
        flagOf(includeCodeBlocks),
      ),
    ),
  );
  ipc.handle('speech:synthesizePlaybackSegment', (_event, sessionId, index, runtime, artifact, voiceId) =>
    speechResult(() => {
      // Checked first, so a bad runtime is reported ahead of a bad session id or index.
      const [runtimeId, artifactId] = modelOf(runtime, artifact);
      return readAloud.synthesize({
        sessionId: sessionOf(sessionId),
        segmentIndex: boundedInteger(index, 'Segment index', 0, MAX_SEGMENTS),
        runtime: runtimeId,
        artifactId,
        voiceId: boundedString(voiceId, 'Voice id', MAX_SHORT_CHARS),
      });
    }),
  );
  ipc.handle('speech:cancelPlayback', (_event, sessionId) =>
    speechResult(() => readAloud.cancel(optional(sessionId, sessionOf))),
  );
  ipc.handle('speech:playgroundStage', (_event, audio, mimeType) =>
    speechResult(() => playground.stage(audio, typeof mimeType === 'string' ? mimeType : '')),
  );
  ipc.handle('speech:playgroundImportPath', (_event, path) =>
    speechResult(() => playground.importFromPath(boundedString(path, 'Audio path', MAX_PATH_CHARS))),
  );
  ipc.handle('speech:playgroundReadAudio', (_event, token) =>
    speechResult(() => playground.read(entityId(token, 'Playground token'))),
  );
  ipc.handle('speech:playgroundDiscard', (_event, token) =>
    speechResult(() => playground.discard(entityId(token, 'Playground token'))),
  );
}

/**
 * These are constants, not hoisted functions, so they can be used above only because handlers run
 * after the module has loaded. Each fixes the label that the error message names.
 */
const sessionOf = (value: unknown): string => entityId(value, 'Session id');
const attemptOf = (value: unknown): string => entityId(value, 'Attempt id');
const artifactOf = (value: unknown): string => entityId(value, 'Artifact id');
const lessonOf = (value: unknown): string => entityId(value, 'Lesson id');
const tokenOf = (value: unknown): string => entityId(value, 'Confirmation token');
const messageOf = (value: unknown): string => boundedString(value, 'Message', MAX_MESSAGE_CHARS);
const languageOf = (value: unknown): string => boundedString(value, 'Language', 32);
/**
 * At most seven days in milliseconds: 7 × 24 × 3600 × 1000 = 604,800,000. Zero is allowed.
 */
const durationOf = (value: unknown): number => boundedInteger(value, 'Duration', 0, 7 * 24 * 3600 * 1000);

/**
 * The runtime is checked first: `cuda` with `abc` fails on the runtime, while `gguf` with `abc`
 * gives the pair.
 */
function modelOf(runtime: unknown, artifactId: unknown): [SpeechRuntime, string] {
  return [oneOf(runtime, SPEECH_RUNTIMES, 'Speech runtime'), artifactOf(artifactId)];
}

/**
 * Only real booleans pass; `0`, `"true"` and a missing value are refused, not converted.
 */
function flagOf(value: unknown): boolean {
  if (typeof value !== 'boolean') throw new RangeError('The flag is invalid.');
  return value;
}
