/*
 * Shows message boxes and file choosers as pages in windows of the program itself. Each request
 * passes through `#ask`, which opens a window, enters it in `#open` under its page contents and
 * waits for one promise. Meanwhile the page fetches its question, lists folders, fits its height
 * and answers over IPC, and the handlers find its dialog by the sender. An answer, a closed
 * window, an abort or a failure settles the promise, whichever comes first, and the window is
 * destroyed. `withFallback` turns to a second implementation where the first cannot show a dialog.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  DIALOG_CHANNELS,
  type DialogAnswer,
  type DialogQuestion,
  type FolderEntry,
  type FolderListing,
} from '../lib/windows/shell-dialog.ts';
import type { App } from './app.ts';
import {
  DialogUnavailableError,
  type Dialogs,
  type FileFilter,
  type MessageBoxOptions,
  type OpenDialogOptions,
  type SaveDialogOptions,
} from './dialogs.ts';
import type { Ipc } from './ipc.ts';
import type { PageContents } from './page-contents.ts';
import type { AppWindow, Windows } from './windows.ts';

const MESSAGE_SIZE = { width: 520, height: 220 };
const CHOOSER_SIZE = { width: 640, height: 520 };
const MAX_HEIGHT = 900;

interface PageDialogsOptions {
  readonly app: Pick<App, 'onBrowserLost'>;
  readonly windows: Windows;
  readonly ipc: Ipc;
  /** The folder of the built pages. */
  readonly pages: string;
  /** The built script that gives a dialog's page its line. */
  readonly bridge: string;
}

interface OpenDialog {
  readonly window: AppWindow;
  readonly question: DialogQuestion;
  readonly settle: (answer: DialogAnswer) => void;
  readonly fail: (error: Error) => void;
}

/** Dialogs in windows of the app's own, for desktops that offer none. */
export class PageDialogs implements Dialogs {
  readonly #options: PageDialogsOptions;
  readonly #open = new Map<PageContents, OpenDialog>();
  /** Why no window will ever show again, as when the display has gone. */
  #unavailable: DialogUnavailableError | undefined;

