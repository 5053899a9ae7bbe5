/*
 * Runs Restarts against a MainWindow and a QuitController over an in-memory shell, so that a
 * restart goes through the windows and page events of the fake. The shared setup keeps each dialog
 * open until a test answers it, which lets a test make a second request while the first still
 * waits. Relaunching, quitting and opening a window are only noted down, in the order in which
 * they are called. The tests then compare these notes, the dialog titles, the lost pages and the
 * number of page loads.
 */
import { expect, test, vi } from 'vitest';
import { FakeShell } from '../../shell/fake.ts';
import { QuitController } from './quit.ts';
import { createBootstrapState } from './boot-state.ts';
import { MainWindow } from './main-window.ts';
import { Restarts } from './restart.ts';
import { ShutdownPipeline } from './shutdown.ts';
import { NOTHING_TO_LOSE } from './test-quit.ts';
import { WindowStateService } from './window-state-service.ts';

// An agreed forced restart calls this before it quits, so without the stub that test would reach
// the real watchdog.
vi.mock('./kill-watchdog.ts', () => ({ startKillWatchdog: () => {} }));

/** A main window whose page can be lost, in a shell in memory. Dialogs wait for their answer. */
async function setUp() {
  const shell = new FakeShell();
  await shell.app.start();
  const state = createBootstrapState();
  const seen = { dialogs: [] as string[], done: [] as string[], lost: [] as string[] };
  const answers: PromiseWithResolvers<number>[] = [];
  const restarts = new Restarts({
    dialogs: {
      showMessage({ title, signal }) {
        seen.dialogs.push(title);
        const answer = Promise.withResolvers<number>();
        answers.push(answer);
        // Withdrawing an offer aborts its signal. Answering 0, the cancel button, lets the waiting
        // offer finish; otherwise its promise would stay pending.
        signal?.addEventListener('abort', () => answer.resolve(0));
        return answer.promise;
      },
    },
    mainWindow: () => state.mainWindow,
    hasTray: () => false,
    openWindow: () => seen.done.push('opened'),
    relaunch: () => seen.done.push('relaunched'),
    quitApp: () => seen.done.push('quit'),
    exit: () => {},
  });
  const quit = new QuitController({
    state,
    pipeline: new ShutdownPipeline(),
    app: shell.app,
    windows: shell.windows,
    ...NOTHING_TO_LOSE,
  });
  const mainWindow = new MainWindow({
    state,
    shell,
    quit,
    restarts,
    windowState: new WindowStateService('/nowhere'),
    bridge: '/bridge.js',
    zoomFactor: async () => 1,
    shippedBuild: false,
    returnsByItself: true,
    windowInfo: { trafficLight: { present: false, side: null, offset: 0 }, buildEnvironment: 'dev' },
    isTrustedNavigation: () => true,
    openExternal: async () => {},
    onCreated() {},
    onPageLost: ({ message }) => seen.lost.push(message),
  });
  const window = await mainWindow.create();
  // The first load has to be over before the counter below is attached, so that a count of 1 means
  // one reload.
  await vi.waitFor(() => expect(window.contents.isLoadingMainFrame()).toBe(false));
  let loads = 0;
  window.contents.onLoaded(() => {
    loads += 1;
  });
  return {
    shell,
    state,
    restarts,
    mainWindow,
    window,
    // A function, because a plain number would be copied here as 0. The arrays of seen are shared
    // by reference and show later entries by themselves.
    loads: () => loads,
    answer: (button: number) => answers.shift()?.resolve(button),
    ...seen,
  };
}

test('the workspace is built anew once it was agreed to, and that counts as no loss', async () => {
  const { restarts, answer, dialogs, done, lost, loads } = await setUp();
  // Not awaited, since it ends only with the answer. The dialog is already open when the call
  // returns its promise, so the next two requests find one pending and return without a second
  // dialog.
  const asked = restarts.requestWorkspaceRestart();
  await restarts.requestWorkspaceRestart();
  await restarts.offerWorkspaceRestart();
  expect(dialogs).toEqual(['Restart workspace']);
  answer(1);
  await asked;
  await vi.waitFor(() => expect(loads()).toBe(1));
  expect([done, lost]).toEqual([['opened'], []]);
});

test('who starts the app again while its window is on the way has one window', async () => {
  const { mainWindow, window, shell } = await setUp();
  expect(await mainWindow.create()).toBe(window);
  expect(shell.windows.all()).toHaveLength(1);
});

test('a page that answers again withdraws the offer to restart it', async () => {
  const { restarts, loads, done } = await setUp();
  const offered = restarts.offerWorkspaceRestart();
  // The offer stores its controller before its first await, so there is something to abort right
  // away.
  restarts.withdrawOffer();
  await offered;
  expect([loads(), done]).toEqual([0, []]);
});

test('a parked app opens its window without a question', async () => {
  const { restarts, window, dialogs, done } = await setUp();
  window.destroy();
  await restarts.requestWorkspaceRestart();
  expect([dialogs, done]).toEqual([[], ['opened']]);
});

test.each([
  ['Cancel', 0, []],
  ['Force restart', 1, ['relaunched', 'quit']],
])('a forced restart: %s', async (_button, index, expected) => {
  const { restarts, answer, dialogs, done } = await setUp();
  // With Cancel, index 0, nothing is noted; with index 1 the relaunch is arranged before the app
  // quits. The second request returns early in both cases, hence one title.
  const asked = restarts.requestRestart();
  await restarts.requestRestart();
  answer(index);
  await asked;
  expect([dialogs, done]).toEqual([['Force restart'], expected]);
});

test('a page that crashes is lost; a window that has gone comes back for whoever needs it', async () => {
  const { mainWindow, state, shell, window, lost } = await setUp();
  // Crashed directly and not through Restarts, so the page was never marked as ended on request
  // and its end is reported.
  window.contents.forceCrash();
  await vi.waitFor(() => expect(lost).toEqual(['Workspace renderer stopped: crashed']));
  window.destroy();
  expect(state.mainWindow).toBeNull();
  await mainWindow.revealAndSend('window:openSettings');
  const next = shell.windows.all()[0];
  await vi.waitFor(() =>
    expect(next?.contents.received.map(({ channel }) => channel)).toContain('window:openSettings'),
  );
  expect(next?.isVisible()).toBe(true);
});

test('a window that comes back by itself leaves the keyboard where it is', async () => {
  const { mainWindow, window } = await setUp();
  await mainWindow.reveal({ focus: false });
  expect([window.isVisible(), window.isFocused()]).toEqual([true, false]);
  await mainWindow.reveal();
  expect(window.isFocused()).toBe(true);
});
