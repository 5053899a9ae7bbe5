import { expect, test } from 'vitest';
import { treeFileAddress } from '../windows/app-file-address.ts';
import { byteRange } from './preview-range.ts';
import { previewExtensionsForKind, previewTypeForPath } from './preview-types.ts';

test.each<[string | null | undefined, string | null]>([
  [undefined, '0-999'],
  ['', '0-999'],
  ['bytes=0-', '0-999'],
  ['bytes=500-', '500-999'],
  ['bytes=-100', '900-999'],
  ['bytes=-5000', '0-999'],
  ['bytes=0-99999', '0-999'],
  ['bytes=999-999', '999-999'],
  [' bytes=0-1 ', '0-1'],
  ['bytes=00-01', '0-1'],
  ...[
    'bytes=1000-',
    'bytes=5-4',
    'bytes=-0',
    'bytes=-',
    'bytes=0-1,5-6',
    'Bytes=0-1',
    'items=0-1',
    'bytes= 0-1',
    'bytes=0-9007199254740992',
  ].map((value): [string, null] => [value, null]),
])('of 1000 bytes the header %j asks for %s', (header, range) => {
  const part = byteRange(header, 1000);
  expect(part && `${part.start}-${part.end}`).toBe(range);
});

test('the name decides how a file is shown, unless somebody says that it plays', () => {
  expect(previewTypeForPath('a/Photo.PNG')).toMatchObject({ kind: 'image', mime: 'image/png', maxBytes: 33_554_432 });
  for (const path of ['dist.v2/README', 'notes.', 'main.ts', 'png'])
    expect(previewTypeForPath(path, 'image/png'), path).toBeNull();
  expect(previewTypeForPath('clip', 'Video/MP4; codecs=x')).toMatchObject({
    extension: '.media',
    kind: 'video',
    mime: 'video/mp4',
  });
  expect(previewExtensionsForKind('image')).toBe('PNG, JPG, JPEG, GIF, WEBP, AVIF, ICO, BMP, SVG');
});

test('an address holds any name', () => {
  expect(treeFileAddress({ projectId: 'p', path: 'a b/c#1?.png', scopeBucketId: 's', version: 3 })).toBe(
    'appfile://project/p/a%20b/c%231%3F.png?scope=s&v=3',
  );
  expect(treeFileAddress({ projectId: 'inbox', threadId: 't', path: 'x.png' })).toBe('appfile://thread/inbox/t/x.png');
});
