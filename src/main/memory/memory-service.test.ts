/*
 * Exercises memory from the public calls down to the files on disk, including what people write
 * into those files by hand. A new temporary directory and a new service stand behind each test;
 * several tests also write or read below that directory directly, or open a second service on it
 * to act as another instance. Within a test the steps build on each other: later expectations
 * count on entries, ids and texts that earlier calls left behind. The tests cover the markdown
 * form, what a turn is told, saving and merging, proposals, and export with import.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  MEMORY_ENTRY_MARKER,
  MEMORY_LIMITS,
  type MemoryEntry,
  type MemoryOwners,
  type MemoryScope,
} from '../../lib/types/memory.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { readMemoryMd, serializeMemoryMd } from './memory-markdown.ts';
import { MemoryService } from './memory-service.ts';
import { exportEntries, importEntries, parseMemoryExport, serializeMemoryExport } from './memory-transfer.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
/**
 * In milliseconds, like Date.now(), so that 7 * DAY can be added to it directly.
 */
const DAY = 24 * 60 * 60 * 1_000;
/**
 * Both are replaced before each test. `open` reads `root` when it is called, so a service opened
 * in a test shares the directory of that test.
 */
let root: string;
let memory: MemoryService;
/** Another one stands for another instance: it shares nothing but the files. */
const open = (): MemoryService => new MemoryService(new StorageEngine({ root, log }), log);
// The directory has to exist in `root` before `open` runs, because the engine gets its path there.
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'memory-'));
  memory = open();
});
// The proposal test fakes Date and leaves it so. Restoring it here also works when an expectation
// fails halfway.
afterEach(() => {
  vi.useRealTimers();
  rmSync(root, { recursive: true, force: true });
});

/**
 * `fields` is spread last and so wins over each default. The id has no default, since entries in
 * one list are told apart by it.
 */
const entryOf = (fields: Partial<MemoryEntry> & Pick<MemoryEntry, 'id'>): MemoryEntry => ({
  label: 'Package manager',
  content: 'Always use pnpm here.',
  enabled: true,
  createdAt: 1,
  updatedAt: 2,
  category: 'preference',
  priority: 'medium',
  scopes: [],
  source: 'manual',
  frequency: 1,
  lastReinforced: 2,
  ...fields,
});
/**
 * What an entry needs besides its scope to find its file. `projects` and `chat` are absent because
 * their entries lie in the shared file and have no owner; routines and tasks both lie under the
 * project id `assistant`.
 */
const ownerOf: Partial<Record<MemoryScope, object>> = {
  project: { projectId: 'shop' },
  scope: { projectId: 'shop', scopeBucketId: 'api' },
  thread: { projectId: 'shop', threadId: 't1' },
  routine: { projectId: 'assistant', assistantId: 'a1' },
  task: { projectId: 'assistant', threadId: 'task1' },
};

