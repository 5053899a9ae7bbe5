/*
 * Feeds written lines to the host's parser and checks which are refused and which pass with their
 * faulty parts removed.
 */
import { expect, test } from 'vitest';
import { parseHostLine } from './host-protocol.ts';

const line = (command: unknown, id: unknown = 'r') => JSON.stringify({ type: 'request', id, sessionId: 's', command });
const image = { type: 'image', data: 'AA', mimeType: 'image/png' };

// A refusal carries the id and session only once a valid id was read, so the numeric id 7 yields a
// bare error. A known command that lacks a required field is refused as unsupported.
test.each([
  ['[]', { error: 'Unparseable request line' }],
  [line({ type: 'abort' }, 7), { error: 'Request has no id' }],
  [line('abort'), { id: 'r', sessionId: 's', error: 'Request has no command' }],
  [line({}), { id: 'r', sessionId: 's', error: 'Unsupported command: unknown' }],
  [line({ type: 'prompt' }), { id: 'r', sessionId: 's', error: 'Unsupported command: prompt' }],
  [
    line({ type: 'ui_response', requestId: 'd', response: { confirmed: 'true' } }),
    { id: 'r', sessionId: 's', error: 'Unsupported command: ui_response' },
  ],
])('refuses %s', (text, refusal) => {
  expect(parseHostLine(text)).toEqual(refusal);
});

// The strict comparison also fails on keys set to undefined, so faulty fields must be gone
// altogether. One bad image removes the whole list.
test.each([
  [
    { type: 'prompt', message: 'm', images: [image, { type: 'image' }] },
    { type: 'prompt', message: 'm' },
  ],
  [
    { type: 'create_session', cwd: '/p', dialogs: 'true', projectTrusted: 1, thinkingLevel: 'ultra' },
    { type: 'create_session', cwd: '/p' },
  ],
  [
    { type: 'ui_response', requestId: 'd', response: { cancelled: true, confirmed: true } },
    { type: 'ui_response', requestId: 'd', response: { cancelled: true } },
  ],
])('leaves out what is faulty in %j', (written, command) => {
  expect(parseHostLine(line(written))).toStrictEqual({ request: { id: 'r', sessionId: 's', command } });
});
