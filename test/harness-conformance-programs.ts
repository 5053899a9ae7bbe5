import type { AgentDriver } from '../src/lib/types/driver.ts';
import type { AcpAgent } from '../src/lib/types/harness.ts';
import type { BaseUrlProvider } from '../src/lib/types/providers/base-url-provider.ts';
import { AcpHome } from './support/acp-home.ts';
import { ClaudeHome } from './support/claude-home.ts';
import { providerRecord } from './support/provider-record.ts';
import { CodexHome } from './support/codex-home.ts';
import { driverServices } from './support/driver-services.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { PI_MODEL, PiHome } from './support/pi-home.ts';
import { type Generation, OpenCodeHome, openCodeProvider } from './support/opencode-home.ts';
import { HeadlessHome } from './support/headless-home.ts';
import type { ModelStep } from './support/model-server.ts';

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
    /** The file is named by its full path. */
    write(path: string, text: string): ModelStep;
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

interface AddedProvider {
  id: string;
  url: string;
  key: string;
}

/** All in which the programs are not alike. */
interface Differences {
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
  /** How full the model's memory counts as after a request of 100 tokens and an answer of 20, where that is told. */
  contextUsed?: number;
  /** Models come with more than a name. */
  describesModels: boolean;
  /** It says whether a provider refused the user. */
  explainsRefusals: boolean;
  /** Why its commands get no variables here. */
  variables?: string;
  /** What a turn ends with when somebody kills the program. */
  death: { error: string; issue?: object };
  /** Whether the summary of a compacted conversation can be read, is the program's own, follows in a message of its own, or is no more than its end. */
  compaction?: 'shown' | 'kept' | 'apart' | 'excerpt';
  /** What it says of a provider that it does not know, where it has words of its own. */
  missingProvider?: string;
}

const FULL = {
  serverTool: (server: string, tool: string) => `mcp__${server}__${tool}`,
  takesLaterServers: true,
  describesModels: true,
  explainsRefusals: true,
  countsTokens: true,
  hears: 'next',
} as const;

/** Programs that take their prompt as an argument and nothing after it. */
const ONE_SHOT = {
  ...FULL,
  thinking: 'text',
  describesModels: false,
  formerSystemPrompt: 'forgotten',
  death: { error: 'Harness process was ended by SIGKILL' },
} as const;

const STAND_IN_SHELL = 'Its stand-in uses a shell that reads no script first';