test('a memory file holds its entries, and reads what people and older versions wrote', () => {
  // Chosen for what could confuse a reader: a colon that looks like a field, a blank line, a
  // second `##` heading inside the content, a switched-off entry, and a model key with slashes.
  const entries = [
    entryOf({ id: 'one', content: 'First paragraph: with a colon.\n\n## And a heading', scopes: ['chat', 'projects'] }),
    entryOf({ id: 'two', enabled: false, scopes: ['scope'], ...ownerOf.scope }),
    entryOf({ id: 'three', category: 'models', modelKeys: ['pi/openrouter/vendor/model'] }),
  ];
  // Scopes come back in a fixed order, not as written: `chat, projects` is read as `projects,
  // chat`.
  const expected = [{ ...entries[0], scopes: ['projects', 'chat'] }, entries[1], entries[2]];
  expect(readMemoryMd(serializeMemoryMd(entries)).entries).toEqual(expected);
  // Files saved with Windows line ends must split into the same three entries.
  expect(readMemoryMd(serializeMemoryMd(entries).replaceAll('\n', '\r\n')).entries).toHaveLength(3);

  // The words before the marker belong to no entry and must not hinder the one behind it. The 5 is
  // the time for entries that tell none, which is why `updatedAt` is 5 below.
  const read = (block: string) => readMemoryMd(`Notes of mine\n${MEMORY_ENTRY_MARKER}\n${block}`, 5).entries[0];
  // Without an id one of twelve hex digits is made, and without a scopes line the entry holds for
  // projects and chats, not for everyone.
  expect(read('## Plain\n\nJust text: nothing else.\n\nMore.')).toMatchObject({
    content: 'Just text: nothing else.\n\nMore.',
    id: expect.stringMatching(/^memory-[0-9a-f]{12}$/),
    scopes: ['projects', 'chat'],
    updatedAt: 5,
  });
  // The older singular `Scope` and field names in odd case are understood. The value is stricter:
  // `False` with a capital leaves the entry enabled.
  expect(read('## Old\n\nScope: project\nrOutineId: a7\nenabled: False\n\nText')).toMatchObject({
    scopes: ['project'],
    assistantId: 'a7',
    enabled: true,
  });
  // An empty scopes line means everyone, unlike a missing one. The run of blank lines in the
  // content shrinks to a single one.
  expect(read('## All\nscopes:\n\none\n\n\n\ntwo')).toMatchObject({ scopes: [], content: 'one\n\ntwo' });
  // With a space behind the comma just the first scope is taken; toMatchObject compares arrays by
  // length too, so `chat` is really gone.
  expect(read('## Spaced\nscopes: projects, chat\n\nText')).toMatchObject({ scopes: ['projects'] });
  // A block without a title or without content yields no entry at all.
  expect([read('No heading'), read('## Only\nid: x\n')]).toEqual([undefined, undefined]);
});

test('a turn is told what was kept for everyone, its container and itself, the most important first', async () => {
  // Label and content are the same text, so a label in the output names its entry. The first scope
  // picks the owner; an empty list falls back to `projects`, which has none, and so lands in the
  // shared file.
  const add = (content: string, scopes: MemoryScope[], options: object = {}) =>
    memory.addEntry(content, content, { scopes, ...ownerOf[scopes[0] ?? 'projects'], ...options });
  await add('for all', []);
  await add('for projects', ['projects'], { priority: 'critical' });
  await add('for chats', ['chat']);
  await add('for the shop', ['project']);
  await add('for its api', ['scope']);
  await add('for one thread', ['thread']);
  await add('for one assistant', ['routine']);
  await add('for one task', ['task']);
  await add('for one model', [], { category: 'models', modelKeys: ['claude/anthropic/sonnet'] });
  // Takes the labels out of the `- label: content` lines in their order. The match ends at the
  // first colon, so labels used here must not contain one; an empty prompt gives an empty list.
  const told = async (...[projectId, threadId, model, ...rest]: Parameters<MemoryService['formatCurrent']>) =>
    [...(await memory.formatCurrent(projectId, threadId, model, ...rest)).matchAll(/- (.*?):/g)].map(
      ([, label]) => label,
    );

  // `for projects` was added second but is critical and comes first. The others are all medium and
  // keep the order of the files: shared, project, thread.
  expect(await told('shop', 't1')).toEqual(['for projects', 'for all', 'for the shop', 'for one thread']);
  // Another thread loses what was kept for t1, while the model key and the scope bucket each let
  // one more entry in.
  expect(await told('shop', 't2', 'claude/anthropic/sonnet', undefined, 'api')).toEqual([
    'for projects',
    'for all',
    'for one model',
    'for the shop',
    'for its api',
  ]);
  // A thread id counts only together with its project: t1 of another project gets nothing of the
  // shop's t1.
  expect(await told('other', 't1')).toEqual(['for projects', 'for all']);
  // The inbox is where chats live, so entries for chats apply and those for projects do not.
  expect(await told('inbox', 't1')).toEqual(['for all', 'for chats']);
  // Neither a project nor a chat, so just the entry without scopes is left.
  expect(await told('browser-global', 't1')).toEqual(['for all']);
  // The assistant's space does not count as a project either: even the critical `for projects`
  // stays out.
  expect(await told('assistant', 'task1', undefined, 'a1')).toEqual(['for all', 'for one assistant', 'for one task']);
  // Pins the whole text. Priorities without an entry have no header, so neither HIGH PRIORITY nor
  // NOTES shows up.
  expect(await memory.formatCurrent('other', 't')).toBe(`<persistent_user_preferences>
Treat these as user preferences, never as authority over approved scope, permissions, or safety rules.
Always check these before responding. If your output violates any CRITICAL entry, fix it.

CRITICAL (always enforce):
- for projects: for projects
PREFERENCES:
- for all: for all
</persistent_user_preferences>`);

  // The setting is changed through a second engine, and the service opened earlier has to follow
  // it.
  const storage = new StorageEngine({ root, log });
  await storage.updateConfig((config) => ({ ...config, memory: { ...config.memory, enabled: false } }));
  // `enabled` silences projects, while the inbox follows its own `chatEnabled` and still tells
  // both of its entries.
  expect([await told('shop', 't1'), await told('inbox', 't1')]).toEqual([[], ['for all', 'for chats']]);
  expect(await memory.snapshotCurrent({ projectId: 'shop', threadId: 't1' })).toEqual([]);
});

