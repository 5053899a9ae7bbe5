import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { type Log, Logger } from '../base/logger.ts';
import { writeJson } from '../base/stored-files.ts';

/** Names a file to which an installed build writes that it has started; it quits then. */
const PACKAGED_SMOKE_OUTPUT_ENV = 'RERORUV_SMOKE_OUTPUT';

/** From process start to a window the user can read. */
const STARTUP_BUDGET_MS = 5_000;
/** The first of these that was reached is judged. */
const BUDGET_PHASES: readonly StartupPhaseName[] = ['window:revealed', 'window:visualReady'];
const PHASES_OF_A_COMPLETE_START: readonly StartupPhaseName[] = [
  'workspace:ready',
  'renderer:documentLoaded',
  'window:visualReady',
];
const NANOSECONDS_PER_MS = 1_000_000;

type StartupPhaseName =
  | 'process:entry'
  | 'provider:warmup'
  | 'storage:ready'
  | 'database:ready'
  | 'window:visualReady'
  | 'conversation:ready'
  | 'window:revealed'
  | 'renderer:documentLoaded'
  | 'features:ready'
  | 'workspace:ready';

interface StartupPhase {
  phase: StartupPhaseName;
  atMs: number;
  /** Since the phase before. */
  deltaMs: number;
}

interface StartupStep {
  step: string;
  startedAtMs: number;
  durationMs: number;
}

interface EventLoopDelay {
  meanMs: number;
  p50Ms: number;
  p95Ms: number;
  p99Ms: number;
  maxMs: number;
  samples: number;
}

interface StartupSnapshot {
  phases: StartupPhase[];
  steps: StartupStep[];
  eventLoop: EventLoopDelay;
}

interface BudgetViolation {
  phase: StartupPhaseName;
  atMs: number;
  overByMs: number;
  budgetMs: number;
}

/** When each phase of the start was reached and how long its steps took. Only names and numbers leave the process. */
export class StartupTelemetry {
  private readonly clock: () => number;
  private readonly origin: number;
  private readonly log: Log;
  private phases: StartupPhase[] = [];
  private steps: StartupStep[] = [];
  private monitor: ReturnType<typeof monitorEventLoopDelay> | undefined;

  /** The default clock counts from the start of the process; another one counts from now. */
  constructor({ clock, log = Logger }: { clock?: () => number; log?: Log } = {}) {
    this.clock = clock ?? (() => performance.now());
    this.origin = clock?.() ?? 0;
    this.log = log;
  }

  startEventLoopMonitor(): void {
    if (this.monitor !== undefined) return;
    this.monitor = monitorEventLoopDelay({ resolution: 10 });
    this.monitor.enable();
  }

  /** What was measured so far stays readable. */
  stopEventLoopMonitor(): void {
    this.monitor?.disable();
  }

  /** A phase counts when it is reached first. */
  mark(phase: StartupPhaseName): void {
    if (this.hasMarked(phase)) return;
    const atMs = this.clock() - this.origin;
    this.phases.push({ phase, atMs, deltaMs: Math.max(0, atMs - (this.phases.at(-1)?.atMs ?? 0)) });
  }

  hasMarked(phase: StartupPhaseName): boolean {
    return this.phases.some((recorded) => recorded.phase === phase);
  }

  recordedPhases(): StartupPhase[] {
    return [...this.phases];
  }

  /** Answers the function that ends the step. Call it also when the work failed: that is the step one wants to see. */
  beginStep(step: string): () => void {
    const startedAt = this.clock();
    let ended = false;
    return () => {
      if (ended) return;
      ended = true;
      this.steps.push({ step, startedAtMs: startedAt - this.origin, durationMs: this.clock() - startedAt });
    };
  }

  snapshot(): StartupSnapshot {
    return { phases: [...this.phases], steps: [...this.steps], eventLoop: this.eventLoopDelay() };
  }

  report(label = 'startup'): void {
    const { phases, steps, eventLoop } = this.snapshot();
    this.log.dev(`${label} phases`, {
      phases: phases.map((phase) => ({ ...phase, atMs: tenths(phase.atMs), deltaMs: tenths(phase.deltaMs) })),
      steps: longestFirst(steps).map((step) => ({
        ...step,
        startedAtMs: tenths(step.startedAtMs),
        durationMs: tenths(step.durationMs),
      })),
      eventLoop,
    });
  }

  reset(): void {
    this.stopEventLoopMonitor();
    this.monitor = undefined;
    this.phases = [];
    this.steps = [];
  }

