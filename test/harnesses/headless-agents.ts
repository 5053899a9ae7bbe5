/*
 * Describes three agents as records of one shape, so that the same tests can drive them all.
 * `open` makes a `HeadlessHome` on the model's address and adds to it the way to start the driver,
 * while `calls` turns what a test wants done into the tool call that the agent knows. `differs`
 * spreads `ONE_SHOT` first and then overrides it, so the spread has to stay on top.
 */
import { HeadlessHome } from '../support/headless-home.ts';
import { addedProvider, type AddedProvider, type HarnessProgram, ONE_SHOT } from './program.ts';

const STAND_IN_SHELL = 'Its stand-in uses a shell that reads no script first';

export const PROGRAMS: readonly HarnessProgram[] = [
  {
    name: 'Cline',
    open(modelUrl) {
      const home = new HeadlessHome(modelUrl);
      // `Object.assign` adds to `home` itself and returns it, so the folders and the disposal
      // remain those of the one object that the test holds.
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
      // The parameters are named after the input fields of the tool, for the shorthand below
      // builds the input from them. Renaming one would change the call that is sent.
      ofServer: (ServerName, ToolName, Arguments) => ({
        tool: 'call_mcp_tool',
        input: { ServerName, ToolName, Arguments },
      }),
    },
    differs: {
      ...ONE_SHOT,
      approval: 'sandbox',
      hidesRefusedKeys: true,
      thinksApart: true,
      shell: 'bash',
      writing: 'write_to_file',
      formerSystemPrompt: 'overruled',
      repeatsSystemPrompt: true,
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
      // The options go in as plain strings and several may be chosen, unlike with Cline, where
      // `asksForOne` is set.
      ask: (question, options) => ({
        tool: 'request_user_input',
        input: { questions: [{ question, options, selection: { mode: 'multiple' } }] },
      }),
    },
    differs: {
      ...ONE_SHOT,
      approval: 'repeated',
      hidesRefusedKeys: true,
      thinksApart: true,
      shell: 'bash',
      writing: 'write_file',
      countsTokens: false,
      describesModels: true,
      compaction: 'excerpt',
      variables: STAND_IN_SHELL,
    },
  },
];