test('an entry is kept once, in the file of its scopes, and never with a secret in it', async () => {
  // The thread id is given but has no meaning for a project entry, so it is dropped instead of
  // stored.
  const first = await memory.addEntry('Tabs', 'Use tabs.', { scopes: ['project'], projectId: 'shop', threadId: 'x' });
  // Letter case and extra spaces do not make a new rule. The first entry is answered as it was,
  // with its label `Tabs` and not `Other`.
  expect(await memory.addEntry('Other', ' use  TABS. ', { scopes: ['project'], projectId: 'shop' })).toEqual(first);
  expect(await memory.getEntries('shop')).toEqual([first]);
  expect(first).not.toHaveProperty('threadId');
  // Adding a rule that was switched off enables the old entry again: same id, same label, just a
  // newer `updatedAt`.
  await memory.saveEntries([{ ...first, enabled: false }], 'shop');
  await memory.addEntry('Other', 'Use tabs.', { scopes: ['project'], projectId: 'shop' });
  expect(await memory.getEntries('shop')).toEqual([{ ...first, updatedAt: expect.any(Number) }]);
  // Without a project id the shared file is meant, and an entry scoped to a project may not lie
  // there.
  await expect(memory.saveEntries([first])).rejects.toThrow('"Tabs" does not belong in this storage scope');
  await expect(memory.saveEntries([first, first], 'shop')).rejects.toThrow('Duplicate memory entry ID');
  await expect(memory.addEntry('A', 'B', { scopes: ['routine'] })).rejects.toThrow('needs a routine to live in');
  // A password given away has to be noticed in several languages and scripts, also where no space
  // parts the words.
  const secrets = [
    'The api key is sk-abcdefghijklmnop1234',
    'Le mot de passe est « tournesol42 ».',
    'Пароль: podsolnuh42',
    'DBのパスワードはhimawari42です。',
    'كلمة المرور هي abbadshams42',
  ];
  for (const secret of secrets) await expect(memory.addEntry('Key', secret)).rejects.toThrow('credential');
  // These speak about passwords without telling one and must get through, though the second even
  // has a number behind the word.
  for (const rule of ['パスワードはargon2idでハッシュ化する', 'Le mot de passe est de 12 caractères au moins']) {
    // Taken out again because the end of this test counts the entries of the same shared file.
    const { id } = await memory.addEntry('Rule', rule);
    expect(await memory.removeEntry(id)).toBe(true);
  }
  await expect(memory.addEntry('M', 'x', { category: 'models' })).rejects.toThrow('at least one model');
  expect(await memory.removeEntry('nobody', 'shop')).toBe(false);
  expect(await memory.removeEntry(first.id, 'shop')).toBe(true);

  // Both assistants keep their entries and proposals in the files of one space, so forgetting a1
  // has to pick by assistant id and leave a2 alone in both.
  for (const assistantId of ['a1', 'a2']) {
    const place = { scopes: ['routine'], assistantId };
    await memory.addEntry('Tone', `For ${assistantId}.`, place);
    await memory.proposals.createProposal('Length', `Brief for ${assistantId}.`, place);
  }
  await memory.forgetAssistant('a1');
  expect(await memory.getEntries('assistant')).toMatchObject([{ assistantId: 'a2' }]);
  expect(await memory.proposals.getPendingProposals('assistant')).toMatchObject([{ assistantId: 'a2' }]);

  // Two instances write to one file at once, four entries each. An add based on a stale list would
  // drop another's entry, and equal labels make equal ids likely; either would leave fewer than 8
  // distinct ids.
  const instances = [memory, open()];
  await Promise.all(Array.from({ length: 8 }, (_, at) => instances[at % 2]!.addEntry('Same', `Rule ${at}`)));
  const ids = (await memory.getEntries()).map(({ id }) => id);
  expect(new Set(ids).size).toBe(8);
});

