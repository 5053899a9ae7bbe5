import { APP_NAME } from '../../lib/brand.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID, runsOnVantle } from '../../lib/vantles/vantle.ts';
import { settingsNow } from '../../lib/workspace/turn-model.ts';
import type { Utilities } from '../agent-tools/install.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { noticeOnce } from '../storage/unheard-notices.ts';
import { OwnRuns } from './client/own-runs.ts';
import { UnfinishedCopies } from './client/unfinished-copies.ts';
import { LOCAL_VANTLE } from './registry/local-vantle.ts';
import { VANTLE_REGISTRY_PATH } from './registry/registry-path.ts';
import { PREFERENCES_PATH, wantsAutoUpdates } from './setup/harnesses/update-preferences.ts';
import { turnBindingsFolder } from './turns/turn-binding.ts';
import type { Vantles } from './vantles.ts';

/** Machines other than this one, which the user reaches over SSH. */
export function installVantles(core: Core, utilities?: Utilities): FirstUse<Vantles> {
  const vantles = core.atFirstUse('Vantles', ['vantle:'], async () =>
    (await import('./vantles.ts')).startVantles(core, utilities),
  );
  // Every conversation asks, and most people have no other machine.
  core.ipc.handle('vantle:getState', async () =>
    (await core.storage.exists(VANTLE_REGISTRY_PATH))
      ? (await vantles.get()).registry.state()
      : {
          vantles: [LOCAL_VANTLE],
          defaultVantleId: LOCAL_VANTLE_ID,
          secureStorageAvailable: core.vault.isAvailable(),
        },
  );
  core.projectFilesService.remoteFileReader = async (projectId, threadId, path) => {
    const thread = await core.threadManager.getThreadViaWorker(projectId, threadId);
    return isRemoteVantleId(thread?.settings?.vantleId) ? (await vantles.get()).media.reader(thread, path) : undefined;
  };
  const { state } = core.chatEngine;
  state.vantleGate = vantles.standIn((it) => it.gate, ['read', 'holdFor', 'nameFor']);
  state.vantleChat = {
    remote: (thread, settings) => runsOnVantle(settings ?? settingsNow(thread)),
    ...vantles.standIn((it) => it.gate, ['nameFor']),
    ...vantles.standIn((it) => it.turns.preparation, ['prepareForTurn', 'assertTakes']),
    ...vantles.standIn(
      (it) => it.turns.chat,
      ['assertNotRunning', 'send', 'restore', 'stop', 'release', 'messages', 'permissions', 'questions', 'answer'],
    ),
    // Cards of other threads must not load all this.
    permission: async (...reply) => (await vantles.loaded?.turns.chat.permission(...reply)) ?? false,
    areOpen: (threadId) => vantles.loaded?.turns.chat.areOpen(threadId) ?? false,
    asksHere: (threadId) => vantles.loaded?.turns.chat.asksHere(threadId) ?? false,
    readAccountUsage: async (query) => (await vantles.get()).turns.usage.read(query),
    dispose: () => vantles.loaded?.turns.chat.dispose(),
  };
  state.vantlePiRuntime = vantles.standIn((it) => it.turns.pi, ['driver', 'bind', 'endFormer', 'assertHears']);
  core.hooks.projectDeleted.add((projectId) => core.storage.remove(turnBindingsFolder(projectId)));
  // Nobody opens the settings for the harnesses that update by themselves.
  const update = async (): Promise<void> => {
    if (await wantsAutoUpdates(core.storage)) await vantles.get();
  };
  core.storage.onWrite(PREFERENCES_PATH, () => {
    update().catch((error: unknown) => Logger.error('The updates of harnesses on Vantles could not begin', error));
  });
  core.onStart('upkeep', 'updates of harnesses on Vantles', update);
  core.onStart('upkeep', 'runs on Vantles that are to end', async () => {
    for (const { vantleId, runId } of await new OwnRuns(core.storage).unwanted())
      void (await vantles.get()).turns.drop(vantleId, runId);
  });
  core.onStart('upkeep', 'copies between machines that were cut short', async () => {
    const unfinished = new UnfinishedCopies(core.storage);
    const copies = await unfinished.cutShort();
    if (copies.length === 0) return;
    const { transfers, gate } = await vantles.get();
    await transfers.tidy(LOCAL_VANTLE_ID);
    for (const copy of copies.filter(({ path }) => path === '')) {
      const { vantleId, root } = copy;
      const place = isRemoteVantleId(vantleId) ? await gate.nameFor(vantleId) : 'this computer';
      noticeOnce({
        id: `copy:${vantleId}:${root}`,
        type: 'error',
        message: `The folder ${root} on ${place} holds only a part: ${APP_NAME} ended while it was copied. Delete it, and copy it again.`,
      });
      await unfinished.end(copy);
    }
  });
  return vantles;
}
