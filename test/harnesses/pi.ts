/*
 * Describes Pi twice, once for each place where it can run. The two records differ only in their
 * name and in the `place` that `PiHome` is given, so both are held to the same expectations.
 */
import { PI_MODEL, PiHome } from '../support/pi-home.ts';
import { addedProvider, type AddedProvider, askWithAppTool, FULL, type HarnessProgram } from './program.ts';

export const PROGRAMS: readonly HarnessProgram[] = [
  pi('Pi in a host', 'host'),
  pi('Pi in a process of its own', 'process'),
];

/** Its tool servers are behind the app's gateway. */
function pi(name: string, place: 'host' | 'process'): HarnessProgram {
  return {
    name,
    open(modelUrl) {
      const home = new PiHome(modelUrl, place);
      // The model is handed over as an override of the provider's record, and its `providerId` has
      // to repeat the id of the provider that was added.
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
      // Even a single replacement goes in as a list of one.
      edit: (path, oldText, newText) => ({ tool: 'edit', input: { path, edits: [{ oldText, newText }] } }),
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
      goesBack: true,
      keepsRecords: true,
      missingProvider: 'Pi model is unavailable: gone/model-x',
      variables: "They come from the app's gateway",
    },
  };
}