export const PROGRAMS: readonly HarnessProgram[] = [
  {
    name: 'Claude Code',
    open(modelUrl) {
      const home = new ClaudeHome(modelUrl);
      return Object.assign(home, {
        startSignedOut: () => home.startDriver({ ANTHROPIC_AUTH_TOKEN: '' }),
        startWithProvider: (added: AddedProvider) =>
          home.startDriver({ ANTHROPIC_BASE_URL: 'http://127.0.0.1:9' }, addedProvider('claude-code', added)),
      });
    },
    settings: { providerId: 'anthropic', modelId: 'claude-sonnet-4-5' },
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      answerAs: (value) => ({ tool: 'StructuredOutput', input: value }),
      write: (path, text) => ({ tool: 'Write', input: { file_path: path, content: text } }),
      ask: (question, options) => ({
        tool: 'AskUserQuestion',
        input: {
          questions: [
            {
              question,
              header: 'Choice',
              multiSelect: true,
              options: options.map((label) => ({ label, description: label })),
            },
          ],
        },
      }),
      ofServer: (server, tool, input) => ({ tool: `mcp__${server}__${tool}`, input }),
    },
    differs: {
      ...FULL,
      thinking: 'text',
      shell: 'Bash',
      writing: 'Write',
      formerSystemPrompt: 'forgotten',
      contextUsed: 120,
      death: { error: 'Harness process was ended by SIGKILL' },
      compaction: 'shown',
    },
  },
  {
    name: 'Codex',
    open(modelUrl) {
      const home = new CodexHome(modelUrl);
      return Object.assign(home, {
        startSignedOut: () => home.startSignedOutDriver(),
        startWithProvider: (added: AddedProvider) => home.startDriver({}, addedProvider('codex', added)),
      });
    },
    settings: { providerId: 'openai', modelId: 'gpt-5.5' },
    modelOf: (providerId, modelId) => `${providerId}/${modelId}`,
    calls: {
      answerAs: (value) => ({ text: JSON.stringify(value) }),
      write: (path, text) => ({
        run: `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: ${path}\n+${text}\n*** End Patch\nEOF`,
      }),
      ask: askWithAppTool,
      ofServer: (server, tool, input) => ({ tool: `mcp__${server}/${tool}`, input }),
    },
    differs: {
      ...FULL,
      thinking: 'summary',
      shell: 'command',
      writing: 'edit',
      formerSystemPrompt: 'overruled',
      contextUsed: 100,
      death: { error: 'Codex app-server exited (SIGKILL)', issue: { kind: 'provider_unavailable' } },
      compaction: 'kept',
    },
  },
  pi('Pi in a host', 'host'),
  pi('Pi in a process of its own', 'process'),
  openCode(1),
  openCode(2),
  {
    name: 'Cline',
    open(modelUrl) {
      const home = new HeadlessHome(modelUrl);
      return Object.assign(home, {
        startDriver: () => home.cline(),
        startWithProvider: (added: AddedProvider) => home.cline(addedProvider('cline', added)),
      });
    },
    settings: { providerId: 'cline', modelId: 'default' },
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      write: (path, text) => ({ tool: 'editor', input: { path, new_text: text } }),
      ask: (question, options) => ({ tool: 'ask_question', input: { question, options } }),
      ofServer: (server, tool, input) => ({ tool: `${server}__${tool}`, input }),
    },
    differs: {
      ...ONE_SHOT,
      approval: 'refused',
      asksForOne: true,
      shell: 'run_commands',
      writing: 'editor',
      contextUsed: 100,
    },
  },
  {
    name: 'Antigravity',
    open(modelUrl) {
      const home = new HeadlessHome(modelUrl);
      return Object.assign(home, { startDriver: () => home.antigravity() });
    },
    settings: { providerId: 'google', modelId: 'gemini-3.6-flash' },
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      write: (path, text) => ({ tool: 'write_to_file', input: { TargetFile: path, CodeContent: text } }),
      ofServer: (ServerName, ToolName, Arguments) => ({
        tool: 'call_mcp_tool',
        input: { ServerName, ToolName, Arguments },
      }),
    },
    differs: {
      ...ONE_SHOT,
      approval: 'sandbox',
      thinksApart: true,
      shell: 'bash',
      writing: 'write_to_file',
      formerSystemPrompt: 'overruled',
      compaction: 'kept',
      variables: STAND_IN_SHELL,
    },
  },
  {
    name: 'Zado Code',
    open(modelUrl) {
      const home = new HeadlessHome(modelUrl);
      return Object.assign(home, { startDriver: () => home.zadoCode() });
    },
    settings: { providerId: 'meta', modelId: 'zado-large' },
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      write: (path, content) => ({ tool: 'write_file', input: { path, content } }),
      ask: (question, options) => ({
        tool: 'request_user_input',
        input: { questions: [{ question, options, selection: { mode: 'multiple' } }] },
      }),
    },
    differs: {
      ...ONE_SHOT,
      approval: 'repeated',
      thinksApart: true,
      shell: 'bash',
      writing: 'write_file',
      countsTokens: false,
      describesModels: true,
      compaction: 'excerpt',
      variables: STAND_IN_SHELL,
    },
  },
  addedAgent('OpenCode as an added agent', 'scripted/small', (home) => home.openCode(), {
    write: (path, text) => ({ tool: 'write', input: { filePath: path, content: text } }),
    ofServer: (server, tool, input) => ({ tool: `${server}_${tool}`, input }),
  }),
  addedAgent(
    'Cline as an added agent',
    'gpt-4o',
    (home) => home.cline(),
    {
      write: (path, text) => ({
        tool: 'apply_patch',
        input: { input: `*** Begin Patch\n*** Add File: ${path}\n+${text}\n*** End Patch` },
      }),
    },
    { writing: 'apply_patch', countsTokens: false, hears: 'last' },
  ),
];

