/*
 * Checks how an address in a Markdown file is resolved from where that file lies, for pictures and
 * for links.
 */
import { expect, test } from 'vitest';
import { linkedPath, pictureBeside } from './picture-address.ts';

const place = { projectId: 'p' };

// With a `place` the path is relative to the project, and a leading `/` means the project's root.
// Without one the file stands alone, and the full path goes into the query.
test.each([
  ['img/a b.png', { path: 'docs/README.md', place }, 'appfile://project/p/docs/img/a%20b.png'],
  ['../logo.svg', { path: 'docs/README.md', place }, 'appfile://project/p/logo.svg'],
  ['/logo.svg', { path: 'docs/README.md', place }, 'appfile://project/p/logo.svg'],
  ['a.png', { path: '/home/ada/notes.md' }, 'appfile://standalone/?path=%2Fhome%2Fada%2Fa.png'],
  ['https://example.invalid/a.png', { path: 'README.md', place }, undefined],
])('the picture %s lies beside the text that names it', (source, file, url) => {
  expect(pictureBeside(file, source)?.url).toBe(url);
});

// Results are relative to the folder: beside `/home/ada/novel/chapters/a.md`, `people.md` gives
// `chapters/people.md`. With no file shown, the link starts at the folder itself.
test.each([
  ['02%20Salt.md#end', { path: 'chapters/01 The Quay.md', place }, 'chapters/02 Salt.md'],
  ['../people.md', { path: 'chapters/01 The Quay.md', place }, 'people.md'],
  ['file:///home/ada/novel/people.md', { path: 'chapters/01 The Quay.md', place }, 'people.md'],
  ['people.md', { path: '/home/ada/novel/chapters/a.md' }, 'chapters/people.md'],
  ['#end', { path: 'chapters/v1.md', place }, ''],
  ['./people.md', null, 'people.md'],
])('the link %s leads on from the file that holds it', (href, file, path) => {
  expect(linkedPath(href, '/home/ada/novel', file)).toBe(path);
});
