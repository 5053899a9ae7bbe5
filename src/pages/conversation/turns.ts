import type { AgentMessage, AgentPart, FilePart, ReasoningPart, SubagentPart, ToolPart } from '../../lib/types/agent-message.ts';
import { summarizeUserMessage } from '../../lib/user-message-summary.ts';
import { isLooking, isQuestionTool, isTaskListTool, readTasks, type Task } from './tools.ts';

/** One thing in the answer to a question, in the order it happened. */
export type TurnItem = { id: string; time: number } & (
  | { kind: 'text'; text: string }
  | { kind: 'thought'; part: ReasoningPart }
  | { kind: 'tool'; part: ToolPart }
  | { kind: 'looked'; parts: ToolPart[] }
  | { kind: 'agent'; part: SubagentPart }
  | { kind: 'tasks'; tasks: Task[] }
  | { kind: 'file'; part: FilePart }
  | { kind: 'compacted'; summary: string }
  /** What the person did on a card. */
  | { kind: 'did'; action: string; body: string }
  | { kind: 'error'; text: string }
);

export interface Turn {
  id: string;
  /** The message that ends it. */
  lastId: string;
  /** Absent when the conversation begins with an answer. */
  ask?: { message: AgentMessage; text: string; files: FilePart[] };
  items: TurnItem[];
}

/** Turns of messages that did not change stay the same objects, so that only the running one is drawn again. */
export function makeTurnReader(): (messages: readonly AgentMessage[]) => Turn[] {
  let before = new Map<string, { messages: AgentMessage[]; turn: Turn }>();
  return messages => {
    const now: typeof before = new Map();
    const turns: Turn[] = [];
    for (const group of groupsOf(messages)) {
      const id = group[0]?.id ?? '';
      const known = before.get(id);
      const same = known?.messages.length === group.length && known.messages.every((message, index) => message === group[index]);
      const turn = same ? known.turn : turnOf(group);
      now.set(id, { messages: group, turn });
      turns.push(turn);
    }
    before = now;
    return turns;
  };
}

/** Splits a conversation at what the person wrote. */
function groupsOf(messages: readonly AgentMessage[]): AgentMessage[][] {
  const groups: AgentMessage[][] = [];
  for (const message of messages) {
    if (message.visibility === 'hidden' || message.visibility === 'subagent_trace') continue;
    if (isAsk(message) || !groups.length) groups.push([]);
    groups.at(-1)?.push(message);
  }
  return groups;
}

/** An answered card belongs to the turn that asked. */
const isAsk = (message: AgentMessage): boolean => message.role === 'user' && !message.parts.some(part => part.type === 'user-presentation');

function turnOf(messages: AgentMessage[]): Turn {
  const [first, ...rest] = messages;
  const asked = first && isAsk(first) ? first : undefined;
  const answers = asked ? rest : messages;
  const files = asked?.parts.filter(part => part.type === 'file') ?? [];
  const items = withOneTaskList(joinLooks(answers.flatMap(itemsOf)));
  const ask = asked && { message: asked, text: textOf(asked), files };
  return { id: first?.id ?? '', lastId: messages.at(-1)?.id ?? '', items, ...(ask && { ask }) };
}

function textOf(message: AgentMessage): string {
  return message.parts.some(part => part.type === 'text') ? summarizeUserMessage(message.parts).content : '';
}

function itemsOf(message: AgentMessage): TurnItem[] {
  const items = message.parts.flatMap(part => itemOf(part, message.createdAt));
  return message.error ? [...items, { id: `${message.id}-error`, time: message.completedAt ?? message.createdAt, kind: 'error', text: message.error }] : items;
}

function itemOf(part: AgentPart, createdAt: number): TurnItem[] {
  const base = { id: part.id, time: createdAt };
  switch (part.type) {
    case 'text': return part.text.trim() ? [{ ...base, kind: 'text', text: part.text }] : [];
    case 'reasoning': return (part.summary || part.text).trim() ? [{ ...base, time: part.time?.start ?? createdAt, kind: 'thought', part }] : [];
    case 'tool': {
      const time = part.state.time?.start ?? createdAt;
      if (isQuestionTool(part.tool)) return [];
      if (!isTaskListTool(part.tool)) return [{ ...base, time, kind: 'tool', part }];
      const tasks = readTasks(part);
      return tasks.length ? [{ ...base, time, kind: 'tasks', tasks }] : [];
    }
    case 'subagent': return [{ ...base, time: part.activity.time?.start ?? createdAt, kind: 'agent', part }];
    case 'file': return [{ ...base, kind: 'file', part }];
    case 'user-presentation': return [{ ...base, kind: 'did', action: part.presentation.action, body: part.presentation.body ?? '' }];
    case 'compaction': return [{ ...base, kind: 'compacted', summary: part.summary ?? '' }];
    case 'compaction-summary': return [{ ...base, kind: 'compacted', summary: part.text }];
    default: return [];
  }
}

/** Reading and searching is one line, however many files it took. */
function joinLooks(items: readonly TurnItem[]): TurnItem[] {
  const joined: TurnItem[] = [];
  for (const item of items) {
    const last = joined.at(-1);
    const looks = item.kind === 'tool' && isLooking(item.part.tool) && item.part.state.status !== 'error';
    if (looks && last?.kind === 'looked') joined[joined.length - 1] = { ...last, parts: [...last.parts, item.part] };
    else if (looks) joined.push({ id: item.id, time: item.time, kind: 'looked', parts: [item.part] });
    else joined.push(item);
  }
  return joined;
}

/** The task list stands where it first came up and shows how it is now. */
function withOneTaskList(items: readonly TurnItem[]): TurnItem[] {
  const newest = items.findLast(item => item.kind === 'tasks');
  const first = items.find(item => item.kind === 'tasks');
  if (!newest || !first) return [...items];
  return items.filter(item => item.kind !== 'tasks' || item === first).map(item => (item === first ? { ...newest, id: first.id } : item));
}
