import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Utilities } from '../agent-tools/install.ts';
import type { Planning } from './planning.ts';

/** From an idea to audited work: the documents, the Assignment and the audits of a thread. Loaded when one is first needed. */
export function installPlanning(core: Core, utilities: Utilities | undefined): FirstUse<Planning> {
  return core.atFirstUse(
    'planning',
    ['engineeringLifecycle:', 'brainstorm:', 'prd:', 'spec:', 'assignment:', 'audit:', 'prototypePreview:'],
    async () => (await import('./planning.ts')).startPlanning(core, utilities),
  );
}
