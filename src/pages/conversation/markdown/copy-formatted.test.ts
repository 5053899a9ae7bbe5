/*
 * Checks the two ways an answer leaves the conversation: copied as HTML beside its source, and cut
 * down to plain words for a quote. Both are fed the same sample, which holds a link into the
 * project, a web link, raw HTML, a table and a ticked item.
 */
import { expect, test, vi } from 'vitest';
import { plainWords } from '../../state/plain-words.ts';
import { copyFormatted } from './copy-formatted.ts';

const ANSWER = `## Rounding

See [total.js](src/total.js) and [the **docs**](https://example.com/round), <img src="https://example.com/seen">

| in | out |
|---|---|
| 1<br>a | \`2\` |

- [x] done`;

test('an answer is copied with its form, without HTML of its own and links into the project', async () => {
  const write = vi.fn<(items: Record<string, string>[]) => void>();
  vi.stubGlobal('navigator', { clipboard: { write } });
  vi.stubGlobal(
    'ClipboardItem',
    class {
      /**
       * Keeps each format as a property of the item, so the test can read the strings back from
       * what was written.
       */
      constructor(formats: Record<string, string>) {
        Object.assign(this, formats);
      }
    },
  );
  await copyFormatted(ANSWER);
  const copied = write.mock.calls[0]?.[0][0];
  expect(copied?.['text/plain']).toBe(ANSWER);
  expect(copied?.['text/html']).toContain(
    '<p>See total.js and <a href="https://example.com/round">the <strong>docs</strong></a>, &lt;img',
  );
  // `[^]*` also matches line breaks, so this checks the pieces and their order, not the markup
  // between them.
  expect(copied?.['text/html']).toMatch(/<h2>Rounding<[^]*<td>1<br>a<[^]*<td><code>2<[^]*☑ done/);
});

test('a quote in one line has the words alone', () => {
  expect(plainWords(ANSWER).split(/\s+/).join(' ').trim()).toBe(
    'Rounding See total.js and the docs, <img src="https://example.com/seen"> in, out; 1 a, 2; [x] done',
  );
  // Stars in file patterns and sums are no emphasis and must stay.
  expect(plainWords('**Gone:** `dist/*.js`, *all* of src/**/*.snap, 2*3 files. `npm test | tee log` *passes*.')).toBe(
    'Gone: dist/*.js, all of src/**/*.snap, 2*3 files. npm test | tee log passes.',
  );
  expect(plainWords('**So:**\n```python\n# All\nmake(**fields, size=2 ** 3)\n```\n**Done**').split(/\n+/)).toEqual([
    'So:',
    '# All',
    'make(**fields, size=2 ** 3)',
    'Done',
  ]);
});
