import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import type {
  ActivityStatus,
  AgentMessage,
  AgentPart,
  ReasoningPart,
  TextPart,
  ToolPart,
} from '../../../lib/types/agent-message.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { serializeContent } from '../persistent-cli-text.ts';
import { acpToolContentText, textOfChunk } from './acp-prompts.ts';
import { acpArray, acpNumber, acpRecord, acpString, acpToolInput } from './acp-protocol.ts';

/** The plan an agent announces, under the name by which task lists are known. */
const PLAN_TOOL = 'todowrite';
const STATUSES: Readonly<Record<string, ActivityStatus>> = {
  pending: 'pending',
  in_progress: 'running',
  completed: 'completed',
  failed: 'error',
  cancelled: 'aborted',
};
/** Agents title their calls as they like; by the kind one knows the tool. */
const TOOLS: Readonly<Record<string, string>> = {
  execute: 'bash',
  edit: 'edit',
  delete: 'delete',
  move: 'move',
  read: 'read',
  search: 'grep',
  fetch: 'webfetch',
};

export interface AcpTurnFoldOptions {
  /** Its messages are named by this and their number. */
  id: string;
  harnessId: string;
  onPart(part: AgentPart): void;
  onDelta(part: AgentPart, field: string, delta: string): void;
}

/** Puts the pieces an agent streams together into the messages of its turn: one, and another for each time it is spoken to. */
export class AcpTurnFold {
  readonly #options: AcpTurnFoldOptions;
  readonly #parts = new Map<string, AgentPart>();
  /** When each message began. */
  readonly #begun = [Date.now()];
  /** What comes next answers something that was said meanwhile. */
  #isSpokenTo = false;
  /** What is being written; anything else the agent does ends it. */
  #open: TextPart | ReasoningPart | undefined;
  /** The agent's own message it belongs to, where the agent tells. */
  #source: string | undefined;
  contextWindow = 0;
  contextUsed = 0;
  /** What the agent's session has cost so far, where the agent tells. */
  sessionCostUsd: number | undefined;

  constructor(options: AcpTurnFoldOptions) {
    this.#options = options;
  }

  /** Of the message that is being written. */
  get messageId(): string {
    return this.#messageId(this.#begun.length);
  }

