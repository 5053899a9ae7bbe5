import type { UpdaterStatus } from '../../src/lib/types/updater.ts';
import type { Handlers, StandIn } from './stand-in.ts';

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
      activeCount: 3,
      projects: [
        {
          projectId: 'ledger-api',
          projectName: 'ledger-api',
          threadCount: 2,
          threads: [
            { threadId: 'cents', title: 'Round invoice totals', status: 'working' },
            { threadId: 'drop', title: 'Drop the legacy column', status: 'working' },
          ],
        },
      ],
      speech: { phase: 'recording' },
      downloads: [],
      localAiDownloads: [],
      films: 0,
      commands: ['npm run dev'],
      files: ['src/money.ts'],
    }),
  };
}
