import type { JsonRpcId, JsonRpcPeer } from '../../../lib/formats/json-rpc-peer.ts';
import type { AgentQuestion, CompactionPart } from '../../../lib/types/agent-message.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { AwakeTimer } from '../../base/awake-timer.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { CodexProviderOverlay } from './codex-driver-catalog.ts';
import type { CodexUsage } from './codex-usage.ts';
import type { HarnessProcess } from '../harness-process.ts';

/** One `codex app-server` process. */
export interface AppServerHost {
  readonly child: HarnessProcess;
  readonly peer: JsonRpcPeer;
  /** The custom providers it was started with. */
  readonly providers: CodexProviderOverlay;
  /** The end of what it complained about. */
  stderrBuffer: string;
  /** It was stopped or has failed, and is never used again. */
  stopped: boolean;
  /** Turns whose conversation it is loading. */
  startingTurns: number;
  /** OpenAI refused the credential it began with, and it will not look for a newer one. */
  signInRefused?: boolean;
  /** What open items would change, by thread and item: their approvals do not tell it. */
  readonly changedFiles: Map<string, { changes: UnknownRecord[]; paths: string[]; deletes: boolean }>;
  /** The conversations it holds, by native thread id. */
  readonly threads: Map<string, LoadedThread>;
}

export interface LoadedThread {
  /** Stands for the provider, tools, limits and folders it was loaded with; empty when no turn wanted it. */
  setup: string;
  /** Those of the project that it was loaded with: Codex does not read them again. */
  instructions?: string;
  model?: string;
  /** Codex had lost it, and has yet to be told of it. So it is after a beginning without an answer. */
  isForgotten?: boolean;
}

/** A turn that runs on an app server; a session has one at most. */
export interface ActiveAppServerTurn {
  readonly host: AppServerHost;
  readonly session: CliSessionRecord;
  readonly nativeThreadId: string;
  /** Who answers its requests. */
  readonly providerId?: string | undefined;
  /** Known once Codex works on the turn, which is when it can be steered and stopped. */
  turnId?: string;
  /** Resolves then, or when that will not happen. */
  begun: PromiseWithResolvers<void>;
  /** How many messages the session held before. */
  readonly messageOffset: number;
  /** Figures without a message to land on. */
  pendingUsage?: CodexUsage;
  /** Codex waits to try a request again. */
  isWaiting?: boolean;
  /** Running turns of agents it started: native thread to turn id. */
  readonly children: Map<string, string>;
  /** Resolves when Codex has reported the end of its answer, or won't. */
  ended: PromiseWithResolvers<void>;
  /** Somebody stopped it. */
  interrupted?: boolean;
  /** Codex has reported the end of its answer. The turn lasts on while agents work for it. */
  completionReceived: boolean;
  /** Why the answer failed, if it did. */
  failure?: { error: UnknownRecord; text: string } | undefined;
  /** By item, what the app told the agent when it refused a call. */
  refusals?: Map<string, string>;
  /** Words have come after the answer, and Codex has yet to begin the next one. */
  isAddressed?: boolean;
  finished: boolean;
  /** Resolves once everybody has been told of the end. */
  settled?: Promise<void>;
}

/** Whether nobody works for the turn any more, neither Codex itself nor an agent that it started. */
export function isOver({ finished, completionReceived, isAddressed, children }: ActiveAppServerTurn): boolean {
  return finished || (completionReceived && !isAddressed && children.size === 0);
}

/** The session that last used a native thread on this driver. */
export interface ThreadSessionBinding {
  projectPath: string;
  sessionId: string;
}

export interface CompactionWaiter {
  host: AppServerHost;
  session: CliSessionRecord;
  /** The compaction as the conversation shows it. */
  basePart: CompactionPart;
  /** The id of its turn; empty when there will be none. */
  begun: PromiseWithResolvers<string>;
  resolve(): void;
  reject(error: Error): void;
  timer: AwakeTimer;
}

export interface ContextUsageWaiter {
  host: AppServerHost;
  resolve(usage: CodexUsage | undefined): void;
  timer: AwakeTimer;
}

/** Something Codex waits for the user to decide. */
export interface CodexServerRequest {
  /** As Codex sent it; for a question in a message, the item's id. */
  id: JsonRpcId;
  host: AppServerHost;
  sessionId: string;
  method: string;
  params: UnknownRecord;
  questions?: AgentQuestion[];
  /** Answers Codex; a question in a message has no such answer. */
  respond?(result: unknown): void;
}
