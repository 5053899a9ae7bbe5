/*
 * Checks how a raw tool call becomes the short label a person reads. `toolActionLabel` first
 * unwraps the call with `resolveToolCall`, then tries its sources in a fixed order, and the table
 * covers that order row by row. The later tests take the helpers on their own: unwrapping, name
 * matching, skill names and the schema field through which agents supply a summary.
 */
import { expect, test } from 'vitest';
import {
  resolveToolCall,
  skillName,
  toolActionLabel,
  toolTitleRestatesInput,
  withActionSummarySchema,
} from './tool-call-labels.ts';
import type { ToolLabelSource } from './tool-call-labels.ts';
import { isQuestionToolName, isTodoToolName, normalizedToolName, patternActionPhrase } from './tool-names.ts';

// An undefined label means that the harness's title already says enough, or that nothing better
// than the raw name is known. A title that repeats the input or the tool's name does not count. A
// description of 81 characters is over the bound of 80 and is passed over for the fixed phrase,
// while an action summary is cut instead: `did ` and 76 letters make 80.
test.each<[ToolLabelSource, string | undefined]>([
  [{ tool: 'bash', input: { command: 'ls -la' }, title: 'ls -la' }, 'Ran a command'],
  [{ tool: 'bash', input: { command: 'ls -la' }, title: 'Lists the folder' }, undefined],
  [{ tool: 'Bash', input: { command: 'ls', description: 'list  files' } }, 'List files'],
  [{ tool: 'Bash', input: { command: 'ls', description: 'x'.repeat(81) } }, 'Ran a command'],
  [{ tool: 'Read', title: 'Read', input: { file_path: 'a.ts' } }, 'Read a file'],
  [{ tool: 'Read', title: 'src/a.ts', titleIsSubject: true }, 'Read a file'],
  [{ tool: 'any', input: { action_summary: `did ${'x'.repeat(200)}` } }, `Did ${'x'.repeat(76)}`],
  [{ tool: 'mcp__app__tdl_util_init', input: { utility_id: 'tdl:scope' } }, 'Activated the scope utility'],
  [{ tool: 'tdl_util_use', input: { utility_id: '0190a1b2c3d4e5f6', operation: 'list_issues' } }, 'Used list issues'],
  [{ tool: 'app-utilities_tdl_process_start' }, 'Started a process'],
  [{ tool: 'codemode', codeMode: true, input: { description: 'loop' } }, undefined],
  [{ tool: 'Skill', output: '---\nname: "pdf-tools"\n---\n# PDF' }, 'Used the pdf tools skill'],
  [{ tool: 'AskUserQuestion' }, 'Asked a question'],
  [{ tool: 'update_plan' }, 'Updated the task list'],
  [{ tool: 'manage_task', input: { Action: 'Kill' } }, 'Stopped a background task'],
  [{ tool: 'mcp__tracker__close_ticket' }, 'Used the close ticket MCP tool'],
  [{ tool: 'call_mcp_tool', input: { ToolName: ' closeTicket ' } }, 'Used the close ticket MCP tool'],
  [{ tool: 'frobnicate' }, undefined],
])('%j is labelled %j', (source, label) => {
  expect(toolActionLabel(source)).toBe(label);
});

test('a wrapped call is resolved to its tool and arguments', () => {
  expect(resolveToolCall('use_mcp_tool', { tool_name: 'a', arguments: { b: 1 } })).toEqual({
    tool: 'a',
    input: { b: 1 },
  });
  // Arguments that are not an object become an empty input, but without a target name the wrapper
  // call comes back unchanged.
  expect(resolveToolCall('use_mcp_tool', { tool_name: 'a', arguments: 'text' })).toEqual({ tool: 'a', input: {} });
  expect(resolveToolCall('use_mcp_tool', { other: 1 })).toEqual({ tool: 'use_mcp_tool', input: { other: 1 } });
});

test('details of names and titles', () => {
  // Fewer than three letters or digits are too few to compare, so `ls` does not count as a repeat
  // even of itself. Values that are not strings are compared through their JSON.
  expect([
    toolTitleRestatesInput('ls', { command: 'ls' }),
    toolTitleRestatesInput('a.ts', { files: ['a.ts'] }),
  ]).toEqual([false, true]);
  // A long hexadecimal id tells a reader nothing, so the name is taken from the output's heading.
  expect(skillName({ id: '0190a1b2c3d4' }, '# Release notes\n')).toBe('Release notes');
  expect(['Read', 'read_file', 'LS', 'Grep', 'mcp__fs__list_directory'].map(normalizedToolName)).toEqual([
    'read',
    'read',
    'list',
    'grep',
    'list',
  ]);
  expect(['ask_question', 'request_user_input', 'mcp__faq__question'].map(isQuestionToolName)).toEqual([
    true,
    true,
    false,
  ]);
  expect(['TodoWrite', 'TaskCreate', 'Task'].map(isTodoToolName)).toEqual([true, true, false]);
  expect(['WebFetch', 'str_replace_editor', 'execute', 'mcp__fs__list_directory'].map(patternActionPhrase)).toEqual([
    'read a web page',
    'edited a file',
    'ran a command',
    'listed files',
  ]);
  // A phrase found here would win over the label for a server's tool, so listing tickets must not
  // pass for listing files.
  expect(
    ['nothing', 'mcp__tracker__list_tickets', 'tracker_read_ticket', 'edit_issue'].map(patternActionPhrase),
  ).toEqual(Array(4).fill(undefined));
});

test('a schema gains the action summary once', () => {
  const schema = { type: 'object', properties: { a: {} } };
  const extended = withActionSummarySchema(schema);
  expect(extended).toMatchObject({ properties: { a: {}, action_summary: { type: 'string' } } });
  // The same object comes back, so a field that is already there is neither replaced nor described
  // anew.
  expect(withActionSummarySchema(extended)).toBe(extended);
  expect(withActionSummarySchema({})).toEqual({});
});
