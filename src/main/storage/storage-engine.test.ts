/*
 * Runs the storage engine against a real folder and checks both what it answers and what lies on
 * disk. Files are often planted by hand first, to see how a start or a read copes with old,
 * damaged or out-of-range content. Further tests make changes at once, through one engine or two,
 * and expect none to be lost. The rest covers growing logs read by byte position, the removal of a
 * folder still in use, and documents kept in a project's own folder.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { APP_NAME } from '../../lib/brand.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS } from '../../lib/types/app-config.ts';
import { DEFAULT_CONFIG } from '../../lib/settings/settings.ts';
import { StorageEngine } from './storage-engine.ts';
import { TDL_PROMPT_DEFINITIONS } from './tdl-prompts.ts';

let root: string;
let storage: StorageEngine;
const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
/**
 * Writes straight to disk, past the engine's checks and queues, as another program or a user
 * would.
 */
const put = (path: string, text: string): void => {
  mkdirSync(join(root, path, '..'), { recursive: true });
  writeFileSync(join(root, path), text);
};
const json = (path: string): unknown => JSON.parse(readFileSync(join(root, path), 'utf8'));

beforeEach(() => {
  // The root is one level below the temporary folder, so it does not exist when a test starts, and
  // a project can lie beside it and still be removed by `afterEach`.
  root = join(mkdtempSync(join(tmpdir(), 'storage-')), 'root');
  storage = new StorageEngine({ root, log });
});
afterEach(() => rmSync(join(root, '..'), { recursive: true, force: true }));

describe('start', () => {
  test('an empty root gets its folders and default files once', async () => {
    await storage.initialize();
    expect(readdirSync(root)).toEqual(expect.arrayContaining(['projects', 'memory', 'chats-cwd', 'wrk-names.json']));
    expect(json('config.json')).toEqual(DEFAULT_CONFIG);
    expect(json('bundled-pi-file-policy.json')).toEqual({ enabled: true, patterns: DEFAULT_BUNDLED_PI_FILE_PATTERNS });
    expect(json('providers.json')).toEqual({ providers: [] });
    // The mask keeps the permission bits and drops those for the file type.
    expect([statSync(root).mode & 0o777, statSync(join(root, 'config.json')).mode & 0o777]).toEqual([0o700, 0o600]);

    // An empty file still counts as present, so the second start must not fill in the default.
    put('wrk-names.json', '');
    // The older form is a bare list, which reads as enabled. Both entries trim to `*.pem`, and
    // duplicates collapse to one.
    put('bundled-pi-file-policy.json', '[" *.pem ", "*.pem"]');
    await storage.initialize();
    expect(readFileSync(join(root, 'wrk-names.json'), 'utf8')).toBe('');
    expect(json('bundled-pi-file-policy.json')).toEqual({ enabled: true, patterns: ['*.pem'] });
    // One empty pattern makes the whole policy count as damaged, so `enabled: false` is not
    // believed. The defaults come first, then the entry that could be read.
    put('bundled-pi-file-policy.json', '{"enabled": false, "patterns": ["customers/**", ""]}');
    await storage.initialize();
    const patterns = [...DEFAULT_BUNDLED_PI_FILE_PATTERNS, 'customers/**'];
    expect(json('bundled-pi-file-policy.json')).toEqual({ enabled: true, patterns });
  });

  test('damaged settings stop the start and stay as they are', async () => {
    put('config.json', '{"theme": ');
    await expect(storage.initialize()).rejects.toThrow(`Corrupt JSON file "${join(root, 'config.json')}": `);
    expect(readFileSync(join(root, 'config.json'), 'utf8')).toBe('{"theme": ');
  });

  test('files of older layouts move to their places, never over newer ones', async () => {
    put('behavior.md', 'Be kind.');
    put('memory.md', 'old');
    // With both files there, the newer place wins; the old file must still be gone from the top
    // folder afterwards.
    put('memory/memory.md', 'new');
    put('projects/p/threads/t/memory.md', 'thread');
    put('routines/r/icon.png', 'icon');
    await storage.initialize();
    expect(await storage.readRaw('memory/memory.md')).toBe('new');
    expect(await storage.readRaw('memory/projects/p/threads/t/memory.md')).toBe('thread');
    expect(existsSync(join(root, 'assistants/r/icon.png'))).toBe(true);
    expect((await storage.getConfig()).agentBehaviorPrompt).toBe('Be kind.');
    expect(['memory.md', 'behavior.md', 'routines'].filter((name) => existsSync(join(root, name)))).toEqual([]);

    // The moves run once per root, so a file that turns up later under an old name is no longer
    // taken for a leftover.
    put('memory.md', 'left alone once the move is recorded');
    await storage.initialize();
    expect(existsSync(join(root, 'memory.md'))).toBe(true);
  });
});

