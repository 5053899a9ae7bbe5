import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import type { QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { HarnessCommand, HarnessTool, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { PreparedUtilityRuntime, ResolvedUtility } from '../../../lib/types/utility.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { PermissionRule } from './config/permission-rules.ts';
import type { OpenCodeServer } from './server/server.ts';
import type { EventHost } from './turns.ts';

/** A server, and the project that a request is about. */
export interface Link {
  server: OpenCodeServer;
  projectPath: string;
}

/** How to run OpenCode in a project. */
export interface Launch {
  command: string;
  projectPath: string;
  env: Record<string, string>;
}

type Environment = Readonly<Record<string, string>>;

/** The routes and events of one generation of OpenCode. It keeps nothing but what a server has told it. */
export interface OpenCodeProtocol {
  readonly name: string;
  /** One stream has the events of all the server's projects. */
  readonly eventRoute: string;
  /** Whether its models can run scripts that call tools. */
  readonly codeMode?: boolean;
  /** A prompt loads the plugins of a project even in a server that was told to read none of its files. */
  readonly alwaysLoadsPlugins?: boolean;
  /** So does it read the project's `AGENTS.md`. Those of the folders below are read by every generation. */
  readonly alwaysReadsInstructions?: boolean;
  config(utilities: readonly ResolvedUtility[]): UnknownRecord;
  /** Added where the files of projects are left out, which would leave out some of the user's own, too. */
  readonly ownFiles?: UnknownRecord;
  eventReader(host: EventHost): (frame: UnknownRecord) => void;

  listProviders(launch: Launch): Promise<ProviderCatalog[]>;
  readAccountUsage?(accountEnvironment: Environment): Promise<AccountUsageReading | null>;
  listCommands(link: Link): Promise<HarnessCommand[]>;
  readonly listTools?: (link: Link, providerId: string, modelId: string) => Promise<HarnessTool[]>;
  /** By agent, as OpenCode and the user have set them. */
  agentRules(link: Link): Promise<Map<string, PermissionRule[]>>;

  createSession(link: Link, title: string): Promise<string | undefined>;
  deleteSession(link: Link, sessionId: string): Promise<void>;
  /** A session with the messages before this one, or with all. They get ids of their own. */
  forkSession(link: Link, sessionId: string, before: string | undefined): Promise<string | undefined>;
  /** Where one can be taken out of the middle. */
  readonly deleteMessage?: (link: Link, sessionId: string, messageId: string) => Promise<void>;
  sessionFolder(link: Link, sessionId: string): Promise<string | undefined>;
  hasMessages(link: Link, sessionId: string): Promise<boolean>;
  messages(link: Link, sessionId: string): Promise<AgentMessage[]>;

  /** Called before a turn begins, where OpenCode would first go on with what was cut off before. */
  readonly giveUpUnfinished?: (link: Link, sessionId: string) => Promise<void>;
  prompt(link: Link, options: TurnSendOptions, runtime: PreparedUtilityRuntime | undefined): Promise<void>;
  /** The command's arguments are the text of the options. */
  runCommand(
    link: Link,
    command: HarnessCommand,
    options: TurnSendOptions,
    runtime: PreparedUtilityRuntime | undefined,
  ): Promise<void>;
  compact(link: Link, sessionId: string, settings: ThreadSettings): Promise<void>;
  /** `running` is what the turn was begun with. */
  steer(link: Link, options: TurnSendOptions, running: TurnSendOptions | undefined): Promise<void>;
  interrupt(link: Link, sessionId: string): Promise<void>;
  isBusy(link: Link, sessionId: string): Promise<boolean>;

  replyPermission(
    link: Link,
    sessionId: string,
    requestId: string,
    reply: PermissionAnswer,
    message: string | undefined,
  ): Promise<void>;
  replyToQuestion(link: Link, sessionId: string, requestId: string, answers: string[][]): Promise<void>;
  /** `isSteered` when the user has said something since the turn began. */
  rejectQuestion(link: Link, sessionId: string, requestId: string, isSteered: boolean): Promise<void>;
  pendingQuestions(link: Link): Promise<QuestionRequest[]>;
}
