/*
 * Runs the handler on a faked paste event and checks what it hands on, and whether it stops the
 * browser's own paste.
 */
import type { ClipboardEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { keepPastedLines } from './keep-pasted-lines.ts';

test.each([
  ['-----BEGIN-----\r\nkey\r\n-----END-----', '-----BEGIN-----\nkey\n-----END-----\n'],
  // The field itself takes one line as it always does.
  ['key\n', undefined],
])('%j is pasted into a secret as %j', (pasted, kept) => {
  const preventDefault = vi.fn();
  let taken: string | undefined;
  const event = { clipboardData: { getData: () => pasted }, preventDefault } as unknown as ClipboardEvent;
  keepPastedLines((text) => (taken = text))(event);
  // `key\n` is trimmed to one line, so nothing is taken and the count stays 0.
  expect([taken, preventDefault.mock.calls.length]).toEqual([kept, kept === undefined ? 0 : 1]);
});
