import { isAbsolute } from 'node:path';
import { parseHuggingFaceModelReference } from '../../lib/local-ai/hugging-face-reference.ts';
import { isLocalAiPty } from '../../lib/local-ai/server-entry.ts';
import type { RunningTerminalCommand } from '../../lib/types/terminal.ts';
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

/** A model that a command in a terminal fetches as it starts. */
export interface LocalAiDownload {
  id: string;
  reference: string;
}

/** The model on the hub that a command line asks for; empty when its weights lie on this machine. */
export function referenceFromArgv(argv: readonly string[]): string {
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

/** What terminals do that ends with them. */
export interface TerminalWork {
  commands: RunningTerminalCommand[];
  localAiDownloads: LocalAiDownload[];
}

/** A model server of the app's holds nothing that could be lost, but while it loads its model. */
export function terminalWork(running: readonly RunningTerminalCommand[]): TerminalWork {
  const [servers = [], commands = []] = [true, false].map((isServer) =>
    running.filter(({ id }) => isLocalAiPty(id) === isServer),
  );
  return { commands, localAiDownloads: localAiDownloadsInFlight(servers) };
}

/** Without the models that an MLX server only loads. */
export function localAiDownloadsInFlight(
  commands: readonly RunningTerminalCommand[],
  isCached = mlxModelCached,
): LocalAiDownload[] {
  return commands.flatMap(({ id, argv }) => {
    const engine = argv.slice(0, 3).find((argument) => ENGINE.test(argument));
    const reference = engine === undefined ? '' : referenceFromArgv(argv);
    if (reference === '' || (/mlx/i.test(engine ?? '') && isCached(reference))) return [];
    return [{ id, reference }];
  });
}
