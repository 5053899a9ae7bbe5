import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { grep } from './project-search.ts';

test('a match is shown and reached also far along its line', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'search-'));
  try {
    writeFileSync(join(folder, 'a.txt'), `  const total = 1;\n${'é'.repeat(500)} const total = 2;\n`);
    const { locations } = await grep(
      folder,
      { query: 'total', caseSensitive: false },
      process.env,
      new AbortController().signal,
    );
    expect(locations).toEqual([
      { path: 'a.txt', line: 1, character: 8, preview: 'const total = 1;' },
      { path: 'a.txt', line: 2, character: 507, preview: `…${'é'.repeat(17)} const total = 2;` },
    ]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
