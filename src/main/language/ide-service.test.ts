/*
 * Runs IdeService against a real worker thread whose small script comes from a data URL, then the
 * handler that serve registers, then validateIdeRequest. The script echoes action and path, and a
 * request's payload makes it exit, report a process or report progress, so the tests steer the
 * thread through ordinary requests. Each service test builds its own service, because stop ends
 * one for good.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { IdeAction, IdeRequest } from '../../lib/types/ide.ts';
import { validateIdeRequest } from '../ipc/validation/ide-request.ts';
import { IdeService } from './ide-service.ts';
import { serve } from './start-language.ts';

/** Answers with what it was asked; a server's process, progress and a crash are its payload's wish. */
const STAND_IN = `import { parentPort } from 'node:worker_threads';
parentPort.on('message', ({ id, request }) => {
  if (id === undefined) return;
  const { payload, action, path } = request;
  if (payload === 'crash') process.exit();
  if (payload?.pid) parentPort.postMessage({ serverPid: payload.pid, add: true });
  if (payload?.token) parentPort.postMessage({ progress: payload });
  parentPort.postMessage(path === 'bad' ? { id, error: 'No such document', idle: false } : { id, result: action + ' ' + path, idle: false });
});`;

const makeService = (): IdeService =>
  new IdeService({
    script: new URL(`data:text/javascript,${encodeURIComponent(STAND_IN)}`),
    toolFolder: join(tmpdir(), 'no-tools'),
    // With no packages for any command, an install is refused before npm would be run.
    packagesFor: () => undefined,
    environment: async () => ({}),
    defaultServers: [],
    onServerStarted: () => undefined,
  });
const ask = (action: IdeAction, path = 'a.ts', payload?: unknown): IdeRequest => ({
  owner: 'editor',
  action,
  path,
  caseSensitive: false,
  ...(payload !== undefined && { payload }),
});

test('requests are answered each for itself, and a lost thread fails only who waited', async () => {
  const ide = makeService();
  const answers = await Promise.allSettled([
    ide.request('/p', ask('hover')),
    ide.request('/p', ask('hover', 'bad')),
    ide.request('/p', ask('sync', 'b.ts')),
  ]);
  // The second request rejects with an Error, which String turns into 'Error: No such document';
  // its neighbours still resolve.
  expect(answers.map((answer) => (answer.status === 'fulfilled' ? answer.value : String(answer.reason)))).toEqual([
    'hover a.ts',
    'Error: No such document',
    'sync b.ts',
  ]);
  // Held by the sync of b.ts alone, since a hover does not register its owner.
  expect(ide.hasOpenDocuments).toBe(true);
  // In a worker, process.exit ends only the thread. Its exit event rejects whatever is pending and
  // forgets the document owners.
  await expect(ide.request('/p', ask('hover', 'a.ts', 'crash'))).rejects.toThrow(
    'The language servers have stopped. Try again.',
  );
  expect(ide.hasOpenDocuments).toBe(false);
  // The lost worker was cleared, so this request starts a new one.
  expect(await ide.request('/p', ask('hover'))).toBe('hover a.ts');
  await expect(ide.request('', ask('install', ''))).rejects.toThrow('cannot be installed by the app');
  await ide.stop();
  await expect(ide.request('/p', ask('hover'))).rejects.toThrow('IDE Mode has ended with the app');
});

test('windows hear of progress while they live, and servers end with the app', async () => {
  const ide = makeService();
  const makeWindow = () => ({
    isDestroyed: vi.fn(() => false),
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
    send: vi.fn(),
  });
  const [open, closed] = [makeWindow(), makeWindow()];
  ide.attachRenderer(open);
  ide.attachRenderer(closed);
  // Destroyed after the last attachRenderer, which would otherwise sweep it out, so it is still in
  // the set when progress is published.
  closed.isDestroyed.mockReturnValue(true);
  const progress = { serverId: 's', name: 'S', root: '/p', token: 't', kind: 'begin' };
  // The script posts progress before its answer, so the windows have been served once this
  // resolves.
  await ide.request('/p', ask('hover', 'a.ts', progress));
  expect(open.send).toHaveBeenCalledWith('projectFiles:ideProgress', progress);
  expect(closed.send).not.toHaveBeenCalled();

  // Detached makes the child lead a process group of its own, which can then be signalled by its
  // pid.
  const server = spawn('sleep', ['60'], { detached: true });
  // Listens before stop, or the exit could pass unheard.
  const ended = once(server, 'exit');
  await ide.request('/p', ask('hover', 'a.ts', { pid: server.pid }));
  await ide.stop();
  // A process ended by a signal has no exit code, hence null.
  expect(await ended).toEqual([null, 'SIGTERM']);
});

test('a request that is overtaken by the close of its editor starts nothing', async () => {
  const request = vi.fn(async () => ({}));
  // Stays pending until the close has gone through, which keeps the sync waiting for its root.
  const root = Promise.withResolvers<string>();
  let handle: (...args: unknown[]) => unknown = () => undefined;
  serve(
    {
      ipc: { handle: (_channel, handler) => void (handle = handler as typeof handle) },
      storage: { getConfig: async () => ({ ideLanguageServers: undefined }) },
      projectFilesService: { ideRoot: () => root.promise },
      projectManager: { getProject: async () => undefined },
      projectTrust: { isGiven: async () => false, request: async () => false },
    } as Parameters<typeof serve>[0],
    { attachRenderer: () => {}, request },
  );
  const event = { sender: { onDocumentEnded: () => () => {} } };
  const late = handle(event, 'project', ask('sync'));
  await handle(event, '', ask('close', ''));
  root.resolve('/p');
  expect(await late).toEqual({});
  // The mock also answers {}, so only this single call shows that the sync never reached the
  // service.
  expect(request).toHaveBeenCalledExactlyOnceWith('', ask('close', ''), undefined);
});

test.each([
  [null, 'Invalid IDE request'],
  [{ action: 'format' }, 'Invalid IDE action'],
  [{ owner: 'x'.repeat(101) }, 'Invalid IDE owner'],
  [{ path: '' }, 'IDE path'],
  [{ text: 'x'.repeat(2_097_153) }, 'IDE request exceeds limits'],
  [{ line: -1 }, 'Invalid IDE position'],
  [{ triggerKind: 4 }, 'Invalid IDE completion trigger'],
  [{ payload: () => 1 }, 'IDE payload exceeds limits'],
  [{ caseSensitive: 1 }, 'Invalid IDE case sensitivity'],
])('an editor is held to the form of a request (%#)', (change, refusal) => {
  // Null stays null through &&; each other row spoils one field of an otherwise valid request.
  expect(() => validateIdeRequest(change && { owner: 'editor', action: 'hover', path: 'a.ts', ...change })).toThrow(
    refusal,
  );
});
