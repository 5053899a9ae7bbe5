/*
 * Decides when a runtime leaves memory, while the host reports what is loaded and does the
 * unloading. Callers use clearEvict when work begins and touch when it ends; touch starts the idle
 * timer, the memory watch and the check of the cap. A lapsed timer, memory pressure and the cap
 * each lead to #disposeRuntime. Timers belong to capabilities but unloading hits a whole runtime,
 * so what else the runtime serves is weighed first.
 */
import { unloadWindowMs } from '../../../lib/local-ai/unload-window.ts';
import { RUNTIMES_BY_CAPABILITY } from '../../../lib/speech/speech-runtimes.ts';
import type { UnloadOption } from '../../../lib/types/app-config.ts';
import { SPEECH_CAPABILITIES, type SpeechCapability, type SpeechRuntime } from '../../../lib/types/speech.ts';
import { Logger } from '../../base/logger.ts';
import { memoryIsShort } from './memory-pressure.ts';

/**
 * The shortest wait before an unload, also when the window has long passed.
 */
const MIN_DELAY_MS = 500;
/** Timers may fire a little early. */
const EARLY_MS = 250;
const PRESSURE_CHECK_MS = 60_000;
/**
 * Under pressure a runtime used within the last minute is spared, or it might be loaded again
 * right after.
 */
const PRESSURE_MIN_RESIDENCY_MS = 60_000;
/** One to hear, one to clean and one to speak. */
const MAX_RESIDENT_RUNTIMES = 3;

interface EvictionHost {
  isCapabilityBusy(capability: SpeechCapability): boolean;
  isRuntimeIdle(runtime: SpeechRuntime): boolean;
  residentRuntimes(): SpeechRuntime[];
  disposeRuntime(runtime: SpeechRuntime): Promise<void>;
  /** Whether the machine runs out of memory; the system's own figures when absent. */
  memoryIsShort?(): Promise<boolean>;
}

/** Unloads models that nobody has used for a while, or that other programs need the memory of. */
export class SpeechRuntimeEviction {
  readonly #host: EvictionHost;
  readonly #options: Record<SpeechCapability, UnloadOption> = { asr: '30m', cleanup: '30m', tts: '30m' };
  readonly #timers = new Map<SpeechCapability, NodeJS.Timeout>();
  /**
   * The idle windows count from the use of a capability; pressure and the cap go by the use of the
   * runtime itself.
   */
  readonly #lastUsed = new Map<SpeechCapability, number>();
  readonly #runtimeLastUsed = new Map<SpeechRuntime, number>();
  #pressureTimer: NodeJS.Timeout | undefined;
  /**
   * Keeps a tick of the watch from starting a second round while a slow one is under way.
   */
  #isChecking = false;

  constructor(host: EvictionHost) {
    this.#host = host;
  }

