/*
 * Registers the assistants and the heartbeats with the core without loading their modules yet:
 * both are imported dynamically inside `atFirstUse`. Whatever needs them, be it a tool call, a
 * question for open work or a start step, goes through `get()` and awaits the same registration.
 */
import type { Utilities } from '../agent-tools/install.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Assistants } from './assistants.ts';
import type { ListVantles } from './orchestration/orchestration-services.ts';

/** The user's standing helpers, and what runs by the clock. */
export function installAssistants(
  core: Core,
  utilities: Utilities | undefined,
  listVantles?: ListVantles,
): FirstUse<Assistants> {
  const assistants = core.atFirstUse('assistants', ['assistant:'], async () =>
    (await import('./assistants.ts')).startAssistants(core, utilities, listVantles),
  );
  core.chatEngine.addUnits({
    'assistant-authoring': assistants.standIn(
      ({ authoring }) => authoring,
      [
        'assistantTurnPrompt',
        'assistantTurnTools',
        'captureAssistantReport',
        'undoneByRun',
        'tryAssistantModelFallback',
      ],
    ),
  });
  const { state } = core.chatEngine;
  // The awaited result is dropped on purpose: `state.delegations` is read only once the assistants
  // are there, and where it is still unset the answer is an empty list.
  state.handedOnWork = async () => {
    await assistants.get();
    return state.delegations?.open() ?? [];
  };
  // The executor is looked up at each call, so registering it does not load the assistants.
  utilities?.gateway.setExecutor('orchestration', async (...call) =>
    (await assistants.get()).executors.orchestration(...call),
  );
  utilities?.gateway.setExecutor('orvo', async (...call) => (await assistants.get()).executors.orvo(...call));
  const heartbeats = core.atFirstUse('heartbeats', ['heartbeat:'], async () =>
    (await import('./heartbeats/start-heartbeats.ts')).startHeartbeats(core),
  );
  core.onStart('services', 'assistant scheduler', async () => {
    const { scheduler } = await assistants.get();
    // Published before the start, so the scheduler can be reached through the core while it starts
    // and catches up.
    core.schedulers.assistantScheduler = scheduler;
    await scheduler.start();
    await scheduler.catchUp();
  });
  core.onStart('services', 'heartbeats', async () => {
    core.schedulers.heartbeatScheduler = await heartbeats.get();
  });
  return assistants;
}
