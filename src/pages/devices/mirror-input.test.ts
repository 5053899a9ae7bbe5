/*
 * Checks how MirrorInput cuts a long text for a live session, with a stub that collects the text
 * messages.
 */
import { expect, test } from 'vitest';
import type { StreamInbound } from '../../lib/windows/display-stream.ts';
import { MirrorInput } from './mirror-input.ts';
import type { MirrorSession } from './mirror-session.ts';

test('a pasted text reaches a device whole, in parts that it takes', () => {
  const sent: string[] = [];
  const send = (message: StreamInbound): void => {
    if (message.type === 'text') sent.push(message.text);
  };
  // The first 75 characters are 74 of two bytes and one of four, 152 bytes in all; a cut by UTF-16
  // units would split that emoji. The next 75 emojis reach exactly 300 bytes, and the line break
  // must survive as well.
  const text = `${'я'.repeat(74)}${'😀'.repeat(200)}\nend`;
  new MirrorInput({ isLive: true, send } as unknown as MirrorSession).text(text);
  expect(sent.join('')).toBe(text);
  expect(Math.max(...sent.map((part) => Buffer.byteLength(part)))).toBeLessThanOrEqual(300);
  expect(sent.every((part) => part.isWellFormed())).toBe(true);
});
