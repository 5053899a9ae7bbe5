import { expect, test } from 'vitest';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { holdPastedKey } from './pasted-key.ts';

const THREAD = { id: 't', projectId: 'p', title: '', lastActivity: 0 };

test('a message that is only a key waits for its writer to insist', async () => {
  const sent: string[] = [];
  const outbox = { send: async ({ id }: typeof THREAD) => sent.push(id) };
  const draft = { text: 'Half a sen' };
  const drafts = { of: () => ({ get: () => draft }) };
  const workspace = { notices: new Notices(), outbox, drafts } as unknown as Workspace;
  const key = 'sk-ant-47114711471147114711';
  for (const text of ['Go on', `Put ${key} into .env`, 'src/sk-something-with-a-long-name.ts'])
    expect(holdPastedKey(workspace, THREAD, text)).toBe(false);
  for (const text of [` ${key}\n`, `export ANTHROPIC_API_KEY="${key}"`, `Here’s my API key: ${key}`])
    expect(await holdPastedKey(workspace, THREAD, text)).toBe(true);
  const insist = () => workspace.notices.list.get()[0]?.also?.run();
  insist();
  expect(sent).toEqual([]);
  draft.text = `Here’s my API key: ${key}`;
  insist();
  expect(sent).toEqual(['t']);
  expect(holdPastedKey(workspace, THREAD, key)).toBe(false);
});
