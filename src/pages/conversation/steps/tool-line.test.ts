/*
 * Checks the wording of tool calls and the reading of edits out of their inputs, without drawing
 * anything. One helper builds a finished call, each test overrides the parts of its state that
 * matter, and the result goes through lineOf, appToolLine, editsOf, changesOf or editsAsked. The
 * inputs are shaped differently on purpose, since agents name the same fields and phrase the same
 * outcome in different ways.
 */
import { expect, test } from 'vitest';
import type { ToolPart } from '../../../lib/types/agent-message.ts';
import { appToolLine } from './app-tool-line.ts';
import { changesOf, editsAsked, editsOf } from './line-changes.ts';
import { isQuestionTool, lineOf } from './tool-line.ts';

/**
 * The given state is spread last, so it overrides the defaults: a call is completed with an empty
 * input unless a test says otherwise.
 */
const call = (tool: string, state: Partial<ToolPart['state']> = {}): ToolPart => ({
  type: 'tool',
  id: 'p',
  messageID: 'm',
  callID: 'c',
  tool,
  state: { status: 'completed', input: {}, ...state },
});

// Each expected text is verb, code and note joined by single spaces, so an empty code leaves two
// spaces after the verb and an empty note leaves one at the end. The rejected and skipped calls
// have the status error yet read "Run", because they never ran.
test.each([
  [call('Bash', { input: { command: 'ls', description: 'List the folder' } }), 'Ran ls List the folder'],
  [
    call('Bash', {
      input: {
        command: 'cd /home/ada/ledger && rm -r /home/ada/ledger/old "/home/ada/ledger/a b" /home/ada/ledger-api',
        description: 'Run a shell command',
      },
    }),
    'Ran rm -r old "a b" /home/ada/ledger-api ',
  ],
  [
    call('Bash', { input: { command: 'rm -r /home/ada/ledger/été /home/ada/ledgerété' } }),
    'Ran rm -r été /home/ada/ledgerété ',
  ],
  [
    call('Bash', { input: { command: 'find /home/ada/ledger -name "*.ts"', description: 'Find TypeScript files' } }),
    'Ran find . -name "*.ts" Find TypeScript files',
  ],
  ...[
    'The user rejected permission to use this specific tool call.',
    'The user declined this tool call',
    '[Tool call skipped: your task was stopped before this call ran.]',
  ].map((error): [ToolPart, string] => [
    call('bash', { status: 'error', input: { command: 'rm old' }, error }),
    'Run rm old ',
  ]),
  [call('Read', { input: { file_path: '/home/ada/ledger/src/a.ts' } }), 'Read src/a.ts '],
  [
    call('file_change', { input: { changes: [{ path: '/home/ada/ledger/a.ts' }, { path: '/home/ada/ledger/b.ts' }] } }),
    'Edited a.ts, b.ts ',
  ],
  [call('mcp__tracker__close_ticket'), 'Used  the close ticket MCP tool'],
  [call('mcp__tracker__close_ticket', { status: 'running' }), 'Use  the close ticket MCP tool'],
  [call('tdl_util_init', { input: { utility_id: 'tdl:scope' } }), 'Activated  the scope utility'],
  [call('other', { title: 'Tickets of today' }), 'Used  Tickets of today'],
  [call('frobnicateAll'), 'Used  “frobnicate all”'],
  [call('tracker_close', { title: 'tracker_close' }), 'Used  “tracker close”'],
  [call('other', { title: 'mcp__tracker__close_ticket' }), 'Used  “close ticket” of tracker'],
])('a call reads as what it did', (part, line) => {
  const { verb, code, note } = lineOf(part, '/home/ada/ledger');
  expect([verb, code, note].join(' ')).toBe(line);
});

