import { retry } from '../../../../lib/async/timing.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { HarnessCommandError, runHarnessCommand } from '../../harness-runtime.ts';
import { readConnections } from '../config/connections.ts';
import type { Launch } from '../protocol.ts';
import { removeAbandonedLocks } from '../server/abandoned-locks.ts';
import { catalogsOf, parseOpenCodeModels } from './models.ts';

const MODEL_DISCOVERY_TIMEOUT_MS = 60_000;
const RETRY_MS = 500;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** The providers that the user is connected to; all of them when that can't be told for certain. */
export async function listOpenCodeProviders({ command, projectPath, env }: Launch): Promise<ProviderCatalog[]> {
  const connected = (await readConnections(env))?.names;
  if (connected?.size === 0) return [];
  const limits = { timeoutMs: MODEL_DISCOVERY_TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES };
  const run = () => runHarnessCommand(command, ['models', '--verbose'], { cwd: projectPath, env, ...limits });
  // When two of its processes set up its database at the same moment, one fails.
  const { stdout } = await retry(run, {
    delaysMs: [RETRY_MS],
    retryable: (error) => error instanceof HarnessCommandError,
  }).finally(() => removeAbandonedLocks(env));
  return catalogsOf(parseOpenCodeModels(stdout), connected ?? new Map()).filter(({ id }) => connected?.has(id) ?? true);
}
