/*
 * Answers the updater calls with fixed data: the status at rest names no newer version, so a page
 * learns of 0.2.0 through an emitted status or from the blockers. The one handler that emits is
 * the forced install.
 */
import type { UpdaterStatus } from '../../src/lib/types/updater.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/**
 * Served for both the status and a check, so checking finds nothing new. The forced install
 * spreads it and adds the available version.
 */
const current: UpdaterStatus = { canAutoUpdate: true, state: 'idle', currentVersion: '0.1.0' };

export function updateAnswers(standIn: StandIn): Handlers {
  return {
    'updater:getStatus': () => current,
    'updater:check': () => current,
    'updater:getChangelog': () => ({
      tag: 'v0.1.0',
      publishedAt: '2026-12-01T09:00:00Z',
      notes: '- Threads keep their place when their status changes\n- A card can be answered from the **rail**',
    }),
    'updater:install': () => undefined,
    'updater:forceInstall': () =>
      standIn.emit('updater:status', { ...current, state: 'idle', availableVersion: '0.2.0' }),
    'updater:blockers': () => ({
      version: '0.2.0',
      asked: false,
      work: [
        { kind: 'agent', name: 'Round invoice totals', projectName: 'ledger-api', endsWith: 'app' },
        { kind: 'agent', name: 'Drop the legacy column', projectName: 'ledger-api', endsWith: 'app' },
        { kind: 'dictation', name: 'Dictation', endsWith: 'window' },
        { kind: 'command', name: 'npm run dev', endsWith: 'window' },
        { kind: 'file', name: 'src/money.ts', endsWith: 'window' },
      ],
    }),
  };
}