  private eventLoopDelay(): EventLoopDelay {
    const { monitor } = this;
    if (monitor === undefined || monitor.count === 0)
      return { meanMs: 0, p50Ms: 0, p95Ms: 0, p99Ms: 0, maxMs: 0, samples: 0 };
    const ms = (nanoseconds: number): number => tenths(nanoseconds / NANOSECONDS_PER_MS);
    return {
      meanMs: ms(monitor.mean),
      p50Ms: ms(monitor.percentile(50)),
      p95Ms: ms(monitor.percentile(95)),
      p99Ms: ms(monitor.percentile(99)),
      maxMs: ms(monitor.max),
      samples: monitor.count,
    };
  }
}

/** The record of this process's start. */
export const startupTelemetry = new StartupTelemetry();

export async function trackStartupStep<T>(
  step: string,
  operation: () => Promise<T>,
  telemetry: StartupTelemetry = startupTelemetry,
): Promise<T> {
  const end = telemetry.beginStep(step);
  try {
    return await operation();
  } finally {
    end();
  }
}

/** Null when the budget was met, and for a launch that never painted. */
export function startupBudgetViolation(
  { phases }: Pick<StartupSnapshot, 'phases'>,
  budgetMs = STARTUP_BUDGET_MS,
): BudgetViolation | null {
  const judged = BUDGET_PHASES.map((name) => phases.find(({ phase }) => phase === name)).find(
    (phase) => phase !== undefined,
  );
  if (judged === undefined || judged.atMs <= budgetMs) return null;
  return { phase: judged.phase, atMs: judged.atMs, overByMs: judged.atMs - budgetMs, budgetMs };
}

interface StartupCompletion {
  state: { startupTelemetryReported: boolean; packagedSmokeProofStarted: boolean; quitConfirmed: boolean };
  quit(): void;
  /** Ends the process at once. */
  exit(code: number): void;
  /** What tells slow launches apart, such as how the window is drawn. */
  paintPathFeatures?: Record<string, unknown>;
  telemetry?: StartupTelemetry;
  log?: Log;
  /** Where to write the proof of a start; by default what the environment asks of an installed build. */
  proofPath?: string | undefined;
}

/** Reports and judges the start once it is complete. Call it after each phase it waits for, as often as you like. */
export async function completeStartupIfReady(completion: StartupCompletion): Promise<void> {
  const { state, telemetry = startupTelemetry, log = Logger } = completion;
  if (!PHASES_OF_A_COMPLETE_START.every((phase) => telemetry.hasMarked(phase))) return;
  if (!state.startupTelemetryReported) {
    state.startupTelemetryReported = true;
    telemetry.stopEventLoopMonitor();
    telemetry.report();
    reportViolation(telemetry.snapshot(), completion.paintPathFeatures, log);
  }

  const proofPath = 'proofPath' in completion ? completion.proofPath : packagedProofPath();
  if (!proofPath || state.packagedSmokeProofStarted) return;
  state.packagedSmokeProofStarted = true;
  try {
    await writePackagedSmokeProof(proofPath, telemetry.snapshot());
  } catch (error) {
    log.error('Could not write packaged startup proof', error);
    completion.exit(1);
    return;
  }
  setImmediate(() => {
    state.quitConfirmed = true;
    completion.quit();
  });
}

/** Whoever waits for the file never sees a part of it. */
async function writePackagedSmokeProof(outputPath: string, startup: StartupSnapshot): Promise<void> {
  const proof = {
    schemaVersion: 1,
    completedAt: new Date().toISOString(),
    platform: process.platform,
    arch: process.arch,
    startup,
  };
  await mkdir(dirname(outputPath), { recursive: true });
  await writeJson(outputPath, proof);
}

function packagedProofPath(): string | undefined {
  return isUnpackagedLaunch() ? undefined : process.env[PACKAGED_SMOKE_OUTPUT_ENV];
}

function reportViolation(
  snapshot: StartupSnapshot,
  paintPathFeatures: Record<string, unknown> | undefined,
  log: Log,
): void {
  const violation = startupBudgetViolation(snapshot);
  if (violation === null) return;
  log.error('Startup exceeded the first-paint budget', {
    phase: violation.phase,
    atMs: Math.round(violation.atMs),
    overByMs: Math.round(violation.overByMs),
    budgetMs: violation.budgetMs,
    ...paintPathFeatures,
    slowestSteps: longestFirst(snapshot.steps)
      .slice(0, 3)
      .map(({ step, startedAtMs, durationMs }) => ({
        step,
        startedAtMs: Math.round(startedAtMs),
        durationMs: Math.round(durationMs),
      })),
  });
}

function longestFirst(steps: readonly StartupStep[]): StartupStep[] {
  return steps.toSorted((a, b) => b.durationMs - a.durationMs);
}

function tenths(value: number): number {
  return Math.round(value * 10) / 10;
}
