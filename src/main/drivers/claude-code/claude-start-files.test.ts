/*
 * Builds a throwaway project and account folder on disk, then checks when the fingerprint from
 * `readsAtStart` holds, changes or is undefined. Each test alters files through `write` and
 * compares what `read` gives before and after.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readsAtStart } from './claude-start-files.ts';

/**
 * Call it only inside a running test, since `onTestFinished` ties the removal of the folder to
 * that test.
 */
function place() {
  const root = mkdtempSync(join(tmpdir(), 'claude-start-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const write = (path: string, content: string): void => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  };
  write('work/shop/CLAUDE.md', 'Mind @docs/style.md');
  write('work/shop/docs/style.md', 'Short words');
  write('home/.claude/projects/shop/talk.jsonl', '{}');
  const start = { projectPath: join(root, 'work/shop'), configFolder: join(root, 'home/.claude'), repository: 'clean' };
  return { write, read: (change = {}) => readsAtStart({ ...start, nativeSessionId: 'talk', ...change }) };
}

test('a turn in a process that started earlier must not miss what the program reads only then', async () => {
  const { write, read } = place();
  const seen = [await read()];
  expect(await read()).toBe(seen[0]);
  write('work/shop/main.ts', 'export {}');
  // Only the `oauthAccount` object counts in this file, so a new start count leaves the hash
  // alone.
  write('home/.claude.json', '{"numStartups": 2}');
  expect(await read(), 'nothing that it reads').toBe(seen[0]);
  for (const path of [
    'work/CLAUDE.md',
    'work/shop/docs/style.md',
    'work/shop/.claude/rules/tests/lean.md',
    'work/shop/.claude/settings.local.json',
    'home/.claude/settings.json',
    'home/.claude/projects/shop/memory/MEMORY.md',
    'home/.claude/projects/shop/talk.jsonl',
  ]) {
    // Settings must stay valid JSON without hooks, or the reading would be undefined. The
    // conversation counts by its size, which grows here from two bytes.
    write(path, path.endsWith('.json') ? '{"model": "opus"}' : `Changed in ${path}`);
    seen.push(await read());
  }
  write('home/.claude.json', '{"oauthAccount": {"accountUuid": "another"}}');
  seen.push(await read(), await read({ repository: 'changed' }));
  // Ten readings: the first, seven from the loop and two from the last push. An unnoticed change
  // would repeat a hash and shrink the set.
  expect(new Set(seen).size).toBe(seen.length);
});

test.for([
  ['{"hooks": {"PreToolUse": [], "SessionEnd": []}}', true],
  ['{"hooks": {"SessionStart": []}}', false],
  ['{"enabledPlugins": {"a@b": true}}', false],
  ['{"hooks": ', false],
] as const)('with the settings %s a process may wait: %s', async ([settings, may]) => {
  const { write, read } = place();
  write('home/.claude/settings.json', settings);
  expect((await read()) !== undefined).toBe(may);
  // A plugin inside a skill rules out waiting before any settings are read, so even the first case
  // turns undefined.
  write('work/shop/.claude/skills/pack/.claude-plugin/plugin.json', '{}');
  expect(await read()).toBeUndefined();
});
