import { expect, it } from 'vitest';
import { testDatabase } from './test-database.ts';

it('opens with the full schema, nests transactions and rolls back what failed', async () => {
  using database = await testDatabase();
  const insert = 'INSERT INTO projects (id, name, created_at, updated_at) VALUES (?, ?, 1, 1)';
  database.transaction(() => {
    database.run(insert, 'a', 'One');
    expect(() => database.transaction(() => {
      database.run(insert, 'b', 'Two');
      database.run(insert, 'a', 'Again');
    })).toThrow('UNIQUE');
  });
  expect(database.all('SELECT id FROM projects')).toEqual([{ id: 'a' }]);
  expect(database.get('SELECT name FROM projects WHERE id = ?', 'b')).toBeUndefined();
});
