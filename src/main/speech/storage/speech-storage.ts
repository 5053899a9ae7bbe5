/*
 * Keeps the audio of dictations as files and their details in a history shared by all instances on
 * one root. A capture starts as a staged file with an owner mark; chunks from the page go through
 * a queue per session, and ending the capture moves the file into the recordings folder under a
 * new id, which the attempt then names. Open sessions live only in this process, while attempts
 * are merged through the history file. `initialize` has to come first: it makes the folders, reads
 * the history and turns what dead instances left into failed attempts.
 */
import { randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, readdir, readFile, rename, rm, stat, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { errorCode, isMissing } from '../../../lib/error-code.ts';
import { MAX_SPEECH_CHUNK_BYTES } from '../../../lib/speech/speech-error.ts';
import type {
  SpeechAttempt,
  SpeechErrorCode,
  SpeechHistoryPage,
  SpeechRecording,
  SpeechScope,
} from '../../../lib/types/speech.ts';
import { Logger } from '../../base/logger.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { CAF_HEADER_BYTES, CAPTURE_SAMPLE_RATE, SAMPLE_BYTES } from '../capture/caf-file.ts';
import type { NativeCaptureReport } from '../capture/native-speech-capture.ts';
import { mergeCaptureSegments } from '../capture/merge-segments.ts';
import { decodedPathOf } from '../engine/decode-to-wav.ts';
import {
  CAPTURE_OWNER_SUFFIX,
  captureSegmentOf,
  captureStagingAttemptId,
  claimCaptureOwner,
  isCaptureOwnerAlive,
  isCaptureStagingFile,
  readCaptureOwner,
  releaseCaptureOwner,
} from './capture-owner.ts';
import { RecordingPlaybackAudio } from './recording-playback-audio.ts';
import { SpeechHistory } from './speech-history.ts';

/**
 * How much a capture may write between two looks at the free space, so that not every chunk costs
 * one.
 */
const DISK_CHECK_BYTES = 8 * 1024 * 1024;
/**
 * Exactly this much is still enough; one byte less stops the capture.
 */
const MIN_FREE_BYTES = 64 * 1024 * 1024;
/**
 * Serves twice: as the number of dictations kept when no option is given, and as the page size of
 * listHistory.
 */
export const DEFAULT_HISTORY_LIMIT = 30;
const MAX_PAGE = 100;

const STALE_SESSION = 'Capture session is stale or unknown.';
const NOT_FOUND = 'The recording was not found.';
const NO_AUDIO = 'Recording audio is unavailable.';

/**
 * A capture in progress. It exists from #begin until #close, which takes it out of the map but
 * hands it on to whoever settles the recording.
 */
interface CaptureSession {
  attemptId: string;
  stagingPath: string;
  /** Absent for a native recording, whose recorder writes the file. */
  handle?: FileHandle;
  /**
   * Bytes written through the handle, and so the position of the next chunk. It stays 0 for a
   * native recording, whose size is read from the file.
   */
  byteSize: number;
  /**
   * The byteSize at the last passed check of free space.
   */
  lastDiskCheckBytes: number;
}

interface SpeechStorageOptions {
  /** How many dictations the user keeps. */
  historyLimit?: () => number | Promise<number>;
  freeBytes?: (folder: string) => Promise<number>;
}

/**
 * Recordings and the history of dictations. Audio is on disk as it arrives, so that what a killed instance leaves
 * becomes a recording at the next start.
 */
export class SpeechStorage {
  readonly stagingDirectory: string;
  readonly #root: string;
  readonly #recordings: string;
  readonly #history: SpeechHistory;
  readonly #playback: RecordingPlaybackAudio;
  readonly #sessions = new Map<string, CaptureSession>();
  /**
   * Keyed by session, so that the appends and the close of one capture run one after another.
   */
  readonly #appends = new KeyedQueue();
  readonly #historyLimit: () => number | Promise<number>;
  readonly #freeBytes: (folder: string) => Promise<number>;

  constructor(
    root: string,
    { historyLimit = () => DEFAULT_HISTORY_LIMIT, freeBytes = freeSpace }: SpeechStorageOptions = {},
  ) {
    this.#root = root;
    this.#recordings = join(root, 'recordings');
    this.stagingDirectory = join(root, 'staging');
    this.#history = new SpeechHistory(root);
    this.#playback = new RecordingPlaybackAudio(join(root, 'playback'));
    this.#historyLimit = historyLimit;
    this.#freeBytes = freeBytes;
  }

  /**
   * The order matters. The history opens first, because recovery looks up attempts in it, and a
   * damaged one rejects here before any staged file is touched. Pruning comes last, when recovered
   * recordings already have their audio ids.
   */
  async initialize(): Promise<void> {
    for (const folder of [this.#recordings, this.stagingDirectory, join(this.#root, 'models')])
      await mkdir(folder, { recursive: true, mode: 0o700 });
    await this.#history.open();
    await this.#recoverAbandonedCaptures();
    await this.#settleInterruptedTranscriptions();
    await this.#playback.prune(new Set(this.#history.attempts.flatMap(({ audioId }) => audioId ?? [])));
  }

  modelDirectory(artifactId: string): string {
    return join(this.#root, 'models', artifactId);
  }

  stagingFile(name: string): string {
    return join(this.stagingDirectory, name);
  }

  /** A recording whose audio the page sends. */
  async beginCapture(scope: SpeechScope, mimeType: string): Promise<{ sessionId: string; attempt: SpeechAttempt }> {
    // The staging path is held back; the page needs only the session id to send audio.
    const { sessionId, attempt } = await this.#begin(scope, mimeType, true);
    return { sessionId, attempt };
  }

  /** A recording that the native recorder writes to the answered path. */
  beginNativeCapture(scope: SpeechScope): Promise<{ sessionId: string; attempt: SpeechAttempt; stagingPath: string }> {
    return this.#begin(scope, 'audio/x-caf', false);
  }

  /** Answers how much of the recording is on disk now. */
  appendCapture(sessionId: string, chunk: Uint8Array): Promise<number> {
    return this.#appends.run(sessionId, async () => {
      // The checks run inside the queue, so they see the session as the earlier calls left it.
      if (chunk.byteLength < 1 || chunk.byteLength > MAX_SPEECH_CHUNK_BYTES)
        throw new RangeError(`Audio chunks must contain 1-${MAX_SPEECH_CHUNK_BYTES} bytes.`);
      const session = this.#sessions.get(sessionId);
      if (!session) throw new Error(STALE_SESSION);
      if (!session.handle) throw new Error('This capture is owned by the native recorder.');
      // With chunks of 524,288 bytes, the seventeenth is the first to ask, as 16 of them make 8
      // MiB. The check precedes the write, so a refusal leaves the recorded bytes whole, and the
      // mark does not move, so the next chunk asks again.
      if (session.byteSize - session.lastDiskCheckBytes >= DISK_CHECK_BYTES) {
        if ((await this.#freeBytes(this.#root)) < MIN_FREE_BYTES)
          throw new Error('Insufficient disk space to continue recording.');
        session.lastDiskCheckBytes = session.byteSize;
      }
      let written = 0;
      // A write may take fewer bytes than it was given. If 60 of 100 are taken, the next round
      // writes the other 40, starting 60 bytes further on in the file.
      while (written < chunk.byteLength) {
        const position = session.byteSize + written;
        written += (await session.handle.write(chunk, written, chunk.byteLength - written, position)).bytesWritten;
      }
      // Counted only once the whole chunk is written. After a failed write the next chunk starts
      // at the old position, over the partial one.
      session.byteSize += written;
      return session.byteSize;
    });
  }

  /**
   * Ends a capture with success. The file is moved before the history names it, so the attempt
   * never points to audio that is not yet in place.
   */
  async finalizeCapture(sessionId: string, durationMs: number, report?: NativeCaptureReport): Promise<SpeechAttempt> {
    const session = await this.#close(sessionId, true);
    await this.#requireAttempt(session);
    // Measured before #store moves the file away; afterwards the staged path would count as 0
    // bytes.
    const byteSize = session.handle ? session.byteSize : await sizeOf(session.stagingPath);
    const audioId = (await this.#store(session.stagingPath)) ?? (await this.#storedElsewhere(session.attemptId));
    await releaseCaptureOwner(session.stagingPath);
    if (audioId === undefined) throw new Error('The recording audio could not be finalized.');
    return this.updateAttempt(session.attemptId, (attempt) => {
      Object.assign(attempt, { stage: 'stopping', audioId, audioAvailable: true, byteSize });
      // 1200.4 becomes 1200, and a negative duration becomes 0.
      attempt.durationMs = Math.max(0, Math.round(durationMs));
      if (report) attempt.capturedMs = capturedMs(report, byteSize);
    });
  }

  /** Keeps what was recorded. */
  async failCapture(sessionId: string, message: string): Promise<SpeechAttempt> {
    const session = await this.#close(sessionId, false);
    // This code stays retryable even when no audio was kept, unlike 'cancelled'.
    return this.#settleInterrupted(session, 'capture-device-lost', message);
  }

  /** The session that still records for this attempt. */
  sessionOf(attemptId: string): string | undefined {
    // Undefined once the capture has been closed, and also for one that belongs to another
    // instance.
    return [...this.#sessions].find(([, session]) => session.attemptId === attemptId)?.[0];
  }

  /**
   * There was no capture, so there is neither session nor file: the attempt is born failed and
   * only enters the history.
   */
  async recordPermissionFailure(scope: SpeechScope, message: string): Promise<SpeechAttempt> {
    const attempt = newAttempt(scope, 'failed');
    attempt.errors.push({
      stage: 'permission',
      occurredAt: attempt.createdAt,
      error: { code: 'permission-denied', message, retryable: true },
    });
    await this.#add(attempt);
    return structuredClone(attempt);
  }

  getAttempt(id: string): SpeechAttempt | undefined {
    const attempt = this.#history.find(id);
    // A copy, so that a caller cannot change the history without updateAttempt, which also renews
    // the time and saves.
    return attempt && structuredClone(attempt);
  }

  /** A change that answers false leaves the attempt as it is. */
  async updateAttempt(id: string, change: (attempt: SpeechAttempt) => void | false): Promise<SpeechAttempt> {
    // The callback works on the history's own object, while the caller gets a copy of the result.
    const attempt = await this.#history.update(id, change);
    if (!attempt) throw new Error(NOT_FOUND);
    return structuredClone(attempt);
  }

  async listHistory(cursor?: string, limit = DEFAULT_HISTORY_LIMIT): Promise<SpeechHistoryPage> {
    // Rounded and then kept within 1 and 100: a limit of 0 gives one item, 500 gives 100.
    const count = Math.min(MAX_PAGE, Math.max(1, Math.round(limit)));
    // The cursor is an offset into the newest-first list, written as text. Text that does not
    // begin with a number parses to NaN and is refused below, as is a negative one.
    const offset = cursor === undefined ? 0 : Number.parseInt(cursor, 10);
    if (!Number.isSafeInteger(offset) || offset < 0) throw new Error('Invalid history cursor.');
    await this.#history.refresh();
    const attempts = this.#history.attempts.toSorted((one, other) => other.createdAt - one.createdAt);
    // Whether audio is there is checked on disk for each item of the page. The result goes only
    // into the copies, so the history keeps its own flag.
    const items = await Promise.all(
      structuredClone(attempts.slice(offset, offset + count)).map(async (attempt) => ({
        ...attempt,
        audioAvailable: attempt.audioAvailable && (await pathIsAccessible(this.#recordingOf(attempt))),
      })),
    );
    // With 70 attempts and pages of 30 the cursors are '30' and '60'; the third page ends at 70
    // and carries none.
    const next = offset + items.length;
    return { items, total: attempts.length, ...(next < attempts.length && { nextCursor: String(next) }) };
  }

  /** Drops the oldest beyond the limit, but none that is still being made. */
  async enforceHistoryLimit(limit: number): Promise<void> {
    const surplus = this.#history.attempts.length - limit;
    if (surplus <= 0) return;
    // Cut to the surplus first and filtered after, so an unfinished attempt uses up a place and no
    // younger one is dropped instead. More than the limit may remain for a while.
    const oldest = this.#history.attempts
      .toSorted((one, other) => one.createdAt - other.createdAt)
      .slice(0, surplus)
      .filter(isSettled);
    await this.#remove(oldest.map(({ id }) => id));
  }

  async deleteAttempt(id: string): Promise<void> {
    // Takes in the other instances' attempts first, so that one of theirs can be deleted here too.
    await this.#history.refresh();
    if (!(await this.#remove([id]))) throw new Error(NOT_FOUND);
  }

  /** Leaves what is being spoken or written down. */
  async deleteAllAttempts(): Promise<void> {
    // Brings the stages up to date, so that a dictation in progress elsewhere is spared as well.
    await this.#history.refresh();
    await this.#remove(this.#history.attempts.filter(isSettled).map(({ id }) => id));
  }

  /** Where an attempt's recording lies. People also remove recordings by themselves to win space. */
  async getAudioPath(id: string): Promise<string> {
    const attempt = this.#history.find(id);
    const path = attempt?.audioAvailable && attempt.audioId ? this.#recordingOf(attempt) : undefined;
    if (path === undefined || !(await pathIsAccessible(path))) throw new Error(NO_AUDIO);
    return path;
  }

  /**
   * Without an audio id this is the folder itself, so callers look at the attempt's audio fields
   * first.
   */
  #recordingOf({ audioId = '' }: Pick<SpeechAttempt, 'audioId'>): string {
    return join(this.#recordings, audioId);
  }

  async readPlaybackAudio(id: string): Promise<SpeechRecording> {
    const recording = await this.getAudioPath(id);
    const { path, mimeType, extension } = await this.#playback.resolve(
      recording,
      this.#history.find(id)?.audioId ?? '',
    );
    return { bytes: await readFile(path), mimeType, extension };
  }

  /** Whoever warms a microphone asks first: a second user of it disturbs the recording. */
  async anotherInstanceIsRecording(): Promise<boolean> {
    // A folder that cannot be read counts as one without recordings.
    const names = await readdir(this.stagingDirectory).catch(() => []);
    for (const name of names.filter(isCaptureStagingFile)) {
      const owner = await readCaptureOwner(this.stagingFile(name));
      if (owner && (await isCaptureOwnerAlive(owner))) return true;
    }
    return false;
  }

  /**
   * Settles the open captures one by one; a failure with one is logged and does not keep the
   * others from being settled. #close deletes the current key during the loop, which a Map allows.
   */
  async dispose(): Promise<void> {
    this.#playback.dispose();
    for (const sessionId of this.#sessions.keys()) {
      try {
        const session = await this.#close(sessionId, false);
        await this.#settleInterrupted(session, 'cancelled', 'Recording stopped because the application shut down.');
      } catch (error) {
        Logger.error('A recording could not be settled at the end; the next start does it', error);
      }
    }
    await this.#history.settled();
  }

  async #begin(
    scope: SpeechScope,
    mimeType: string,
    byPage: boolean,
  ): Promise<{ sessionId: string; attempt: SpeechAttempt; stagingPath: string }> {
    const attempt = { ...newAttempt(scope, 'recording'), mimeType };
    const sessionId = randomUUID();
    // The name carries the attempt's id, from which recovery finds the attempt again after a
    // crash.
    const stagingPath = this.stagingFile(`${attempt.id}.${sessionId}.part`);
    // Before the file itself: no other instance must find it without an owner.
    await claimCaptureOwner(stagingPath);
    let handle: FileHandle;
    try {
      // 'wx' fails if the file already exists, so no recording is ever opened over another.
      handle = await open(stagingPath, 'wx', 0o600);
    } catch (error) {
      // Otherwise the mark would stay behind without a recording.
      await releaseCaptureOwner(stagingPath);
      throw error;
    }
    // The empty file is made for a native recording too, so that other instances can see it, but
    // the recorder opens it by path and needs no handle from here.
    if (!byPage) await handle.close();
    this.#sessions.set(sessionId, {
      attemptId: attempt.id,
      stagingPath,
      ...(byPage && { handle }),
      byteSize: 0,
      lastDiskCheckBytes: 0,
    });
    await this.#add(attempt);
    return { sessionId, attempt: structuredClone(attempt), stagingPath };
  }

  async #add(attempt: SpeechAttempt): Promise<void> {
    await this.#history.add(attempt);
    // The limit is asked for after each addition, so a changed setting takes effect with the next
    // dictation.
    await this.enforceHistoryLimit(await this.#historyLimit());
  }

  /** What was sent before is written first. */
  #close(sessionId: string, mustFlush: boolean): Promise<CaptureSession> {
    return this.#appends.run(sessionId, async () => {
      const session = this.#sessions.get(sessionId);
      if (!session) throw new Error(STALE_SESSION);
      // Removed before the first wait, so that a later append or a second close fails as stale.
      this.#sessions.delete(sessionId);
      if (mustFlush)
        await session.handle
          ?.sync()
          // What the disk did take is still a recording.
          .catch((error: unknown) => Logger.error('The end of a recording may be missing', error));
      await session.handle?.close().catch(() => undefined);
      // The handle is closed by now but still set; callers read from its presence that byteSize
      // was counted here and need not be taken from the file.
      return session;
    });
  }

  /**
   * The shared end of captures that did not finish: a failure, a shutdown, or a recording
   * recovered at the start. It keeps any audio there is and marks the attempt as failed.
   */
  async #settleInterrupted(
    { attemptId, stagingPath, handle, byteSize }: Omit<CaptureSession, 'lastDiskCheckBytes'>,
    code: SpeechErrorCode,
    message: string,
  ): Promise<SpeechAttempt> {
    await this.#requireAttempt({ attemptId, stagingPath });
    const size = handle ? byteSize : await sizeOf(stagingPath);
    const audioId = size > 0 ? await this.#store(stagingPath) : undefined;
    // An empty file is no recording, so it is deleted instead of stored.
    if (size === 0) await rm(stagingPath, { force: true });
    await releaseCaptureOwner(stagingPath);
    return this.updateAttempt(attemptId, (attempt) => {
      attempt.stage = 'failed';
      attempt.byteSize = size;
      if (audioId !== undefined) Object.assign(attempt, { audioId, audioAvailable: true });
      // A cancelled recording can be retried only if there is audio to go on with; any other code
      // stays retryable.
      const retryable = code !== 'cancelled' || attempt.audioAvailable;
      attempt.errors.push({ stage: 'recording', occurredAt: Date.now(), error: { code, message, retryable } });
    });
  }

  /** Nothing stays of the sound of a dictation that was deleted meanwhile. */
  async #requireAttempt({ attemptId, stagingPath }: Pick<CaptureSession, 'attemptId' | 'stagingPath'>): Promise<void> {
    // The usual case: the attempt still exists and the caller goes on.
    if (this.#history.find(attemptId)) return;
    await rm(stagingPath, { force: true });
    await releaseCaptureOwner(stagingPath);
    throw new Error(NOT_FOUND);
  }

  /** The id of the stored recording; undefined when the staged file is gone. */
  async #store(stagingPath: string): Promise<string | undefined> {
    const audioId = randomUUID();
    try {
      await rename(stagingPath, join(this.#recordings, audioId));
      return audioId;
    } catch (error) {
      // Only a missing staged file is an expected outcome; any other failure goes to the caller.
      if (errorCode(error) !== 'ENOENT') throw error;
      return undefined;
    }
  }

  /** Another instance may have taken this one for dead and stored its recording. */
  async #storedElsewhere(attemptId: string): Promise<string | undefined> {
    // Reads the file without merging it into memory. A history that cannot be read counts as no
    // answer, and the caller then reports the missing audio.
    const stored = await this.#history.readStored().catch(() => undefined);
    const { audioId, audioAvailable } = stored?.attempts.find(({ id }) => id === attemptId) ?? {};
    if (!audioId || !audioAvailable) return undefined;
    return (await pathIsAccessible(join(this.#recordings, audioId))) ? audioId : undefined;
  }

  /** Answers whether there was any; the audio goes once the history no longer names it. */
  async #remove(ids: readonly string[]): Promise<boolean> {
    // If the app dies between the two steps, a file without an attempt is left, not an attempt
    // that promises missing audio.
    const removed = await this.#history.remove(new Set(ids));
    for (const { audioId } of removed) {
      if (!audioId) continue;
      const recording = join(this.#recordings, audioId);
      // An engine that was killed leaves the copy that it listened to.
      for (const path of [recording, decodedPathOf(recording), join(this.#root, 'playback', `${audioId}.wav`)])
        await rm(path, { force: true });
    }
    return removed.length > 0;
  }

  /**
   * Works in two passes over one listing: first the staged recordings, then owner marks and
   * segments whose staged file was not there.
   */
  async #recoverAbandonedCaptures(): Promise<void> {
    const entries = await readdir(this.stagingDirectory, { withFileTypes: true });
    const names = entries.filter((entry) => entry.isFile()).map(({ name }) => name);
    for (const name of names.filter(isCaptureStagingFile)) await this.#recover(name, names);
    for (const name of names) {
      const staging = name.endsWith(CAPTURE_OWNER_SUFFIX)
        ? name.slice(0, -CAPTURE_OWNER_SUFFIX.length)
        : captureSegmentOf(name)?.staging;
      // `names` is from before the first pass, so whatever belongs to a listed recording is
      // skipped here: #recover has dealt with it or left it to its living owner.
      if (staging === undefined || !isCaptureStagingFile(staging) || names.includes(staging)) continue;
      // A mark without its file may belong to an instance that is just between claiming and
      // creating it, so it goes only when no living owner stands behind it.
      const owner = await readCaptureOwner(this.stagingFile(staging));
      if (!owner || !(await isCaptureOwnerAlive(owner))) await rm(this.stagingFile(name), { force: true });
    }
  }

  /** Another instance that still transcribes one says so with its outcome. */
  async #settleInterruptedTranscriptions(): Promise<void> {
    for (const { id } of this.#history.attempts.filter(({ stage }) => stage === 'transcribing'))
      await this.updateAttempt(id, (attempt) => {
        attempt.stage = 'failed';
        const message = 'The transcription was interrupted. The recording is kept.';
        // Transcribing again needs the recording, so without audio the error is final.
        const error = { code: 'cancelled', message, retryable: attempt.audioAvailable } as const;
        attempt.errors.push({ stage: 'transcribing', occurredAt: Date.now(), error });
      });
  }

  async #recover(name: string, names: readonly string[]): Promise<void> {
    const stagingPath = this.stagingFile(name);
    const owner = await readCaptureOwner(stagingPath);
    if (owner && (await isCaptureOwnerAlive(owner))) {
      Logger.dev('Speech capture is owned by another live instance; leaving it alone', { pid: owner.pid });
      return;
    }
    const attemptId = captureStagingAttemptId(name) ?? '';
    // Sorted by number and not by name, because as text segment 10 would come before segment 2 and
    // the speech would be out of order.
    const segments = names
      .flatMap((each) => captureSegmentOf(each) ?? [])
      .filter(({ staging }) => staging === name)
      .toSorted((one, other) => one.number - other.number)
      .map(({ number }) => `${stagingPath}.${number}`);
    // The attempt is gone or has already moved past recording, so the staged audio and its
    // segments are leftovers.
    if (this.#history.find(attemptId)?.stage !== 'recording') {
      for (const path of [stagingPath, ...segments]) await rm(path, { force: true });
      await releaseCaptureOwner(stagingPath);
      return;
    }
    // The staged file leads and the segments follow in their order. This must come before the size
    // is taken, as the size decides whether there is anything to keep.
    await mergeCaptureSegments([stagingPath, ...segments]);
    const byteSize = await sizeOf(stagingPath);
    const message = 'Recording was interrupted by the previous application shutdown.';
    await this.#settleInterrupted({ attemptId, stagingPath, byteSize }, 'cancelled', message);
  }
}

/** Neither being spoken nor written down, by any instance. */
function isSettled({ stage }: SpeechAttempt): boolean {
  // 'stopping' counts as settled, so a finished recording that awaits its transcription can be
  // dropped.
  return stage !== 'recording' && stage !== 'transcribing';
}

/**
 * Only builds the object; #add puts it into the history. Both times start equal, and each later
 * change raises updatedAt, by which the newest copy wins in a merge.
 */
function newAttempt(scope: SpeechScope, stage: SpeechAttempt['stage']): SpeechAttempt {
  const createdAt = Date.now();
  return {
    id: randomUUID(),
    createdAt,
    updatedAt: createdAt,
    stage,
    scope,
    audioAvailable: false,
    byteSize: 0,
    retries: [],
    errors: [],
  };
}

/**
 * Milliseconds of sound, by the recorder's own frame count if it gave one, else by the file's size
 * less its header. A file shorter than the header gives 0; half as many frames as the sample rate
 * give 500.
 */
function capturedMs({ framesWritten }: NativeCaptureReport, byteSize: number): number {
  const audioBytes = Math.max(0, byteSize - CAF_HEADER_BYTES);
  const frames = framesWritten ?? Math.floor(audioBytes / SAMPLE_BYTES);
  return Math.round((frames / CAPTURE_SAMPLE_RATE) * 1000);
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    // A missing file counts as empty, so an interrupted capture without one can still be settled
    // as failed.
    if (isMissing(error)) return 0;
    throw error;
  }
}

async function freeSpace(folder: string): Promise<number> {
  // Blocks open to ordinary users times the block size: 20,000 blocks of 4,096 bytes are
  // 81,920,000 bytes, above the minimum of 67,108,864.
  const { bavail, bsize } = await statfs(folder);
  return bavail * bsize;
}