  constructor(options: PageDialogsOptions) {
    this.#options = options;
    const { app, ipc } = options;
    app.onBrowserLost(({ reason, recovered }) => {
      if (recovered) return;
      const error = (this.#unavailable = new DialogUnavailableError(`A dialog cannot be shown. ${reason}`));
      // Rejecting only schedules the `finally` in `#ask`, so the map keeps its entries while this
      // loop runs.
      for (const { fail } of this.#open.values()) fail(error);
    });
    ipc.handle(DIALOG_CHANNELS.question, ({ sender }) => this.#dialogOf(sender).question);
    ipc.handle(DIALOG_CHANNELS.list, async ({ sender }, path) => {
      // Looking up the dialog first refuses pages without one before the disk is read.
      const { question } = this.#dialogOf(sender);
      return await listFolder(String(path), question.kind === 'message' ? [] : question.extensions);
    });
    ipc.on(DIALOG_CHANNELS.fit, ({ sender }, height) => {
      if (typeof height !== 'number') return;
      // The page measures without zoom: a height of 300.2 at zoom 1.5 needs 450.3, so 451 pixels,
      // and nothing at the bottom is cut off.
      const pixels = Math.ceil(height * sender.getZoomFactor());
      this.#open.get(sender)?.window.setBounds({ height: Math.min(pixels, MAX_HEIGHT) });
    });
    // The cast checks nothing. `showMessage` and `pathsOf` look at the shape of what arrives.
    ipc.on(DIALOG_CHANNELS.answer, ({ sender }, answer) => this.#open.get(sender)?.settle(answer as DialogAnswer));
  }

  async showMessage({
    title,
    message,
    detail,
    buttons = ['OK'],
    defaultId = 0,
    cancelId = buttons.length - 1,
    signal,
  }: MessageBoxOptions): Promise<number> {
    const answer = await this.#ask(
      { kind: 'message', title, message, ...(detail && { detail }), buttons, defaultId, cancelId },
      MESSAGE_SIZE,
      signal,
    );
    // `in` tests the index: of two buttons, 0 and 1 pass, while 2, -1 and 0.5 become `cancelId`,
    // as does the null of a closed or aborted dialog.
    return typeof answer === 'number' && answer in buttons ? answer : cancelId;
  }

  async showOpen({
    title,
    choose,
    multiple = false,
    buttonLabel = 'Open',
    defaultPath,
    filters,
  }: OpenDialogOptions): Promise<readonly string[] | null> {
    return pathsOf(
      await this.#ask(
        {
          kind: choose,
          title,
          multiple,
          buttonLabel,
          folder: defaultPath ?? homedir(),
          name: '',
          extensions: endingsOf(filters),
        },
        CHOOSER_SIZE,
      ),
    );
  }

  /**
   * Asks again, by calling itself, until the user cancels, names a path where nothing is found, or
   * agrees to replace a file.
   */
  async showSave({
    title,
    buttonLabel = 'Save',
    defaultPath = '',
    filters,
  }: SaveDialogOptions): Promise<string | null> {
    // `/tmp/a.txt` starts in `/tmp` with the name `a.txt`; a bare `a.txt` keeps its name but
    // starts in the home folder.
    const answer = await this.#ask(
      {
        kind: 'save',
        title,
        multiple: false,
        buttonLabel,
        folder: isAbsolute(defaultPath) ? dirname(defaultPath) : homedir(),
        name: basename(defaultPath),
        extensions: endingsOf(filters),
      },
      CHOOSER_SIZE,
    );
    const path = pathsOf(answer)?.[0] ?? null;
    const entry = path === null ? undefined : await stat(path).catch(() => undefined);
    if (path === null || !entry) return path;
    const isFolder = entry.isDirectory();
    if (!isFolder && (await this.#mayReplace(path, title))) return path;
    // A chosen folder is taken as the place for the proposed name: `/tmp/out` with `a.txt` asks
    // again with `/tmp/out/a.txt`. After a refused replacement the same path is offered again.
    const next = isFolder ? join(path, basename(defaultPath)) : path;
    return await this.showSave({ title, buttonLabel, defaultPath: next, ...(filters && { filters }) });
  }

  /** The desktop's own choosers ask this by themselves. */
  async #mayReplace(path: string, title: string): Promise<boolean> {
    // `cancelId` has to be given, since `showMessage` would otherwise take the last button, here
    // the one that replaces.
    const answer = await this.showMessage({
      title,
      message: `Replace “${basename(path)}”?`,
      detail: `${dirname(path)} has a file of that name already. What is in it would be lost.`,
      buttons: ['Choose another name', 'Replace'],
      cancelId: 0,
    });
    return answer === 1;
  }

  async #ask(
    question: DialogQuestion,
    size: { width: number; height: number },
    signal?: AbortSignal,
  ): Promise<DialogAnswer> {
    // A signal that has already aborted raises no further event, so the listener below would miss
    // it.
    if (signal?.aborted) return null;
    if (this.#unavailable) throw this.#unavailable;
    const { windows, pages, bridge } = this.#options;
    const front = windows.focused() ?? windows.all()[0];
    const zoom = front?.contents.getZoomFactor() ?? 1;
    const space = front?.getBounds() ?? size;
    // At zoom 1.5 a message box wants 780 by 330. In front of a window 700 wide it gets a width of
    // 700, and it never falls below its usual 520.
    const window = windows.create({
      url: pathToFileURL(join(pages, 'dialog.html')).href,
      width: enlarged(size.width, zoom, space.width),
      height: enlarged(size.height, zoom, space.height),
      bridge,
      alwaysOnTop: true,
      skipTaskbar: true,
    });
    // Whoever needs large letters in the app needs them here.
    if (zoom !== 1) window.contents.setZoomFactor(zoom);
    const { promise, resolve: settle, reject: fail } = Promise.withResolvers<DialogAnswer>();
    // No `await` comes between creating the window and this entry, so the page's first message
    // finds its dialog.
    this.#open.set(window.contents, { window, question, settle, fail });
    const withdraw = (): void => settle(null);
    signal?.addEventListener('abort', withdraw);
    window.onClosed(withdraw);
    const unseen = (why: string): void => fail(new DialogUnavailableError(`A dialog cannot be shown. ${why}`));
    window.contents.onGone(() => unseen('Its window stopped working.'));
    // A stopped load counts as cancelling; any other failure rejects, which lets `withFallback`
    // ask elsewhere.
    window.contents.onLoadFailed(({ message, wasStopped }) => (wasStopped ? withdraw() : unseen(message)));
    try {
      // The `await` matters: returning the bare promise would run `finally` at once and destroy
      // the window before anyone could answer.
      return await promise;
    } finally {
      signal?.removeEventListener('abort', withdraw);
      this.#open.delete(window.contents);
      window.destroy();
    }
  }

  #dialogOf(page: PageContents): OpenDialog {
    const dialog = this.#open.get(page);
    if (!dialog) throw new Error('This page shows no dialog');
    return dialog;
  }
}

/** Asks `first`, and `second` where the first can show nothing. */
export function withFallback(first: Dialogs, second: Dialogs): Dialogs {
  const either = async <T>(ask: (dialogs: Dialogs) => Promise<T>): Promise<T> => {
    try {
      return await ask(first);
    } catch (error) {
      // Only this error leads to the second. A null from the first is the user's answer and must
      // not bring up another dialog.
      if (!(error instanceof DialogUnavailableError)) throw error;
      return await ask(second);
    }
  };
  return {
    showMessage: (options) => either((dialogs) => dialogs.showMessage(options)),
    showOpen: (options) => either((dialogs) => dialogs.showOpen(options)),
    showSave: (options) => either((dialogs) => dialogs.showSave(options)),
  };
}

/** Beyond its usual size a dialog grows only as far as the window in front of which it stands, which is on the screen. */
const enlarged = (usual: number, zoom: number, space: number): number =>
  Math.max(usual, Math.min(Math.round(usual * zoom), space));

async function listFolder(wanted: string, extensions: readonly string[]): Promise<FolderListing> {
  // `~` and `~/docs` lead to the home folder, but `~x/docs` stays as written. A relative path is
  // taken from the working directory.
  const path = resolve(wanted.replace(/^~(?=\/|$)/, homedir()));
  const found = await readdir(path, { withFileTypes: true }).catch(() => {
    throw new Error(`${path} is no folder that you may read.`);
  });
  const entries = await Promise.all(
    found.map(async (entry): Promise<FolderEntry> => {
      const at = join(path, entry.name);
      // The entry describes the link itself, so its target is looked up. A broken link counts as a
      // file and does not fail the whole listing.
      const folder = entry.isSymbolicLink()
        ? await stat(at).then(
            (target) => target.isDirectory(),
            () => false,
          )
        : entry.isDirectory();
      return { name: entry.name, path: at, folder };
    }),
  );
  // `Photo.PNG` is compared as `png`, so the wanted extensions must be lower case and without a
  // dot. An empty list lets everything through.
  const shown = entries.filter(
    ({ name, folder }) => folder || !extensions.length || extensions.includes(extname(name).slice(1).toLowerCase()),
  );
  // Folders come first, then names with numbers by value: `file2` before `file10`.
  shown.sort((a, b) => Number(b.folder) - Number(a.folder) || a.name.localeCompare(b.name, 'en', { numeric: true }));
  // The root is its own `dirname`, which ends the way upwards with null.
  return { path, parent: dirname(path) === path ? null : dirname(path), entries: shown };
}

/**
 * The filters are merged into one list, and a single `*` among them lifts the restriction
 * altogether.
 */
const endingsOf = (filters: readonly FileFilter[] = []): string[] => {
  const endings = filters.flatMap(({ extensions }) => extensions);
  return endings.includes('*') ? [] : endings;
};

/**
 * One relative path or an empty array makes the whole answer null, the same as cancelling.
 */
const pathsOf = (answer: DialogAnswer): readonly string[] | null =>
  Array.isArray(answer) && answer.length && answer.every((each) => typeof each === 'string' && isAbsolute(each))
    ? answer
    : null;
