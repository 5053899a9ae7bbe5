import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runBackgroundJob } from '../../background/background-jobs.ts';
import type { BackgroundIo } from '../../system/background-io.ts';
import { testConversations } from '../test-conversations.ts';
import { embedWords } from '../test-embedding.ts';
import { ConversationText } from './conversation-text.ts';
import { ThreadEmbeddingIndex, type ThreadIndexingOptions } from './thread-embedding-index.ts';

async function fixture() {
  const conversations = await testConversations();
  const folder = await mkdtemp(join(tmpdir(), 'thread-index-'));
  const errors: unknown[] = [];
  const embedded: string[][] = [];
  // Keeps each batch as it was handed over, so tests can count both batches and the documents
  // within them.
  const embed = (documents: string[]) => {
    embedded.push(documents);
    return Promise.resolve(documents.map(embedWords));
  };
  const options: ThreadIndexingOptions = {
    modelSignature: 'words',
    documentPrefix: 'text: ',
    windowChars: 100,
    maxWindows: 3,
    expectedDimensions: 64,
    signal: new AbortController().signal,
    onError: (_, error) => errors.push(error),
  };
  // Each call builds a new index on the same file, which is how the tests play a restart. The
  // stored index is loaded before the corpus is read.
  const open = async () => {
    const index = new ThreadEmbeddingIndex(join(folder, 'thread-index.bin'), {
      database: conversations.database,
      io: runBackgroundJob as BackgroundIo,
      text: new ConversationText(conversations.database),
      summaries: { prune: () => Promise.resolve() },
      log: { dev: () => {}, info: () => {}, error: (...values) => void errors.push(values) },
    });
    await index.load();
    await index.initializeCorpus();
    return index;
  };
  const find = async (index: ThreadEmbeddingIndex, query: string) =>
    (await index.search(embedWords(query), 5)).map(({ threadId }) => threadId);
  return {
    ...conversations,
    errors,
    embedded,
    embed,
    options,
    open,
    find,
    // Closes the database before the folder is deleted.
    async [Symbol.asyncDispose]() {
      conversations[Symbol.dispose]();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

test('threads are found by what they are about, also after a restart, and only what changed is embedded again', async () => {
  await using it = await fixture();
  it.addThread('beds', 'The garden needs raised beds and compost');
  it.addThread('tax', 'Invoices and receipts for the yearly taxes');
  it.addThread('silent');
  const index = await it.open();
  // Two, not three: `silent` has no message and so nothing to embed.
  expect(index.pending).toBe(2);
  expect(await index.sweep(it.embed, it.options)).toEqual({ total: 2, indexed: 2, pending: 0 });
  // The thread added last comes first, and each thread has a batch of its own.
  expect(it.embedded).toEqual([
    ['text: Invoices and receipts for the yearly taxes'],
    ['text: The garden needs raised beds and compost'],
  ]);
  expect(await it.find(index, 'compost in the garden')).toEqual(['beds']);
  // The filter turns away the only fitting thread, and the other one is not offered in its place.
  expect(await index.search(embedWords('compost garden'), 5, (id) => id !== 'beds')).toEqual([]);
  await index.dispose();

  const again = await it.open();
  expect([again.size, again.pending]).toEqual([2, 0]);
  // Forgets the batches from before the restart, so index 0 below is the first one after it.
  it.embedded.length = 0;
  // 15 characters 30 times make 450, well over what one window of 100 holds, so the thread needs
  // all three windows allowed.
  const text = 'soil and seeds '.repeat(30);
  it.say('beds', 'grown', text);
  again.updateThread({ id: 'beds', projectId: 'p', title: 'beds', stamp: 5000 });
  await again.indexNow('beds', it.embed, it.options);
  expect(it.embedded[0]).toHaveLength(3);
  it.say('beds', 'more', 'and a fence');
  again.updateThread({ id: 'beds', projectId: 'p', title: 'beds', stamp: 6000 });
  await again.sweep(it.embed, it.options);
  // A short addition leaves the earlier windows where they were; only one has new text and is
  // embedded again.
  expect(it.embedded[1]).toHaveLength(1);
  expect(it.errors).toEqual([]);
});

test('archived and deleted threads are not found, and a restored one is without being embedded again', async () => {
  await using it = await fixture();
  it.addThread('beds', 'The garden needs raised beds and compost');
  const index = await it.open();
  await index.sweep(it.embed, it.options);
  // Changes the database behind the back of the index, which learns of it through the refresh that
  // follows.
  it.database.run("UPDATE threads SET archived = 1 WHERE id = 'beds'");
  await index.refreshArchiveVisibility();
  expect(await it.find(index, 'garden compost')).toEqual([]);
  expect(await index.indexNow('beds', it.embed, it.options)).toBe(false);
  it.database.run("UPDATE threads SET archived = 0 WHERE id = 'beds'");
  await index.refreshArchiveVisibility();
  expect(await it.find(index, 'garden compost')).toEqual(['beds']);
  // Nothing is pending and there is still just one batch, so the embedding outlived the time in
  // the archive.
  expect([index.pending, it.embedded.length]).toEqual([0, 1]);
  index.removeThread('beds');
  expect(await it.find(index, 'garden compost')).toEqual([]);
});

test('what changes while it is embedded is never stored as current', async () => {
  await using it = await fixture();
  const beds = it.addThread('beds', 'The garden needs raised beds');
  it.addThread('gone', 'Soon deleted');
  it.addThread('broken', 'Cannot be embedded');
  const index = await it.open();
  let { stamp } = beds;
  // Plays changes that arrive in the middle of embedding: `gone` is removed, and `beds` gets a
  // newer stamp each time a batch is embedded, its own included.
  const result = await index.sweep(async (documents) => {
    if (documents[0]?.includes('Cannot')) throw new Error('too long');
    index.removeThread('gone');
    stamp += 1;
    index.updateThread({ ...beds, stamp });
    return it.embed(documents);
  }, it.options);
  // `gone` stays out although its embedding was finished. `beds` is in the index but still pending
  // along with `broken`, because its stamp moved on.
  expect([result.pending, index.has('gone'), index.has('beds'), index.pending]).toEqual([1, false, true, 2]);
  // One thread that cannot be embedded is reported and does not stop the sweep for the others.
  expect(it.errors).toEqual([new Error('too long')]);

  await index.sweep(it.embed, it.options);
  const current = { ...beds, stamp };
  // A summary counts only for the current stamp: the old one is refused, the current one accepted,
  // and the same summary a second time changes nothing.
  expect(await index.applySummary(beds, embedWords('tomatoes'), 'tomatoes', 'words')).toBe(false);
  expect(await index.applySummary(current, embedWords('tomatoes'), 'tomatoes', 'words')).toBe(true);
  expect(await index.applySummary(current, embedWords('tomatoes'), 'tomatoes', 'words')).toBe(false);
  // No message contains this word, so the hit can only come from the summary.
  expect(await it.find(index, 'tomatoes')).toEqual(['beds']);

  await index.reset();
  // Both remaining threads wait to be embedded again, and a newly opened index finds nothing
  // stored either.
  expect([index.size, index.pending, index.lastIndexedAt]).toEqual([0, 2, null]);
  expect((await it.open()).size).toBe(0);
});
