/*
 * Describes Claude Code to the conformance suite: how to open a home for it, which tool calls the
 * scripted model must make, and where its behaviour departs from `FULL`. The suite drives it
 * through the home that `open` returns, to which two more ways of starting the driver are added.
 */
import { ClaudeHome } from '../support/claude-home.ts';
import { addedProvider, type AddedProvider, FULL, type HarnessProgram } from './program.ts';

export const PROGRAMS: readonly HarnessProgram[] = [
  {
    name: 'Claude Code',
    open(modelUrl) {
      const home = new ClaudeHome(modelUrl);
      return Object.assign(home, {
        startSignedOut: () => home.startDriver({ ANTHROPIC_AUTH_TOKEN: '' }),
        // The environment names another address than the added provider does, so an answer from
        // the model shows that the provider's address won.
        startWithProvider: (added: AddedProvider) =>
          home.startDriver({ ANTHROPIC_BASE_URL: 'http://127.0.0.1:9' }, addedProvider('claude-code', added)),
      });
    },
    settings: { providerId: 'anthropic', modelId: 'claude-sonnet-4-5' },
    modelOf: (_providerId, modelId) => modelId,
    calls: {
      answerAs: (value) => ({ tool: 'StructuredOutput', input: value }),
      // Its shell stays where a command has led it.
      runIn: (folder, command) => [{ run: `cd ${folder}` }, { run: command }],
      write: (path, text) => ({ tool: 'Write', input: { file_path: path, content: text } }),
      // `multiSelect` has to be true, since the suite expects a question with `multiple` and
      // answers it with both Red and Blue.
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
      goesBack: true,
    },
  },
];
