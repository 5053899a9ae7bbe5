import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { LocalAi } from './start-local-ai.ts';

/** Nothing of it is loaded until a page asks, or a feature needs a model. */
export function installLocalAi(core: Core, terminals: { isLive(id: string): boolean } | undefined): FirstUse<LocalAi> {
  const localAi = core.atFirstUse('local models', ['localAi:'], async () =>
    (await import('./start-local-ai.ts')).startLocalAi(core, (id) => terminals?.isLive(id) ?? false),
  );
  core.onQuit('services', 'local models', () => localAi.loaded?.dispose());
  return localAi;
}
