/*
 * Runs the file, Git and preview operations of a remote thread against a second machine reached
 * over SSH, with the stores of this computer replaced by small stubs. The stubs write into one
 * shared thread object, so what an operation binds or notes there is what the next one reads. The
 * tests need their order: the first makes the checkout and leaves its path in the thread's
 * settings, and the later ones work at that path. A spy on the project lookup lets a test change
 * something in the middle of an operation.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { remoteScopeKey } from '../../../lib/vantles/remote-scope-key.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { VantleSsh } from '../ssh/vantle-ssh.ts';
import { VantlePreview } from './previews/vantle-preview.ts';
import { startTestVantleService, VANTLE } from './test-vantle-service.ts';
import { VantleMedia } from './vantle-media.ts';
import { VantleRootOperations } from './vantle-root-operations.ts';
import { VantleService } from './vantle-service.ts';
import { VantleTransfers } from './vantle-transfers.ts';

/**
 * Plays the project's folder on this computer: sources, saved files and the local side of a paste
 * all lie in it.
 */
const here = mkdtempSync(join(tmpdir(), 'here-'));
const settings: ThreadSettings = { vantleId: VANTLE };
const thread = { id: 't', projectId: 'p', title: 'T', branch: 'old', settings };
/** A page asks for the files of a new thread before that. */
let isStored = false;
/**
 * An object rather than a bare function, so that a test can spy on the lookup and act at that
 * moment of a running operation.
 */
const projects = { getProject: async () => undefined };
const trashed: string[] = [];
let started: Awaited<ReturnType<typeof startTestVantleService>>;
let machine: SecondMachine;
let ssh: VantleSsh;
let service: VantleService;
let previews: VantlePreview;
let operations: VantleRootOperations;
let run: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeAll(async () => {
  started = await startTestVantleService();
  ({ machine, ssh, service } = started);
  previews = new VantlePreview(service, ssh);
  operations = new VantleRootOperations({
    service,
    previews,
    projects,
    transfers: new VantleTransfers(service, new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'storage-')) })),
    threads: {
      // Finds nothing until awaitReady has run, so an operation that looked for the thread first
      // would fail with the unavailable error.
      getThread: async (_project, id) => (isStored && id === thread.id ? thread : undefined),
      listThreads: async () => [thread],
      bindVantleCheckout: async (_project, _thread, next) => void (thread.settings = next),
      setBranch: async (_project, _thread, branch) => void (thread.branch = branch),
    },
    threadCreation: { awaitReady: async () => void (isStored = true) },
    projectFiles: {
      resolveMountRoot: async () => here,
      resolveForTrash: async (_project, path) => join(here, path),
    },
    scopeNames: async () => new Map(),
    authorizePath: async (path) => {
      if (!path.startsWith(here)) throw new Error('Not yours.');
      return path;
    },
    // Gets the bare file name: 'art/a.png' arrives as 'a.png' and is saved as 'saved a.png', while
    // 'none' plays a cancelled dialog.
    chooseDestination: async (name) => (name === 'none' ? null : join(here, `saved ${name}`)),
    whileCopying: (_name, copy) => copy(),
    moveToTrash: async (path) => void trashed.push(path),
  });
  // Passes the thread's own Vantle as the one the page shows, so the identity check lets these
  // calls through.
  run = (channel, ...args) => operations.run('p', 't', channel, args, VANTLE);
}, 60_000);

afterAll(async () => {
  await previews.dispose();
  await started.stop();
});

