/*
 * Pins down which sentences and tool errors count as a claim that a capability is lacking, and
 * which noun is reported as its target.
 */
import { expect, test } from 'vitest';
import { detectInAnswer, detectUnavailableToolCall } from './unavailability-claims.ts';

// The cases without a target each fail for another reason: no mention of the session, a
// requirement instead of a lack, a nearer artifact noun, and fenced output.
test.for<[string, string | undefined]>([
  ['It is done. The Linear MCP is not available in this session.', 'MCP'],
  ["I don't have access to a calendar tool.", 'tool'],
  ['There is no such skill in this environment.', 'skill'],
  ['That plugin is not available for Python 2.', undefined],
  ['There is no tool needed in this session.', undefined],
  ['The log is not available here, though the tool that wrote it ran.', undefined],
  ['It printed:\n```\nThe tool is unavailable in this session\n```', undefined],
])('the answer %j gives up on %s', ([answer, target]) => {
  expect(detectInAnswer(answer)?.target).toBe(target);
});

// "Issue not found" shows that an mcp name is not enough without a telling error.
test.for<[string, string, string | undefined]>([
  ['mcp__linear__issue', 'Error: No such tool available: mcp__linear__issue', 'mcp'],
  ['Skill', 'Unknown skill: deploy', 'Skill'],
  ['mcp__linear__issue', 'Issue not found', undefined],
  ['Bash', 'bash: some-tool: command not found', undefined],
  ['Read', 'File does not exist', undefined],
])('a call of %s that fails with %j lacks %s', ([tool, error, target]) => {
  expect(detectUnavailableToolCall(tool, error)?.target).toBe(target);
});
