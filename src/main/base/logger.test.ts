import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { logDayName, parseLogFilePath } from './log-paths.ts';
import { listLogDayFolders, logPathKind, readLogFileTail, removeOldLogs } from '../diagnostics/log-reader.ts';
import { Logger } from './logger.ts';
import { addKeyMask, addSecretMask } from './secret-masks.ts';

let root: string;
let out: string[];
let err: string[];
const day = (): string => join(root, 'logs', logDayName());
const lines = (file: string): string[] =>
  existsSync(join(day(), file)) ? readFileSync(join(day(), file), 'utf8').trimEnd().split('\n') : [];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'logger-'));
  [out, err] = [[], []];
  vi.spyOn(process.stdout, 'write').mockImplementation((text) => out.push(String(text)) > 0);
  vi.spyOn(process.stderr, 'write').mockImplementation((text) => err.push(String(text)) > 0);
});
afterEach(async () => {
  await Logger.flush();
  vi.restoreAllMocks();
  vi.useRealTimers();
  rmSync(root, { recursive: true, force: true });
});

describe('formatting', () => {
  const cyclic: Record<string, unknown> = { name: 'a', list: Array.from({ length: 40 }, (_, at) => at) };
  cyclic['self'] = cyclic;
  test.each([
    [
      'plain values',
      ['x', 1, null, undefined, 10n, { big: 10n }, new Date(0), new Date(Number.NaN)],
      'x 1 null  10 {"big":"10"} 1970-01-01T00:00:00.000Z Invalid Date',
    ],
    ['bytes', [new Uint16Array(3), new ArrayBuffer(2)], '[Uint16Array: 6 bytes] [ArrayBuffer: 2 bytes]'],
    [
      'cycles and long lists',
      [cyclic],
      `{"name":"a","list":[${Array.from({ length: 32 }, (_, at) => at).join()}],"self":"[circular]"}`,
    ],
    ['depth', [{ a: { b: { c: { d: { e: 1 } } } } }], '{"a":{"b":{"c":{"d":{"e":"[truncated]"}}}}}'],
    [
      'getters that throw and methods named toJSON',
      [
        {
          get bad() {
            throw new Error('no');
          },
          toJSON() {
            throw new Error('no');
          },
          ['__proto__']: 1,
        },
      ],
      '{"bad":"[unavailable]","__proto__":1}',
    ],
    [
      'proxies that throw',
      [
        new Proxy(
          {},
          {
            ownKeys() {
              throw new Error('no');
            },
          },
        ),
      ],
      '[unavailable]',
    ],
    [
      'more than 16 arguments',
      Array.from({ length: 20 }, (_, at) => at),
      Array.from({ length: 16 }, (_, at) => at).join(' '),
    ],
    [
      'credentials',
      ['Authorization: Bearer abc', { password: 'a b' }],
      'Authorization: [REDACTED] {"password":"[REDACTED]"}',
    ],
  ])('%s', (_, args, expected) => {
    expect(Logger.format('info', args)).toBe(`[info] ${expected}`);
  });

  test('one call keeps a bounded number of characters and values', () => {
    expect(Logger.format('dev', ['x'.repeat(10_000)])).toHaveLength(8_192 + 6);
    expect(
      Logger.format(
        'dev',
        Array.from({ length: 16 }, () => 'x'.repeat(10_000)),
      ),
    ).toHaveLength(65_536 + 6);
    expect(Logger.format('dev', [Array.from({ length: 20 }, () => Array.from({ length: 20 }, () => 1))])).toContain(
      '"[truncated]"',
    );
    expect(Logger.format('error', [new TypeError('why')])).toMatch(/TypeError: why\n +at /);
  });
});

test('each level reaches its own console and files', async () => {
  Logger.initialize(join(root, 'logs'));
  expect(existsSync(join(root, 'logs'))).toBe(false);
  Logger.dev('one');
  Logger.info('two');
  Logger.error('three');
  await Logger.flush();
  expect([out, err]).toEqual([['[dev] one\n', '[info] two\n'], ['[error] three\n']]);
  expect(lines('main.jsonl').map((line): unknown => JSON.parse(line))).toMatchObject([
    { level: 'dev', message: 'one' },
    { level: 'info', message: 'two' },
    { level: 'error', message: 'three' },
  ]);
  expect(lines('debug.log')[0]).toMatch(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] \[info\] two$/);
  expect([lines('debug.log').length, lines('error.log').length]).toEqual([2, 1]);
  expect(statSync(join(day(), 'main.jsonl')).mode & 0o777).toBe(0o600);
});