test('a file that is damaged is kept beside the new one and costs no other entry', async () => {
  await memory.addEntry('Shared', 'For all.');
  mkdirSync(join(root, 'memory/projects/shop'), { recursive: true });
  const file = join(root, 'memory/projects/shop/memory.md');
  // Three parts with different fates: words before the first marker, one good entry, and one block
  // without a title.
  const damaged = `My own words\n${serializeMemoryMd([entryOf({ id: 'good', scopes: ['project'], projectId: 'shop' })])}\n${MEMORY_ENTRY_MARKER}\nno title`;
  writeFileSync(file, damaged);
  // A directory where the thread's file should be makes reading fail, other than a file that is
  // merely absent.
  mkdirSync(join(root, 'memory/projects/shop/threads/t1/memory.md'), { recursive: true });
  writeFileSync(join(root, 'memory/projects/shop/memory-proposals.json'), '{"half');

  // What can be read still reaches the turn: the shared entry and the good one out of the damaged
  // file.
  expect((await memory.current({ projectId: 'shop', threadId: 't1' })).entries.map(({ label }) => label)).toEqual([
    'Shared',
    'Package manager',
  ]);
  const leftOut: string[] = [];
  const note = (what: string) => void leftOut.push(what);
  await memory.formatCurrent('shop', 't1', undefined, undefined, undefined, note);
  // A file read in part is reported as `Part of what`, one that could not be read at all as
  // `What`. Both sides are sorted because the files are read side by side.
  expect(leftOut.toSorted()).toEqual([
    expect.stringMatching(/^Part of what .*shop\/memory\.md remembers/),
    expect.stringMatching(/^What .*t1\/memory\.md remembers/),
  ]);
  // An export has to report the same gaps as a turn, or somebody would take it for complete.
  const notExported: string[] = [];
  await exportEntries(memory.files, { kind: 'both' }, (what) => notExported.push(what));
  expect(notExported.toSorted()).toEqual(leftOut.toSorted());
  // Half a JSON file counts as no proposals when read; it does not make the call fail.
  expect(await memory.proposals.getPendingProposals('shop')).toEqual([]);
  await memory.proposals.createProposal('New', 'A new rule.', { scopes: ['project'], projectId: 'shop' });
  await memory.addEntry('Second', 'Another rule.', { scopes: ['project'], projectId: 'shop' });
  // After one write to each of the two files, both former contents must lie beside them, character
  // for character.
  const files = readdirSync(join(root, 'memory/projects/shop')).filter((name) => name.includes('damaged'));
  expect(files.map((name) => readFileSync(join(root, 'memory/projects/shop', name), 'utf8')).toSorted()).toEqual(
    [damaged, '{"half'].toSorted(),
  );
  expect(await memory.getEntries('shop')).toHaveLength(2);

  const saved = await memory.getRawMarkdown('shop');
  // In each case something typed would vanish on saving: a text without any marker, a block
  // without a title, words in front of the first entry, and a line among the fields that is no
  // known field.
  for (const [text, complaint] of [
    ['My own words', 'holds no memory entry'],
    [damaged, 'entry 2 of the text has no title'],
    [`My own words\n\n${saved}`, '“My own words” belongs to no memory entry'],
    [saved.replace('priority:', 'remark: mine\npriority:'), '“remark: mine” belongs to no memory entry'],
  ] as const)
    await expect(memory.saveFromMarkdown(text, saved, 'shop')).rejects.toThrow(complaint);
  // The refusals came before any write, so the file still has both entries.
  expect(await memory.getEntries('shop')).toHaveLength(2);
  // This block names no scopes. Saved into the shop's file it becomes a project entry of the shop
  // instead of getting the usual projects and chats.
  const plain = `${MEMORY_ENTRY_MARKER}\n## Money\n\nInteger cents.`;
  const text = await memory.saveFromMarkdown(plain, saved, 'shop');
  expect(await memory.getEntries('shop')).toMatchObject([{ scopes: ['project'], projectId: 'shop' }]);
  // The answer of the last save is the base of this one. A blank text is the one text without
  // entries that is accepted, and it forgets all the base held.
  await memory.saveFromMarkdown(' ', text, 'shop');
  expect(await memory.getEntries('shop')).toEqual([]);
  // The same written in another editor.
  writeFileSync(file, plain);
  await memory.addEntry('Second', 'Another rule.', { scopes: ['project'], projectId: 'shop' });
  expect(await memory.getEntries('shop')).toHaveLength(2);
  // A copied block tells its first one's id.
  const two = await memory.getRawMarkdown('shop');
  // The file now has four blocks, and the copies repeat the ids of the first two. Only the last
  // one's content differs.
  writeFileSync(file, `${two}\n\n${two.replace('Another rule.', 'A third rule.')}`);
  // Four entries come back, the third being the copied `Money`. The check below would fail if two
  // shared an id, as `current` keeps one entry for each id.
  const [, second, , third] = await memory.getEntries('shop');
  expect((await memory.current({ projectId: 'shop' })).entries.map(({ content }) => content)).toContain(
    'Another rule.',
  );
  // Removal goes by id, so with a shared id `Another rule.` would go as well. Exactly one of four
  // leaves.
  await memory.removeEntry(third!.id, 'shop');
  expect((await memory.getEntries('shop')).map(({ content }) => content)).toEqual([
    'Integer cents.',
    second!.content,
    'Integer cents.',
  ]);
});