test('The file tree of a remote thread works in its checkout and exchanges files with this computer', async () => {
  // These bytes are not valid UTF-8, so a step that treated the file as text would change them and
  // fail the comparisons below.
  const picture = Buffer.from([0x89, 0x50, 0xff, 0x00, 0xfe]);
  mkdirSync(join(here, 'art'));
  writeFileSync(join(here, 'art/a.png'), picture);
  expect(await run('projectFiles:dropPaths', [join(here, 'art')], '')).toEqual([
    { entry: { name: 'art', path: 'art', kind: 'directory' } },
  ]);
  // The drop above has bound the checkout, which is why the settings hold a path by now.
  const root = thread.settings.vantlePath ?? '';
  // The path as the machine knows it is turned into the folder where this computer sees the same
  // files.
  const folder = root.replace(machine.home, machine.homeFolder);
  expect(readFileSync(join(folder, 'art/a.png')).equals(picture)).toBe(true);
  await expect(run('projectFiles:importPaths', ['/etc/passwd'], '')).rejects.toThrow('Not yours.');

  expect(await run('projectFiles:saveAs', 'art/a.png')).toBe(join(here, 'saved a.png'));
  expect(readFileSync(join(here, 'saved a.png')).equals(picture)).toBe(true);
  // The cancelled choice ends the operation before anything is read, so it doesn't matter that the
  // checkout has no file of this name.
  expect(await run('projectFiles:saveAs', 'none')).toBeNull();
  const reader = await new VantleMedia(service, projects).reader(thread, 'art/a.png');
  expect([reader.size, Buffer.from(await reader.read(1))]).toEqual([5, picture.subarray(1)]);

  const far = remoteScopeKey(VANTLE, 't');
  // The source is named by its remote key and the target by neither scope nor thread, so the file
  // goes from the checkout to the local folder and is then deleted in the checkout.
  expect(await run('projectFiles:paste', 'p', 'art/a.png', 'p', '', 'move', far, undefined, 't')).toEqual({
    name: 'a.png',
    path: 'a.png',
    kind: 'file',
  });
  expect([existsSync(join(folder, 'art/a.png')), existsSync(join(here, 'a.png'))]).toEqual([false, true]);
  // Now the local folder is the source. A move from there ends in the trash, and the stub merely
  // records the path it is given.
  await run('projectFiles:paste', 'p', 'a.png', 'p', 'art', 'move', undefined, far);
  expect([existsSync(join(folder, 'art/a.png')), trashed]).toEqual([true, [join(here, 'a.png')]]);

  const preview = await run('directoryPreview:open', 'art/a.png');
  expect(preview).toMatchObject({ url: expect.stringMatching(/\/a\.png$/), directory: 'art', entryFile: 'a.png' });
}, 60_000);

test('What the user changes while a checkout is made stays', async () => {
  const { vantlePath } = thread.settings;
  thread.settings = { vantleId: VANTLE };
  // Changes the model at the first project lookup, which has to come before the checkout is bound
  // for the expected settings to hold both the new model and the path.
  vi.spyOn(projects, 'getProject').mockImplementationOnce(async () => {
    thread.settings = { vantleId: VANTLE, modelId: 'next' };
    return undefined;
  });
  await run('projectFiles:list', '');
  expect(thread.settings).toEqual({ vantleId: VANTLE, modelId: 'next', vantlePath });
});

test('Git works there, and the thread follows its branch', async () => {
  const root = thread.settings.vantlePath ?? '';
  // A commit needs an author, so the identity is given with the command and no configuration is
  // written.
  const git = `git -C '${root}' -c user.name=Ada -c user.email=ada@example.test`;
  await ssh.execute(VANTLE, `${git} init -q -b main && ${git} commit -q --allow-empty -m One`);
  await run('git:createBranch', 'next');
  expect(thread.branch).toBe('next');
  // Matches whatever is neither null nor undefined, so this checks that an answer comes and not
  // what it says.
  expect(await run('git:syncPeers')).toEqual(expect.anything());
});

test('What was written while the machine was out of reach is not discarded once it is back', async () => {
  const notes = join(thread.settings.vantlePath?.replace(machine.home, machine.homeFolder) ?? '', 'notes.txt');
  writeFileSync(notes, 'by another computer');
  // Replaces nothing but the date. Real timers keep running, as the connection to the machine may
  // depend on them.
  vi.useFakeTimers({ toFake: ['Date'] });
  // Puts the clock 60 seconds ahead while the place is being resolved, which is beyond the 15
  // seconds that a discarding operation may wait.
  vi.spyOn(projects, 'getProject').mockImplementationOnce(async () => void vi.setSystemTime(Date.now() + 60_000));
  await expect(run('git:discard', ['notes.txt'])).rejects.toThrow('Nothing was changed');
  vi.useRealTimers();
  expect(existsSync(notes)).toBe(true);
  // The same request passes with the real clock, which shows that the delay alone had stopped it.
  await run('git:discard', ['notes.txt']);
  expect(existsSync(notes)).toBe(false);
});

test('Nothing is done for a page that shows another machine, or through another channel', async () => {
  // Each call is wrapped in a function so that it starts in the loop, where its rejection is
  // awaited at once. The last row sends 17 arguments, one more than allowed.
  const refused = [
    [() => operations.run('p', 't', 'projectFiles:list', [''], 'former'), 'previously selected Vantle'],
    [() => operations.run('p', 't', 'projectFiles:list', [''], 3), 'Invalid Vantle identity.'],
    [() => operations.run('p', 'gone', 'projectFiles:list', ['']), 'The Vantle thread is unavailable.'],
    [() => run('git:setCredential', 'x'), 'Invalid Vantle root operation.'],
    [() => run('projectFiles:list', ...Array.from({ length: 17 }, () => '')), 'Invalid Vantle root operation.'],
  ] as const;
  for (const [call, message] of refused) await expect(call()).rejects.toThrow(message);
});
