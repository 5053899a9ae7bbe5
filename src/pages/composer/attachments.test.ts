/*
 * Checks which MIME type `draftFile` settles on when the name and the given type disagree.
 */
import { expect, test } from 'vitest';
import { draftFile } from './attachments.ts';

test('a file is what its name says, and what the desktop says where that tells nothing', () => {
  const typeOf = (name: string, type = '') => draftFile(`/p/${name}`, name, type).mime;
  expect(typeOf('go.mod', 'audio/x-mod')).toBe('text/plain');
  expect(typeOf('index.mts', 'video/mp2t')).toBe('text/plain');
  expect(typeOf('photo.heic', 'image/heic')).toBe('image/heic');
  // The name has no extension to go by, so the given type decides.
  expect(typeOf('Pasted text, 9 lines', 'text/plain')).toBe('text/plain');
  expect(typeOf('data')).toBe('application/octet-stream');
});
