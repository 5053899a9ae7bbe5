import { normalizeAgentQuestions, QUESTION_DISMISSED } from '../../lib/conversation/agent-questions.ts';
import { applyTodoPart, type AgentTaskItem } from '../../lib/conversation/agent-task-list.ts';
import { isAsk, isShown } from '../../lib/conversation/asks.ts';
import { storedRate } from '../../lib/conversation/generation-rate.ts';
import type {
  AgentMessage,
  AgentPart,
  CompactionPart,
  CompactionSummaryPart,
  FilePart,
  MessageAuthor,
  ReasoningPart,
  ReplyPart,
  SubagentPart,
  ToolPart,
  UserPresentation,
} from '../../lib/types/agent-message.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import { summarizeUserMessage } from '../../lib/conversation/user-message-summary.ts';
import { pictureName } from './markdown/picture-address.ts';
import { isLooking, isQuestionTool, isTaskListTool } from './steps/tool-line.ts';

type Tasks = readonly AgentTaskItem[];

/** One thing in the answer to a question, in the order it happened. `until` is when its message was complete. */
export type TurnItem = { id: string; time: number; until?: number | undefined } & (
  | { kind: 'text'; text: string }
  /** In a conversation with several: who says what follows. Without an author it is Orvo, whose conversation it is. */
  | { kind: 'speaker'; message: AgentMessage; author: MessageAuthor | undefined }
  | { kind: 'thought'; part: ReasoningPart }
  | { kind: 'tool'; part: ToolPart }
  | { kind: 'looked'; parts: ToolPart[] }
  | { kind: 'agent'; part: SubagentPart }
  /** The list as it was after a call, which may have told only what changes in it. */
  | { kind: 'tasks'; part: ToolPart; tasks: Tasks }
  | { kind: 'file'; part: FilePart }
  | { kind: 'compacted'; summary: string; state: 'begun' | 'done' | 'failed' | 'cleared' }
  /** What the person did on a card. */
  | { kind: 'did'; messageId: string; presentation: UserPresentation }
  /** The last of so many that say the same. */
  | { kind: 'error'; text: string; times: number }
);

/** What the person asked, as it stands above the answer. */
export interface Ask {
  message: AgentMessage;
  text: string;
  files: FilePart[];
  /** The answer that it is about. */
  quote?: ReplyPart;
}

/** As much of an answer as is drawn in one piece: an agent may work for hours on one question. */
export interface Stretch {
  id: string;
  items: TurnItem[];
}

export interface Turn {
  id: string;
  /** The message that ends it. */
  lastId: string;
  /** Absent when the conversation begins with an answer. */
  ask?: Ask;
  /** Never empty; the question stands above the first. */
  stretches: Stretch[];
  items: TurnItem[];
  /** The agent's task list as the turn left it. */
  tasks: Tasks;
  /** How fast the model wrote, in tokens a second. */
  rate?: number;
}

const MOST_ITEMS = 24;