  updateUnloadOptions(options: Partial<Record<SpeechCapability, UnloadOption>>): void {
    for (const capability of SPEECH_CAPABILITIES) {
      const option = options[capability];
      if (option === undefined || option === this.#options[capability]) continue;
      this.#options[capability] = option;
      // The new window counts from the last use, not from the change. A capability without a use
      // has no timer to move.
      if (this.#lastUsed.has(capability)) this.#schedule(capability);
    }
  }

  /** Notes a use; without its runtime it only keeps the capability's models longer. */
  touch(capability: SpeechCapability, runtime?: SpeechRuntime): void {
    this.#lastUsed.set(capability, Date.now());
    if (runtime) this.#runtimeLastUsed.set(runtime, Date.now());
    // One watch serves all capabilities, and it doesn't keep the process alive.
    this.#pressureTimer ??= setInterval(() => void this.relieveMemoryPressure(), PRESSURE_CHECK_MS).unref();
    // Whoever waits for a job hears of its end while it still counts as work.
    this.#schedule(capability);
    void this.#enforceResidentCap();
  }

  /** Work of this kind begins. */
  clearEvict(capability: SpeechCapability): void {
    // Stops only the idle timer; pressure and the cap are held off by the host's word on what is
    // idle.
    clearTimeout(this.#timers.get(capability));
    this.#timers.delete(capability);
  }

  async relieveMemoryPressure(): Promise<void> {
    if (this.#isChecking) return;
    if (this.#host.residentRuntimes().length === 0) {
      // With nothing loaded there is nothing to relieve; the next touch starts the watch again.
      this.#stopWatching();
      return;
    }
    this.#isChecking = true;
    try {
      // The system's figures are used only when the host has no such method. A forced eviction
      // ignores the idle windows but still leaves what is to be kept.
      if (await (this.#host.memoryIsShort?.() ?? memoryIsShort()))
        for (const capability of SPEECH_CAPABILITIES) await this.#evict(capability, true);
    } catch (error) {
      Logger.error('Speech memory pressure relief failed', error);
    } finally {
      this.#isChecking = false;
    }
  }

  dispose(): void {
    for (const capability of SPEECH_CAPABILITIES) this.clearEvict(capability);
    this.#stopWatching();
  }

  #stopWatching(): void {
    clearInterval(this.#pressureTimer);
    this.#pressureTimer = undefined;
  }

  #schedule(capability: SpeechCapability): void {
    this.clearEvict(capability);
    const window = unloadWindowMs(this.#options[capability]);
    // No window means that the models are kept, so no timer is set.
    if (window === undefined) return;
    // With a window of 30 minutes and a use 10 minutes ago, 20 remain. A window shortened to less
    // than the idle time gives a negative number, which the minimum delay replaces.
    const remaining = window - (Date.now() - (this.#lastUsed.get(capability) ?? Date.now()));
    const timer = setTimeout(() => void this.#evict(capability, false), Math.max(MIN_DELAY_MS, remaining)).unref();
    this.#timers.set(capability, timer);
  }

  async #evict(capability: SpeechCapability, isForced: boolean): Promise<void> {
    const window = unloadWindowMs(this.#options[capability]);
    if (window === undefined) return;
    if (!isForced) {
      this.#timers.delete(capability);
      const idle = Date.now() - (this.#lastUsed.get(capability) ?? 0);
      // A timer that fired too soon, or before a newer use ran out, is set again. For 30 minutes,
      // 1,800,000 ms, an idle time of 1,799,750 ms is enough.
      if (idle < window - EARLY_MS) return this.#schedule(capability);
    }
    // Its end counts as a use, which schedules this anew.
    if (this.#host.isCapabilityBusy(capability)) return;
    const resident = this.#host.residentRuntimes();
    // Unloads only what is loaded and idle. A runtime without a noted use counts as last used at
    // time 0, so the minute of grace under pressure doesn't cover it.
    const targets = RUNTIMES_BY_CAPABILITY[capability].filter(
      (runtime) =>
        resident.includes(runtime) &&
        this.#host.isRuntimeIdle(runtime) &&
        !(isForced && Date.now() - (this.#runtimeLastUsed.get(runtime) ?? 0) < PRESSURE_MIN_RESIDENCY_MS) &&
        !this.#isStillWanted(runtime, capability, isForced),
    );
    if (targets.length === 0) return;
    Logger.dev(isForced ? 'Speech pressure evict' : 'Speech auto-evict', { capability, runtimes: targets });
    // One failed unload doesn't stop the others, since #disposeRuntime logs its error and goes on.
    await Promise.all(targets.map((runtime) => this.#disposeRuntime(runtime)));
  }

  /** A runtime that hears and speaks stays while either is to stay. */
  #isStillWanted(runtime: SpeechRuntime, except: SpeechCapability, isForced: boolean): boolean {
    // When hearing lapses at minute 30 but speech was used at minute 20, the shared runtime stays.
    // Under pressure only a capability set to be kept holds it, and one that hasn't been used
    // doesn't hold it in either case.
    return capabilitiesOf(runtime).some((capability) => {
      if (capability === except) return false;
      const window = unloadWindowMs(this.#options[capability]);
      const lastUsed = this.#lastUsed.get(capability);
      if (lastUsed === undefined) return false;
      return window === undefined || (!isForced && Date.now() - lastUsed < window - EARLY_MS);
    });
  }

  async #disposeRuntime(runtime: SpeechRuntime): Promise<void> {
    try {
      await this.#host.disposeRuntime(runtime);
      // Forgotten only after a successful unload; a runtime that failed to go keeps its age for
      // the next try.
      this.#runtimeLastUsed.delete(runtime);
    } catch (error) {
      Logger.error('Speech auto-evict dispose failed', { runtime }, error);
    }
  }

  /** After a change of the engine the former one would stay for its whole time. */
  async #enforceResidentCap(): Promise<void> {
    const resident = this.#host.residentRuntimes();
    let surplus = resident.length - MAX_RESIDENT_RUNTIMES;
    // Runtimes without a noted use sort first, as if used at time 0.
    const oldestFirst = resident.toSorted(
      (one, other) => (this.#runtimeLastUsed.get(one) ?? 0) - (this.#runtimeLastUsed.get(other) ?? 0),
    );
    for (const runtime of oldestFirst) {
      if (surplus <= 0) return;
      // Here a capability that is to be kept protects its runtimes even when it hasn't been used
      // yet, unlike in #isStillWanted.
      const isPinned = capabilitiesOf(runtime).some((each) => unloadWindowMs(this.#options[each]) === undefined);
      if (isPinned || !this.#host.isRuntimeIdle(runtime)) continue;
      await this.#disposeRuntime(runtime);
      // A failed unload counts as well, so another runtime isn't given up in its place.
      surplus -= 1;
    }
  }
}

/**
 * Reads the table backwards, from a runtime to what it can do.
 */
function capabilitiesOf(runtime: SpeechRuntime): SpeechCapability[] {
  return SPEECH_CAPABILITIES.filter((capability) => RUNTIMES_BY_CAPABILITY[capability].includes(runtime));
}