describe('settings', () => {
  // Each row gives a key, its stored value and the value read. Numbers come back within bounds: a
  // lead of 3,600,000 ms reads as 1,800,000 and -5 as 0. Unknown choices fall back to a default.
  // An unknown key survives at the top level and inside `memory`, but not inside `design`.
  test.each([
    ['contrastLevel', 'high', 'normal'],
    ['shareAnonymousUsage', null, true],
    ['shareAnonymousUsage', false, false],
    ['backgroundWakeLeadMs', 3_600_000, 1_800_000],
    ['backgroundWakeLeadMs', -5, 0],
    ['maxBackgroundWakeHoldMs', 10, 60_000],
    ['tdlCleanupRetentionDays', 0, 1],
    ['tdlCleanupRetentionDays', 1_000, 365],
    ['backgroundMode', 'sometimes', 'scheduled'],
    ['browserSearchEngine', ' ', 'duckduckgo'],
    ['zoomLevel', 'big', 1],
    ['zoomLevel', 0, 1],
    ['theme', 'pink', 'system'],
    ['ideLanguageServers', 'none', undefined],
    ['somethingNewer', { kept: true }, { kept: true }],
    [
      'sound',
      { historyLimit: 0, cues: { volume: 0.2 } },
      { ...DEFAULT_CONFIG.sound, cues: { ...DEFAULT_CONFIG.sound.cues, volume: 0.2 } },
    ],
    [
      'memory',
      { enabled: false, retentionDays: 9 },
      { enabled: false, chatEnabled: true, entries: [], retentionDays: 9 },
    ],
    ['design', { assignments: [{ id: 'a', label: 'A', produces: 'image' }], more: 1 }, { assignments: [] }],
  ])('%s stored as %j reads as %j', async (key, stored, expected) => {
    put('config.json', JSON.stringify({ [key]: stored }));
    // Looked up by entry because some keys are not part of the config type; a key that is absent
    // gives undefined, as `ideLanguageServers` expects.
    expect(Object.entries(await storage.getConfig()).find(([name]) => name === key)?.[1]).toEqual(expected);
  });

  test('lists keep their first usable entries', async () => {
    const model = { harnessId: 'codex', providerId: 'openai', modelId: 'm' };
    put(
      'config.json',
      JSON.stringify({
        modelProfiles: [
          { id: 'no-model' },
          { ...model, id: 'p0', permissionLevel: 'vantle_mode' },
          ...Array.from({ length: 30 }, (_, at) => ({ ...model, id: `p${at}`, name: 'P' })),
        ],
        design: {
          assignments: Array.from({ length: 15 }, (_, at) => ({ id: `d${at}`, label: 'D', selection: model })),
        },
        agentDefaults: { worker: model, pawn: { harnessId: 'codex' } },
      }),
    );
    const config = await storage.getConfig();
    // `no-model` is skipped and `p0`, stored twice, is kept once, so the 24 places go to `p0` up
    // to `p23`.
    expect(config.modelProfiles.map(({ id }) => id)).toEqual(Array.from({ length: 24 }, (_, at) => `p${at}`));
    expect(config.modelProfiles[0]?.permissionLevel).toBe('auto_review');
    expect(config.design.assignments).toHaveLength(12);
    // `pawn` names a harness but no provider or model, so it is left out rather than half filled.
    expect(config.agentDefaults).toEqual({ syncFromThreadChanges: true, worker: model });
  });

  test('changes made at once are all kept, also by another instance', async () => {
    await storage.initialize();
    const sibling = new StorageEngine({ root, log });
    let heard = 0;
    const stop = storage.onWrite('config.json', () => {
      heard += 1;
    });
    await Promise.all([
      storage.updateConfig((config) => ({ ...config, theme: 'dark' })),
      sibling.updateConfig((config) => ({ ...config, userName: 'Ann' })),
      storage.updateConfig((config) => ({
        ...config,
        appFontSize: 15,
        bundledPiSensitiveFileProtectionEnabled: false,
      })),
    ]);
    expect(await storage.getConfig()).toMatchObject({
      theme: 'dark',
      userName: 'Ann',
      appFontSize: 15,
      bundledPiSensitiveFileProtectionEnabled: false,
    });
    // Two of the three changes went through `storage`; the sibling's write to the same file is not
    // heard here.
    expect(heard).toBe(2);
    stop();
    // `saveConfig` gets a whole config, so the sibling reads the present one first; otherwise
    // `userName` would not be carried over.
    await sibling.saveConfig({ ...(await sibling.getConfig()), theme: 'light' });
    expect(await storage.getConfig()).toMatchObject({ theme: 'light', userName: 'Ann' });
    // The file policy and the behavior prompt are part of what `getConfig` answers but live in
    // files of their own, so no copy may remain here that could disagree.
    expect(Object.keys(json('config.json') as object).filter((key) => /Pi|agentBehavior/.test(key))).toEqual([]);
  });

  test('a refused file pattern leaves every file as it was', async () => {
    await storage.initialize();
    // A blank pattern is empty once trimmed. It has to be refused before the first write, or the
    // dark theme would be saved without the patterns.
    await expect(
      storage.updateConfig((config) => ({ ...config, theme: 'dark', bundledPiSensitiveFilePatterns: [' '] })),
    ).rejects.toThrow('Protected file patterns must contain 1 to 256 printable characters');
    expect((await storage.getConfig()).theme).toBe('system');
    // 129 patterns are one more than the limit of 128, so the stored policy is not accepted and
    // its `enabled: false` does not switch protection off.
    put(
      'bundled-pi-file-policy.json',
      JSON.stringify({ enabled: false, patterns: Array.from({ length: 129 }, String) }),
    );
    expect((await storage.getConfig()).bundledPiSensitiveFileProtectionEnabled).toBe(true);
  });
});