/** What did not change stays the same object, so that only the end of the running turn is drawn again. */
export function makeTurnReader(): (messages: readonly AgentMessage[]) => Turn[] {
  /** A stretch begins where it once began: older messages that arrive later stand in front of it and move nothing. */
  const begins = new Set<string>();
  const itemsOfPart = makePartReader();
  const itemsOfMessage = remember((message: AgentMessage) => itemsOf(message, itemsOfPart));
  const askOfMessage = remember(askOf);
  const speakerOfMessage = remember(speakerOf);
  const listOfItem = new WeakMap<TurnItem, TaskListItem>();
  const lineOfFailures = new WeakMap<FailureItem, FailureItem>();
  const wholeSummary = remember((item: TurnItem & { kind: 'compacted' }): TurnItem => ({ ...item, state: 'done' }));
  let before = new Map<string, { messages: AgentMessage[]; tasks: Tasks; turn: Turn }>();

  const said = (messages: readonly AgentMessage[]): TurnItem[] =>
    messages.flatMap((message, index) => {
      const items = itemsOfMessage(message);
      const isNext = items.length > 0 && speakerKey(message) !== speakerKey(messages[index - 1]);
      return isNext ? [speakerOfMessage(message), ...items] : items;
    });

  /** An agent goes on only once it has its summary, in the same message or in the next. */
  const asGoneOn = (item: TurnItem, index: number, items: readonly TurnItem[]): TurnItem => {
    const next = items[index + 1]?.kind ?? 'compacted';
    const isOver = item.kind === 'compacted' && item.state === 'begun' && next !== 'compacted' && next !== 'error';
    return isOver ? wholeSummary(item) : item;
  };

  const turnOf = (id: string, messages: readonly AgentMessage[], tasksBefore: Tasks, known: Turn | undefined): Turn => {
    const [first, ...rest] = messages;
    const ask = first && isAsk(first) ? askOfMessage(first) : undefined;
    const told = joinFailures(said(ask ? rest : messages).map(asGoneOn), lineOfFailures);
    const { items, tasks } = withTasks(told, tasksBefore, listOfItem);
    const stretches = cut(items, begins, ask !== undefined).map((part, index): Stretch => {
      const same = known?.stretches[index];
      return same && isSame(same.items, part) ? same : { id: ask && !index ? id : (part[0]?.id ?? id), items: part };
    });
    const rate = storedRate(messages);
    return {
      id,
      lastId: messages.at(-1)?.id ?? id,
      stretches,
      items,
      tasks,
      ...(ask && { ask }),
      ...(rate !== undefined && { rate }),
    };
  };

  return (messages) => {
    const now: typeof before = new Map();
    let tasks: Tasks = [];
    const turns = groupsOf(messages).map((group) => {
      const id = group[0]?.id ?? '';
      const known = before.get(id);
      const turn =
        known && isSame(known.messages, group) && isSameList(known.tasks, tasks)
          ? known.turn
          : turnOf(id, group, tasks, known?.turn);
      now.set(id, { messages: group, tasks, turn });
      tasks = turn.tasks;
      return turn;
    });
    before = now;
    return turns;
  };
}

const isSame = <T>(before: readonly T[], now: readonly T[]): boolean =>
  before.length === now.length && before.every((each, index) => each === now[index]);

const isSameList = (before: Tasks, now: Tasks): boolean =>
  before.length === now.length &&
  before.every(
    ({ id, label, status }, index) =>
      id === now[index]?.id && label === now[index].label && status === now[index].status,
  );

type FailureItem = Extract<TurnItem, { kind: 'error' }>;

/** What is tried again and again fails alike each time: its last line tells how often. */
function joinFailures(items: TurnItem[], made: WeakMap<FailureItem, FailureItem>): TurnItem[] {
  const failures = Map.groupBy(
    items.filter((item) => item.kind === 'error'),
    ({ text }) => failureInWords(text) ?? text,
  );
  const lines = new Map<TurnItem, FailureItem | undefined>();
  for (const alike of failures.values()) {
    const last = alike.at(-1);
    if (!last || alike.length === 1) continue;
    for (const each of alike) lines.set(each, undefined);
    const known = made.get(last);
    const line = known?.times === alike.length ? known : { ...last, times: alike.length };
    made.set(last, line);
    lines.set(last, line);
  }
  return lines.size ? items.flatMap((item) => (lines.has(item) ? (lines.get(item) ?? []) : item)) : items;
}

type TaskListItem = Extract<TurnItem, { kind: 'tasks' }>;

/** Gives each call that told of tasks the whole list as it was then. What an earlier turn left undone stays on it: some calls name only what changes. */
function withTasks(
  items: TurnItem[],
  before: Tasks,
  made: WeakMap<TurnItem, TaskListItem>,
): { items: TurnItem[]; tasks: Tasks } {
  if (!items.some((item) => item.kind === 'tasks')) return { items, tasks: before };
  const tasks = new Map(
    before.every(({ status }) => status === 'completed') ? [] : before.map((task) => [task.id, task]),
  );
  const told = items.map((item) => {
    if (item.kind !== 'tasks') return item;
    applyTodoPart(tasks, item.part);
    const now = [...tasks.values()];
    const known = made.get(item);
    const list = known && isSameList(known.tasks, now) ? known : { ...item, tasks: now };
    made.set(item, list);
    return list;
  });
  return { items: told.filter((item) => item.kind !== 'tasks' || item.tasks.length), tasks: [...tasks.values()] };
}

