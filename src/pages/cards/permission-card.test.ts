/*
 * Checks what `askedFor` gives the reader for changes to a file and for a call to a server's tool.
 * The rows flatten steps, the line about the change and its edits into one list, so their content
 * and order are compared together.
 */
import { expect, test } from 'vitest';
import { askedFor } from './permission-card.tsx';

test.each([
  [
    'NotebookEdit',
    { new_source: 'drop(table)', cell_id: 'c1' },
    ['A cell of the notebook then holds this.', '+drop(table)'],
  ],
  [
    'NotebookEdit',
    { new_source: '', cell_id: 'c1', edit_mode: 'delete' },
    ['new_source: ', 'cell_id: c1', 'edit_mode: delete'],
  ],
  ['Write', { content: '' }, ['The file is then empty.']],
  ['Edit', { old_string: 'a', new_string: 'b' }, ['-a+b']],
])('who is asked about a change by %s with %o reads what it would do', (permission, change, told) => {
  const path = '/p/notes.ipynb';
  const metadata = { input: { path, ...change } };
  const {
    about = [],
    steps,
    edits = [],
  } = askedFor({ id: '1', sessionId: 's', permission, patterns: [path], metadata }, '/p');
  // An empty `before` leaves out the minus part: a new cell reads `+drop(table)`, a replacement
  // `-a+b`.
  const texts = edits.map(({ before, after }) => `${before && `-${before}`}+${after}`);
  expect([...steps.map(({ text }) => text), about, ...texts].flat()).toEqual(['notes.ipynb', ...told]);
});

test('what a tool of a server is called with is read to its end', () => {
  // About 3,600 characters, far below the cut at 100,000, so the statement at the very end has to
  // come through.
  const sql = `${"INSERT INTO years VALUES ('quiet');\n".repeat(100)}DROP TABLE users`;
  const request = { id: '1', sessionId: 's', permission: 'mcp__db__query', patterns: [], metadata: { input: { sql } } };
  expect(askedFor(request, '/p').steps).toEqual([{ text: `sql: ${sql}` }]);
});
