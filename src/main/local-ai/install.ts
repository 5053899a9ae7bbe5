import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { LLAMA_JOURNAL } from './llama/llama-journal.ts';
import type { LocalAi } from './start-local-ai.ts';

/** Nothing of it is loaded until a page asks, a feature needs a model, or an earlier run may have left a server. */
export function installLocalAi(core: Core, terminals: { isLive(id: string): boolean } | undefined): FirstUse<LocalAi> {
  const localAi = core.atFirstUse('local models', ['localAi:'], async () =>
    (await import('./start-local-ai.ts')).startLocalAi(core, (id) => terminals?.isLive(id) ?? false),
  );
  core.onStart('upkeep', 'left-over model servers', async () => {
    if (existsSync(join(core.configRoot, LLAMA_JOURNAL))) await localAi.get();
  });
  core.onQuit('services', 'local models', () => localAi.loaded?.dispose());
  return localAi;
}