function remember<K extends object, V extends object>(make: (key: K) => V): (key: K) => V {
  const made = new WeakMap<K, V>();
  return (key) => {
    const value = made.get(key) ?? make(key);
    made.set(key, value);
    return value;
  };
}

/** Cuts a long answer, though not where one line tells of several items. The first part of an asked turn stands below the question. */
function cut(items: readonly TurnItem[], begins: Set<string>, asked: boolean): TurnItem[][] {
  const parts: TurnItem[][] = asked || !items.length ? [[]] : [];
  for (const [index, item] of items.entries()) {
    const part = parts.at(-1);
    const before = items[index - 1];
    const isFull = part && part.length >= MOST_ITEMS && !(before && looks(before) && looks(item));
    if (part && !isFull && !begins.has(item.id)) {
      part.push(item);
      continue;
    }
    begins.add(item.id);
    parts.push([item]);
  }
  return parts;
}

/** Splits a conversation at what the person wrote. */
function groupsOf(messages: readonly AgentMessage[]): AgentMessage[][] {
  const groups: AgentMessage[][] = [];
  for (const message of messages) {
    if (!isShown(message)) continue;
    if (isAsk(message) || !groups.length) groups.push([]);
    groups.at(-1)?.push(message);
  }
  return groups;
}

export function askOf(message: AgentMessage): Ask {
  const quote = message.parts.find((part) => part.type === 'reply');
  return {
    message,
    text: textOf(message),
    files: message.parts.filter((part) => part.type === 'file'),
    ...(quote && { quote }),
  };
}

function textOf(message: AgentMessage): string {
  return message.parts.some((part) => part.type === 'text') ? summarizeUserMessage(message.parts).content : '';
}

/** Only who speaks from another conversation is somebody else. */
const speakerKey = (message: AgentMessage | undefined): string =>
  message?.author?.threadId === undefined ? '' : `${message.author.assistantId} ${message.author.threadId}`;

const speakerOf = (message: AgentMessage): TurnItem => ({
  id: `${message.id}-speaker`,
  time: message.createdAt,
  kind: 'speaker',
  message,
  author: speakerKey(message) ? message.author : undefined,
});

type PartReader = (part: AgentPart, message: AgentMessage) => TurnItem[];

/** A message may hold all that an agent does for an hour, and only one of its parts grows. */
function makePartReader(): PartReader {
  const made = new WeakMap<
    AgentPart,
    Pick<TurnItem, 'until'> & { createdAt: number; isTrace: boolean; items: TurnItem[] }
  >();
  return (part, { createdAt, completedAt: until, visibility }) => {
    const isTrace = visibility === 'working_trace';
    const known = made.get(part);
    if (known?.createdAt === createdAt && known.until === until && known.isTrace === isTrace) return known.items;
    const items = itemOf(isTrace ? asThought(part) : part, createdAt, until);
    made.set(part, { createdAt, until, isTrace, items });
    return items;
  };
}

function itemsOf(message: AgentMessage, itemsOfPart: PartReader): TurnItem[] {
  const drawn = new Set(
    message.parts.flatMap((part) =>
      part.type === 'text' ? [...part.text.matchAll(DRAWN)].map(([, source = '']) => pictureName(source)) : [],
    ),
  );
  // The pictures that an answer speaks of stand below it as files too.
  const parts = drawn.size
    ? message.parts.filter((part) => part.type !== 'file' || !drawn.has(pictureName(part.url)))
    : message.parts;
  const items = parts.flatMap((part) =>
    part.type === 'compaction' || part.type === 'compaction-summary'
      ? [compactionOf(part, message)]
      : itemsOfPart(part, message),
  );
  return message.error
    ? [
        ...items,
        {
          id: `${message.id}-error`,
          time: message.completedAt ?? message.createdAt,
          kind: 'error',
          text: message.error,
          times: 1,
        },
      ]
    : items;
}

