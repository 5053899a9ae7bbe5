/*
 * Shuts the engine down by running a fixed list of steps one after another, each awaited and each
 * with its own catch. The order carries meaning: the drivers are silenced before their processes
 * are killed, and broken-off turns and turn utilities are handled while the session registry is
 * still filled, since the last step empties it. The steps share nothing but the engine's state and
 * units. Where a step works through many sessions or drivers, it keeps one failure from stopping
 * the rest.
 */
import { APP_CLOSED_TURN_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import { stopCountdown } from '../cards/card-timer.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { forget } from '../engine-state.ts';
import { recordBrokenOffTurn } from '../events/broken-off-turns.ts';
import { AppClosingError, clearCompletionWaiter } from '../turns/completion-waiters.ts';
import { clearIdleReaper } from '../sessions/idle-reaper.ts';
import { settleImageDescriptorDecision } from '../media/image-descriptor-cards.ts';

/** The engine's end at quit. A step that fails must not leave harnesses running behind the app, so the first failure is reported last. */
export async function disposeEngine(host: ChatEngine): Promise<void> {
  const failures: unknown[] = [];
  for (const step of STEPS) {
    try {
      await step(host);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}

/**
 * A new step has to go before forgetSessions if it reads the registry, and after silenceDrivers if
 * it makes harnesses emit events that must not be handled.
 */
const STEPS: readonly ((host: ChatEngine) => unknown)[] = [
  silenceDrivers,
  refuseBrowserActions,
  closeStreams,
  clearIdleReaper,
  stopHarnesses,
  recordBrokenOffTurns,
  closeSideChats,
  closeTurnServices,
  disposeDrivers,
  forgetWaits,
  forgetCards,
  rejectWaiters,
  forgetSessions,
];

/** Turns that end from here on were ended by the quit; the next start settles them as such. */
export function silenceDrivers({ state, units }: ChatEngine): void {
  // Set before anything else, because work that is already under way reads this flag; tryLater,
  // for one, drops its retry once it is set.
  state.isClosing = true;
  for (const driver of units.turns.allDrivers()) driver.onEvent(() => {});
  units.turns.cancelParkedIdles();
  // Cleared after the call, so a second run of this function does not stop the reconciliation
  // twice.
  state.stopRemoteRetryReconciliation?.();
  state.stopRemoteRetryReconciliation = null;
}

/** The browser waits for these answers itself; a harness's card goes with the harness. */
function refuseBrowserActions({ state, units }: ChatEngine): void {
  for (const card of state.pendingPermissions.values()) {
    // Cards without this callback are passed over here; they stay pending until forgetCards clears
    // them.
    if (!card.settleBrowserAction) continue;
    units.permissions.dropPendingPermission(card);
    card.settleBrowserAction(false);
  }
}

function closeStreams({ state }: ChatEngine): void {
  state.vantleChat?.dispose();
  if (state.streamBroadcastTimer) clearTimeout(state.streamBroadcastTimer);
  state.streamBroadcastTimer = null;
  state.pendingStreamBroadcasts.clear();
}

async function stopHarnesses({ state, units, log }: ChatEngine): Promise<void> {
  for (const driver of units.turns.allDrivers()) {
    // A failed preparation is only logged, since killAll below has to be reached whatever a single
    // driver does.
    try {
      driver.prepareForProcessCleanup?.();
    } catch (error) {
      log.error(`${driver.name} process cleanup preparation failed:`, error);
    }
  }
  await state.agentProcesses.killAll();
}

/** Of most agents, the next start finds only what they said and did. */
async function recordBrokenOffTurns(host: ChatEngine): Promise<void> {
  // Outcomes are not looked at: a session whose turn can't be recorded neither holds up the others
  // nor makes the step fail.
  await Promise.allSettled(
    [...host.sessionRegistry.values()].map((record) =>
      recordBrokenOffTurn(host, record, { failure: APP_CLOSED_TURN_MESSAGE }),
    ),
  );
}

async function closeSideChats({ state, units }: ChatEngine): Promise<void> {
  await Promise.allSettled(
    [...state.temporaryChats.keys()].map((id) => units['temporary-chats'].closeTemporaryChat(id)),
  );
}

async function closeTurnServices({ sessionRegistry, units }: ChatEngine): Promise<void> {
  // The async arrow turns a synchronous throw into a rejection, which allSettled absorbs. Without
  // it one throw would end the map before the remaining sessions had their turn.
  await Promise.allSettled(
    [...sessionRegistry.keys()].map(async (sessionId) => units.utilities?.cleanupTurnUtilities(sessionId)),
  );
}

function disposeDrivers({ state, units }: ChatEngine): void {
  // Each driver is disposed in its own try, and the errors are gathered as a list. With three
  // drivers of which the second throws, the third is still disposed, the account drivers are
  // cleared, and only then is that error thrown.
  const failures = units.turns.allDrivers().flatMap((driver) => {
    try {
      driver.dispose();
      return [];
    } catch (error) {
      return [error];
    }
  });
  state.accountDrivers.clear();
  if (failures.length > 0) throw failures[0];
}

function forgetWaits({ state }: ChatEngine): void {
  state.retryScheduler?.dispose();
  delete state.retryScheduler;
  delete state.connectivity;
}

/** Nobody is answered any more. */
async function forgetCards(host: ChatEngine): Promise<void> {
  const { state, pendingQuestions, units } = host;
  // Cards that are already being resolved are left out, so nothing is kept or forgotten for them
  // here; they are still cleared with the rest below.
  const open = [...pendingQuestions.values()].filter(({ resolving }) => !resolving);
  // Every open card has been kept before the first begun entry is forgotten; the other order could
  // remove what is still to be kept.
  await Promise.all(open.map((card) => units['questions-ask'].keepBegun(card)));
  for (const { request } of open) await units.questions.begun.forget(request.requestId);
  for (const decision of state.pendingImageDescriptorDecisions.values()) settleImageDescriptorDecision(host, decision);
  for (const cards of [state.pendingPermissions, pendingQuestions]) {
    // The countdown is stopped before the card leaves the map, so that no timer runs on for a card
    // that is gone.
    for (const card of cards.values()) stopCountdown(card);
    cards.clear();
  }
}

function rejectWaiters(host: ChatEngine): void {
  // Whoever awaits the end of a session is rejected with an AppClosingError instead of being left
  // hanging.
  for (const sessionId of host.state.completionWaiters.keys())
    clearCompletionWaiter(host, sessionId)?.reject(new AppClosingError());
}

/** Waits for a provider stay: the next start goes on with them. */
function forgetSessions({ state }: ChatEngine): void {
  // The ids are copied into an array first, because forget removes entries from the collections
  // they come from.
  for (const sessionId of [...state.sessionRegistry.keys(), ...state.childSessions.keys()])
    forget(state, sessionId, 'turn', 'request', 'corrections', 'messages', 'session');
  state.providerCache.clear();
}
