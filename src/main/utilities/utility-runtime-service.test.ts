/*
 * Runs the runtime service against a storage of its own for each test and looks at the real files.
 * The tests follow a runtime from `prepare` through reuse to `cleanup` and `dispose`, and check
 * that refused input leaves nothing on disk.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { expect, test } from 'vitest';
import { TestRegistry } from './registry/test-registry.ts';
import { UtilityRuntimeService } from './utility-runtime-service.ts';

const REQUEST = { projectPath: '/ledger', resolvedUtilities: [] };
/**
 * The content is a marker word: finding it in the manifest would mean that a secret had leaked
 * there.
 */
const file = (relativePath: string, id = relativePath) => ({ id, relativePath, content: 'sesame' });

test("a turn's files are its owner's alone, and only those of ended turns and instances go", async () => {
  using place = new TestRegistry();
  const service = new UtilityRuntimeService(place.storage);
  const overlay = { env: { B: 'sesame', A: '' }, configFiles: [file('claude/mcp.json', 'mcp')] };
  // No earlier runtime is passed, so equal overlays still give two separate directories.
  const [first, second] = [await service.prepare(REQUEST, overlay), await service.prepare(REQUEST, overlay)];
  // The mask drops the bits for the file type and leaves the permissions.
  const modes = [first.directory, first.configPaths['mcp'] ?? ''].map((path) => statSync(path).mode & 0o777);
  expect(modes).toEqual([0o700, 0o600]);
  expect(readFileSync(first.manifestPath, 'utf8')).not.toContain('sesame');

  // The directory is named after a process ID above the highest that Linux gives out, so its owner
  // counts as ended.
  await place.storage.write('utilities/runtime/99999999/left/manifest.json', {});
  // The two cleanups of `first` run at once and must share one removal, while `removeAbandoned`
  // has to leave this process's own directory alone.
  await Promise.all([service.removeAbandoned(), first.cleanup(), first.cleanup()]);
  expect(await place.storage.list('utilities/runtime')).toEqual([String(process.pid)]);
  expect([existsSync(first.directory), existsSync(second.directory)]).toEqual([false, true]);
  await service.dispose();
  expect(existsSync(second.directory)).toBe(false);
});

test('the files of an earlier start serve another one only as long as they are there', async () => {
  using place = new TestRegistry();
  const service = new UtilityRuntimeService(place.storage);
  const overlay = { configFiles: [file('claude/mcp.json')] };
  const earlier = await service.prepare(REQUEST, overlay);
  // The copy is another object with equal content, so this shows that overlays are compared by
  // value.
  expect(await service.prepare(REQUEST, { ...overlay }, earlier)).toBe(earlier);
  await earlier.cleanup();
  // The overlay is equal again, but the cleanup has made the service forget it, so new files are
  // written.
  const later = await service.prepare(REQUEST, overlay, earlier);
  expect(existsSync(later.manifestPath)).toBe(true);
  await service.dispose();
});

// The blank path normalises to `.`, and `a//b` to `a/b`, which is why it collides with the file
// before it.
test.for([
  ...['../a', 'a/../b', 'a\\..\\b', '/a', 'c:\\a', ' '].map((path) => [[file(path, 'a')], /^Invalid/] as const),
  [[file('a/b'), file('a//b')], /^Duplicate utility runtime config path/] as const,
  [[file('a', 'x'), file('b', 'x')], /^Duplicate utility runtime config file ID/] as const,
])('%j is refused before anything is written', async ([configFiles, refusal]) => {
  using place = new TestRegistry();
  const service = new UtilityRuntimeService(place.storage);
  await expect(service.prepare(REQUEST, { configFiles: [...configFiles] })).rejects.toThrow(refusal);
  expect(await place.storage.exists('utilities')).toBe(false);
});