/** Its tool servers are behind the app's gateway. */
function pi(name: string, place: 'host' | 'process'): HarnessProgram {
  return {
    name,
    open(modelUrl) {
      const home = new PiHome(modelUrl, place);
      const startWithProvider = (added: AddedProvider) => {
        const models = [{ id: 'model-x', providerId: added.id, name: 'X', reasoning: false }];
        return home.startDriver(addedProvider('pi', added, { models }));
      };
      return Object.assign(home, { startWithProvider });
    },
    settings: PI_MODEL,
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      write: (path, content) => ({ tool: 'write', input: { path, content } }),
      ask: askWithAppTool,
    },
    differs: {
      ...FULL,
      thinking: 'text',
      shell: 'bash',
      writing: 'write',
      formerSystemPrompt: 'forgotten',
      contextUsed: 120,
      death: { error: 'TDL Pi stopped in the middle of the turn' },
      compaction: 'shown',
      missingProvider: 'Pi model is unavailable: gone/model-x',
      variables: "They come from the app's gateway",
    },
  };
}

function askWithAppTool(question: string, options: string[]): ModelStep {
  const choices = options.map((label) => ({ label, description: label }));
  return {
    tool: 'tdl_ask_user',
    input: { questions: [{ question, header: 'Choice', multiple: true, options: choices }] },
  };
}

function openCode(generation: Generation): HarnessProgram {
  const isFirst = generation === 1;
  return {
    name: `OpenCode ${generation}`,
    open(modelUrl) {
      const home = new OpenCodeHome(generation, modelUrl);
      return Object.assign(home, {
        startWithProvider({ id, url, key }: AddedProvider) {
          home.configure({ provider: { [id]: openCodeProvider(id, url, key, 'model-x') } });
          return home.startDriver();
        },
      });
    },
    settings: { providerId: 'scripted', modelId: 'small' },
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      summary: (text) => ({ text: `## Objective\n${text}` }),
      answerAs: (value) => ({ text: JSON.stringify(value) }),
      write: (path, text) => ({ tool: 'write', input: { [isFirst ? 'filePath' : 'path']: path, content: text } }),
      ask: (question, labels) => {
        const options = labels.map((label) => ({ label, description: label }));
        return { tool: 'question', input: { questions: [{ question, header: 'Choice', multiple: true, options }] } };
      },
      ofServer: (server, tool, input) =>
        isFirst
          ? { tool: `${server}_${tool}`, input }
          : { tool: 'execute', input: { code: `return await tools.${server}.${tool}(${JSON.stringify(input)})` } },
    },
    differs: {
      ...FULL,
      thinking: 'text',
      shell: isFirst ? 'bash' : 'shell',
      writing: 'edit',
      serverTool: (server, tool) => `${server}_${tool}`,
      joinsPieces: !isFirst,
      knowsProviders: true,
      formerSystemPrompt: isFirst ? 'forgotten' : 'overruled',
      death: { error: 'server exited unexpectedly (code unknown, signal SIGKILL)' },
      compaction: isFirst ? 'apart' : 'shown',
    },
  };
}

/** The app's list of the user's providers, with one in it, and its vault. */
function addedProvider(harnessId: string, { id, url, key }: AddedProvider, more?: Partial<BaseUrlProvider>) {
  const reference = { apiKeyRef: 'reference', apiKeyEnvVar: 'MINE_KEY' };
  return driverServices([providerRecord({ id, harnessId, baseURL: url, ...reference, ...more })], key);
}

/** What the Agent Client Protocol has no words for is missing from all who speak it. */
function addedAgent(
  name: string,
  modelId: string,
  choose: (home: AcpHome) => AcpAgent,
  calls: HarnessProgram['calls'],
  differs: Partial<Differences> = {},
): HarnessProgram {
  return {
    name,
    open(modelUrl) {
      const home = new AcpHome(modelUrl);
      const startDriver = () => home.driverFor(choose(home));
      return Object.assign(home, { startDriver });
    },
    settings: { providerId: 'added', modelId },
    modelOf: (_providerId, id) => id,
    calls,
    differs: {
      thinking: 'text',
      shell: 'bash',
      writing: 'write',
      serverTool: (server, tool) => `${server}_${tool}`,
      takesLaterServers: false,
      formerSystemPrompt: 'overruled',
      describesModels: false,
      explainsRefusals: false,
      death: { error: 'The ACP agent process exited' },
      countsTokens: true,
      hears: 'next',
      ...differs,
    },
  };
}
