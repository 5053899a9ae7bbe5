/*
 * Loads and installs the features of the main process strictly one after the other, and passes
 * what one answers on to those that build on it. A feature that fails arrives further down as
 * undefined: some later ones are then skipped, while others are still installed and have to cope
 * without it. Moving a line therefore changes what it can be given. What comes back is the small
 * set that the updater joins: language, terminals and, where it could be installed, market.
 */
import type { Core } from '../core/core.ts';
import type { StartupUpdater } from './startup-updater.ts';

/** Answers what the feature's `install…` answers, or undefined when it failed: that costs no other feature. */
export type Install = <Module, Feature>(
  name: string,
  module: Promise<Module>,
  install: (module: Module) => Feature | Promise<Feature>,
) => Promise<Feature | undefined>;

/** What the app's updates wait for, or run along with. */
type InstalledFeatures = Parameters<StartupUpdater['join']>[0];

/**
 * Every feature of the main process, one line each, installed in this order behind the first picture. What a feature
 * needs of an earlier one is handed to it here: `const git = await install(…)`, then `it.installGitHub(core, git)`.
 * An `install…` only wires; slow work belongs in `core.onStart`, much code in `core.atFirstUse`.
 */
export async function installFeatures(core: Core, install: Install): Promise<InstalledFeatures> {
  // The import is an argument, so a module begins to load when its line is reached, not before;
  // the callback gets it once it is there.
  await install('providers', import('../provider-settings/install.ts'), (it) => it.installProviderSettings(core));
  const utilities = await install('utilities', import('../agent-tools/install.ts'), (it) => it.installUtilities(core));
  const git = await install('source control', import('../source-control/install.ts'), (it) =>
    it.installSourceControl(core),
  );
  // Without source control this is skipped, and `github` is undefined just as if its own install
  // had failed.
  const github = git && (await install('GitHub', import('../github/install.ts'), (it) => it.installGitHub(core, git)));
  await install('cloud', import('../cloud/install.ts'), (it) => it.installCloud(core));
  await install('OpenCode', import('../opencode-setup/install.ts'), (it) => it.installOpenCodeSetup(core));
  // `utilities` may be undefined here and in the other calls outside the last block, so those
  // features must accept that.
  const projectEnv = await install('environment secrets', import('../project-env/install.ts'), (it) =>
    it.installProjectEnv(core, utilities),
  );
  const vantles = await install('Vantles', import('../vantles/install.ts'), (it) => it.installVantles(core, utilities));
  // Has to follow both environment secrets and Vantles, whose answers it takes.
  const terminals = await install('terminals', import('../terminals/install.ts'), (it) =>
    it.installTerminals(core, projectEnv, vantles),
  );
  const localAi = await install('local models', import('../local-ai/install.ts'), (it) =>
    it.installLocalAi(core, terminals),
  );
  const notifications = await install('notifications', import('../notifications/install.ts'), (it) =>
    it.installNotifications(core),
  );
  const extensions = await install('browser extensions', import('../extensions/install.ts'), (it) =>
    it.extensionsFor(core, notifications),
  );
  // A list of one, or undefined when the extensions failed; never a list that holds undefined.
  const browser = await install('browser', import('../browser/install.ts'), (it) =>
    it.installBrowser(core, extensions && [extensions]),
  );
  // Has no use without local models, so it is left out rather than given undefined.
  if (localAi) await install('search', import('../search/install.ts'), (it) => it.installSearch(core, localAi));
  await install('late handlers', import('../handlers/install.ts'), (it) => it.installLateHandlers(core));
  await install('usage pings', import('../usage-pings/install.ts'), (it) => it.installUsagePings(core));
  const language = await install('language servers', import('../language/install.ts'), (it) =>
    it.installLanguage(core),
  );
  await install('storage manager', import('../storage-manager/install.ts'), (it) => it.installStorageManager(core));
  const memory = await install('memory', import('../memory/install.ts'), (it) => it.installMemory(core, utilities));
  // Only the usage part of memory is handed on, here and to speech; it is undefined when memory
  // failed.
  await install('diagnostics', import('../diagnostics/install.ts'), (it) => it.installDiagnostics(core, memory?.usage));
  const speech =
    localAi &&
    (await install('speech', import('../speech/install.ts'), (it) => it.installSpeech(core, localAi, memory?.usage)));
  await install('devices', import('../devices/install.ts'), (it) => it.installDevices(core, utilities));
  await install('follow-ups', import('../follow-ups/install.ts'), (it) => it.installFollowUps(core, utilities));
  // Hands over a function instead of the registry: `vantles.get()` runs when the assistants ask,
  // not during the install.
  await install('assistants', import('../assistants/install.ts'), (it) =>
    it.installAssistants(core, utilities, vantles && (async () => (await vantles.get()).registry.listOthers())),
  );
  const planning = await install('planning', import('../planning/install.ts'), (it) =>
    it.installPlanning(core, utilities, memory?.memory, notifications),
  );
  const design = await install('design studio', import('../design/install.ts'), (it) =>
    it.installDesign(core, utilities, browser, planning),
  );
  // Design is the one feature video can't do without; utilities, browser and speech may each be
  // undefined in what it gets.
  if (design)
    await install('video studio', import('../video/install.ts'), (it) =>
      it.installVideo(core, { utilities, browser, design, speech }),
    );
  // Still runs when design failed, then with undefined for the work roots.
  await install('clean-up', import('../tdl-cleanup/install.ts'), (it) => it.installTdlCleanup(core, design?.workRoots));
  // `market` is added below only if utilities are there; otherwise the key stays absent.
  const features: InstalledFeatures = { language, terminals };
  // Everything in this block registers with utilities or needs a part of them, so one failure
  // there leaves out all five.
  if (utilities) {
    features.market = await install('market', import('../market/install.ts'), (it) =>
      it.installMarket(core, utilities, github?.accountToken),
    );
    // Comes before the browser agent, which takes its answer, undefined or not.
    const control = await install('app control', import('../app-control/install.ts'), (it) =>
      it.installAppControl(core, utilities),
    );
    if (browser)
      await install('browser agent', import('../browser/agent/install.ts'), (it) =>
        it.installBrowserAgent(core, browser, utilities.gateway, control),
      );
    await install('computer use', import('../computer-use/install.ts'), (it) => it.installComputerUse(core, utilities));
    await install('diagnostics tool', import('../diagnostics/agent-tool/install.ts'), (it) =>
      it.installDiagnosticsTool(core, utilities),
    );
  }
  return features;
}
