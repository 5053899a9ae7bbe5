import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Vantles } from './vantles.ts';

/** Machines other than this one, which the user reaches over SSH. */
export function installVantles(core: Core): FirstUse<Vantles> {
  return core.atFirstUse('Vantles', ['vantle:'], async () => (await import('./vantles.ts')).startVantles(core));
}