test('a capability that the user was not asked about was not offered', () => {
  // An invalid suggestion never reached the user, so it reads as "Looked"; a declined one did, and
  // reads as "Offered".
  const state = { input: { bundle: { name: 'Bank reader' } }, output: '{"status":"invalid","error":"No config"}' };
  expect(appToolLine(call('tdl_util_suggest', state), [])?.verbs[0]).toBe('Looked');
  expect(appToolLine(call('tdl_util_suggest', { ...state, output: '{"status":"declined"}' }), [])?.verbs[0]).toBe(
    'Offered',
  );
});

test("only the harness's own questions and those of the app are told by their cards", () => {
  // The last name ends in "question" too, but it belongs to another tool server and so must not
  // count.
  expect(['AskUserQuestion', 'mcp__app__tdl_ask_user', 'mcp__faq__question'].map(isQuestionTool)).toEqual([
    true,
    true,
    false,
  ]);
});

test('an edit tells what stood there and what stands there now, however the agent words it', () => {
  const edits = (input: Record<string, unknown>) => editsOf(call('apply_patch', { input }));
  expect(edits({ old_string: 'a', new_string: 'b' })).toEqual([{ before: 'a', after: 'b' }]);
  expect(edits({ changes: [{ path: 'a.ts', diff: '@@ -1,2 +1,2 @@\n same\n-a\n+b\n' }] })).toEqual([
    { before: 'same\na', after: 'same\nb' },
  ]);
  // For an added or deleted file the diff is the bare text of the file, so "- tea" and "+ 1" must
  // stay as they are and not be taken for removed and added lines.
  const changes = [
    { path: 'new.md', kind: { type: 'add' }, diff: '# To do\n- tea\n' },
    { path: 'old.md', kind: { type: 'delete' }, diff: '+ 1\n' },
  ];
  expect(edits({ changes })).toEqual([
    { before: '', after: '# To do\n- tea\n' },
    { before: '+ 1\n', after: '' },
  ]);
  expect(edits({ patch: '*** Begin Patch\n*** Update File: a.ts\n@@\n-a\n+b\n*** End Patch' })).toEqual([
    { before: 'a', after: 'b' },
  ]);
  // Behind the @@ line a leading "---" or "+++" is content: "--- Keep this" is the removed line
  // "-- Keep this", not a file header.
  const notes = '--- a.sql\n+++ a.sql\n@@ -1,2 +1,2 @@\n--- Keep this\n SELECT 1\n+++ i;\n';
  expect(edits({ patch: notes })).toEqual([{ before: '-- Keep this\nSELECT 1', after: 'SELECT 1\n++ i;' }]);
  // Half a replacement, with no new text, yields no edit at all.
  expect(edits({ old_string: 'a' })).toEqual([]);
});

test('an edit counts its lines unless it has replaced words wherever they stood', () => {
  const count = (more?: Record<string, unknown>) =>
    changesOf(call('Edit', { input: { old_string: 'a', new_string: 'b', ...more } }));
  expect(count({ replace_all: false })).toEqual({ added: 1, removed: 1 });
  // With replace_all the input doesn't tell how many places were changed, so there is no count
  // instead of a wrong one.
  expect(count({ replace_all: true })).toBeUndefined();
});

test('a file that is written over is no new one, whatever it is called', () => {
  // The name holds the word "created" and is repeated in the output, so a search for that word
  // alone would take an update for a new file.
  const file_path = '/home/ada/ledger/src/order-created.ts';
  const written = (output: string) => editsOf(call('Write', { input: { file_path, content: 'a' }, output }));
  expect(written(`The file ${file_path} has been updated successfully.`)).toEqual([]);
  expect(written(`File created successfully at: ${file_path}`)).toEqual([{ before: '', after: 'a' }]);
  // Before it is written, all of it can be read.
  expect(editsAsked({ file_path, content: 'a' })).toEqual({ edits: [{ before: '', after: 'a' }], isWhole: true });
  // A replacement shows only a piece of the file, hence isWhole is false, and the camel-case keys
  // must give the same result as the snake-case ones.
  const changed = { edits: [{ before: 'a', after: 'b' }], isWhole: false };
  expect(editsAsked({ file_path, oldString: 'a', newString: 'b' })).toEqual(changed);
});
