import type { AgentDriver } from '../../src/lib/types/driver.ts';
import type { BaseUrlProvider } from '../../src/lib/types/providers/base-url-provider.ts';
import { driverServices } from '../support/driver-services.ts';
import type { DriverUnderTest } from '../support/driver-under-test.ts';
import type { ModelStep } from '../support/model-server.ts';
import { providerRecord } from '../support/provider-record.ts';

/** A program that every test of the suite drives. */
export interface HarnessProgram {
  name: string;
  /** A user's home on a machine where the program asks the model at this address. */
  open(modelUrl: string): ProgramHome;
  /** The provider and model of ordinary turns. */
  settings: { providerId: string; modelId: string };
  /** The name of a model of a provider that the user added. */
  modelOf(providerId: string, modelId: string): string;
  /** How the model calls the program's tools. */
  calls: {
    /** A summary of the conversation, where it must keep to a form. */
    summary?(text: string): ModelStep;
    /** Its answer where a form is asked for. */
    answerAs?(value: Record<string, unknown>): ModelStep;
    /** A command in another folder than the project's, where the program's shell can work there. */
    runIn?(folder: string, command: string): ModelStep[];
    /** The file is named by its full path. */
    write(path: string, text: string): ModelStep;
    /** Where the program itself would destroy letters that are not stored as UTF-8. */
    edit?(path: string, before: string, after: string): ModelStep;
    ask?(question: string, options: string[]): ModelStep;
    /** A tool of a server that the app named. */
    ofServer?(server: string, tool: string, input: Record<string, unknown>): ModelStep;
  };
  differs: Differences;
}

export interface ProgramHome {
  readonly folder: string;
  readonly project: string;
  startDriver(): DriverUnderTest<AgentDriver>;
  /** The user has added a provider with this address. */
  startWithProvider?(provider: AddedProvider): DriverUnderTest<AgentDriver>;
  /** Nobody has signed in there. */
  startSignedOut?(): DriverUnderTest<AgentDriver>;
  [Symbol.dispose](): void;
}

export interface AddedProvider {
  id: string;
  url: string;
  key: string;
}

/** All in which the programs are not alike. */
export interface Differences {
  /** Where thinking is found: a provider may hand out no more than a summary. */
  thinking: 'text' | 'summary';
  /** What its shell and its way to write files are called in a request for permission. */
  shell: string;
  writing: string;
  /** What a tool of a server is called there. */
  serverTool(server: string, tool: string): string;
  /** It gathers the pieces of an answer that come close together. */
  joinsPieces?: boolean;
  /** It knows the user's providers itself, so a turn on one that is gone starts and then fails. */
  knowsProviders?: boolean;
  /**
   * Where it does not wait for the user's leave: it is refused what would need that, it is kept in a sandbox, or it is
   * stopped and makes the call again in another run.
   */
  approval?: 'refused' | 'sandbox' | 'repeated';
  /** Its thoughts are read from a file, and come whole. */
  thinksApart?: boolean;
  /** A question of its takes one answer only. */
  asksForOne?: boolean;
  /** It says how much the model read and wrote. */
  countsTokens: boolean;
  /** What is said in the middle of a turn reaches the model with its next request, or once it has said its last word. */
  hears: 'next' | 'last';
  /** Servers that are named later reach a conversation as well. */
  takesLaterServers: boolean;
  /** What becomes of the system prompt of earlier turns when it changes. */
  formerSystemPrompt: 'forgotten' | 'overruled';
  /** Each message brings the system prompt along, for the program does not tell when it forgets what was said. */
  repeatsSystemPrompt?: boolean;
  /** How full the model's memory counts as after a request of 100 tokens and an answer of 20, where that is told. */
  contextUsed?: number;
  /** Models come with more than a name. */
  describesModels: boolean;
  /** It says whether a provider refused the user. */
  explainsRefusals: boolean;
  /** It says of a refused key that nobody is signed in. */
  hidesRefusedKeys?: boolean;
  /** Why its commands get no variables here. */
  variables?: string;
  /** What a turn ends with when somebody kills the program. */
  death: { error: string; issue?: object };
  /** Whether the summary of a compacted conversation can be read, is the program's own, follows in a message of its own, or is no more than its end. */
  compaction?: 'shown' | 'kept' | 'apart' | 'excerpt';
  /** Its conversations can be cut, so it keeps what it knew of what stays. */
  goesBack?: boolean;
  /** What its model no longer sees stays in its record. */
  keepsRecords?: boolean;
  /** What it says of a provider that it does not know, where it has words of its own. */
  missingProvider?: string;
}

export const FULL = {
  serverTool: (server: string, tool: string) => `mcp__${server}__${tool}`,
  takesLaterServers: true,
  describesModels: true,
  explainsRefusals: true,
  countsTokens: true,
  hears: 'next',
} as const;

/** Programs that take their prompt as an argument and nothing after it. */
export const ONE_SHOT = {
  ...FULL,
  thinking: 'text',
  describesModels: false,
  formerSystemPrompt: 'forgotten',
  death: { error: 'Harness process was ended by SIGKILL' },
} as const;

export function askWithAppTool(question: string, options: string[]): ModelStep {
  const choices = options.map((label) => ({ label, description: label }));
  return {
    tool: 'tdl_ask_user',
    input: { questions: [{ question, header: 'Choice', multiple: true, options: choices }] },
  };
}

/** The app's list of the user's providers, with one in it, and its vault. */
export function addedProvider(harnessId: string, { id, url, key }: AddedProvider, more?: Partial<BaseUrlProvider>) {
  const reference = { apiKeyRef: 'reference', apiKeyEnvVar: 'MINE_KEY' };
  return driverServices([providerRecord({ id, harnessId, baseURL: url, ...reference, ...more })], key);
}
