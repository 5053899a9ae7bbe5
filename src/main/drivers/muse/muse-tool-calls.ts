/*
 * Keeps what is known of one tool call and turns it into the part shown in the conversation.
 * Inputs, chunks and results may be objects, JSON text or plain text, so they pass through
 * `objectIn` before fields are read. The two apply functions change the given call in place, and
 * `musePart` then builds a new part from its present state, as a sub-agent or an ordinary tool.
 * Other helpers classify tools by name and bring questions into the app's form.
 */
import { normalizeAgentQuestions } from '../../../lib/conversation/agent-questions.ts';
import { isQuestionToolName, isTodoToolName, normalizeInteractionName } from '../../../lib/conversation/tool-names.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { AgentQuestion, SubagentPart, ToolPart } from '../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { MUSE_HARNESS_ID } from './muse-catalog.ts';

/**
 * Found anywhere in the normalised name, so `git_commit` is guarded because of `commit`.
 */
const GUARDED_WORDS =
  /bash|shell|terminal|exec|command|write|edit|patch|delete|remove|move|rename|create|mkdir|save|copy|chmod|chown|install|upload|deploy|commit|push|merge|reset|checkout/;
/**
 * Has to match the whole normalised name: `spawn_agent` fits as `spawnagent`, while a longer name
 * that merely contains `agent` does not.
 */
const SUB_AGENT_TOOLS = /^(?:task|agent|subagent|spawn(?:sub)?agent|subagentspawn)$/;

export interface MuseToolCall {
  taskId: string;
  /** The provider's. */
  callId?: string;
  tool: string;
  status: 'pending' | 'running' | 'completed' | 'error' | 'aborted';
  input: UnknownRecord;
  title?: string;
  output?: string;
  error?: string;
  start: number;
  end?: number;
  /** The run was stopped for it, and the user is asked. */
  isGated?: boolean;
}

export function isOpen({ status }: MuseToolCall): boolean {
  return status === 'pending' || status === 'running';
}

export const isSubAgentTool = (tool: string): boolean => SUB_AGENT_TOOLS.test(normalizeInteractionName(tool));

export function museToolNeedsPermission(tool: string): boolean {
  return !isQuestionToolName(tool) && !isTodoToolName(tool) && GUARDED_WORDS.test(normalizeInteractionName(tool));
}

/** An object, also where it comes as JSON text. */
export function objectIn(value: unknown): UnknownRecord | undefined {
  // Text that does not begin with a brace is left unparsed and then fails the record check, so
  // plain output gives undefined.
  const parsed = typeof value === 'string' && value.trimStart().startsWith('{') ? parseJson(value) : value;
  return isRecord(parsed) ? parsed : undefined;
}

export function inputOf(record: UnknownRecord): UnknownRecord | undefined {
  // The first key that holds an object wins, even if that object is empty.
  return ['input', 'arguments', 'args'].map((key) => objectIn(record[key])).find(Boolean);
}

/**
 * A chunk is either a shell's JSON report or plain text. `{"command":"ls","output":"a"}` sets the
 * input to that command and the output to `a`; plain text becomes the output as it is. In both
 * cases new output replaces the earlier one, and a report without output keeps it.
 */
export function museApplyChunkFields(call: MuseToolCall, chunk: string): void {
  const shell = objectIn(chunk);
  const command = shell && textOf(shell, 'command');
  if (command !== undefined) call.input = { command };
  call.title = shell ? (textOf(shell, 'description') ?? call.title) : (call.title ?? call.tool);
  call.output = shell ? (textOf(shell, 'output') ?? call.output) : chunk;
}

export function museApplyResultText(call: MuseToolCall, text: string): void {
  const shell = objectIn(text) ?? {};
  // Spread in this order, an input that is already known wins over the command named in the
  // result.
  call.input = { ...withoutAbsent({ command: textOf(shell, 'command') }), ...call.input };
  call.title ??= textOf(shell, 'description');
  // An exit code marks the text as a shell's report: `{"exit_code":0,"output":"ok"}` gives `ok`.
  // Without the code or the output field the whole text is kept, so another tool's JSON result is
  // not cut down.
  call.output = (numberOf(shell, 'exit_code') === undefined ? undefined : textOf(shell, 'output')) ?? text;
}

/**
 * The part's id is made from the task id, which stays the same while the call changes, so later
 * states update the same part. The provider's call id may be absent and has a substitute derived
 * from the task.
 */
export function musePart(messageID: string, call: MuseToolCall): ToolPart | SubagentPart {
  const { taskId, callId, tool, status, input, title, output, error } = call;
  const time = withoutAbsent({ start: call.start, end: call.end });
  if (!isSubAgentTool(tool)) {
    const state = withoutAbsent({ status, input, title, output, error, time });
    const callID = callId ?? `muse-task-${taskId}`;
    return { id: `${messageID}:tool-${taskId}`, messageID, type: 'tool', callID, tool, state };
  }
  const callID = callId ?? taskId;
  const agent = textOf(input, 'role', 'subagent_type', 'agent') ?? tool;
  const activity = withoutAbsent({
    status,
    agent,
    description: textOf(input, 'objective', 'description', 'task_name', 'prompt') ?? agent,
    prompt: textOf(input, 'objective', 'prompt', 'description'),
    childSessionId: textOf(input, 'subagent_id', 'childSessionId') ?? callID,
    providerTaskId: callID,
    background: input['background'] === true,
    output,
    error: status === 'error' ? (output ?? 'Sub-agent task failed') : undefined,
    harnessId: MUSE_HARNESS_ID,
    time,
  });
  return { id: `muse-subagent-${taskId}`, messageID, type: 'subagent', callID, activity };
}

export function normalizeMuseQuestions(input: UnknownRecord): AgentQuestion[] {
  // The program marks a multiple choice in `selection.mode`; it is copied to the `multiple` field
  // before the shared normaliser reads the question.
  const questions = (listOf(input, 'questions') ?? []).map((question) =>
    isRecord(question) && recordOf(question, 'selection')?.['mode'] === 'multiple'
      ? { ...question, multiple: true }
      : question,
  );
  return normalizeAgentQuestions({ questions });
}
