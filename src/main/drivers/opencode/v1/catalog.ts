import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { runHarnessCommand } from '../../harness-runtime.ts';
import { readConnections } from '../config/connections.ts';
import type { Launch } from '../protocol.ts';
import { catalogsOf, parseOpenCodeModels } from './models.ts';

const MODEL_DISCOVERY_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** The providers that the user is connected to; all of them when that can't be told for certain. */
export async function listOpenCodeProviders({ command, projectPath, env }: Launch): Promise<ProviderCatalog[]> {
  const connected = (await readConnections(env))?.names;
  if (connected?.size === 0) return [];
  const { stdout } = await runHarnessCommand(command, ['models', '--verbose'], {
    cwd: projectPath,
    env,
    timeoutMs: MODEL_DISCOVERY_TIMEOUT_MS,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  });
  return catalogsOf(parseOpenCodeModels(stdout), connected ?? new Map()).filter(({ id }) => connected?.has(id) ?? true);
}