  get messages(): AgentMessage[] {
    const { harnessId } = this.#options;
    const parts = Map.groupBy(this.#parts.values(), ({ messageID }) => messageID);
    return this.#begun.map((createdAt, index) => {
      const id = this.#messageId(index + 1);
      return { id, role: 'assistant', harnessId, parts: parts.get(id) ?? [], createdAt };
    });
  }

  /** Everything the agent said, without its thoughts. */
  get text(): string {
    return textOfParts([...this.#parts.values()]);
  }

  noteUsage({ size, used, cost }: UnknownRecord): void {
    this.contextWindow = acpNumber(size) ?? this.contextWindow;
    this.contextUsed = acpNumber(used) ?? this.contextUsed;
    const { amount, currency } = acpRecord(cost) ?? {};
    if (currency === 'USD') this.sessionCostUsd = acpNumber(amount) ?? this.sessionCostUsd;
  }

  apply(update: UnknownRecord): void {
    switch (update['sessionUpdate']) {
      case 'agent_message_chunk':
        return this.#write('text', update);
      case 'agent_thought_chunk':
        return this.#write('reasoning', update);
      // Some agents report on a call before they announce it.
      case 'tool_call':
      case 'tool_call_update':
        return this.#toolCall(update);
      case 'plan':
        return this.#plan(update);
      default:
    }
  }

  /** Shows a call that the agent asks about, when it has not told of it yet: the request describes it for the user, not in full. */
  announce(call: UnknownRecord): void {
    if (!this.inputOf(acpString(call['toolCallId']) ?? '')) this.#toolCall({ ...call, status: undefined });
  }

  /** The message in which a call stands. */
  messageOf(callID: string): string {
    return this.#parts.get(this.#partId('tool', callID))?.messageID ?? this.messageId;
  }

  /** A call's arguments, once the agent has told them. */
  inputOf(callID: string): UnknownRecord | undefined {
    const part = this.#parts.get(this.#partId('tool', callID));
    return part?.type === 'tool' && Object.keys(part.state.input).length > 0 ? part.state.input : undefined;
  }

  /** What is said from now on answers something else. */
  beginAnswer(): void {
    // An agent that tells its messages apart may still end its sentence.
    if (this.#source === undefined) this.#open = undefined;
  }

  /** The user has said something in the conversation, and what is said from now on stands behind that. */
  beginMessage(): void {
    this.#isSpokenTo = true;
  }

  /** Nothing of the turn goes on after its end. */
  close(): void {
    this.#open = undefined;
    for (const part of this.#parts.values()) {
      if (part.type === 'tool' && (part.state.status === 'pending' || part.state.status === 'running')) {
        this.#publish({ ...part, state: { ...part.state, status: 'aborted' } });
      }
    }
  }

  #write(type: 'text' | 'reasoning', update: UnknownRecord): void {
    const delta = textOfChunk(update['content']);
    if (delta === '') return;
    const source = acpString(update['messageId']);
    const part = this.#open?.type === type && this.#source === source ? this.#open : this.#begin(type);
    const written = { ...part, text: part.text + delta };
    this.#open = written;
    this.#source = source;
    this.#parts.set(part.id, written);
    this.#options.onDelta(written, 'text', delta);
  }

  #begin(type: 'text' | 'reasoning'): TextPart | ReasoningPart {
    const part: TextPart | ReasoningPart = {
      id: this.#partId(type, this.#parts.size),
      messageID: this.#nextMessageId(),
      type,
      text: '',
    };
    this.#publish(part);
    return part;
  }

  #toolCall(update: UnknownRecord): void {
    const callID = acpString(update['toolCallId']);
    if (!callID) return;
    this.#open = undefined;
    const id = this.#partId('tool', callID);
    const known = this.#parts.get(id);
    const previous = known?.type === 'tool' ? known : undefined;
    const title = acpString(update['title']) ?? previous?.state.title;
    const told = STATUSES[acpString(update['status']) ?? ''];
    // A late announcement starts nothing anew.
    const status = (told === 'pending' ? previous?.state.status : told) ?? previous?.state.status ?? 'pending';
    const result = acpToolContentText(update['content']) || serializeContent(update['rawOutput']);
    const now = Date.now();
    const isOver = status !== 'pending' && status !== 'running';
    const part: ToolPart = {
      id,
      messageID: previous?.messageID ?? this.#nextMessageId(),
      type: 'tool',
      callID,
      tool: previous?.tool ?? toolName(acpString(update['kind']), title),
      state: {
        ...previous?.state,
        status,
        input: acpToolInput(update['rawInput']) ?? previous?.state.input ?? {},
        ...(title !== undefined && { title }),
        ...(result && (status === 'error' ? { error: result } : { output: result })),
        time: { start: previous?.state.time?.start ?? now, ...(isOver && { end: previous?.state.time?.end ?? now }) },
      },
    };
    if (status === 'error' && !part.state.error)
      part.state.error = part.state.output || 'The tool failed without saying why.';
    this.#publish(part);
  }

  #plan(update: UnknownRecord): void {
    this.#open = undefined;
    const todos = acpArray(update['entries']).flatMap((value) => {
      const entry = acpRecord(value);
      const content = acpString(entry?.['content']);
      return content ? [{ content, status: acpString(entry?.['status']) ?? 'pending' }] : [];
    });
    const id = this.#partId('plan', 0);
    this.#publish({
      id,
      messageID: this.#parts.get(id)?.messageID ?? this.#nextMessageId(),
      type: 'tool',
      callID: id,
      tool: PLAN_TOOL,
      state: { status: 'completed', input: { todos } },
    });
  }

  #publish(part: AgentPart): void {
    this.#parts.set(part.id, part);
    this.#options.onPart(part);
  }

  #nextMessageId(): string {
    if (this.#isSpokenTo) {
      this.#isSpokenTo = false;
      // Whoever has said nothing yet answers all of it at once.
      if (this.#parts.size === 0) this.#begun.pop();
      this.#begun.push(Date.now());
    }
    return this.messageId;
  }

  #messageId(number: number): string {
    return `${this.#options.id}:${number}`;
  }

  #partId(kind: string, key: string | number): string {
    return `${this.#options.id}:${kind}:${key}`;
  }
}

/** A call without a telling kind is known by its title, when that is a name, alone or before the input. */
function toolName(kind: string | undefined, title: string | undefined): string {
  const known = kind !== undefined && Object.hasOwn(TOOLS, kind) ? TOOLS[kind] : undefined;
  return known ?? /^([A-Za-z][\w.:-]*?)(?:: \{.*)?$/s.exec(title ?? '')?.[1] ?? (kind || 'tool');
}
