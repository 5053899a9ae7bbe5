/*
 * Runs the recovery against a context that presses buttons from a list and notes each effect in
 * `done`, in order, and each dialog in `shown`. The real descriptions of problems are used unless
 * a test brings its own, so the expected texts depend on them too. When the list is used up,
 * 'Quit' is pressed, which keeps a recovery that asks again from running on without end.
 */
import { expect, test, vi } from 'vitest';
import { DialogUnavailableError, type MessageBoxOptions } from '../../../shell/dialogs.ts';
import { BrowserMissingError } from '../../../shell/index.ts';
import type { FatalProblem, Repair } from './fatal-problem.ts';
import { type FatalStartupContext, handleFatalStartup, type RecoveryUpdaterStatus } from './fatal-recovery.ts';

/**
 * Hoisted because the mock below is moved above the imports and needs this object by then.
 */
const disk = vi.hoisted(() => ({ hasRoom: true }));
// An error without a code counts as a full disk when there is no room, so the real disk must not
// decide how 'No luck' is described.
vi.mock('../../base/disk-space.ts', () => ({ hasRoom: () => disk.hasRoom }));

/** Presses the named buttons, one dialog after the other. */
function setUp(presses: (string | Error)[], status?: RecoveryUpdaterStatus) {
  const shown: { buttons: readonly string[]; detail: string }[] = [];
  const done: string[] = [];
  const note = (what: string) => async (): Promise<void> => {
    done.push(what);
  };
  const context: FatalStartupContext = {
    state: { startupRecovery: false, quitCleanupStarted: false },
    dialogs: {
      async showMessage({ buttons = [], detail = '', cancelId = -1 }: MessageBoxOptions) {
        // Noted before the press is read, so a dialog that fails to show is counted too.
        shown.push({ buttons, detail });
        const press = presses.shift() ?? 'Quit';
        if (press instanceof Error) throw press;
        if (press === 'Escape') return cancelId;
        // A label that the dialog does not offer gives -1, which is no button.
        return buttons.indexOf(press);
      },
    },
    open: async (url) => {
      // Cuts everything up to the last slash, which leaves 'opened download' for the download
      // page.
      done.push(url.replace(/.*\//, 'opened '));
    },
    relaunch: () => {
      done.push('relaunched');
    },
    notify: async (title, body) => {
      done.push(`${title} ${body}`);
    },
    quit: (failed) => {
      done.push(failed ? 'failed' : 'quit');
    },
    startUpdater: async () => {
      // Without a status the updater fails to start, which the dialog shows as 'unavailable'.
      if (!status) throw new Error('Updates are not to be had');
      return {
        status: () => status,
        checkForUpdates: note('checked'),
        downloadUpdate: note('downloaded'),
        quitAndInstall: async () => {
          done.push('installed');
        },
      };
    },
  };
  return { context, shown, done };
}

test('offers the download page, a restart and the end while updates are not to be had', async () => {
  // Opening the page does not end the recovery: the same dialog comes again, and 'Restart' answers
  // the second one.
  const { context, shown, done } = setUp(['Open download page', 'Restart']);
  await handleFatalStartup(new Error('No luck'), context);
  expect(shown).toEqual(
    Array(2).fill({
      buttons: ['Open download page', 'Restart', 'Quit'],
      detail: 'No luck\n\nUpdate status: unavailable',
    }),
  );
  expect(done).toEqual(['opened download', 'relaunched', 'quit']);
});

// The state alone picks the first button. The version and the error text are given in each row, so
// the detail shows both every time.
test.each([
  ['downloaded', 'Install update', 'installed'],
  ['available', 'Download update', 'downloaded'],
  ['error', 'Check for updates', 'checked'],
] as const)('an update that is %s: %s', async (state, button, outcome) => {
  const { context, shown, done } = setUp([button], {
    state,
    canAutoUpdate: true,
    availableVersion: '2.0.0',
    errorMessage: 'Offline',
  });
  await handleFatalStartup(new Error('No luck'), context);
  expect(shown[0]).toEqual({
    buttons: [button, 'Open download page', 'Restart', 'Quit'],
    detail: `No luck\n\nUpdate status: ${state} (2.0.0)\nOffline`,
  });
  expect(done).toEqual([outcome, 'quit']);
});

test('the terminal says what is wrong before it shows where in the code', async () => {
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  try {
    await handleFatalStartup(new Error('No luck'), setUp(['Quit']).context);
    const text = write.mock.calls.map(([line]) => line).join('');
    // The `s` flag lets `.*` run across lines, from the message over the error to the first line
    // of its stack.
    expect(text).toMatch(/^\nThe workspace could not open\..*\nNo luck\n\n\[error\] .*\n +at /s);
  } finally {
    // Otherwise the output of later tests would vanish as well.
    write.mockRestore();
  }
});

// Neither an update button, nor the download page, nor a line on the update status may appear.
test('a missing browser is no matter of updates', async () => {
  const { context, shown } = setUp(['Restart']);
  await handleFatalStartup(new BrowserMissingError('Install Chromium'), context);
  expect(shown).toEqual([{ buttons: ['Restart', 'Quit'], detail: 'Install Chromium' }]);
});

test('a browser that ends on a full disk names the disk', async () => {
  const { context, shown } = setUp(['Quit']);
  // The error has no code, so the lack of room alone decides. The object is shared by all tests
  // here and is set back after the call.
  disk.hasRoom = false;
  await handleFatalStartup(new Error('The browser was ended by SIGKILL.'), context);
  disk.hasRoom = true;
  expect(shown[0]?.detail).toMatch(/^Free some space/);
});

test.each(['Reopen window', 'Escape'])(
  'a repair by %s ends the recovery, and the next failure is told again',
  async (press) => {
    const problem: FatalProblem = {
      message: 'Stopped',
      detail: 'Reopen it',
      repair: { label: 'Reopen window', harmless: true, run: async () => 'continue' },
    };
    const { context, shown, done } = setUp([press, new DialogUnavailableError('No display')]);
    // Two failures at the same time share one dialog and one press; the second entry of the list
    // is left for the call after them.
    await Promise.all([1, 2].map(() => handleFatalStartup(new Error('crashed'), context, problem)));
    expect(context.state.startupRecovery).toBe(false);
    await handleFatalStartup(new Error('crashed'), context, problem);
    // Two dialogs for three failures. In the last one no dialog can be shown, yet nothing quits,
    // as a harmless repair needs no consent.
    expect([shown.length, done, context.state.startupRecovery]).toEqual([2, [], false]);
  },
);

test('of two repairs the chosen one is done', async () => {
  const { context, shown, done } = setUp(['Keep']);
  const repairBy = (label: string): Repair => ({
    label,
    async run() {
      done.push(label);
      return 'restart';
    },
  });
  const ways = { repair: repairBy('Restore'), otherRepair: repairBy('Keep') };
  await handleFatalStartup(new Error('No luck'), context, { message: '', detail: '', noUpdateHelps: true, ...ways });
  // The repair notes its label first, and its 'restart' then leads to a relaunch followed by the
  // quit.
  expect([shown[0]?.buttons, done]).toEqual([
    ['Restore', 'Keep', 'Restart', 'Quit'],
    ['Keep', 'relaunched', 'quit'],
  ]);
});

// This problem has no repair to fall back on, so its message and detail go out as a notification.
test('where no dialog can be shown the desktop says why, and the app ends as failed', async () => {
  const { context, done } = setUp([new DialogUnavailableError('No display')]);
  await handleFatalStartup(new BrowserMissingError('Install Chromium'), context);
  expect(done).toEqual(['Reroruv could not open its window. Install Chromium', 'failed']);
});