test('saving a shipped prompt drops the edited one', async () => {
  const workEthics = TDL_PROMPT_DEFINITIONS[0]!;
  await storage.saveTdlPrompt('work-ethics', ' Mine, in {{APP_NAME}} ');
  expect((await storage.getConfig()).agentBehaviorPrompt).toBe(`Mine, in ${APP_NAME}`);
  expect((await storage.getTdlPromptSettings()).map(({ customized }) => customized)).toEqual([true, false]);
  // Surrounding space and the filled-in app name do not make a text differ from the shipped one,
  // so this counts as a return to it.
  await storage.saveTdlPrompt('work-ethics', ` ${workEthics.defaultTemplate.replaceAll('{{APP_NAME}}', APP_NAME)}\n`);
  expect(existsSync(join(root, 'prompts/work-ethics.md'))).toBe(false);
  await expect(storage.saveTdlPrompt('work-ethics', ' ')).rejects.toThrow('TDL prompt cannot be empty');
});

test("worker names are the user's, filled up while they are few", async () => {
  await storage.initialize();
  await storage.saveCustomWorkerNames(['ann', 'ben', 'cy']);
  const names = await storage.getWorkerNames();
  expect(names.slice(0, 3)).toEqual(['ann', 'ben', 'cy']);
  expect(new Set(names).size).toBe(10);
  // Names are brought to one form: the first becomes `blue-fox`, the dots leave nothing, 7 is no
  // text, and the last repeats the first. With the custom file gone, the list is not filled up to
  // ten.
  put('wrk-names.json', '["  Blue  Fox! ", "...", 7, "blue-fox"]');
  rmSync(join(root, 'wrk-names-custom.json'));
  expect(await storage.getWorkerNames()).toEqual(['blue-fox']);
});

test('reported vision models are found again in any spelling', async () => {
  // The first and third differ only in case and outer spaces, so they share one entry, even when
  // added at once.
  await Promise.all([
    storage.addVisionModel(' GPT-x '),
    storage.addVisionModel('other'),
    storage.addVisionModel('gpt-X'),
  ]);
  expect([await storage.hasVisionModel('gpt-x'), await storage.hasVisionModel('nope')]).toEqual([true, false]);
  expect(json('vision-models.json')).toHaveLength(2);
  put('vision-models.json', '{"damaged');
  await storage.addVisionModel('new');
  // One is the new list, the other the damaged file kept under a longer name.
  expect(readdirSync(root).filter((name) => name.startsWith('vision-models.json'))).toHaveLength(2);
});

