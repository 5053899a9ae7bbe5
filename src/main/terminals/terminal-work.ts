import { isAbsolute } from 'node:path';
import { parseHuggingFaceModelReference } from '../../lib/local-ai/hugging-face-reference.ts';
import { isLocalAiPty } from '../../lib/local-ai/server-entry.ts';
import type { RunningTerminalCommand } from '../../lib/types/terminal.ts';
import type { Work } from '../../lib/types/work.ts';
import { mlxModelCached } from '../local-ai/models/model-caches.ts';

/** By these llama.cpp is told of a model on the hub. */
const LLAMA_CPP_HF_FLAGS = new Set([
  '-hf',
  '-hfr',
  '--hf-repo',
  '-hfd',
  '-hfrd',
  '--hf-repo-draft',
  '-hfv',
  '--hf-repo-v',
]);
/** The program itself, or a module that an interpreter runs: agents take a `--model`, too. */
const ENGINE = /^(?:.*[/\\])?(?:llama|mlx)[\w.-]*$/i;
const JOINED = /^--(?:hf-repo|model)=/;

/** The model on the hub that a command line asks for; empty when its weights lie on this machine. */
function referenceFromArgv(argv: readonly string[]): string {
  for (const [index, argument] of argv.entries()) {
    const carried =
      LLAMA_CPP_HF_FLAGS.has(argument) || argument === '--model'
        ? argv[index + 1]
        : JOINED.test(argument)
          ? argument.replace(JOINED, '')
          : undefined;
    if (carried === undefined) continue;
    if (isAbsolute(carried)) return '';
    if (parseHuggingFaceModelReference(carried)) return carried;
  }
  return '';
}

/** What the commands do. A model server of the app's holds nothing that could be lost, but while it fetches its model. */
export function terminalWork(running: readonly RunningTerminalCommand[]): Work[] {
  return running.flatMap(({ id, source, argv, threadId }): Work[] => {
    if (isLocalAiPty(id)) {
      const name = modelInFlight(argv);
      return name === '' ? [] : [{ kind: 'download', name, endsWith: 'app' }];
    }
    // Installs and sign-ins come to their end without a window.
    const endsWith = source === 'provider_login' ? 'app' : 'window';
    return [{ kind: 'command', name: argv.join(' '), endsWith, ...(threadId && { threadId }) }];
  });
}

/** Empty for the models that an MLX server only loads. */
function modelInFlight(argv: readonly string[]): string {
  const engine = argv.slice(0, 3).find((argument) => ENGINE.test(argument));
  const reference = engine === undefined ? '' : referenceFromArgv(argv);
  return /mlx/i.test(engine ?? '') && reference !== '' && mlxModelCached(reference) ? '' : reference;
}
