/*
 * Describes two agents that speak the Agent Client Protocol, for the suite that imports `PROGRAMS`
 * by the name of its file. One function fills in what both share; an entry adds its model, its way
 * to start, its tool calls and its exceptions.
 */
import type { AcpAgent } from '../../src/lib/types/harness.ts';
import { AcpHome } from '../support/acp-home.ts';
import type { Differences, HarnessProgram } from './program.ts';

export const PROGRAMS: readonly HarnessProgram[] = [
  addedAgent('OpenCode as an added agent', 'scripted/small', (home) => home.openCode(), {
    write: (path, text) => ({ tool: 'write', input: { filePath: path, content: text } }),
    ofServer: (server, tool, input) => ({ tool: `${server}_${tool}`, input }),
  }),
  addedAgent(
    'Cline as an added agent',
    'gpt-4o',
    (home) => home.cline(),
    {
      // One `+` is put before the whole text, so the text must be a single line: `Hello` becomes
      // `+Hello`.
      write: (path, text) => ({
        tool: 'apply_patch',
        input: { input: `*** Begin Patch\n*** Add File: ${path}\n+${text}\n*** End Patch` },
      }),
    },
    { writing: 'apply_patch', countsTokens: false, hears: 'last' },
  ),
];

/** What the Agent Client Protocol has no words for is missing from all who speak it. */
function addedAgent(
  name: string,
  modelId: string,
  choose: (home: AcpHome) => AcpAgent,
  calls: HarnessProgram['calls'],
  differs: Partial<Differences> = {},
): HarnessProgram {
  // Tool calls that an entry leaves out, such as `ask`, make the suite skip their tests. `differs`
  // is spread last, so `hears: 'last'` replaces the `'next'` above it.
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
      repeatsSystemPrompt: true,
      describesModels: false,
      explainsRefusals: false,
      death: { error: 'The ACP agent process exited' },
      countsTokens: true,
      hears: 'next',
      ...differs,
    },
  };
}