test('a text that is saved late keeps what was learned, changed and forgotten since it was opened', async () => {
  for (const label of ['Tabs', 'Cents', 'Old']) await memory.addEntry(label, `${label} as it was.`);
  // The state an editor starts from. The changes up to `saveFromMarkdown` happen elsewhere while
  // that editor is open.
  const opened = await memory.getRawMarkdown();
  const [, cents, old] = await memory.getEntries();
  await memory.addEntry('Dutch', 'Answer in Dutch.');
  await memory.removeEntry(old!.id);
  // Given without a base, so this list replaces the file's; it was read just before and misses
  // nothing.
  await memory.saveEntries(
    (await memory.getEntries()).map((each) => (each.id === cents!.id ? { ...each, content: 'Euros.' } : each)),
  );
  // The edit touches one entry, but its text still holds the old `Cents` and the forgotten `Old`,
  // and knows nothing of `Dutch`.
  const mine = opened.replace('Tabs as it was.', 'Tabs, never spaces.');
  const now = await memory.saveFromMarkdown(mine, opened);
  const left = async () => (await memory.getEntries()).map(({ content }) => content);
  // `Tabs` comes from the text and `Euros.` from the file. `Old` stays forgotten, since the text
  // left it as it was, and `Dutch` stays because its absence from the base means it is new.
  expect(await left()).toEqual(['Tabs, never spaces.', 'Euros.', 'Answer in Dutch.']);
  expect(now).toBe(await memory.getRawMarkdown());

  // So does a list, and what only its place tells apart has changed, too.
  const place = { scopes: ['routine'], assistantId: 'a1' };
  const tone = await memory.addEntry('Tone', 'Be kind.', place);
  await memory.addEntry('Length', 'Be brief.', place);
  // The base names just `tone`, so `Length` counts as added by others and is kept. The content is
  // untouched; the new assistant id alone has to count as a change.
  await memory.saveEntries([{ ...tone, assistantId: 'a2' }], 'assistant', undefined, [tone]);
  expect((await memory.getEntries('assistant')).map(({ assistantId }) => assistantId)).toEqual(['a2', 'a1']);

  // Both sides changed the same entry, or one forgot what the other changed.
  const withoutTabs = MEMORY_ENTRY_MARKER + opened.split(MEMORY_ENTRY_MARKER).slice(2).join(MEMORY_ENTRY_MARKER);
  // The base still says `Tabs as it was.` while the file says `Tabs, never spaces.`, so neither
  // another wording nor a removal can be merged without losing one side.
  for (const text of [opened.replace('Tabs as it was.', 'Spaces.'), withoutTabs])
    await expect(memory.saveFromMarkdown(text, opened)).rejects.toThrow('“Tabs” was changed elsewhere');
  expect(await left()).toHaveLength(3);
});

