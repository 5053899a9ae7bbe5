/*
 * Checks how assistants, their knowledge history and the archive filter behave on a real test
 * database. The first test stores a sparse and a complete assistant, damages single columns with
 * raw SQL and then makes partial updates, to show that a bad or changed part leaves the others as
 * they were. The second saves one version more than the history holds. The third filters a longer
 * list of records by two archive entries, one for an assistant and one for a thread.
 */
import { expect, test } from 'vitest';
import type { Assistant } from '../../../lib/types/assistant.ts';
import { filterArchivedThreadRecords } from '../archive-visibility.ts';
import { testDatabase } from '../test-database.ts';
import { AssistantKnowledgeRevisionRepo } from './assistant-knowledge-revision-repo.ts';
import { AssistantRepo } from './assistant-repo.ts';

/**
 * Has no optional field, so the columns for those are stored as NULL and must come back as missing
 * keys.
 */
const plain: Assistant = {
  id: 'a',
  name: 'Reviewer',
  scheduled: true,
  schedule: null,
  knowledge: '',
  connections: [],
  paused: false,
  pinned: false,
  createdAt: 1,
  updatedAt: 2,
};
/**
 * Gives a value to every column that the repository writes, so a column that is lost on the way in
 * or out shows up in the comparison.
 */
const full: Assistant = {
  ...plain,
  id: 'full',
  description: 'Reads changes',
  scheduleName: 'Mornings',
  color: '#fff',
  icon: 'icon.webp',
  iconType: 'bolt',
  customSvg: '<svg/>',
  schedule: { cadence: 'weekly', times: ['08:05'], weekdays: [1, 3] },
  scheduleUpdatedAt: 3,
  knowledge: '# Be kind',
  knowledgeUpdatedAt: 4,
  connections: [{ utilityId: 'u', label: 'Mail', kind: 'mcp', required: true, setup: 'Sign in' }],
  delivery: { channel: 'email', target: 'me@example.test', note: 'short' },
  priority: { timeliness: 'today', impact: 'team' },
  agents: { primary: { harnessId: 'h', providerId: 'p', modelId: 'm' }, fallbacks: [] },
  execution: { vantleId: 'v', vantlePath: '/x' },
  paused: true,
  pinned: true,
  pinnedAt: 5,
  sortOrder: 6,
  builtin: true,
};

test('an assistant comes back as it was stored, and a damaged part costs no other', async () => {
  using database = await testDatabase();
  const repo = new AssistantRepo(database);
  repo.upsert(plain);
  repo.upsert(full);
  expect([repo.get('a'), await repo.getViaWorker('full'), await repo.getViaWorker('none')]).toEqual([
    plain,
    full,
    undefined,
  ]);

  const usable = { harnessId: 'h', providerId: 'p', modelId: 'm2' };
  // Each entry names a column, the value forced into it and what the assistant then reads as, on
  // top of the plain one. An empty object means that the part is simply absent. Among the agents,
  // the incomplete primary and the number are dropped and the usable fallback remains.
  const damage: [column: string, value: unknown, read: Partial<Assistant>][] = [
    ['scheduled', null, { scheduled: true }],
    ['schedule', { times: ['08:00'] }, { schedule: null }],
    ['connections', { utilityId: 'u' }, { connections: [] }],
    ['connections', [{ utilityId: 'u' }], { connections: [] }],
    ['agents', { primary: { harnessId: 'h' }, fallbacks: [usable, 1] }, { agents: { fallbacks: [usable] } }],
    ['delivery', { channel: 'In app', target: 'x' }, { delivery: { channel: 'in-app' } }],
    ['delivery', { channel: 'pigeon' }, {}],
    ['priority', { timeliness: 'today' }, {}],
    ['execution', { vantleId: '' }, {}],
    ['execution', { vantleId: 'v', vantlePath: '' }, { execution: { vantleId: 'v' } }],
  ];
  for (const [column, value, read] of damage) {
    // Writes all columns again, which undoes the damage of the previous round.
    repo.upsert(plain);
    database.run(`UPDATE assistants SET ${column} = ? WHERE id = 'a'`, value === null ? null : JSON.stringify(value));
    expect(repo.get('a')).toEqual({ ...plain, ...read });
  }
  // Here the text itself is broken JSON, not just JSON of the wrong shape.
  database.run("UPDATE assistants SET schedule = '{', agents = '[' WHERE id = 'a'");
  expect(repo.get('a')).toMatchObject({ schedule: null, name: 'Reviewer' });

  // Only the priority is given, so the delivery stored before must still be there afterwards.
  repo.updateReporting('full', { priority: { timeliness: 'whenever', impact: 'personal' } }, 9);
  repo.updateScheduled('full', false, 10);
  // Switching the schedule off clears these three columns, so they are taken out of what is
  // expected.
  const { schedule: _s, scheduleName: _n, scheduleUpdatedAt: _u, ...rest } = full;
  expect(repo.get('full')).toEqual({
    ...rest,
    scheduled: false,
    schedule: null,
    priority: { timeliness: 'whenever', impact: 'personal' },
    updatedAt: 10,
  });
});

test('the newest forty versions of the knowledge stay, with their numbers', async () => {
  using database = await testDatabase();
  new AssistantRepo(database).upsert(plain);
  const revisions = new AssistantKnowledgeRevisionRepo(database);
  // The number and the creation time run together from 1 to 41. The first line has 161 letters,
  // one more than an excerpt holds, so the cut and its ellipsis can be seen.
  for (let at = 1; at <= 41; at += 1)
    revisions.append({
      id: `r${at}`,
      assistantId: 'a',
      knowledge: `\n  ${'x'.repeat(161)}\n\nend`,
      cause: 'edit',
      createdAt: at,
    });
  const list = await revisions.listViaWorker('a');
  // After 41 saves number 1 is gone: 40 versions remain, from 41 down to 2, and they are not
  // renumbered.
  expect([revisions.count('a'), list.length, list[0]?.sequence, list.at(-1)?.sequence]).toEqual([40, 40, 41, 2]);
  expect(list[0]).toEqual({
    id: 'r41',
    assistantId: 'a',
    sequence: 41,
    cause: 'edit',
    characters: 169,
    lines: 2,
    excerpt: `${'x'.repeat(160)}…`,
    createdAt: 41,
  });
  expect((await revisions.getViaWorker('a', 'r41'))?.knowledge).toContain('end');
  // The version exists but belongs to assistant `a`, so asking for it under another one gives
  // null.
  expect(await revisions.getViaWorker('b', 'r41')).toBeNull();
});

test('records of archived assistants and threads are left out, in whatever number', async () => {
  using database = await testDatabase();
  // Even positions belong to `a0` and odd ones to `a1`. Archiving `a1` removes 65 of the 130
  // records, and the archived thread `t128` removes one more from `a0`, which leaves 64.
  const records = Array.from({ length: 130 }, (_, at) => ({ assistantId: `a${at % 2}`, thread: `t${at}` }));
  database.run(
    "INSERT INTO archives (kind, entity_id, archived_at) VALUES ('assistant', 'a1', 0), ('thread', 't128', 0)",
  );
  // A database in memory has no worker.
  const reader: Pick<typeof database, 'queryViaWorker'> = {
    queryViaWorker: (sql, params, maxRows) => database.queryViaWorker(sql, params, maxRows),
  };
  const kept = await filterArchivedThreadRecords(reader, records, ({ thread }) => [thread]);
  expect(kept).toEqual(records.filter(({ assistantId, thread }) => assistantId === 'a0' && thread !== 't128'));
});
