/*
 * Drives the search service from end to end with a temporary folder, a conversation database and a
 * llama.cpp server program written for the tests, so that models are really spawned, probed and
 * used. The fixture opens services, writes model files and announces changes of threads. Indexing
 * and summaries run in the background, so the tests wait for a status or a result. Services opened
 * on one fixture share its folder and database, which is how a restart is played. The last test
 * needs only the stored records.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { writeLlamaServer } from '../../../test/support/llama-server.ts';
import type {
  InstalledSearchModel,
  SearchModelArtifact,
  SearchModelDownloadState,
} from '../../lib/types/search-model.ts';
import { runBackgroundJob } from '../background/background-jobs.ts';
import { processExists } from '../base/process-exists.ts';
import { SearchSummaryUnavailableError } from '../chat/chat-engine/messages/search-summary.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { LocalAiRuntimeRegistry } from '../local-ai/llama/local-ai-runtime-registry.ts';
import { SpawnedLlamaServer } from '../local-ai/llama/spawned-llama-server.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import type { ThreadCorpusListener } from '../system/thread-broadcast.ts';
import { searchModelsForRuntime } from './models/model-catalog.ts';
import { SearchStorage } from './models/search-storage.ts';
import { SearchService } from './search-service.ts';
import { SearchRecords } from './search-settings.ts';
import { testConversations } from './test-conversations.ts';

/**
 * The catalog is empty unless a test passes one, so only the download test has anything to
 * download.
 */
