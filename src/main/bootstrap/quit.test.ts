/*
 * Plays the roads out of the app against a fake shell and a real shutdown pipeline, and checks the
 * exit code, the question that reached the page and the order of the steps. `setUp` wires a
 * controller, one slow pipeline step and, unless told otherwise, a loaded window; a test overrides
 * just the collaborators it cares about.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Work } from '../../lib/types/work.ts';
import { FakeShell, type FakeWindow } from '../../shell/fake.ts';
import type { BackgroundLifecycleService } from './background-lifecycle-service.ts';
import { createBootstrapState } from './boot-state.ts';
import { QuitController, type QuitCollaborators } from './quit.ts';
import { ShutdownPipeline } from './shutdown.ts';
import { NOTHING_TO_LOSE } from './test-quit.ts';

// It would end the tests.
vi.mock('./kill-watchdog.ts', () => ({ startKillWatchdog: () => {} }));

/**
 * One entry of each kind that an update tells apart: it leaves out the agent and keeps the answer,
 * which is `WORK.slice(1)`.
 */
const WORK: Work[] = [
  { kind: 'agent', name: 'Round the totals', projectName: 'ledger', endsWith: 'app' },
  { kind: 'answer', name: 'Round the totals', projectName: 'ledger', endsWith: 'app' },
];

async function setUp(options: Partial<QuitCollaborators> & { parks?: boolean; window?: boolean } = {}) {
  const { parks = false, window: hasWindow = true, ...collaborators } = options;
  const shell = new FakeShell();
  await shell.app.start();
  const state = createBootstrapState();
  const pipeline = new ShutdownPipeline();
  const steps: string[] = [];
  // The wait leaves time for another quit to arrive in the middle; 'saved' appears only if the
  // shutdown waited for the step.
  pipeline.add('services', 'step', async () => {
    await pause(5);
    steps.push('saved');
  });
  // Only what the quit asks of it.
  state.backgroundLifecycle = {
    shouldPark: () => parks,
    residencyReason: () => null,
  } as unknown as BackgroundLifecycleService;
  const quit = new QuitController({
    ...NOTHING_TO_LOSE,
    state,
    pipeline,
    app: shell.app,
    windows: shell.windows,
    work: { list: async () => WORK },
    terminateActiveConnections: async () => {
      steps.push('ended');
    },
    ...collaborators,
  });
  let window: FakeWindow | undefined;
  if (hasWindow) {
    window = shell.windows.create({ url: 'file:///app/pages/index.html', width: 1, height: 1 });
    // The controller does not listen to windows by itself, so the close event is handed on here.
    window.onClose((event) => quit.windowClosing(event));
    state.mainWindow = window;
    // A page that still loads can't ask, and the question would go to a dialog instead.
    await expect.poll(() => window?.contents.isLoadingMainFrame()).toBe(false);
  }
  // Reads the messages anew at each call, so that a test can poll it.
  const asked = () =>
    window?.contents.received.filter(({ channel }) => channel === 'window:confirmClose').map(({ args }) => args[0]) ??
    [];
  return { shell, state, quit, steps, window, asked };
}

// With an update, `install` rules out parking even where `parks` is true, so the request carries
// `install` and no `park`. Flags that are not set are left out of the request altogether.
test.each([
  ['a close', {}, 'close', { work: WORK }],
  ['a quit', {}, 'quit', { work: WORK }],
  ['a close that parks', { parks: true }, 'close', { work: WORK, park: true }],
  ['a quit that parks', { parks: true }, 'quit', { work: WORK, park: true }],
  ["the user's own quit command never parks", { parks: true }, 'quitApp', { work: WORK }],
  ['an update', { parks: true }, 'update', { work: WORK.slice(1), install: true }],
] as const)('%s asks the page', async (_name, options, road, question) => {
  const { shell, state, quit, window, asked } = await setUp(options);
  if (road === 'close') window?.close();
  if (road === 'quitApp') quit.quitApp();
  if (road === 'update') state.quitForUpdate = true;
  if (road === 'quit' || road === 'update') shell.app.quit();
  await expect.poll(asked).toEqual([question]);
  // Asking alone changes nothing: the window stands, the quit is unconfirmed and the shell has not
  // exited.
  expect([window?.isDestroyed(), state.quitConfirmed, shell.exitCode]).toEqual([false, false, undefined]);
});

// The columns are the index of the pressed button, the exit code and the number of dialogs. In the
// last row the 0 is never used, as no dialog comes up.
test.each([
  ['who stays keeps the work', 0, undefined, 1],
  ['who agrees quits', 1, 0, 1],
  ['where nothing is at work nobody is asked', 0, 0, 0],
])('for a page that has crashed the app asks itself: %s', async (_name, answer, code, questions) => {
  const showMessage = vi.fn(async () => answer);
  const work = questions > 0 ? {} : { work: { list: async () => [] } };
  const { shell, quit, window } = await setUp({ dialogs: { showMessage }, ...work });
  window?.contents.crash();
  // Both roads lead to the same question; the second finds one open and gives up, hence one dialog
  // and not two.
  window?.close();
  quit.quitApp();
  // Where the user stays there is no event to wait for, so a fixed time has to show that nothing
  // happens.
  await pause(50);
  expect([shell.exitCode, showMessage.mock.calls.length]).toEqual([code, questions]);
});

test('a confirmed quit saves everything before it ends, whoever else asks meanwhile', async () => {
  const { shell, quit, steps, asked } = await setUp();
  // Resolves once the shutdown has begun, not when it is done, so the two quits below fall into
  // its running steps.
  await quit.closeConfirmed(true);
  shell.app.quit();
  quit.quitWithoutAsking();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
  expect(steps).toEqual(['ended', 'saved']);
  expect(asked()).toEqual([]);
});

test('an agent that does not answer holds up no quit', async () => {
  const { state, quit } = await setUp({ terminateActiveConnections: () => new Promise(() => {}) });
  // Switched on after `setUp`, which polls in real time and would hang on a stopped clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // Not awaited: it settles only when the clock below has moved past the grace for agents.
  void quit.closeConfirmed(true);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(state.quitConfirmed).toBe(true);
});

// With no page to ask, a plain quit goes through at once, while one that parks leaves the app
// running without an exit code.
test.each([
  ['without a window', { window: false }, 0],
  ['without a window, where it parks', { window: false, parks: true }, undefined],
] as const)('a quit %s', async (_name, options, code) => {
  const { shell } = await setUp(options);
  shell.app.quit();
  await pause(30);
  expect(shell.exitCode).toBe(code);
});

test('a recovery never asks', async () => {
  const { shell, state, asked } = await setUp({ parks: true });
  // This confirms the quit before parking is even considered, so `parks` has no effect.
  state.startupRecovery = true;
  shell.app.quit();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
  expect(asked()).toEqual([]);
});
