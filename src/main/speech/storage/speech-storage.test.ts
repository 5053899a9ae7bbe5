/*
 * Runs SpeechStorage against a real temporary folder, made before each test and deleted after it.
 * Several storages opened on that one folder play several running instances, and a spawned process
 * that gets SIGKILL plays a crash. The checks look at what the methods answer and also at the
 * files left in the staging and recordings folders. Free space and the history limit come in
 * through the constructor's options, so no test needs a full disk.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { decodedPathOf } from '../engine/decode-to-wav.ts';
import { SpeechStorage } from './speech-storage.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'speech-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

async function opened(options?: ConstructorParameters<typeof SpeechStorage>[1]): Promise<SpeechStorage> {
  const storage = new SpeechStorage(folder, options);
  await storage.initialize();
  return storage;
}
const scope = { kind: 'inbox' } as const;
/**
 * 64 bytes in all, the last 60 counting from 0 to 59, so a lost or displaced byte shows in a
 * comparison.
 */
const webm = Uint8Array.of(0x1a, 0x45, 0xdf, 0xa3, ...Array.from({ length: 60 }, (_, index) => index));

/** Records in a process of its own, which is killed while it does. It would end by itself if its open file could be collected. */
async function recordAndDie(bytes: Uint8Array): Promise<void> {
  // JSON.stringify turns both paths into valid string literals, whatever characters they hold.
  // With no bytes the append is left out, because appendCapture refuses an empty chunk.
  const program = `
    import { SpeechStorage } from ${JSON.stringify(join(import.meta.dirname, 'speech-storage.ts'))};
    const storage = new SpeechStorage(${JSON.stringify(folder)});
    await storage.initialize();
    const { sessionId } = await storage.beginCapture({ kind: 'inbox' }, 'audio/webm');
    ${bytes.length > 0 ? `await storage.appendCapture(sessionId, Uint8Array.of(${bytes.join()}));` : ''}
    console.log('recording');
    setInterval(() => storage, 1000);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The child prints only after its append has resolved, so by now the bytes are in the staged
  // file.
  await once(child.stdout, 'data');
  // While it lives, nobody touches its recording, and nobody else warms the microphone.
  const sibling = await opened();
  expect(await sibling.anotherInstanceIsRecording()).toBe(true);
  expect((await sibling.listHistory()).items[0]).toMatchObject({ stage: 'recording' });
  // SIGKILL leaves no time for dispose, so the staged file stays behind. The wait for the exit
  // matters: a storage opened earlier could still find the owner alive and leave the recording
  // alone.
  child.kill('SIGKILL');
  await once(child, 'exit');
}

test('a recording survives the death of the app', async () => {
  await recordAndDie(webm);
  const storage = await opened();
  const [attempt] = (await storage.listHistory()).items;
  // Opening the storage has already recovered the file. A cancelled recording is retryable here
  // because its audio was kept.
  expect(attempt).toMatchObject({ stage: 'failed', audioAvailable: true, byteSize: webm.length });
  expect(attempt?.errors[0]?.error).toMatchObject({ code: 'cancelled', retryable: true });
  expect(await storage.readPlaybackAudio(attempt!.id)).toEqual({
    bytes: Buffer.from(webm),
    mimeType: 'audio/webm',
    extension: '.webm',
  });
  expect(await readdir(join(folder, 'staging'))).toEqual([]);

  // Nothing was appended this time, so the staged file has size 0: it is deleted instead of
  // stored, and there is nothing to retry. The list is newest first, which puts this attempt ahead
  // of the earlier one.
  await recordAndDie(new Uint8Array());
  const [empty] = (await (await opened()).listHistory()).items;
  expect(empty).toMatchObject({ stage: 'failed', audioAvailable: false });
  expect(empty?.errors[0]?.error.retryable).toBe(false);
});

test('a recording arrives in pieces, in their order, and stops before the disk is full', async () => {
  const freeBytes = vi.fn(async () => 64 * 1024 * 1024);
  const storage = await opened({ freeBytes });
  const { sessionId, attempt } = await storage.beginCapture(scope, 'audio/webm');
  const largest = new Uint8Array(524_288).fill(1);
  for (const wrong of [new Uint8Array(), new Uint8Array(524_289)])
    await expect(storage.appendCapture(sessionId, wrong)).rejects.toThrow(
      new RangeError('Audio chunks must contain 1-524288 bytes.'),
    );
  // Sixteen chunks make 8,388,608 bytes, exactly the distance between two disk checks. Before the
  // sixteenth only 7,864,320 were written, so free space is first asked for by the append after
  // these.
  await Promise.all(Array.from({ length: 16 }, () => storage.appendCapture(sessionId, largest)));
  expect(freeBytes).not.toHaveBeenCalled();
  const last = storage.appendCapture(sessionId, webm);
  // Called without waiting for the append before it; both go through the session's queue, so the
  // last bytes still count. The duration 1200.4 is rounded to 1200.
  const finished = storage.finalizeCapture(sessionId, 1200.4);
  expect(await last).toBe(16 * 524_288 + webm.length);
  expect(await finished).toMatchObject({ stage: 'stopping', durationMs: 1200, byteSize: 16 * 524_288 + webm.length });
  expect((await readFile(await storage.getAudioPath(attempt.id))).subarray(-webm.length)).toEqual(Buffer.from(webm));
  await expect(storage.appendCapture(sessionId, webm)).rejects.toThrow('Capture session is stale or unknown.');

  const full = await storage.beginCapture(scope, 'audio/webm');
  for (let count = 0; count < 16; count++) await storage.appendCapture(full.sessionId, largest);
  // One byte below the minimum. The refused chunk is not written, yet the 8 MiB before it remain a
  // recording.
  freeBytes.mockResolvedValue(64 * 1024 * 1024 - 1);
  await expect(storage.appendCapture(full.sessionId, webm)).rejects.toThrow('Insufficient disk space');
  expect(await storage.failCapture(full.sessionId, 'The disk is full.')).toMatchObject({
    stage: 'failed',
    audioAvailable: true,
  });
});

test('instances that share a folder keep each other’s dictations, and what one deletes stays deleted', async () => {
  const [one, other] = [await opened(), await opened()];
  const first = await one.recordPermissionFailure(scope, 'No microphone.');
  const second = await other.recordPermissionFailure(scope, 'No microphone.');
  // `void` makes the callback answer undefined, as only false would cancel the change.
  await one.updateAttempt(first.id, (attempt) => void (attempt.finalTranscript = 'Hello'));
  expect((await other.listHistory()).items.map(({ id }) => id).toSorted()).toEqual([first.id, second.id].toSorted());
  expect(other.getAttempt(first.id)?.finalTranscript).toBe('Hello');
  await other.deleteAttempt(first.id);
  // This instance still holds the deleted attempt in memory. Its save first merges the file, whose
  // removed ids drop that copy, so two attempts remain: the second and this new one.
  await one.recordPermissionFailure(scope, 'No microphone.');
  expect((await other.listHistory()).total).toBe(2);
  expect(other.getAttempt(first.id)).toBeUndefined();
});

test('the oldest go beyond the user’s limit, with their sound', async () => {
  const storage = await opened({ historyLimit: () => 2 });
  const ids: string[] = [];
  for (let count = 0; count < 3; count++) {
    const { sessionId, attempt } = await storage.beginCapture(scope, 'audio/webm');
    await storage.appendCapture(sessionId, webm);
    await storage.finalizeCapture(sessionId, 10);
    // As an engine leaves it that was killed while it listened.
    await writeFile(decodedPathOf(await storage.getAudioPath(attempt.id)), webm);
    ids.push(attempt.id);
    // Age is judged by createdAt in milliseconds; the pause keeps two attempts from sharing one.
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  // Two attempts are left, each with its recording and a decoded copy. The first went with both
  // its files when the third began.
  expect(await readdir(join(folder, 'recordings'))).toHaveLength(4);
  const page = await storage.listHistory(undefined, 1);
  expect(page).toMatchObject({ total: 2, nextCursor: '1', items: [{ id: ids[2] }] });
  expect(await storage.listHistory(page.nextCursor, 1)).toEqual({ total: 2, items: [storage.getAttempt(ids[1]!)] });
  await expect(storage.listHistory('x')).rejects.toThrow('Invalid history cursor.');
  // One that is written down anew stays.
  await storage.updateAttempt(ids[1]!, (attempt) => void (attempt.stage = 'transcribing'));
  // This makes three attempts with a limit of two. The surplus of one falls on the oldest, which
  // is transcribing and therefore spared, and no younger one goes in its place.
  await storage.recordPermissionFailure(scope, 'No microphone.');
  expect(storage.getAttempt(ids[1]!)).toBeDefined();
});

test('a deleted dictation leaves no sound, even while it is recorded, but goes with no others', async () => {
  const storage = await opened();
  const { sessionId, attempt } = await storage.beginCapture(scope, 'audio/webm');
  await storage.appendCapture(sessionId, webm);
  // A failed attempt is settled, so deleting all takes this one and spares the one still
  // recording.
  await storage.recordPermissionFailure(scope, 'No microphone.');
  await storage.deleteAllAttempts();
  expect((await storage.listHistory()).items.map(({ id }) => id)).toEqual([attempt.id]);
  await storage.deleteAttempt(attempt.id);
  // Deletion leaves the open session in memory. Finalizing closes it, finds its attempt gone, and
  // clears away the staged file and its owner mark.
  await expect(storage.finalizeCapture(sessionId, 10)).rejects.toThrow('not found');
  expect([...(await readdir(join(folder, 'staging'))), ...(await readdir(join(folder, 'recordings')))]).toEqual([]);
});

test('a damaged history stops speech and is not written over', async () => {
  // Cut off in the middle, so parsing fails. Opening must reject before anything is saved, which
  // the unchanged text proves.
  await writeFile(join(folder, 'history.json'), '{"attempts":');
  await expect(opened()).rejects.toThrow('Corrupt JSON file');
  expect(await readFile(join(folder, 'history.json'), 'utf8')).toBe('{"attempts":');
});
