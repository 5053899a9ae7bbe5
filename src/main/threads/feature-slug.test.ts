import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testDatabase } from '../database/test-database.ts';
import { ensureFeatureSlug } from './feature-slug.ts';

test('a thread keeps out of the documents of others, also of those that are deleted or on another machine', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'features-'));
  using database = await testDatabase();
  database.run("INSERT INTO projects (id, name, path, created_at, updated_at) VALUES ('p', '', ?, 0, 0)", folder);
  for (const id of ['a', 'b', 'c'])
    database.run(
      "INSERT INTO threads (id, project_id, title, created_at, updated_at, last_activity) VALUES (?, 'p', 'Totals', 0, 0, 0)",
      id,
    );
  mkdirSync(join(folder, '.tdl/specs/totals-2'), { recursive: true });
  const slugs = () => ['a', 'b', 'c'].map((id) => ensureFeatureSlug(database, 'p', id));
  expect(slugs()).toEqual(['totals', 'totals-3', 'totals-4']);
  mkdirSync(join(folder, '.tdl/specs/totals'));
  expect(slugs()).toEqual(['totals', 'totals-3', 'totals-4']);
  rmSync(folder, { recursive: true });
});
