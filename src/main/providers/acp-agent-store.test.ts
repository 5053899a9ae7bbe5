/*
 * Checks the agent store against real files in a fresh temporary folder, together with the rules
 * that read and normalize agents. Tests write a file by hand or save through one store, then often
 * open another on the same folder to see what reached the disk. The last two exercise the rules
 * alone, without a store.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { acpUpdateCommandFor, normalizeAcpAgent, readAcpAgentInput } from '../agents/acp-agent-rules.ts';
import { AcpAgentStore } from './acp-agent-store.ts';

let root: string;
const file = () => join(root, 'acp-agents.json');
const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
/**
 * Each call starts with nothing in memory, so a second store on the same `root` acts like a
 * restart of the app.
 */
const openStore = () => new AcpAgentStore(new StorageEngine({ root }), log);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'acp-agents-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('the name is what an agent is known by', async () => {
  const store = openStore();
  await store.save({ name: 'My Agent', command: 'mine', args: ['  ', '--acp'], updateCommand: 'mine upgrade' });
  // Differs from "My Agent" in case and spacing only, so it changes that agent. The new spelling
  // and command win, while the arguments and update command it leaves out stay. The blank argument
  // of the first save has been dropped.
  await store.save({ name: ' my  agent', command: 'other' });
  const [agent, ...more] = await store.list();
  expect(more).toEqual([]);
  expect(agent).toMatchObject({
    id: 'acp-my-agent',
    name: 'my  agent',
    command: 'other',
    args: ['--acp'],
    updateCommand: 'mine upgrade',
    enabled: true,
  });
  // "My-Agent" is another name but leads to the same id, hence the suffix -2. Saving both at once
  // shows that neither write loses the other.
  await Promise.all([
    store.save({ name: 'My-Agent', command: 'mine' }),
    store.save({ name: 'Third', command: 'mine' }),
  ]);
  expect(store.snapshot().map(({ id }) => id)).toEqual(['acp-my-agent', 'acp-my-agent-2', 'acp-third']);
  // With an id given, a namesake is an error rather than the agent to change.
  await expect(store.save({ id: 'acp-third', name: 'MY AGENT', command: 'x' })).rejects.toThrow(
    'An agent named "my  agent" already exists. Give this one another name.',
  );
  await expect(store.save({ id: 'acp-gone', name: 'New', command: 'x' })).rejects.toThrow(
    'No ACP agent with id acp-gone exists',
  );
  await store.save({ id: 'acp-third', name: 'Third', command: 'mine', updateCommand: null, enabled: false });
  await store.remove('acp-my-agent-2');
  // Removing an id that does not exist resolves quietly, unlike saving to one.
  await store.remove('acp-gone');
  expect((await openStore().list()).map(({ id, enabled }) => [id, enabled])).toEqual([
    ['acp-my-agent', true],
    ['acp-third', false],
  ]);
});

// The variable KEY must be missing from the status, as must the timestamps. A program that cannot
// be found gets `detail` in place of `resolvedPath`.
test('the page learns where a program lies, and no variables', async () => {
  writeFileSync(
    file(),
    JSON.stringify({
      version: 1,
      agents: [
        { id: 'acp-a', name: 'A', command: process.execPath, env: { KEY: 'secret' } },
        { id: 'acp-b', name: 'B', command: 'no-such-program' },
      ],
    }),
  );
  expect(await openStore().statuses()).toEqual([
    { id: 'acp-a', name: 'A', command: process.execPath, args: [], enabled: true, resolvedPath: process.execPath },
    {
      id: 'acp-b',
      name: 'B',
      command: 'no-such-program',
      args: [],
      enabled: true,
      detail: '"no-such-program" was not found on PATH.',
    },
  ]);
});

