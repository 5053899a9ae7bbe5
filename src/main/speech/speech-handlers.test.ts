/*
 * Drives the speech channels from end to end: a page of a fake shell invokes them, and a real
 * service works in a temporary folder. Each test opens a page of its own, so no history or
 * confirmation is carried from one to the next. The tests cover what happens to a recording when
 * its page goes, confirmations and export, and the refusal of bad arguments.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SpeechAttempt, SpeechCaptureStart, SpeechHistoryPage, SpeechResult } from '../../lib/types/speech.ts';
import { FakeShell } from '../../shell/fake.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { SpeechEngines } from './speech-backend.ts';
import { registerSpeechIpc } from './speech-handlers.ts';
import { SpeechService } from './speech-service.ts';
import { speechOptions } from './test-speech.ts';

/**
 * Builds the whole chain for one test and gives back the page's side of it. The service must be
 * initialized before the channels are registered and used.
 */
async function openPage() {
  const folder = await mkdtemp(join(tmpdir(), 'speech-handlers-'));
  const shell = new FakeShell();
  await shell.app.start();
  const service = new SpeechService(speechOptions(folder));
  await service.initialize();
  // The service is disposed first, so that it no longer works in the folder when that is removed.
  onTestFinished(async () => {
    await service.dispose();
    await rm(folder, { recursive: true, force: true });
  });
  registerSpeechIpc({
    ipc: new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }),
    shell,
    service,
    engines: {} as SpeechEngines,
    // Sharing is off for every test here, which the last row of the refusal table relies on.
    mayShareRecordings: async () => false,
  });
  const { contents } = shell.windows.create({ url: 'file:///index.html', width: 800, height: 600 });
  await sleep(0);
  // Channels answer with a result object even on failure. Throwing `code: message` here lets tests
  // use `rejects` and match both parts in one string.
  const invoke = async <Value>(channel: string, ...args: unknown[]): Promise<Value> => {
    const result = (await contents.page.invoke(channel, ...args)) as SpeechResult<Value>;
    if (!result.ok) throw new Error(`${result.error.code}: ${result.error.message}`);
    return result.value;
  };
  const record = async (): Promise<SpeechCaptureStart> => {
    // The extra key shows that a scope is rebuilt from known keys: it does no harm to the call.
    const start = await invoke<SpeechCaptureStart>('speech:beginCapture', { kind: 'inbox', extra: 1 }, 'audio/webm');
    // Four bytes are the whole recording, which is why the exported copy is expected to have
    // length 4.
    await invoke('speech:appendCapture', start.sessionId, Uint8Array.of(0x1a, 0x45, 0xdf, 0xa3));
    return start;
  };
  return { shell, contents, invoke, record, folder };
}

test('a recording ends with the page that makes it, and stays', async () => {
  const { contents, invoke, record } = await openPage();
  await record();
  contents.reload();
  // The handler starts the abandoning without waiting for it, so the outcome has to be polled.
  await vi.waitFor(async () => {
    const { items } = await invoke<SpeechHistoryPage>('speech:getHistory');
    expect(items).toMatchObject([{ stage: 'failed', audioAvailable: true, scope: { kind: 'inbox' } }]);
  });
  // Recording again on the same page object shows that a reload doesn't block later captures.
  const { sessionId } = await record();
  expect(await invoke<SpeechAttempt>('speech:finishCapture', sessionId, 100)).toMatchObject({ stage: 'stopping' });
});

test('each deletion takes a confirmation of its own, and a copy is saved where the user says', async () => {
  const { shell, invoke, record, folder } = await openPage();
  const { sessionId, attemptId } = await record();
  await invoke('speech:finishCapture', sessionId, 100);
  const path = join(folder, 'copy.webm');
  // Answers for two dialogs in turn: the first is dismissed, so the export gives `null`, and the
  // second names the path.
  shell.dialogAnswers.push(null, path);
  expect(await invoke('speech:exportRecording', attemptId)).toBeNull();
  expect(await invoke('speech:exportRecording', attemptId)).toBe(path);
  expect(await readFile(path)).toHaveLength(4);

  const refused = 'Destructive confirmation is stale or invalid.';
  // A token for the right action but another target must not delete this attempt.
  const other = await invoke<string>('speech:requestConfirmation', 'history-item', 'another');
  await expect(invoke('speech:deleteHistory', attemptId, other)).rejects.toThrow(refused);
  const token = await invoke<string>('speech:requestConfirmation', 'history-item', attemptId);
  await invoke('speech:deleteHistory', attemptId, token);
  // The token was used up by the deletion just above, so the same call now fails.
  await expect(invoke('speech:deleteHistory', attemptId, token)).rejects.toThrow(refused);
  // Deleting everything has a fixed target, `all`, in place of an attempt id.
  const all = await invoke<string>('speech:requestConfirmation', 'all-history', 'all');
  await invoke('speech:deleteAllHistory', all);
  expect(await invoke('speech:getHistory')).toEqual({ items: [], total: 0 });
});

// `toThrow` with a string looks for a part of the message, so a row may leave out the error code.
// `abc` is a well-formed id that names nothing: these rows fail in the checks or at the setting,
// before an attempt is looked for.
test.each<[channel: string, args: unknown[], message: string]>([
  ['speech:markAttemptFailure', ['.id', 'x'], 'invalid-request: Attempt id is invalid.'],
  ['speech:beginCapture', [{ kind: 'project' }, 'audio/webm'], 'invalid-request: Project id is invalid.'],
  ['speech:transcribe', ['abc', 'cuda', 'abc', 'auto'], 'invalid-request: Speech runtime is invalid.'],
  [
    'speech:transcribe',
    ['abc', 'gguf', 'abc', 'auto', { kind: 'remote', selection: 'fixed' }],
    'invalid-request: A fixed remote cleanup model is required.',
  ],
  ['speech:transcribe', ['abc', 'gguf', 'abc', 'auto', { kind: 'local', flags: {} }], 'Cleanup flags are invalid.'],
  [
    'speech:observeCorrection',
    [{ insertedText: 'a', sentText: '', scope: { kind: 'inbox' }, sentAt: 1 }],
    'invalid-request: Sent text is invalid.',
  ],
  ['speech:downloadArtifact', ['abc', 'again'], 'invalid-request: Download mode is invalid.'],
  ['speech:transcribeAudioToLlm', ['abc', { kind: 'inbox' }, 'auto'], 'is switched off in Settings.'],
])('%s refuses %j', async (channel, args, message) => {
  const { invoke } = await openPage();
  await expect(invoke(channel, ...args)).rejects.toThrow(message);
});
