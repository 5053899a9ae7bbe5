/*
 * Describes Codex to the conformance suite: its home, its model names, the tool calls that the
 * scripted model makes, and where it departs from `FULL`.
 */
import { CodexHome } from '../support/codex-home.ts';
import { addedProvider, type AddedProvider, askWithAppTool, FULL, type HarnessProgram } from './program.ts';

export const PROGRAMS: readonly HarnessProgram[] = [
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
      // The form comes back as plain text, which the suite parses where the message has no
      // `structuredOutput`.
      answerAs: (value) => ({ text: JSON.stringify(value) }),
      // The folder goes along as an argument, so a single call is enough and no `cd` comes before
      // it.
      runIn: (workdir, cmd) => [{ tool: 'exec_command', input: { cmd, workdir } }],
      // The quoted `'EOF'` keeps the shell from expanding anything in the patch. The text must be
      // one line, as it gets one `+`.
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
      goesBack: true,
    },
  },
];
