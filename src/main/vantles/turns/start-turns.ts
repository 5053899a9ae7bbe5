/*
 * Builds the parts that turns on Vantles work with and joins them to the core of the app. The
 * preparation and the relays come first because the Pi runtime takes both; the chat then takes the
 * preparation and reaches the Pi runtime through a callback. Quit hooks for the relays and the Pi
 * runtime are registered on the way, so calling `startTurns` does more than return objects.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import type { Core } from '../../core/core.ts';
import type { VantleAccounts } from '../client/vantle-accounts.ts';
import type { VantleService } from '../client/vantle-service.ts';
import type { VantleRegistry } from '../registry/vantle-registry.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import { VantleUtilityRelays } from '../utility-host/vantle-utility-relays.ts';
import type { UtilityOrchestrationService } from '../../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import { dropRunForSure } from './drop-run.ts';
import { VantlePiRuntime } from './pi/vantle-pi-runtime.ts';
import { VantleAccountUsage } from './vantle-account-usage.ts';
import { VantleChat } from './vantle-chat.ts';
import { type VantleInstaller, VantlePreparation } from './vantle-preparation.ts';

interface TurnServices {
  registry: VantleRegistry;
  ssh: VantleSsh;
  service: VantleService;
  accounts: VantleAccounts;
  installer: VantleInstaller;
  gateway: UtilityOrchestrationService | undefined;
}

/** What the turns of threads on Vantles need. */
export interface VantleTurns {
  chat: VantleChat;
  preparation: VantlePreparation;
  usage: VantleAccountUsage;
  pi: VantlePiRuntime;
  /** Through which agents there reach the tools of the app. */
  relays: VantleUtilityRelays;
  /** Ends a run that must not go on, as soon as its Vantle can be reached. */
  drop(vantleId: string, runId: string): Promise<void>;
}

export function startTurns(
  core: Core,
  { registry, ssh, service, accounts, installer, gateway }: TurnServices,
): VantleTurns {
  const { chatEngine: engine, threadManager: threads, projectManager: projects, accountRegistry } = core;
  const preparation = new VantlePreparation({
    service,
    accounts,
    installer,
    threads,
    projects,
    // The driver is looked up at each status, and a session that the registry doesn't know is
    // reported under the default agent.
    publish: (sessionId, status) =>
      engine.units.turns.handleDriverEvent(engine.sessionRegistry.get(sessionId)?.driverId ?? DEFAULT_AGENT_ID, {
        type: 'session.status',
        sessionId,
        status,
      }),
  });
  const relays = new VantleUtilityRelays({
    ssh,
    gateway: {
      // The gateway is checked when a tool is called, not when the relays are built, so turns can
      // be set up without one and just the call fails.
      callRouteForTurn: async (...call) => {
        if (!gateway) throw new Error('The app has no tools for agents.');
        return gateway.answerWhole(...call);
      },
    },
    ensureHost: (vantleId, note) => service.utilityHost(vantleId, note),
  });
  core.onQuit('sessions', 'tools of agents on Vantles', () => relays.retireAll());
  const pi = new VantlePiRuntime({ engine, service, preparation, relays, gateway });
  core.onQuit('before', 'Pi on Vantles', () => pi.leave());
  return {
    preparation,
    pi,
    relays,
    // Binds the service, so that whoever drops a run needs just the ids of the Vantle and the run.
    drop: (...run) => dropRunForSure(service, ...run),
    chat: new VantleChat({
      engine,
      registry,
      service,
      preparation,
      // Idle sessions are held by the Pi runtime, so the chat must ask it for room on that Vantle.
      releaseIdleSessions: (vantleId) => pi.releaseIdleSessions(vantleId),
    }),
    usage: new VantleAccountUsage({
      service,
      registry,
      accounts,
      // Called through the registry, so the method keeps its `this`.
      resolveAccount: (...account) => accountRegistry.resolveForProvider(...account),
    }),
  };
}
