import { join } from 'node:path';
import type { CliParseResult } from '../../lib/types/driver.ts';
import type { AccountUsageReading } from '../../lib/types/providers/account-usage.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import type { VantleRunStart } from '../../lib/vantles/service-protocol.ts';
import type { CliSessionRecord } from './cli-session.ts';
import type { Written } from './stated-times.ts';

type Variables = Record<string, string>;

/** How an agent works on the user's other machines. */
export interface Elsewhere {
  /** What it needs of an account there, in the folder `root`. `local` is the account's environment on this computer. */
  account(local: Variables, root: string): AccountFiles;
  /** For all that it runs there. */
  environment?: Variables;
  /** One turn as a single run of its program. */
  run?(turn: TurnElsewhere): RunElsewhere;
  /** What the records of one run mean. The ids that come out are the same whenever a journal is read again. */
  records?(session: CliSessionRecord, run: { id: string; root: string; written?: () => Written }): HarnessRecords;
  /** Whether it can't go on with its conversation after this failure: that is gone, or too long for the model. */
  endsConversation?(failure: string): boolean;
  /** Its run goes on reading, and so takes the user's answers. */
  takesAnswers?: true;
  /** It can work without the programs that a project's files name. */
  leavesOutPrograms?: true;
  /** Tells the account's quota without a turn. */
  usage?: { args: string[]; read(conversation: Conversation): Promise<AccountUsageReading | undefined> };
}

export interface AccountFile {
  /** Under which its digest is kept. */
  name: string;
  /** On this computer. */
  source: string;
  /** Below the account's folder there. */
  target: string;
  isCredential: boolean;
  /** What counts while the source is missing. */
  substitute?: () => Promise<string | undefined>;
}

export interface AccountFiles {
  files: AccountFile[];
  /** What points the harness at the folder. */
  environment: Variables;
}

export interface TurnElsewhere extends Pick<ThreadSettings, 'providerId' | 'modelId' | 'thinkingLevel'> {
  /** The harness's own id of the conversation that it goes on with. */
  nativeSessionId: string | undefined;
  prompt: string;
  /** Attached files, as they are named there. */
  paths: readonly string[];
  /** The checkout. */
  root: string;
  /** As the harness there tells its release, if it does. */
  version: string | undefined;
  /** It may do all that it wants to. */
  isFree: boolean;
  /** Whom the harness works as there. */
  isSuperuser: boolean;
  /** Whether the harness may start what the project's own files name. */
  loadsProject: boolean;
  /** Rules of the project that hold in any case. */
  forbidden: readonly string[];
}

/** Without an `input` it finds its own closed. */
export type RunElsewhere = Pick<VantleRunStart, 'args' | 'environment' | 'input'>;

/** What the records of one run mean for the conversation. */
export interface HarnessRecords {
  map(record: unknown): CliParseResult | null | undefined;
  /** What the end of the run leaves open. */
  close?(): CliParseResult;
  /** It has answered to the end, whatever went wrong before that and its program therefore exits with. */
  hasAnswered?(): boolean;
  /** False once it has answered, and nothing that works for it in the background has a question. It reads on until then. */
  mayAsk?(): boolean;
  /** All is said, and its program lives on for commands that it left in the background, such as a server. */
  waitsForCommands?(): boolean;
}

/** A few questions to a program there. */
export interface Conversation {
  write(message: object): Promise<void>;
  /** What the first fitting line says; undefined when the program ends or takes too long. */
  answer<T>(find: (line: string) => T | undefined): Promise<T | undefined>;
}

/** Files that lie there as they do in their folder here. */
export function filesIn(
  folder: string,
  credentials: readonly string[],
  settings: readonly string[] = [],
): AccountFile[] {
  return [
    ...credentials.map((name) => ({ name, source: join(folder, name), target: name, isCredential: true })),
    ...settings.map((name) => ({ name, source: join(folder, name), target: name, isCredential: false })),
  ];
}

export function option(name: string, value: string | undefined): string[] {
  return value ? [name, value] : [];
}

export function forSession(result: CliParseResult, sessionId: string): CliParseResult {
  const { events } = result;
  return events
    ? { ...result, events: events.map((event) => ('sessionId' in event ? { ...event, sessionId } : event)) }
    : result;
}
