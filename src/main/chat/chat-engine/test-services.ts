/*
 * Supplies the services and options a ChatEngine needs in tests where they play no part. Most are
 * stubs that answer with nothing or hand back what they were given, while a few, such as the
 * PromptAssembler, are the real classes. plainServices is a function, so each engine gets new
 * instances of those, and a test can lay its own services over the result. takeDrivers then
 * registers drivers after the engine has been made.
 */
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import { harnessHomeAccount } from '../../accounts/legacy-accounts.ts';
import { NO_ADDED_AGENTS } from '../../agents/test-agents.ts';
import { HarnessIdleLedger } from '../../drivers/harness-idle-ledger.ts';
import { ALONE } from '../../instances/test-instances.ts';
import { AppServiceRegistry } from '../../system/app-service-registry.ts';
import { PromptAssembler } from '../prompt-assembler/prompt-assembler.ts';
import type { ChatEngine, ChatEngineOptions } from './chat-engine.ts';
import type { AgentProcesses, EngineServices } from './engine-services.ts';

/** Whatever is asked for is the harness's own home. */
const homeAccount = async (harnessId: string, accountId?: string): Promise<HarnessAccount> => ({
  ...harnessHomeAccount(harnessId),
  ...(accountId && { id: accountId }),
});

/** Nothing runs. */
export const NO_PROCESSES: AgentProcesses = {
  // The answer is undefined and not false: it is unknown whether there are children, which differs
  // from having looked and found none.
  hasChildren: async () => undefined,
  watchProcess() {},
  claimSession() {},
  list: async () => [],
  leftBy: async () => undefined,
  killProcess: async () => {},
  killThread: async () => {},
  releaseThread: async () => {},
  killAll: async () => {},
  listAll: async () => [],
  processResources: () => new Map(),
  killProcessGlobal: async () => {},
  reapOrphans: async () => ({ killed: [], skipped: [] }),
};

/** Services that have nothing of their own to tell, for an app that runs alone and without added agents. */
export const plainServices = (): Omit<EngineServices, 'windows' | 'projectManager' | 'announceThread'> => ({
  accountRegistry: {
    resolve: homeAccount,
    // The provider is left out of account, so both ways of resolving give the same account for the
    // same harness and account id.
    resolveForProvider: (harnessId, _providerId, accountId) => homeAccount(harnessId, accountId),
    list: async () => [],
    environment: () => ({}),
    remove: async () => false,
  },
  projectFilesService: { validatePromptReferences: async (_projectId, references) => [...references] },
  agentProcesses: NO_PROCESSES,
  harnessIdle: new HarnessIdleLedger(),
  appServices: new AppServiceRegistry(),
  openPages: () => [],
  // Rejects, so that code which expects background reading fails at once instead of going on with
  // an empty result.
  backgroundIo: () => Promise.reject(new Error('Tests read their logs themselves.')),
  instances: ALONE,
  workflowOwnership: { ownerPid: () => null, claim() {}, claimIfOwnerGone: () => true, release() {} },
  eventBus: { publishAgentEvent() {}, onRemoteEvent: () => () => {} },
  generatedArtifactService: {
    // Gives back the same messages in a new array and reports no change, so the caller has no
    // reason to store them again.
    synchronize: async (_thread, _projectPath, messages) => ({ messages: [...messages], changed: false }),
    settlePictures: async () => undefined,
    artifactsFor: async () => [],
    projectArtifactDirectory: async () => '.tdl/work/thread',
  },
  usageRepo: { recordEvent() {}, recordReplacingEvent() {} },
  // Null means that no price is known, which is not the same as a cost of zero.
  estimateModelCost: () => null,
  openUsage: { readProviderUsage: async () => undefined },
  modelPricing: { enrichMissingContext: async (catalogs) => catalogs },
  acpAgents: NO_ADDED_AGENTS,
  // Throws with the agent's name, since a test that gets here has asked for an added agent without
  // supplying a driver factory.
  acpDriverFactory: ({ name }) => {
    throw new Error(`${name} has no driver here`);
  },
  harnessManifest: { confirm: async () => {} },
  promptAssembler: new PromptAssembler(),
  updateRetryWakeWindow() {},
  openCode: { isV2Installed: () => false, createDriver: () => undefined },
  // Undefined means that there is no separate driver for an account, so the drivers given to
  // takeDrivers are the ones at hand.
  accountDriverFactory: () => undefined,
});

/** Threads are created at once, lie in their project's folder and may always begin a turn. */
export const PLAIN_OPTIONS: Pick<ChatEngineOptions, 'threadCreation' | 'driverTable' | 'scopeRoots' | 'newTurnHold'> = {
  threadCreation: { awaitReady: async () => {}, requireReady: async () => {} },
  driverTable: { ids: [], load: async () => {}, create: () => undefined },
  scopeRoots: { resolveCompatibilityRoot: async () => null },
  // Null means that nothing holds a new turn back.
  newTurnHold: async () => null,
};

/** Gives the engine drivers that are made already. */
export function takeDrivers(engine: ChatEngine, drivers: Iterable<AgentDriver>): void {
  // The driver is in the map before it is attached, so anything that looks it up by id while it is
  // being attached can find it. Two drivers with one id would leave only the later one in the map,
  // though both are attached.
  for (const driver of drivers) {
    engine.drivers.set(driver.id, driver);
    engine.attachDriver(driver);
  }
}
