/*
 * Checks which local paths count as supplied by the user. The table sends single parts through
 * userSuppliedPaths with /shop as the project folder. The last test sends whole messages through
 * collectSuppliedPaths, where the sender matters as well.
 */
import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import { collectSuppliedPaths, userSuppliedPaths } from './user-supplied-paths.ts';

const text = (words: string): AgentPart => ({ id: 'p', messageID: 'm', type: 'text', text: words });
const file = (url: string): AgentPart => ({ id: 'p', messageID: 'm', type: 'file', mime: 'text/plain', url });

// An attachment may be a bare relative path, but in text only an absolute path or one that begins
// with ~/, ./ or ../ counts, even between backticks. From /shop, ../b.md leads to /b.md.
test.for<[part: AgentPart, paths: string[]]>([
  [file('notes/a.md'), ['/shop/notes/a.md']],
  [file('file:///tmp/a%20b.md'), ['/tmp/a b.md']],
  [file('data:text/plain,/etc/passwd'), []],
  [file('https://example.com/etc/passwd'), []],
  [text('Read notes/a.md and `notes/b.md`'), []],
  [text('Read `~/a.md`, then "./b c.md".'), [`${homedir()}/a.md`, '/shop/b c.md']],
  [text('See [this](./a.md) and https://example.com/etc/passwd'), ['/shop/a.md']],
  [text('Look at /srv/a.md. Then (../b.md)!\n/srv/a.md'), ['/srv/a.md', '/b.md']],
  [text("Don't change /srv/a.md, it's mine; '/srv/b.md' isn't."), ['/srv/a.md', '/srv/b.md']],
  [text('file://%zz/a'), []],
])('%j', ([part, paths]) => {
  expect(userSuppliedPaths([part], '/shop')).toEqual(paths);
});

test('what an agent has worded supplies no file, though it is shown like the words of the user', async () => {
  const said = (transportOrigin: 'user' | 'orchestrator', ...parts: AgentPart[]): AgentMessage => ({
    id: 'm',
    role: 'user',
    origin: 'user',
    transportOrigin,
    parts,
    createdAt: 0,
  });
  // Both messages have the role and origin of a user. Only transportOrigin tells them apart: the
  // second loses its text and keeps its attachment.
  const messages = [said('user', text('Read /srv/a.md')), said('orchestrator', text('Read /srv/b.md'), file('c.md'))];
  expect(await collectSuppliedPaths(messages, '/shop')).toEqual(['/srv/a.md', '/shop/c.md']);
});