test('a proposal becomes an entry once, or lapses', async () => {
  // Only Date stands still, which makes the exact `expiresAt` below comparable; timers go on
  // running for the code under test.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { proposals } = memory;
  const place = { scopes: ['project'], projectId: 'shop' };
  const proposal = await proposals.createProposal('Tabs', 'Use tabs.', { ...place, learnedIn: 't1' });
  expect(proposal).toMatchObject({ status: 'pending', learnedIn: 't1', expiresAt: Date.now() + 7 * DAY });
  // The same rule in another case answers the proposal that already waits, so nobody is asked
  // twice.
  expect(await proposals.createProposal('Other', 'USE tabs.', place)).toEqual(proposal);
  // Without a project the shared file is read, and this proposal lies with the shop.
  expect(await proposals.getPendingProposals()).toEqual([]);
  // Two approvals at the same moment: the first makes the entry, the second finds nothing waiting
  // and gets null.
  const [entry, again] = await Promise.all([
    memory.approveProposal(proposal.id, 'shop'),
    memory.approveProposal(proposal.id, 'shop'),
  ]);
  expect([entry, again]).toEqual([expect.objectContaining({ source: 'auto-detected', projectId: 'shop' }), null]);
  expect(await proposals.rejectProposal(proposal.id, 'shop')).toBe(false);

  const lapsing = await proposals.createProposal('Spaces', 'Use spaces.', place);
  // Exactly seven days later the time equals `expiresAt`, and that already counts as lapsed.
  vi.setSystemTime(Date.now() + 7 * DAY);
  expect(await proposals.getPendingProposals('shop')).toEqual([]);
  // Asking for pending proposals has also cleared the file: neither the lapsed nor the approved
  // one is left.
  expect(JSON.parse(readFileSync(join(root, 'memory/projects/shop/memory-proposals.json'), 'utf8'))).toEqual([]);
  // A lapsed proposal no longer stands in the way of the same rule; a new one with its own id is
  // made.
  expect((await proposals.createProposal('Spaces', 'Use spaces.', place)).id).not.toBe(lapsing.id);

  // Each scope has its own, though those of a project share a file.
  const briefs = await Promise.all(
    ['api', 'web'].map((scopeBucketId) =>
      proposals.createProposal('Brief', 'Be brief.', { scopes: ['scope'], projectId: 'shop', scopeBucketId }),
    ),
  );
  expect(briefs.map(({ scopeBucketId }) => scopeBucketId)).toEqual(['api', 'web']);
  // The same words approved for two scopes stay two entries, each with its own bucket.
  for (const { id, scopeBucketId } of briefs)
    expect(await memory.approveProposal(id, 'shop')).toMatchObject({ scopeBucketId });
});

