/*
 * Describes two generations of OpenCode through one function, so that what they share is written
 * once. `isFirst` picks the rest: the names of tools and input fields, the way to reach a server's
 * tool, and some of the expected differences.
 */
import { type Generation, OpenCodeHome, openCodeProvider } from '../support/opencode-home.ts';
import { type AddedProvider, FULL, type HarnessProgram } from './program.ts';

export const PROGRAMS: readonly HarnessProgram[] = [openCode(1), openCode(2)];

function openCode(generation: Generation): HarnessProgram {
  const isFirst = generation === 1;
  return {
    name: `OpenCode ${generation}`,
    open(modelUrl) {
      const home = new OpenCodeHome(generation, modelUrl);
      return Object.assign(home, {
        startWithProvider({ id, url, key }: AddedProvider) {
          // `startDriver` is given nothing here, so the provider reaches the program through the
          // configuration alone, which is therefore written first.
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
      runIn: (workdir, command) => [
        { tool: isFirst ? 'bash' : 'shell', input: { command, workdir, description: 'Run it' } },
      ],
      write: (path, text) => ({ tool: 'write', input: { [isFirst ? 'filePath' : 'path']: path, content: text } }),
      edit: (path, oldString, newString) => ({
        tool: 'edit',
        input: { [isFirst ? 'filePath' : 'path']: path, oldString, newString },
      }),
      ask: (question, labels) => {
        const options = labels.map((label) => ({ label, description: label }));
        return { tool: 'question', input: { questions: [{ question, header: 'Choice', multiple: true, options }] } };
      },
      // The second generation calls a server's tool from code: server `files`, tool `read` and
      // input `{a: 1}` become `return await tools.files.read({"a":1})`. Both names go in unquoted,
      // so they have to be valid after a dot; a hyphen would be read as a minus.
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
      // Replaces the form that `FULL` brings: `files` and `read` give `files_read`, not
      // `mcp__files__read`.
      serverTool: (server, tool) => `${server}_${tool}`,
      joinsPieces: !isFirst,
      knowsProviders: true,
      formerSystemPrompt: isFirst ? 'forgotten' : 'overruled',
      death: { error: 'server exited unexpectedly (code unknown, signal SIGKILL)' },
      goesBack: true,
      compaction: isFirst ? 'apart' : 'shown',
    },
  };
}
