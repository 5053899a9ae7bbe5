/*
 * Runs `LineReader` over the same bytes cut in several sizes, then over a line that outgrows its
 * limit across two chunks.
 */
import { expect, test } from 'vitest';
import { LineReader } from './line-reader.ts';

const bytes = (text: string): Uint8Array => new TextEncoder().encode(text);

test('lines come out whole however the bytes are cut', () => {
  const source = bytes('erste Zeile ✓\r\n\n{"a":"é"}\nlast');
  for (const size of [1, 2, 3, 7, source.length]) {
    const reader = new LineReader();
    const lines: string[] = [];
    // Reused for each chunk: a reader that kept views of it, not copies, would find its waiting
    // bytes overwritten.
    const buffer = new Uint8Array(size);
    for (let at = 0; at < source.length; at += size) {
      const part = source.subarray(at, at + size);
      buffer.set(part);
      lines.push(...reader.push(buffer.subarray(0, part.length)));
    }
    expect(lines).toEqual(['erste Zeile ✓', '', '{"a":"é"}']);
    expect(reader.end()).toBe('last');
    expect(reader.end()).toBeUndefined();
  }
});

test('a line beyond the limit is refused before it is all there', () => {
  const reader = new LineReader({ maxBytes: 4 });
  expect(reader.push(bytes('1234\n123'))).toEqual(['1234']);
  // Three bytes wait and two more make 5, so it throws without having seen a newline.
  expect(() => reader.push(bytes('45'))).toThrow('longer than 4 bytes');
});