test('a store that holds an agent twice is healed, and a damaged one is kept aside', async () => {
  const row = (id: string, updatedAt: number) => ({ id, name: 'Twin', command: 'x', updatedAt });
  writeFileSync(
    file(),
    JSON.stringify({
      version: 1,
      agents: [
        row('acp-1', 5),
        row('acp-2', 9),
        row('acp-0', 9),
        { id: 'acp-3', name: 'Other', command: 'x' },
        { name: 'no id' },
      ],
    }),
  );
  // Of the three twins, acp-1 loses with 5 against 9, and acp-2 wins the tie with acp-0 by
  // standing first. The row without an id goes too, so five rows become two.
  expect((await openStore().list()).map(({ id }) => id)).toEqual(['acp-2', 'acp-3']);
  // Reading alone must have rewritten the file, since nothing was saved.
  expect(JSON.parse(readFileSync(file(), 'utf8')).agents).toHaveLength(2);

  writeFileSync(file(), '{ not json');
  // The older single-agent file lies beside the damaged one and must not be imported in its place,
  // so the list stays empty.
  writeFileSync(join(root, 'acp-agent.json'), JSON.stringify({ command: 'old' }));
  const store = openStore();
  expect(await store.list()).toEqual([]);
  await store.save({ name: 'New', command: 'new' });
  expect(readdirSync(root).some((name) => name.startsWith('acp-agents.json.damaged'))).toBe(true);
  expect(store.snapshot()).toHaveLength(1);
});

test('the one agent of an earlier version is taken over once', async () => {
  writeFileSync(join(root, 'acp-agent.json'), JSON.stringify({ command: 'old', args: ['acp'], env: { TOKEN: 't' } }));
  const store = openStore();
  expect(await store.list()).toMatchObject([
    { id: 'acp-acp-agent', name: 'ACP agent', command: 'old', args: ['acp'], env: { TOKEN: 't' } },
  ]);
  // Saving under the imported name changes that agent and keeps its TOKEN, which the input does
  // not mention.
  await store.save({ name: 'ACP agent', command: 'newer' });
  expect(await store.get('acp-acp-agent')).toMatchObject({ command: 'newer', env: { TOKEN: 't' } });
  await store.remove('acp-acp-agent');
  // The old file is still there, but an emptied store counts as a store, so the removed agent does
  // not come back.
  expect(await openStore().list()).toEqual([]);
});

// Each row spoils one field of an otherwise valid agent. The 65 blank arguments are refused
// although blanks are dropped on saving, so they are counted first. The 367,001 base64 characters
// stand for about 275,250 bytes, above the 262,144 of 256 KiB.
test.each([
  [{ name: ' ' }, 'An agent name is required'],
  [{ command: '' }, 'The command that starts the agent is required'],
  [{ command: 'a\0b' }, 'The agent command contains an invalid character'],
  [{ args: Array<string>(65).fill(' ') }, 'Too many agent arguments'],
  [{ env: { '1X': '' } }, '"1X" is not a valid environment variable name'],
  [{ icon: 'https://x.test/a.png' }, 'The icon must be an image file'],
  [{ iconDark: `data:image/png;base64,${'A'.repeat(367_001)}` }, 'The dark icon is larger than 256 KiB'],
])('%j is refused', (change, message) => {
  expect(() => normalizeAcpAgent({ name: 'A', command: 'a', ...change }, undefined, 1)).toThrow(message);
});

test('what the page leaves out stays, what it clears goes', () => {
  const icon = 'data:image/svg+xml;utf8,<svg/>';
  const existing = normalizeAcpAgent({ name: 'A', command: 'a', icon, iconDark: icon }, undefined, 1);
  const input = readAcpAgentInput({
    name: 'A',
    command: 'a',
    args: [1, 'x'],
    icon: null,
    id: 'no agent',
    enabled: 'yes',
  });
  // Values of the wrong type and the malformed id are left out without an error, while the null
  // icon is kept because it means "clear".
  expect(input).toEqual({ name: 'A', command: 'a', args: ['x'], icon: null });
  // The null removes `icon`, and the unmentioned `iconDark` stays. `createdAt` comes from the
  // existing agent and `updatedAt` from the last argument.
  expect(normalizeAcpAgent(input, existing, 2)).toEqual({
    id: 'acp-a',
    name: 'A',
    command: 'a',
    args: ['x'],
    env: {},
    iconDark: icon,
    enabled: true,
    createdAt: 1,
    updatedAt: 2,
  });
  // As it is switched off.
  const off = readAcpAgentInput({ name: 'A', command: 'a', enabled: false });
  expect(normalizeAcpAgent(off, { ...existing, args: ['--acp'] }, 2)).toMatchObject({
    args: ['--acp'],
    enabled: false,
  });
  expect(() => readAcpAgentInput('x')).toThrow('An ACP agent is required');
  expect(acpUpdateCommandFor({ command: '/usr/bin/gemini' })).toContain('@google/gemini-cli');
});
