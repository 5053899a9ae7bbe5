/*
 * Checks the line that `lineOf` builds for calls of several tools, finished and running, with no
 * folder given.
 */
import { expect, test } from 'vitest';
import type { ToolPart } from '../../lib/types/agent-message.ts';
import { lineOf } from './tools.ts';

const call = (tool: string, state: Partial<ToolPart['state']> = {}): ToolPart => ({ type: 'tool', id: 'p', messageID: 'm', callID: 'c', tool, state: { status: 'completed', input: {}, ...state } });

test.each([
  [call('Bash', { input: { command: 'ls', description: 'List the folder' } }), 'Ran ls List the folder'],
  [call('mcp__tracker__close_ticket'), 'Used  the close ticket MCP tool'],
  [call('mcp__tracker__close_ticket', { status: 'running' }), 'Use  the close ticket MCP tool'],
  [call('tdl_util_init', { input: { utility_id: 'tdl:scope' } }), 'Activated  the scope utility'],
  [call('other', { title: 'Tickets of today' }), 'Used  Tickets of today'],
  [call('frobnicateAll'), 'Used  frobnicate all'],
])('a call reads as what it did', (part, line) => {
  // The parts are joined by single spaces, so an empty `code` leaves two spaces in a row, which is
  // why most expected lines have a gap behind the verb.
  const { verb, code, note } = lineOf(part, '');
  expect([verb, code, note].join(' ')).toBe(line);
});
