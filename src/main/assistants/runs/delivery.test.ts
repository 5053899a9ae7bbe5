/*
 * Checks which single tool call counts as having delivered a result to Slack. Each row wraps one
 * call in a message and expects either undefined, meaning that it may have arrived, or the notice
 * that it was not delivered.
 */
import { expect, test } from 'vitest';
import type { AgentPart } from '../../../lib/types/agent-message.ts';
import { undelivered } from './delivery.ts';

/**
 * `state` is spread last, so a row can turn the completed call into a failed one or add output.
 */
const call = (tool: string, input: object, state: object = {}): AgentPart => ({
  type: 'tool',
  id: 'part',
  messageID: 'message',
  callID: 'call',
  tool,
  state: { status: 'completed', input: { ...input }, ...state },
});
const use = (utility: string, input: object) => ({ utility_id: utility, operation: 'send', input });
const OWED = 'Not delivered to Slack';

test.each<[string, AgentPart, string | undefined]>([
  ['a server of the agent', call('mcp__slack__post_message', { text: 'Two letters' }), undefined],
  ['a utility', call('mcp__utilities__tdl_util_use', use('0190a1b2', { text: 'Two letters' })), undefined],
  ['a utility in a command', call('Bash', { command: `tool-use '${JSON.stringify(use('0190a1b2', {}))}'` }), undefined],
  ['a tool that names the place alone', call('mcp__bots__tell', { channel: '#post-office' }), undefined],
  ['a command', call('Bash', { command: 'curl -d @digest.json https://hooks.slack.com/services/T0/B0' }), undefined],
  ['a refused call', call('mcp__slack__post_message', {}, { status: 'error', error: 'No such channel' }), OWED],
  ['a service that says no', call('Bash', { command: 'curl slack.com' }, { output: '{"ok":false}' }), OWED],
  ['another utility', call('mcp__utilities__tdl_util_use', use('0190ffff', { text: 'Two letters' })), OWED],
  ['a search for the utility', call('mcp__utilities__tdl_util_find', { query: 'slack' }), OWED],
  ['a report about it', call('mcp__utilities__tdl_util_use', use('tdl:assistant-report', { title: 'Slack' })), OWED],
  ['a question about it', call('AskUserQuestion', { question: 'Post it to Slack?' }), OWED],
  ['a note about it', call('Write', { file_path: 'slack.md' }), OWED],
])('what reaches Slack: %s', (_name, part, owed) => {
  // Only this id has a known name. A call to it counts through that name, although its input never
  // mentions Slack; the row with 0190ffff finds no name and stays owed.
  const names = new Map([['0190a1b2', 'Slack of the team']]);
  expect(undelivered({ channel: 'slack', target: '#post-office' }, [{ parts: [part] }], names)).toBe(owed);
});