/** Some tell of a summary when they begin one, or word for word, so only the end of its message says what came of it. */
function compactionOf(
  part: CompactionPart | CompactionSummaryPart,
  { createdAt, completedAt, error }: AgentMessage,
): TurnItem {
  const { id, type } = part;
  const summary = (type === 'compaction' ? part.summary : part.text) ?? '';
  const outcome = error ? 'failed' : completedAt === undefined ? 'begun' : 'done';
  const isWhole = type === 'compaction' && summary !== '';
  if (type === 'compaction' && part.isCleared)
    return { id, time: createdAt, kind: 'compacted', summary, state: 'cleared' };
  return { id, time: createdAt, kind: 'compacted', summary, state: isWhole ? 'done' : outcome };
}

/** A turn has one answer. What was said beside it, as when the agent only brought its task list up to date, can be looked up. */
const asThought = (part: AgentPart): AgentPart => (part.type === 'text' ? { ...part, type: 'reasoning' } : part);

/** Pictures in Markdown. */
const DRAWN = /!\[[^\]]*\]\(<?([^)>\s]+)/g;

function itemOf(part: AgentPart, createdAt: number, until: number | undefined): TurnItem[] {
  const base = { id: part.id, time: createdAt, until };
  switch (part.type) {
    case 'text':
      return part.text.trim() ? [{ ...base, kind: 'text', text: part.text }] : [];
    case 'reasoning':
      return (part.summary || part.text).trim()
        ? [{ ...base, time: part.time?.start ?? createdAt, kind: 'thought', part }]
        : [];
    case 'tool': {
      const time = part.state.time?.start ?? createdAt;
      if (isQuestionTool(part.tool)) return unansweredQuestions(part).map((text) => ({ ...base, kind: 'text', text }));
      return [
        isTaskListTool(part.tool) && part.state.status !== 'error'
          ? { ...base, time, kind: 'tasks', part, tasks: [] }
          : { ...base, time, kind: 'tool', part },
      ];
    }
    case 'subagent':
      return [{ ...base, time: part.activity.time?.start ?? createdAt, kind: 'agent', part }];
    case 'file':
      return [{ ...base, kind: 'file', part }];
    case 'user-presentation':
      return [{ ...base, kind: 'did', messageId: part.messageID, presentation: part.presentation }];
    default:
      return [];
  }
}

/** Its card is gone without an answer to show, and what the person wrote instead would stand alone. */
function unansweredQuestions({ state: { status, input, output = '' } }: ToolPart): string[] {
  if (status !== 'error' && status !== 'aborted' && !output.includes(QUESTION_DISMISSED)) return [];
  const text = normalizeAgentQuestions(input)
    .flatMap(({ prompt, options = [] }) => [prompt, options.map((option) => `- ${option}`).join('\n')])
    .join('\n\n')
    .trim();
  return text ? [text] : [];
}

/** As a stretch reads: reading and searching is one line, however many files it took, and there is one task list. */
export function asRead(items: readonly TurnItem[]): TurnItem[] {
  return withOneTaskList(joinLooks(items));
}

function joinLooks(items: readonly TurnItem[]): TurnItem[] {
  const joined: TurnItem[] = [];
  for (const item of items) {
    const last = joined.at(-1);
    if (!looks(item)) joined.push(item);
    else if (last?.kind === 'looked') last.parts.push(item.part);
    else joined.push({ id: item.id, time: item.time, kind: 'looked', parts: [item.part] });
  }
  return joined;
}

const looks = (item: TurnItem): item is Extract<TurnItem, { kind: 'tool' }> =>
  item.kind === 'tool' && isLooking(item.part.tool) && item.part.state.status !== 'error';

/** The task list stands where it first came up and shows how it is now. */
function withOneTaskList(items: readonly TurnItem[]): TurnItem[] {
  const newest = items.findLast((item) => item.kind === 'tasks');
  const first = items.find((item) => item.kind === 'tasks');
  if (!newest || !first) return [...items];
  return items
    .filter((item) => item.kind !== 'tasks' || item === first)
    .map((item) => (item === first ? { ...newest, id: first.id } : item));
}

/** What the agent said in a turn, without what it did. */
export const answerOf = ({ items }: Turn, said: (text: string) => string): string =>
  items.flatMap((item) => (item.kind === 'text' ? [said(item.text)] : [])).join('\n\n');
