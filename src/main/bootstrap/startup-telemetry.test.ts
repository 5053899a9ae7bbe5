/*
 * Tests the record of a start with a clock that is moved by hand, so that times come out as exact
 * numbers. Clock, log lines and telemetry are module variables that beforeEach renews, and all log
 * levels land in one list, which shows their order. The event loop test needs the real monitor,
 * and the proof test writes to a temporary folder.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { LifecycleDiagnostics } from './lifecycle-diagnostics.ts';
import {
  completeStartupIfReady,
  startupBudgetViolation,
  StartupTelemetry,
  trackStartupStep,
} from './startup-telemetry.ts';

let now: number;
let lines: unknown[][];
const log = {
  dev: (...line: unknown[]) => lines.push(line),
  info: (...line: unknown[]) => lines.push(line),
  error: (...line: unknown[]) => lines.push(line),
};
let telemetry: StartupTelemetry;

beforeEach(() => {
  // Must come before the constructor, which takes its origin from the clock: a mark at 1,100 then
  // has atMs 100.
  now = 1_000;
  lines = [];
  telemetry = new StartupTelemetry({ clock: () => now, log });
});

test('phases count once and failed steps are recorded once', async () => {
  now += 100;
  telemetry.mark('storage:ready');
  now += 50;
  // Ignored, as the phase is already there. The next one is therefore measured from 100, not from
  // here: 150 - 100 = 50.
  telemetry.mark('storage:ready');
  telemetry.mark('database:ready');
  expect(telemetry.recordedPhases()).toEqual([
    { phase: 'storage:ready', atMs: 100, deltaMs: 100 },
    { phase: 'database:ready', atMs: 150, deltaMs: 50 },
  ]);
  // The step begins at 1,150 and throws at 1,180. It is recorded all the same, and the error
  // passes through unchanged.
  await expect(
    trackStartupStep(
      'database:init',
      async () => {
        now += 30;
        throw new Error('locked');
      },
      telemetry,
    ),
  ).rejects.toThrow('locked');
  expect(telemetry.snapshot().steps).toEqual([{ step: 'database:init', startedAtMs: 150, durationMs: 30 }]);
  telemetry.reset();
  expect(telemetry.snapshot()).toEqual({
    phases: [],
    steps: [],
    eventLoop: { meanMs: 0, p50Ms: 0, p95Ms: 0, p99Ms: 0, maxMs: 0, samples: 0 },
  });
});

test("the event loop's delay stays readable after its monitor stopped", async () => {
  telemetry.startEventLoopMonitor();
  await vi.waitUntil(() => telemetry.snapshot().eventLoop.samples > 0, 10_000);
  telemetry.stopEventLoopMonitor();
  telemetry.stopEventLoopMonitor();
  expect(telemetry.snapshot().eventLoop.samples).toBeGreaterThan(0);
});

// Exactly 5,000 still meets the budget. 'window:revealed' is judged whenever it is present, so
// 5,000.4 fails despite an early 'window:visualReady', and 4,000 passes despite a late one. Other
// phases are not judged.
test.each([
  [{ 'window:revealed': 5_000 }, null],
  [{ 'window:visualReady': 900, 'window:revealed': 5_000.4 }, 'window:revealed'],
  [{ 'window:visualReady': 6_000 }, 'window:visualReady'],
  [{ 'window:visualReady': 6_000, 'window:revealed': 4_000 }, null],
  [{ 'storage:ready': 9_000 }, null],
] as const)('a start with %j is judged', (phases, violated) => {
  const recorded = Object.entries(phases).map(([phase, atMs]) => ({
    phase: phase as 'window:revealed',
    atMs,
    deltaMs: 0,
  }));
  expect(startupBudgetViolation({ phases: recorded })?.phase ?? null).toBe(violated);
});

test('a complete start is reported once, and proved where that was asked for', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'proof-'));
  const proofPath = join(folder, 'new/proof.json');
  const state = { startupTelemetryReported: false, packagedSmokeProofStarted: false, quitConfirmed: false };
  const ended: unknown[] = [];
  const completion = {
    state,
    telemetry,
    log,
    proofPath,
    quit: () => ended.push('quit'),
    exit: (code: number) => ended.push(code),
  };
  telemetry.mark('renderer:documentLoaded');
  await completeStartupIfReady(completion);
  // Puts the clock at 8,000, so the window is ready at 7,000 after the origin and 2,000 over the
  // budget.
  now += 7_000;
  telemetry.mark('window:visualReady');
  telemetry.mark('workspace:ready');
  expect(lines).toEqual([]);
  // The flags in `state` are set before the first await, so the second call finds them set and
  // neither reports nor writes again.
  await Promise.all([completeStartupIfReady(completion), completeStartupIfReady(completion)]);
  expect(lines.map(([text]) => text)).toEqual(['startup phases', 'Startup exceeded the first-paint budget']);
  expect(lines[1]![1]).toMatchObject({ phase: 'window:visualReady', overByMs: 2_000, slowestSteps: [] });
  // Polled because quit is called from setImmediate, after the promise has resolved.
  await expect.poll(() => ended).toEqual(['quit']);
  expect(state.quitConfirmed).toBe(true);
  expect(Object.keys(JSON.parse(readFileSync(proofPath, 'utf8')) as object)).toEqual([
    'schemaVersion',
    'completedAt',
    'platform',
    'arch',
    'startup',
  ]);
  // No temporary file is left beside the proof, and only its owner may read or write it.
  expect([readdirSync(join(folder, 'new')), statSync(proofPath).mode & 0o777]).toEqual([['proof.json'], 0o600]);

  // Allows a second proof. Its path leads through proof.json, which is a file, so creating the
  // folder fails and exit(1) follows instead of quit.
  state.packagedSmokeProofStarted = false;
  await completeStartupIfReady({ ...completion, proofPath: join(proofPath, 'inside-a-file') });
  expect(ended).toEqual(['quit', 1]);
  rmSync(folder, { recursive: true });
});

test('the newest spans are kept', () => {
  const spans = new LifecycleDiagnostics({ clock: () => now, log });
  // Span n starts at 1,000 + 2n, so the oldest of the 50 kept is span 10 at 1,020. Were the second
  // end() counted, each span would take two places and span 35 would come first.
  for (let at = 0; at < 60; at += 1) {
    const end = spans.begin(`span ${at}`);
    now += 2;
    end();
    end();
  }
  spans.begin('open');
  expect([spans.spans().length, spans.spans()[0], spans.openSpanNames()]).toEqual([
    50,
    { name: 'span 10', startMs: 1_020, endMs: 1_022, durationMs: 2 },
    ['open'],
  ]);
});
