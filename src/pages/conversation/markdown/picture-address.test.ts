import { expect, test } from 'vitest';
import { pictureBeside } from './picture-address.ts';

const place = { projectId: 'p' };

test.each([
  ['img/a b.png', { path: 'docs/README.md', place }, 'appfile://project/p/docs/img/a%20b.png'],
  ['../logo.svg', { path: 'docs/README.md', place }, 'appfile://project/p/logo.svg'],
  ['/logo.svg', { path: 'docs/README.md', place }, 'appfile://project/p/logo.svg'],
  ['a.png', { path: '/home/ada/notes.md' }, 'appfile://standalone/?path=%2Fhome%2Fada%2Fa.png'],
  ['https://example.invalid/a.png', { path: 'README.md', place }, undefined],
])('the picture %s lies beside the text that names it', (source, file, url) => {
  expect(pictureBeside(file, source)?.url).toBe(url);
});