async function fixture({ catalog = [] as SearchModelArtifact[] } = {}) {
  const conversations = await testConversations();
  const folder = await mkdtemp(join(tmpdir(), 'search-'));
  const program = await writeLlamaServer(folder);
  // The host reads this at each call, so a test can take the server away and bring it back while a
  // service is open.
  const machine = { hasRuntime: true };
  const pids: number[] = [];
  const errors: unknown[] = [];
  const summarizeThread = vi.fn<() => Promise<string>>();
  // It holds the listener of whoever subscribed last, so after a restart the changes reach the new
  // service.
  let corpus: ThreadCorpusListener | undefined;
  const services: SearchService[] = [];
  // Each call builds new storage, records and server registry over the same folder, so nothing
  // carries over in memory.
  const open = async () => {
    const service = new SearchService({
      database: conversations.database,
      io: runBackgroundJob as BackgroundIo,
      storage: new SearchStorage(join(folder, 'search')),
      records: new SearchRecords(new StorageEngine({ root: folder })),
      catalog,
      host: {
        llamaServerPath: () => (machine.hasRuntime ? program : null),
        runtimeBuild: () => 99_999,
        servers: new LocalAiRuntimeRegistry(
          SpawnedLlamaServer.launch,
          { registerProcess: () => undefined, unregisterProcess: () => undefined, listServer: () => () => undefined },
          'keep',
        ),
        // Each start is noted, even of a model that then fails to load, so tests can count the
        // attempts and look for processes left running.
        serverStarted: (pid) => pids.push(pid),
        summarizeThread,
        subscribeCorpus: (listener) => {
          corpus = listener;
          return () => (corpus = undefined);
        },
      },
      log: { dev: () => {}, info: () => {}, error: (...values) => void errors.push(values) },
    });
    // Noted before it is initialized, so that it is disposed of even if that fails.
    services.push(service);
    await service.initialize();
    return service;
  };
  // The four letters alone pass the check of the first bytes. What follows them tells the models
  // apart.
  const model = async (name: string, content = 'GGUF') => {
    const path = join(folder, name);
    await writeFile(path, content);
    return path;
  };
  // The count alone could be right while work still goes on, so nothing may be pending or running
  // either.
  const indexed = (service: SearchService, threads: number) =>
    vi.waitFor(
      () => expect(service.status()).toMatchObject({ indexedThreads: threads, pendingThreads: 0, indexing: false }),
      40_000,
    );
  return {
    ...conversations,
    folder,
    machine,
    pids,
    errors,
    summarizeThread,
    open,
    model,
    indexed,
    // The thread is read from the database at this moment, so a test has to change the row before
    // it calls this.
    threadChanged: (id: string) => {
      const thread = new ThreadRepo(conversations.database).get(id);
      if (thread) corpus?.updated(thread);
    },
    threadDeleted: (id: string) => corpus?.deleted({ id, projectId: 'p' }),
    // Services go first, as they still use the database and the folder. Some tests dispose of one
    // themselves, so a second call has to do no harm.
    async [Symbol.asyncDispose]() {
      for (const service of services) await service.dispose();
      conversations[Symbol.dispose]();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

const found = async (service: SearchService, query: string) =>
  (await service.searchIntent(query, 5)).map(({ threadId }) => threadId);

test('a first model switches the search on, which survives a restart and forgets what another model said', async () => {
  await using it = await fixture();
  it.addThread('beds', 'Raised beds and compost for the garden');
  // The repeated words come to 48,000 characters, so the index also has to cope with a long
  // thread.
  it.addThread('tax', 'Invoices and receipts', 'unrelated words '.repeat(3000));
  const service = await it.open();
  // Without a model the search answers with nothing and doesn't fail.
  expect(await found(service, 'compost')).toEqual([]);
  const model = await service.importModel(await it.model('Tiny Q8_0.gguf', 'GGUF no pooling'));
  // The id comes from the file name, and 15 is the length of "GGUF no pooling" in bytes, measured
  // on the copy.
  expect(model).toMatchObject({ id: 'imported-tiny-q8-0', dimensions: 64, byteSize: 15, source: 'imported' });
  // Nobody has enabled the search here; the import of the first model did.
  await it.indexed(service, 2);
  expect(await found(service, 'garden compost')).toEqual(['beds']);
  expect(service.status()).toMatchObject({ active: true, modelReady: true, error: null });
  await service.dispose();
  // An empty list would pass the next check without proving anything.
  expect(it.pids.length).toBeGreaterThan(0);
  expect(it.pids.filter(processExists)).toEqual([]);

  // Without a server no text can be embedded, so the two indexed threads below must come from the
  // disk, while the new one stays pending.
  it.machine.hasRuntime = false;
  it.addThread('cellar', 'Apples and potatoes');
  const again = await it.open();
  expect(again.status()).toMatchObject({ active: false, indexedThreads: 2, pendingThreads: 1, indexing: false });
  it.machine.hasRuntime = true;
  again.runtimeChanged();
  await it.indexed(again, 3);
  const second = await again.importModel(await it.model('second.gguf'));
  // A second import leaves the active model alone; only the first one is chosen by itself.
  expect(again.status().activeModelId).toBe(model.id);
  await again.setActiveModel(second.id);
  // Vectors of two models can't be compared, so all three threads have to be embedded anew.
  await it.indexed(again, 3);
  expect(await found(again, 'garden compost')).toEqual(['beds']);
  // Deleting the active model turns the search off and empties the index. The other model stays
  // installed but doesn't step in.
  await again.deleteModel(second.id);
  expect(again.state()).toMatchObject({
    settings: { enabled: false, activeModelId: null },
    status: { indexedThreads: 0 },
    models: [{ id: model.id }],
  });
  expect(await found(again, 'garden compost')).toEqual([]);
  // Both services write to this list, so it covers the time before and after the restart.
  expect(it.errors).toEqual([]);
}, 90_000);

test('the next model takes the place of one whose files were deleted to win space', async () => {
  await using it = await fixture();
  it.addThread('beds', 'Raised beds and compost');
  const service = await it.open();
  await service.importModel(await it.model('tiny.gguf'));
  await it.indexed(service, 1);
  // The first round brings back a file of the same name, and so the same id as the lost model; the
  // second brings a different one.
  for (const name of ['tiny.gguf', 'next.gguf']) {
    await service.setEnabled(false);
    // The list of models lies in this folder too, so it vanishes together with the files.
    await rm(join(it.folder, 'search/models'), { recursive: true });
    await service.refreshModels();
    expect(service.state()).toMatchObject({ models: [], status: { modelReady: false } });
    const { id } = await service.importModel(await it.model(name));
    // The search was turned off above, yet the import turns it on again and makes its model
    // active, since no other was left.
    expect(service.state()).toMatchObject({ settings: { enabled: true, activeModelId: id }, models: [{ id }] });
    await it.indexed(service, 1);
    expect(await found(service, 'compost')).toEqual(['beds']);
  }
}, 90_000);

test('a thread whose run has ended is found at once, and a long one also by its summary', async () => {
  await using it = await fixture();
  it.addThread('beds', 'Raised beds');
  it.addThread('long', 'filler words here '.repeat(2000));
  // The first request fails and later ones succeed, so the long thread is at first indexed without
  // a summary.
  it.summarizeThread.mockRejectedValueOnce(new Error('refused')).mockResolvedValue('Dovetail joinery for a cabinet');
  const service = await it.open();
  await service.importModel(await it.model('tiny.gguf'));
  await it.indexed(service, 2);
  // Only the long thread, with its 36,000 characters, is summed up; the short one asks for
  // nothing.
  await vi.waitFor(() => expect(it.summarizeThread).toHaveBeenCalledOnce(), 20_000);
  // These words occur in the summary alone, so a hit would mean that the refused one was stored.
  expect(await found(service, 'dovetail cabinet joinery')).toEqual([]);

  // A run is played in two steps: the thread is announced as executing, then gets its message, and
  // is announced again as completed with a later activity.
  it.database.run("UPDATE threads SET status = 'executing' WHERE id = 'long'");
  it.threadChanged('long');
  it.say('long', 'last', 'done');
  it.database.run("UPDATE threads SET status = 'completed', last_activity = 9000 WHERE id = 'long'");
  it.threadChanged('long');
  // Nothing is awaited since the announcement, so this shows that the thread is marked as pending
  // at once.
  expect(service.status().pendingThreads).toBe(1);
  await vi.waitFor(async () => expect(await found(service, 'dovetail cabinet joinery')).toEqual(['long']), 40_000);

  // Deleted while it is summed up once more.
  const summary = Promise.withResolvers<string>();
  // Clearing forgets the earlier calls, so the next check counts from zero. The promise stays open
  // until the thread is gone.
  it.summarizeThread.mockClear().mockReturnValueOnce(summary.promise);
  it.database.run("UPDATE threads SET status = 'executing' WHERE id = 'long'");
  it.threadChanged('long');
  it.say('long', 'later', 'and oiled');
  it.database.run("UPDATE threads SET status = 'completed', last_activity = 9500 WHERE id = 'long'");
  it.threadChanged('long');
  await vi.waitFor(() => expect(it.summarizeThread).toHaveBeenCalledOnce(), 40_000);
  it.threadDeleted('long');
  // The summary arrives after the deletion and must not be written for a thread that no longer
  // exists.
  summary.resolve('Too late');
  const { summaries } = new SearchStorage(join(it.folder, 'search'));
  // The folder has to lose the summary stored earlier as well as be spared the late one.
  await vi.waitFor(async () => expect(await readdir(summaries)).toEqual([]), 20_000);
}, 90_000);

// All three threads are long enough for a summary, but the first such error has to end the
// requests for the others too.
test('summaries stand down when no account can write them', async () => {
  await using it = await fixture();
  for (const id of ['one', 'two', 'three']) it.addThread(id, 'filler words here '.repeat(2000));
  it.summarizeThread.mockRejectedValue(new SearchSummaryUnavailableError('No account'));
  const service = await it.open();
  await service.importModel(await it.model('tiny.gguf'));
  await it.indexed(service, 3);
  await vi.waitFor(() => expect(it.summarizeThread).toHaveBeenCalledOnce(), 20_000);
  // The check above passes as soon as the first call is made, so further calls get time to show up
  // before it is repeated.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(it.summarizeThread).toHaveBeenCalledOnce();
}, 90_000);

test('a model that does not load leaves nothing behind', async () => {
  await using it = await fixture();
  const service = await it.open();
  // This one passes the check of the first bytes and is copied, and fails only when it is probed,
  // so it tests that the copy is removed. The two below are refused before anything is copied.
  await expect(service.importModel(await it.model('bad.gguf', 'GGUF broken'))).rejects.toThrow('failed to load model');
  await expect(service.importModel(await it.model('bad.gguf', 'no model'))).rejects.toThrow('not a GGUF model');
  await expect(service.importModel(await it.model('model.bin'))).rejects.toThrow('must end in .gguf');
  // The folder itself must be there, or the reading would throw; it is empty, without even a list
  // of models.
  expect(await readdir(join(it.folder, 'search/models'))).toEqual([]);
  expect(service.state()).toMatchObject({ models: [], settings: { enabled: false } });
}, 90_000);

test('a model that no longer loads is tried once for all threads, and the status says why', async () => {
  await using it = await fixture();
  const service = await it.open();
  const { directory } = await service.importModel(await it.model('tiny.gguf'));
  await service.dispose();
  // The files keep their names and first bytes, so the model still counts as installed and fails
  // only when it is loaded.
  for (const file of await readdir(directory)) await writeFile(join(directory, file), 'GGUF broken');
  for (const id of ['one', 'two', 'three']) it.addThread(id, `About ${id}`);
  // Forgets the start made by the import, so that the count at the end concerns the reopened
  // service alone.
  it.pids.length = 0;
  const again = await it.open();
  // The threads stay pending although no work goes on: the service has given up for now and
  // doesn't drop them.
  await vi.waitFor(() => expect(again.status()).toMatchObject({ indexing: false, pendingThreads: 3 }), 40_000);
  expect(again.status().error).toContain('The local model could not be loaded');
  for (const id of ['one', 'two', 'three']) it.threadDeleted(id);
  // With the last waiting thread gone, there is nothing left that the error would explain.
  expect(again.status().error).toBeNull();
  // One start served all three threads; a retry for each would give three.
  expect(it.pids).toHaveLength(1);
}, 90_000);

test('a download goes on where it was cut, and a file with another digest is not installed', async () => {
  // That makes 300,004 bytes, of which the first try gets 100,000.
  const content = Buffer.concat([Buffer.from('GGUF'), Buffer.alloc(300_000, 'x')]);
  const ranges: (string | undefined)[] = [];
  let isCut = true;
  // Declared before the fixture and therefore disposed of after it, so the services end while the
  // server still runs.
  using server = Object.assign(
    createServer((request, response) => {
      ranges.push(request.headers.range);
      // The header "bytes=100000-" gives 100000, and a request without one starts at 0.
      const from = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0);
      response.writeHead(from > 0 ? 206 : 200, {
        'content-length': content.length - from,
        ...(from > 0 && { 'content-range': `bytes ${from}-${content.length - 1}/${content.length}` }),
      });
      // The response is left open after the first part, so the download waits for more until the
      // test cancels it.
      if (isCut) response.write(content.subarray(from, 100_000));
      else response.end(content.subarray(from));
    }),
    {
      [Symbol.dispose]() {
        // Close alone would wait for responses that never end.
        server.closeAllConnections();
        server.close();
      },
    },
  );
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  const sourceUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/tiny.gguf`;
  // Takes a real entry of the catalog and replaces only what the small file needs, including the
  // 64 dimensions that the test server's vectors have.
  const artifact = (id: string, sha256: string): SearchModelArtifact => {
    const [base] = searchModelsForRuntime('linux', 'x64');
    if (!base) throw new Error('The catalog is empty');
    const byteSize = content.length;
    return { ...base, id, dimensions: 64, byteSize, files: [{ path: 'tiny.gguf', sourceUrl, byteSize, sha256 }] };
  };
  const digest = createHash('sha256').update(content).digest('hex');
  // Both point to the same file with the same size, so only the digest can tell the second one
  // apart.
  await using it = await fixture({ catalog: [artifact('tiny', digest), artifact('forged', '0'.repeat(64))] });
  it.addThread('beds', 'Raised beds and compost');
  const service = await it.open();
  const states: SearchModelDownloadState[] = [];
  service.onProgress((progress) => progress.kind === 'download' && states.push(progress.download));

  // Not awaited, so that the second call meets a download that is still running.
  const cut = service.downloadArtifact('tiny');
  await expect(service.downloadArtifact('tiny')).rejects.toThrow('Model download is already active.');
  const staged = join(it.folder, 'search/staging/tiny.download');
  await vi.waitFor(async () => expect(await readdir(staged)).toEqual(['tiny.gguf']), 20_000);
  // The number of bytes is checked exactly below, so all of the first part has to arrive before
  // the cancellation.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(service.cancelDownload('tiny')).toBe(true);
  await expect(cut).rejects.toThrow('Download cancelled.');
  expect(states.at(-1)).toMatchObject({ state: 'cancelled', bytesReceived: 100_000 });

  isCut = false;
  // A folder left by some earlier download of this model, with a suffix after its id; the finished
  // install has to clear it away too.
  await mkdir(join(it.folder, 'search/staging/tiny.00000000-0000-0000-0000-000000000000.download'));
  await service.downloadArtifact('tiny');
  // The second request starts where the first stopped, which proves that cancelling kept the
  // staged part.
  expect(ranges).toEqual([undefined, 'bytes=100000-']);
  expect(states.at(-1)?.state).toBe('installed');
  expect(await readdir(join(it.folder, 'search/staging'))).toEqual([]);
  await it.indexed(service, 1);
  expect(await found(service, 'compost beds')).toEqual(['beds']);

  await expect(service.downloadArtifact('forged')).rejects.toThrow('does not match its expected checksum');
  // The failure is recorded under its own id, and the model installed before stays.
  expect(service.state()).toMatchObject({ downloads: { forged: { state: 'failed' } }, models: [{ id: 'tiny' }] });
}, 90_000);

test('a list of models that cannot be read is set aside, and other instances lose none', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'search-records-'));
  // Each call makes a storage engine of its own, so the two instances know of each other only
  // through the files.
  const records = () => new SearchRecords(new StorageEngine({ root: folder }));
  const [one, other] = [records(), records()];
  const model = (id: string): InstalledSearchModel => ({
    id,
    label: id,
    directory: id,
    runtime: 'gguf',
    artifactId: null,
    source: 'imported',
    queryPrefix: '',
    documentPrefix: '',
    dimensions: 1,
    contextTokens: 1,
    byteSize: 1,
    installedAt: 1,
  });
  await mkdir(join(folder, 'search/models'), { recursive: true });
  // The JSON breaks off in the middle, as after an interrupted write.
  await writeFile(join(folder, 'search/models/index.json'), '{"models":[{"id":"old"');
  expect(await one.readModels()).toEqual([]);
  await one.changeModels((models) => [...models, model('a')]);
  // This instance never read the entry "a", so its change has to start from the file and not from
  // what it remembers.
  await other.changeModels((models) => [...models, model('b')]);
  expect((await one.readModels()).map(({ id }) => id)).toEqual(['a', 'b']);
  // The broken list is kept under another name. Sorting makes the order certain, which readdir
  // doesn't.
  expect((await readdir(join(folder, 'search/models'))).toSorted()).toEqual([
    'index.json',
    expect.stringContaining('index.json.damaged-'),
  ]);
  await rm(folder, { recursive: true });
});
