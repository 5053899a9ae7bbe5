import type {
  ActivityStatus,
  AgentMessage,
  AgentPart,
  SubagentPart,
  ToolPart,
} from '../../../lib/types/agent-message.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { tokenUsage } from './claude-usage.ts';

export const CLAUDE_HARNESS_ID = 'claude-code';
export const QUESTION_TOOL = 'AskUserQuestion';
const SUBAGENT_TOOLS = new Set(['Task', 'Agent']);
/** Stands in messages that the program wrote itself. */
const SYNTHETIC_MODEL = '<synthetic>';

export function isClaudeSubagentTool(name: string): boolean {
  return SUBAGENT_TOOLS.has(name);
}

/**
 * One of Claude's messages. A part's id follows from its place among the blocks of its type, so a message reported
 * again keeps its parts; `counts` carries the places on when a message arrives block by block.
 */
export function messageFromAssistant(message: UnknownRecord, counts = new Map<string, number>()): AgentMessage {
  const id = idOfMessage(message) ?? `claude-assistant-${Date.now()}`;
  const content = Array.isArray(message['content']) ? message['content'].filter(isRecord) : [];
  const model = textField(message, 'model');
  return withoutAbsent({
    id,
    role: 'assistant',
    parts: content.flatMap((block) => partFromBlock(id, block, nextPlace(counts, block)) ?? []),
    createdAt: Date.now(),
    tokens: tokenUsage(message['usage']),
    pricingModelId: model === SYNTHETIC_MODEL ? undefined : model,
  });
}

/** What had arrived of a message whose connection broke is reported once more, under a name of its own. */
export function idOfMessage(message: UnknownRecord): string | undefined {
  return textField(message, 'id')?.replace(/^msg_cut_/, '');
}

/** The number of earlier blocks of the same type. */
export function nextPlace(counts: Map<string, number>, block: UnknownRecord): number {
  const type = textField(block, 'type') ?? '';
  const place = counts.get(type) ?? 0;
  counts.set(type, place + 1);
  return place;
}

export function partFromBlock(messageId: string, block: UnknownRecord, index: number): AgentPart | undefined {
  switch (block['type']) {
    case 'text':
      return {
        id: `claude-text-${messageId}-${index}`,
        messageID: messageId,
        type: 'text',
        text: textField(block, 'text') ?? '',
      };
    case 'thinking': {
      const summary = summaryText(block['summary']);
      return {
        id: `claude-thinking-${messageId}-${index}`,
        messageID: messageId,
        type: 'reasoning',
        text: textField(block, 'thinking') ?? '',
        ...(summary && { summary }),
      };
    }
    case 'tool_use': {
      const callId = textField(block, 'id') ?? `claude-call-${messageId}-${index}`;
      const name = textField(block, 'name') ?? 'unknown';
      const input = isRecord(block['input']) ? block['input'] : {};
      if (name === QUESTION_TOOL) return undefined;
      if (isClaudeSubagentTool(name)) return claudeSubagentPart(messageId, callId, name, input, 'pending');
      return {
        id: `claude-tool-${callId}`,
        messageID: messageId,
        type: 'tool',
        callID: callId,
        tool: name,
        state: { status: 'pending', input },
      };
    }
    default:
      return undefined;
  }
}

export function claudeSubagentPart(
  messageId: string,
  callId: string,
  name: string,
  input: UnknownRecord,
  status: ActivityStatus,
  output?: string,
): SubagentPart {
  const type = textField(input, 'subagent_type');
  const background = input['run_in_background'] === true || input['background'] === true;
  return {
    id: `claude-subagent-${callId}`,
    messageID: messageId,
    type: 'subagent',
    callID: callId,
    activity: withoutAbsent({
      status,
      agent: type ?? textField(input, 'agent') ?? name,
      description: textField(input, 'description') ?? textField(input, 'name') ?? type ?? name,
      prompt: textField(input, 'prompt'),
      harnessId: CLAUDE_HARNESS_ID,
      providerTaskId: callId,
      modelId: textField(input, 'model'),
      background: background || undefined,
      output,
      error: status === 'error' ? output || 'Claude sub-agent task failed' : undefined,
    }),
  };
}

/** What can no longer report itself finished, as it is to be shown from now on. */
export function settledParts(
  messages: readonly AgentMessage[],
  shellFolders: ReadonlyMap<string, string> | undefined,
): AgentPart[] {
  return messages.flatMap(({ parts }) => parts.flatMap((part) => settledPart(part, shellFolders) ?? []));
}

function settledPart(part: AgentPart, shellFolders?: ReadonlyMap<string, string>): AgentPart | undefined {
  if (part.type === 'subagent' && (part.activity.status === 'pending' || part.activity.status === 'running')) {
    return { ...part, activity: { ...part.activity, status: 'aborted' } };
  }
  if (part.type === 'tool' && (part.state.status === 'pending' || part.state.status === 'running')) {
    const call = inItsFolder(part, shellFolders);
    return { ...call, state: { ...call.state, status: 'aborted' } };
  }
  return undefined;
}

/** Only with its folder does a command tell which files it has written, also one that was cut off. */
export function inItsFolder(call: ToolPart, shellFolders?: ReadonlyMap<string, string>): ToolPart {
  const { input } = call.state;
  const cwd = 'command' in input ? shellFolders?.get(call.callID) : undefined;
  return cwd === undefined ? call : { ...call, state: { ...call.state, input: { ...input, cwd } } };
}

/** A non-empty text of a record. */
export function textField(record: UnknownRecord, key: string): string | undefined {
  const value = record[key];
  return typeof value === 'string' && value !== '' ? value : undefined;
}

function summaryText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(summaryText).filter(Boolean).join('\n');
  return isRecord(value) ? (textField(value, 'text') ?? '') : '';
}