test('no line holds a secret that the app knows, whatever it looks like', async () => {
  Logger.initialize(join(root, 'logs'));
  addSecretMask('thread', 'correct horse');
  addKeyMask('0123456789abcdef');
  Logger.error('Refused: 0123456789abcdef', new Error('"correct horse" is wrong'));
  await Logger.flush();
  expect(lines('main.jsonl')).toEqual([expect.stringMatching(/Refused: \[REDACTED\].*\[REDACTED\]\W+is wrong/)]);
});

test('lines refused by a full queue are counted', async () => {
  Logger.initialize(join(root, 'logs'));
  for (let at = 0; at < 1_100; at += 1) Logger.dev(at);
  await Logger.flush();
  expect(lines('main.jsonl')).toHaveLength(1_025);
  expect(lines('error.log')).toEqual([expect.stringContaining('Log writer saturated; omitted 76 sink lines')]);
});

test('a deleted folder costs some lines, never the rest of the day', async () => {
  Logger.initialize(join(root, 'logs'));
  Logger.info('before');
  await Logger.flush();
  rmSync(join(root, 'logs'), { recursive: true });
  Logger.info('lost from one file');
  await Logger.flush();
  expect(err).toEqual([expect.stringContaining('[error] durable log write failed: ENOENT')]);
  expect(lines('debug.log')).toEqual([expect.stringContaining('lost from one file')]);
});

test('a line belongs to the local day on which it was written', async () => {
  Logger.initialize(join(root, 'logs'));
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 1, 23, 59, 59) });
  Logger.info('late');
  vi.setSystemTime(new Date(2026, 2, 2, 0, 0, 1));
  Logger.info('early');
  await Logger.flush();
  expect(await listLogDayFolders(30, root)).toEqual(['2026-03-02', '2026-03-01']);
  expect(await listLogDayFolders(1, root)).toEqual(['2026-03-02']);
});

test('what was logged before the last 30 days goes', async () => {
  const logs = join(root, 'logs');
  const days = Array.from({ length: 31 }, (_, index) => logDayName(new Date(2026, 2, index + 1)));
  for (const name of [...days, 'agent-processes']) mkdirSync(join(logs, name), { recursive: true });
  for (const name of ['main.jsonl', 'agent-processes/old.log', 'agent-processes/new.log']) {
    writeFileSync(join(logs, name), 'x');
    if (!name.includes('new')) utimesSync(join(logs, name), new Date(2026, 2, 1), new Date(2026, 2, 1));
  }
  await removeOldLogs(root);
  expect(readdirSync(logs).toSorted()).toEqual([...days.slice(1), 'agent-processes']);
  expect(readdirSync(join(logs, 'agent-processes'))).toEqual(['new.log']);
});

test('readers get whole lines and name only log files', async () => {
  expect(await listLogDayFolders(30, root)).toEqual([]);
  mkdirSync(join(root, 'logs/2026-02-30'), { recursive: true });
  writeFileSync(join(root, 'logs/2026-02-28'), 'a file');
  writeFileSync(join(root, 'logs/main.jsonl'), 'first\nsecond\nthird');
  expect(await listLogDayFolders(30, root)).toEqual([]);
  expect(await readLogFileTail('logs/main.jsonl', 9, root)).toEqual({ content: 'third', bytes: 18 });
  expect(await readLogFileTail('logs/main.jsonl', 3, root)).toEqual({ content: '', bytes: 18 });
  expect(await readLogFileTail('logs/main.jsonl', 99, root)).toEqual({ content: 'first\nsecond\nthird', bytes: 18 });
  expect(await readLogFileTail('logs/none.log', 9, root)).toBeUndefined();
  expect([
    await logPathKind('logs', root),
    await logPathKind('logs/main.jsonl', root),
    await logPathKind('x', root),
  ]).toEqual(['directory', 'file', undefined]);
});

test.each([
  ['main.jsonl', { fileName: 'main.jsonl' }],
  ['/logs//main.jsonl', { fileName: 'main.jsonl' }],
  ['logs\\2026-09-24\\main.jsonl', { day: '2026-09-24', fileName: 'main.jsonl' }],
  ['logs/2026-09-24/extra/main.jsonl', undefined],
  ['secrets/vault.json', undefined],
  ['2026-09-24/..', undefined],
  ['logs', undefined],
  ['', undefined],
])('the path "%s" names %j', (raw, expected) => {
  expect(parseLogFilePath(raw)).toEqual(expected);
});
