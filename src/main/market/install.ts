/*
 * Connects the skill market and the plugin handlers to the app's core, so that each is imported
 * when one of its channels is first used. Both work on the same wrapper around the registry, which
 * tells the app's listeners of an install or a change once the write is done.
 */
import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import type { MarketRegistry } from './market-registry.ts';

const SKILL_CHANNELS = [
  'utilities:listSkill',
  'utilities:getMarketSkill',
  'utilities:installMarketSkill',
  'utilities:uninstallMarketSkill',
  'utilities:skillUpdateStatus',
  'utilities:checkSkillUpdates',
];

export interface Market {
  /** For the app's updater, at the start of each of its checks; `explicit` when the user asked for it. */
  scheduleSkillCheck(options: { explicit: boolean }): Promise<void>;
}

/** Skills from the market and plugins from marketplaces. Nothing is loaded, and nothing sent, before their first use. */
export function installMarket(
  core: Core,
  utilities: Utilities,
  githubToken: () => Promise<string | null> = () => Promise.resolve(null),
): Market {
  const registry = marketRegistry(utilities);
  const skills = core.atFirstUse('skill market', SKILL_CHANNELS, async () =>
    (await import('./skills/skill-handlers.ts')).startSkillMarket(core, {
      registry,
      reconcile: () => utilities.footprint.reconcile(),
      // A token lookup that fails counts as having no token, so its error does not reach the skill
      // market.
      githubToken: () => githubToken().catch(() => null),
    }),
  );
  core.atFirstUse('plugins', ['plugins:'], async () =>
    (await import('./plugins/plugin-handlers.ts')).registerPluginHandlers(core, registry),
  );
  // Reads `loaded` instead of calling `get()`, so quitting does not import the skill market just
  // to stop it.
  core.onQuit('before', 'skill updates', () => skills.loaded?.stop());
  return { scheduleSkillCheck: async (options) => (await skills.get()).scheduleCheck(options) };
}

function marketRegistry({ registry, editor, changed }: Utilities): MarketRegistry {
  return {
    list: () => registry.list(),
    validateMany: (inputs) => registry.validateMany(inputs),
    createMany: (inputs) => registry.createMany(inputs),
    async installMany(inputs, options) {
      const outcomes = await registry.installMany(inputs, options);
      await editor.forgetReplaced(outcomes);
      // Replaced entries are announced along with the installed one, one after another, after the
      // editor has handled the same outcomes.
      for (const { id } of outcomes.flatMap(({ utility, removed }) => [utility, ...removed])) await changed.run(id);
      return outcomes;
    },
    async change(id, patchOf) {
      const utility = await registry.change(id, patchOf);
      await changed.run(id);
      return utility;
    },
    remove: (id) => editor.delete(id),
  };
}
