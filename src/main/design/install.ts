/*
 * Connects designs to the rest of the app at start while putting off the studio, the heavy part,
 * until something needs it. Callbacks are handed to the browser, the chat engine, the utilities
 * gateway and the deletion hooks, and those that need the studio await one shared first-use handle
 * when they run. The folder store is made at once and loaded at start, so work roots can be
 * answered without the studio. The browser and the utilities may be absent, and then their wiring
 * is skipped.
 */
import { basename } from 'node:path';
import { APP_DESIGN_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import { NO_TAB_MARK } from '../browser/configuration/tab-marks.ts';
import type { BrowserTab } from '../browser/tabs/browser-tab.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { StartedPlanning } from '../planning/planning.ts';
import { watchCanvasIn } from './canvas/hung-canvas.ts';
import { ExpertSettingsRepo } from './experts/expert-settings-repo.ts';
import { ExportsUnderWay } from './export/exports-under-way.ts';
import { DesignRepo } from './records/design-repo.ts';
import { WorkRootStore } from './roots/work-roots.ts';
import type { StartedStudio } from './studio.ts';

export interface Design {
  studio: FirstUse<StartedStudio>;
  workRoots: WorkRootStore;
}

/** Designs and videos, which agents write into folders of a project. Loaded when one is first needed. */
export function installDesign(
  core: Core,
  utilities: Utilities | undefined,
  browser: FirstUse<BrowserService> | undefined,
  planning: FirstUse<StartedPlanning> | undefined,
): Design {
  const { database, hooks, chatEngine, directoryPreviews } = core;
  const workRoots = new WorkRootStore(database);
  core.onStart('foundations', 'save folders of designs', () => workRoots.load());
  // The module is imported inside the callback; the import at the top is of a type alone and loads
  // nothing at run time.
  const studio = core.atFirstUse('design studio', ['design:', 'experts:', 'mediaGeneration:'], async () =>
    (await import('./studio.ts')).startStudio({ core, utilities, browser, planning, workRoots }),
  );

  // Looks at `loaded` and doesn't ask for the browser, so a changed preview never loads one just
  // to refresh it.
  directoryPreviews.changed.add((origin) => browser?.loaded?.design.surfaces.reloadPreviewOrigin(origin));
  directoryPreviews.changed.add(() => core.broadcast('design:filesChanged'));
  void browser?.whenLoaded.then(({ marks, navigation, tabs, hooks: { tabCreated }, design: { frames } }) => {
    frames.workRoot = async (projectId, threadId) =>
      (await (await studio.get()).places.authoredWorkRoot({ projectId, threadId })).path;
    // Matches this one host name exactly: "localhost" doesn't count, and text that is no URL
    // parses to null and gives false.
    const isServed = (url: string): boolean => URL.parse(url)?.hostname === '127.0.0.1';
    marks.recogniser = async (projectId, threadId, url) =>
      isServed(url) ? (await studio.get()).work.sessions.observeShownFolder(projectId, threadId, url) : NO_TAB_MARK;
    // Each tab is reloaded here at most once, or a page that keeps failing would reload without
    // end. Held weakly, so that closed tabs can be collected.
    const reloaded = new WeakSet<BrowserTab>();
    // A tab of the last run shows an address at which nothing is served any more, until it is looked at.
    const serveAgain = async (tab: BrowserTab, url: string): Promise<void> => {
      if (!isServed(url)) return;
      const { projectId, threadId, tabId, view } = tab;
      const now = await (await studio.get()).work.sessions.serveAgain(projectId, threadId, url);
      // The person may be on their way elsewhere by now.
      await navigation.pendingStart(tab);
      // Much can change during the awaits above: the tab may be closed, have another view or show
      // another address. Acting then would pull the person away from where they went.
      if (now === undefined || tabs.get(tabId)?.view !== view || view.navigation.url !== url) return;
      // A new address is loaded. Only an unchanged one goes on to the reload below.
      if (now !== url) return navigation.load(tabId, now);
      // The page would try again by itself, but only after some seconds.
      if (!tab.navigationFailure || reloaded.has(tab)) return;
      // Marked before the reload, so that a failure it causes already finds the tab here.
      reloaded.add(tab);
      view.navigation.reload();
    };
    // Called from event listeners that await nothing, so a failure is dropped here and doesn't
    // become an unhandled rejection.
    const look = (tab: BrowserTab, url: string): void => void serveAgain(tab, url).catch(() => undefined);
    const follow = (tab: BrowserTab): void => {
      watchCanvasIn(tab.view);
      tab.view.navigation.onFailed(({ url }) => look(tab, url));
      // The tab may have failed before the listener above was added, and that event won't come
      // again.
      if (tab.navigationFailure) look(tab, tab.view.navigation.url);
    };
    // The tabs already open come first, then those to come. No await lies between the two steps,
    // so no tab is missed.
    tabs.all().forEach(follow);
    tabCreated.add(follow);
  });

  chatEngine.state.authoredWorkRoots = (projectId) => workRoots.currentWorkRoots(projectId);
  chatEngine.state.authoredWorkInstruction = async (session) => (await studio.get()).sessions.instructionFor(session);
  chatEngine.state.deliverWithWorkPathNotices = async (delivery) => {
    const { deliverWithWorkPathNotices } = await import('./records/work-path-notices.ts');
    await deliverWithWorkPathNotices(database, delivery);
  };
  utilities?.gateway.serveUtility(APP_DESIGN_UTILITY_ID, {
    needsNoActivation: true,
    capability: async (turn) => (await studio.get()).sessions.describeDesign(turn),
    invoke: async (turn, _utility, operation, input) => (await studio.get()).sessions.runDesign(turn, operation, input),
  });

  // Works on the records directly, so deleting a thread doesn't start the studio, as deleting a
  // project does.
  hooks.threadDeleted.add((projectId, threadId) => {
    new ExpertSettingsRepo(database).deleteThread(threadId);
    new DesignRepo(database, workRoots).deleteThread(projectId, threadId);
  });
  core.scopeWorktrees.scratchMoved.add(async (projectId, moves) => {
    // An empty list of moves must not start the studio.
    if (moves.length > 0) await (await studio.get()).work.moves.followFromCheckout(projectId, moves);
  });
  hooks.projectDeleted.add(async (projectId) => (await studio.get()).work.forgetProject(projectId));
  core.onStart('upkeep', 'exports that were cut off', async () => {
    // This process counts as alive without asking, so its own exports are not reported as cut off.
    const isAlive = (pid: number): boolean => pid === process.pid || core.instances.isRunOwnerAlive(pid);
    for (const name of await new ExportsUnderWay(core.configRoot).takeCutOff(isAlive))
      core.toasts.broadcastAppToast({
        type: 'error',
        message: `The export of ${basename(name)} was cut off when Reroruv ended. Start it again.`,
      });
  });
  core.onStart('upkeep', 'histories of designs', async () => {
    // Only a database with at least one history head starts the studio this early.
    if (database.get('SELECT 1 FROM design_history_heads LIMIT 1')) await (await studio.get()).history.reconcile();
  });
  return { studio, workRoots };
}