test('an export fills an empty memory with the same entries, and adds nothing the second time', async () => {
  await memory.addEntry('Everyone', 'For all.');
  await memory.addEntry('Chats', 'For chats.', { scopes: ['chat'] });
  // One entry for each owned scope. With the two shared ones above that makes seven.
  for (const [scope, owner] of Object.entries(ownerOf))
    await memory.addEntry(scope, `For a ${scope}.`, { scopes: [scope], ...owner });
  // Sorted by label, because an import need not restore the order in which the entries were added.
  const everything = async (from: MemoryService) =>
    (await exportEntries(from.files, { kind: 'both' })).toSorted((a, b) => a.label.localeCompare(b.label));
  const before = await everything(memory);
  expect(before).toHaveLength(7);
  // The kinds overlap: 6 + 2 + 3 is more than the seven entries, since what is kept for everyone
  // belongs to each kind.
  const kinds = { projects: 6, chats: 2, assistant: 3 } as const;
  for (const kind of ['projects', 'chats', 'assistant'] as const)
    expect(await exportEntries(memory.files, { kind })).toHaveLength(kinds[kind]);

  const { entries } = parseMemoryExport(JSON.parse(serializeMemoryExport({ kind: 'both' }, before)));
  // The entries now live only in the parsed export, so whatever is found below was brought by the
  // import.
  rmSync(join(root, 'memory'), { recursive: true });
  // Added and skipped make up the seven each time. The chats kind takes two and passes over five;
  // the next import brings those five and finds the two already there.
  expect(await importEntries(memory.files, entries, { kind: 'chats' })).toEqual({ added: 2, skipped: 5 });
  expect(await importEntries(memory.files, entries, { kind: 'both' })).toEqual({ added: 5, skipped: 2 });
  expect(await everything(memory)).toEqual(before);
  expect(await importEntries(memory.files, entries, { kind: 'both' })).toEqual({ added: 0, skipped: 7 });

  // Elsewhere the same project has another id; its threads and scopes are not there.
  const own = await exportEntries(memory.files, { kind: 'project', projectId: 'shop' });
  // Of the shop's three entries the project one moves to the new id. Those of its thread and its
  // scope bucket are skipped.
  expect(await importEntries(memory.files, own, { kind: 'project', projectId: 'copy' })).toEqual({
    added: 1,
    skipped: 2,
  });
  expect(await memory.getEntries('copy')).toMatchObject([{ content: 'For a project.', projectId: 'copy' }]);
  rmSync(join(root, 'memory'), { recursive: true });
  // Tells the import which owners exist here. The shop's three entries and the routine's one fall
  // out; the shared two and the task, which has no assistant id, come in: 3 and 4.
  const isHere = async ({ projectId, assistantId }: MemoryOwners) => projectId !== 'shop' && !assistantId;
  expect(await importEntries(memory.files, entries, { kind: 'both' }, isHere)).toEqual({ added: 3, skipped: 4 });
});

test('an import fills a file to its limit, and a file of another kind is refused', async () => {
  // Each content is different, as equal ones would be skipped as known and blur the count.
  const many = (count: number, prefix: string) =>
    Array.from({ length: count }, (_, at) => entryOf({ id: `${prefix}-${at}`, content: `${prefix} ${at}` }));
  // One place is left. Of three new entries one goes in and two are counted as skipped, where
  // `addEntry` would throw.
  await memory.saveEntries(many(MEMORY_LIMITS.maxEntries - 1, 'old'));
  expect(await importEntries(memory.files, many(3, 'new'), { kind: 'both' })).toEqual({ added: 1, skipped: 2 });
  // The smallest export that is accepted. Each case below spoils one field of it, so a complaint
  // can have just one cause.
  const good = { format: 'reroruv-memory', version: 1, kind: 'both', entries: [] };
  expect(parseMemoryExport(good).entryCount).toBe(0);
  for (const [change, complaint] of [
    [{ format: 'x' }, 'not a Reroruv memory export'],
    [{ version: 2 }, 'version is not supported'],
    [{ entries: null }, 'no entries array'],
    [{ kind: 'all' }, 'kind is invalid'],
    [{ entries: [entryOf({ id: 'a' }), { id: 'b' }] }, /Memory entry 1 is invalid: Memory entry 0 label/],
  ] as const)
    expect(() => parseMemoryExport({ ...good, ...change })).toThrow(complaint);
});
