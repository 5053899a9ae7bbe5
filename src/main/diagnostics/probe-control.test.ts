/*
 * Runs the probe control against a temporary folder and a stub host, with real files and a real
 * watcher. The first test writes request files, waits for the answer files, and compares both the
 * answers and the calls that the stub recorded in done. The second feeds ids straight to
 * parseRequest. The watcher works in its own time, so answers are read only once their file
 * exists.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { installProbeControl, parseRequest, type ProbeControlHost } from './probe-control.ts';

it('answers requests that lie in its folder, each once, and leaves those for other processes', async () => {
  const configRoot = mkdtempSync(join(tmpdir(), 'reroruv-probe-'));
  const done: unknown[] = [];
  const host: ProbeControlHost = {
    configRoot,
    // Only thread t exists, so a send to another id meets the error for missing settings.
    getThread: async (_project, id) => (id === 't' ? ({ settings: { modelId: 'm' } } as Thread) : undefined),
    sendPrompt: async (...args) => void done.push(args),
    permissionCards: () => [{ requestId: 'card', permission: 'bash', risk: 'high', reason: 'it writes' }],
    questionCards: () => [{ requestId: 'ask', questions: [{ prompt: 'Which?' }] }],
    allowOnce: async (...args) => void done.push(args),
    answerQuestion: async (...args) => void done.push(args),
    moveSessionToNewHost: async () => ({ moved: true }),
    transferToThisInstance: async () => ({ status: 'moved' }),
    readHosts: () => ({ pids: [7], sessions: [{ sessionId: 's', hostPid: 7 }] }),
  };
  // Without the variable nothing is installed, and the folder is not even created.
  expect([installProbeControl(host, {}), existsSync(join(configRoot, 'probe-control'))]).toEqual([null, false]);
  const control = installProbeControl(host, { RERORUV_PROBE_CONTROL: '1' });
  const folder = join(configRoot, 'probe-control');
  // The id comes from the file name: 1.json gives id 1, and so the answer response-1.json. Fields
  // of the request override the defaults, as threadId does in 2.json.
  const ask = (name: string, request: object) =>
    writeFileSync(
      join(folder, name),
      JSON.stringify({ id: name.slice(0, -5), projectId: 'p', threadId: 't', ...request }),
    );
  const answer = async (id: string) => {
    const path = join(folder, `response-${id}.json`);
    await vi.waitUntil(() => existsSync(path));
    return JSON.parse(readFileSync(path, 'utf8'));
  };
  try {
    ask('1.json', { action: 'send', text: 'Hello' });
    expect(await answer('1')).toEqual({ id: '1', action: 'send', ok: true });
    ask('2.json', { action: 'send', text: 'Hello', threadId: 'gone' });
    expect(await answer('2')).toMatchObject({ ok: false, error: 'The thread has no settings to send with.' });
    ask('3.json', { action: 'answer', requestId: 'card', answers: [['no']] });
    // The string among the answers is dropped in parsing, so the stub gets only [['a']].
    ask('4.json', { action: 'answer', requestId: 'ask', answers: [['a'], 'junk'] });
    ask('5.json', { action: 'cards' });
    expect((await answer('5')).result).toEqual([
      { kind: 'permission', requestId: 'card', permission: 'bash', risk: 'high', reason: 'it writes' },
      { kind: 'question', requestId: 'ask', questions: [{ prompt: 'Which?', options: [] }] },
    ]);
    // Their calls must have reached done before it is compared.
    await Promise.all([answer('3'), answer('4')]);
    for (const action of ['hosts', 'move', 'transfer']) ask(`${action}.json`, { action });
    expect(await Promise.all(['hosts', 'move', 'transfer'].map(answer))).toMatchObject([
      { ok: true, result: { pids: [7], sessions: [{ sessionId: 's', hostPid: 7 }] } },
      { ok: true, result: { moved: true } },
      { ok: true, result: { status: 'moved' } },
    ]);
    // Requests of one moment are answered in any order.
    expect(new Set(done)).toEqual(
      new Set([
        ['p', 't', { modelId: 'm' }, 'Hello'],
        ['p', 'card'],
        ['p', 't', 'ask', [['a']]],
      ]),
    );
    // A request for another process stays where it is, while the cut-off JSON below is claimed and
    // removed without an answer.
    ask('other.json', { action: 'cards', targetPid: process.pid + 1 });
    writeFileSync(join(folder, 'junk.json'), '{"id":');
    await expect
      .poll(() => readdirSync(folder).filter((name) => !name.startsWith('response-')))
      .toEqual(['other.json']);
  } finally {
    control?.stop();
    rmSync(configRoot, { recursive: true });
  }
});

// The empty id already fails the check for text; the others fail the pattern for ids.
it.each(['../../x', 'a/b', '.hidden', ''])('refuses the id "%s", which would name another file', (id) => {
  expect(parseRequest(JSON.stringify({ id, action: 'cards', projectId: 'p', threadId: 't' }))).toBeNull();
});