describe('growing files', () => {
  test('writes land in call order and failures stop nobody', async () => {
    const path = 'a/b/log.jsonl';
    await Promise.all(Array.from({ length: 50 }, (_, at) => storage.appendRaw(path, `${at}\n`)));
    // The text ends with a line break, so the split leaves an empty last piece that `slice` drops.
    expect((await storage.readRaw(path))!.split('\n').slice(0, -1).map(Number)).toEqual(
      Array.from({ length: 50 }, (_, at) => at),
    );

    // Earlier appends made this folder; an engine that remembered it as present would fail on the
    // next one.
    rmSync(join(root, 'a'), { recursive: true });
    await storage.appendRaw(path, 'again\n');
    const rewritten = storage.rewriteRawFrom(path, 0, (tail) => tail.toUpperCase());
    const appended = storage.appendRaw(path, 'later\n');
    // The failure reaches only its own caller. `later` stays in lower case because its append
    // waited for the first rewrite, and the failed one leaves the text alone.
    await expect(
      storage.rewriteRawFrom(path, 0, () => {
        throw new Error('no');
      }),
    ).rejects.toThrow('no');
    await Promise.all([rewritten, appended]);
    expect(await storage.readRaw(path)).toBe('AGAIN\nlater\n');
  });

  test('tails end with a line, chunks anywhere', async () => {
    await storage.appendRaw('log', 'é1\nhalf');
    // `é` takes two bytes, so the first line ends at byte 4 of 8; `half` waits for its line break.
    expect(await storage.readRawTail('log', 0)).toEqual({ content: 'é1\n', nextByte: 4, size: 8 });
    // No line ends after byte 5, so the position stays and the next read can start there again.
    expect(await storage.readRawTail('log', 5)).toEqual({ content: '', nextByte: 5, size: 8 });
    // A position past the end, as after a file has shrunk, comes back to the size.
    expect(await storage.readRawTail('log', 99)).toEqual({ content: '', nextByte: 8, size: 8 });
    expect(await storage.readRawTail('none', 0)).toBeNull();
    expect(await storage.readRawChunk('log', 2, 3)).toEqual({
      buffer: Buffer.from('1\nh'),
      bytesRead: 3,
      nextByte: 5,
      size: 8,
    });
    expect(await storage.readRawChunk('log', 8, 3)).toMatchObject({ bytesRead: 0, nextByte: 8 });
  });
});

test('a folder goes also while the program that it was for still writes there', async () => {
  put('account/1', '');
  let file = 1;
  // New files keep arriving while the folder is being emptied, so a single pass may find it filled
  // again. Once the folder is gone these writes fail, which is expected and swallowed.
  const writing = setInterval(() => void writeFile(join(root, `account/${++file}`), '').catch(() => undefined), 0);
  setTimeout(() => clearInterval(writing), 150);
  await storage.remove('account');
  clearInterval(writing);
  expect(existsSync(join(root, 'account'))).toBe(false);
});

test("planning documents lie in the project's own folder", async () => {
  const folder = join(root, '..', 'project');
  mkdirSync(folder);
  const project = { path: folder, source: 'local' as const };
  await storage.writeProjectSpecRaw('p', 'sign-in', 'versions/1.md', '# One', project);
  expect(readFileSync(join(folder, '.tdl/specs/sign-in/versions/1.md'), 'utf8')).toBe('# One');
  expect(await storage.readProjectSpecRaw('p', 'sign-in', 'none.md', project)).toBeNull();
  await expect(storage.readProjectSpecRaw('p', 'Sign in', 'a', project)).rejects.toThrow(
    'Invalid feature slug: Sign in',
  );
  await expect(storage.readProjectSpecRaw('p', 'sign-in', '../a', project)).rejects.toThrow('parent traversal');
  await expect(storage.readProjectSpecRaw('p', 'sign-in', 'a', { ...project, source: 'ssh' })).rejects.toThrow(
    'Project p has no local filesystem root',
  );
  // Without a project passed in, the id has to be looked up, and none is stored under `p`.
  await expect(storage.readProjectSpecRaw('p', 'sign-in', 'a')).rejects.toThrow('Project not found: p');
  // `out` is a valid slug and the path has no parent step, so only following the link shows that
  // it leaves the project.
  symlinkSync('/etc', join(folder, '.tdl/specs/out'));
  await expect(storage.readProjectSpecRaw('p', 'out', 'passwd', project)).rejects.toThrow('follows a symlink outside');
});
