/*
 * Checks that pictures are taken out of tool results and replaced by marker texts, and that a box
 * shrinks to a limit. The `lifted` array is passed in and filled by the calls, so within a test
 * later expectations depend on what earlier calls collected.
 */
import { expect, test } from 'vitest';
import { existingContentParts, fitWithin, hoistImageDataUrls, hoistImageParts } from './tool-result-images.ts';
import type { ImageContentPart } from './tool-result-images.ts';

const image = (data: string, mimeType = 'image/png'): ImageContentPart => ({ type: 'image', data, mimeType });
const marker = '[Image: image/png, 4 base64 characters]';

test('pictures leave a payload once each, and their places stay marked', () => {
  const lifted: ImageContentPart[] = [];
  const payload = { a: [image('AAAA'), { b: image('AAAA') }], c: image('BB', 'image/svg+xml'), d: 1 };
  expect(hoistImageParts(payload, lifted)).toEqual({
    a: [{ type: 'text', text: marker }, { b: { type: 'text', text: marker } }],
    c: { type: 'text', text: '[Image left out: models cannot read image/svg+xml, 2 base64 characters]' },
    d: 1,
  });
  // `AAAA` occurs twice in the payload but is held once, because pictures are compared by their
  // data; the SVG is never collected.
  expect(lifted).toEqual([image('AAAA')]);
  const many = hoistImageParts(
    Array.from({ length: 20 }, (_, index) => image(`${index}`)),
    lifted,
  );
  expect(lifted).toHaveLength(8);
  // `AAAA` already takes one of the 8 places, so 7 of the 20 new pictures fit and 13 are refused.
  expect(JSON.stringify(many).match(/left out: a result holds 8 at most/g)).toHaveLength(13);
  const url = 'data:image/png;base64,CCCC';
  // With a full list the URL comes back unchanged, while an empty list has room and yields the
  // marker.
  expect([hoistImageDataUrls(url, lifted), hoistImageDataUrls(url, [])]).toEqual([url, marker]);
});

test('a result in content parts keeps its texts', () => {
  const lifted: ImageContentPart[] = [];
  const content = [
    { type: 'text', text: 'data:image/png;base64,AAAA' },
    image('AAAA'),
    image('DDDD'),
    7,
    { type: 'resource', uri: 'x' },
  ];
  // The bare 7 vanishes because it is no record, and an unknown part is kept as its JSON.
  expect(existingContentParts({ content }, lifted)).toEqual([
    { type: 'text', text: marker },
    { type: 'text', text: '{"type":"resource","uri":"x"}' },
  ]);
  expect(lifted.map(({ data }) => data)).toEqual(['AAAA', 'DDDD']);
  // Pictures alone leave no text, which gives `undefined` just as a result without `content` does.
  expect([existingContentParts({ content: [image('AAAA')] }, []), existingContentParts({}, [])]).toEqual([
    undefined,
    undefined,
  ]);
});

test.each([
  [4000, 3000, 1000, { width: 1000, height: 750 }],
  [800, 600, 1000, { width: 800, height: 600 }],
  [0, 0, 1000, { width: 1, height: 1 }],
])('%i by %i fits into %i', (width, height, maximum, fitted) => {
  expect(fitWithin(width, height, maximum)).toEqual(fitted);
});
