/*
 * Shows dialogs by starting zenity or kdialog and reading the exit code and the printed text. The
 * search along PATH picks the program and binds its path and environment into a run function, so
 * each class only turns options into arguments and the answer back into paths, null or a button
 * index. Both classes share the rule for which button accepts and which cancels. A cancelled
 * dialog arrives as an ordinary answer with a code other than 0; a rejection means that the
 * program could not do its work.
 */
import { execFile } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import {
  DialogUnavailableError,
  type FileFilter,
  globsOf,
  inAnyCase,
  type MessageBoxOptions,
  type OpenDialogOptions,
  type SaveDialogOptions,
} from './dialogs.ts';

/** A program that shows one dialog and prints the answer. */
interface DialogProgram {
  open(options: OpenDialogOptions, parent: number | undefined): Promise<readonly string[] | null>;
  save(options: SaveDialogOptions, parent: number | undefined): Promise<string | null>;
  message(options: MessageBoxOptions, parent: number | undefined): Promise<number>;
}

/**
 * Zenity wins when both are there, and the first executable in the order of PATH is taken. Empty
 * entries are dropped, because joined with a name they would give a path relative to the working
 * directory. Without a PATH there are no folders, and the search ends in the error.
 */
export function findDialogProgram(env: NodeJS.ProcessEnv): DialogProgram {
  const folders = env.PATH?.split(delimiter).filter(Boolean) ?? [];
  const find = (name: string): string | undefined => folders.map((folder) => join(folder, name)).find(isExecutable);
  const zenity = find('zenity');
  if (zenity) return new Zenity((args, signal) => run(zenity, args, env, signal));
  const kdialog = find('kdialog');
  if (kdialog) return new KDialog((args, signal) => run(kdialog, args, env, signal));
  throw new DialogUnavailableError('A dialog cannot be shown, because neither zenity nor kdialog is installed.');
}

/** A name may hold a line break. */
const IN_NO_PATH = '//';

/**
 * Resolves also for a dialog that was cancelled or aborted, so callers must look at the code
 * before they use the output.
 */
type Run = (args: readonly string[], signal?: AbortSignal) => Promise<Answer>;

interface Answer {
  readonly code: number;
  readonly output: string;
}

class Zenity implements DialogProgram {
  readonly #run: Run;

  constructor(runProgram: Run) {
    this.#run = runProgram;
  }

  async open(
    // By itself it begins with recent files, of which there may be none.
    { title, choose, multiple, defaultPath = homedir(), filters }: OpenDialogOptions,
    parent: number | undefined,
  ): Promise<readonly string[] | null> {
    // The slash at the end of the file name makes the chooser begin inside the folder instead of
    // selecting it in its parent.
    const { code, output } = await this.#run([
      '--file-selection',
      `--title=${title}`,
      ...(choose === 'folder' ? ['--directory'] : filterArguments(filters, inAnyCase)),
      ...(multiple ? ['--multiple', `--separator=${IN_NO_PATH}`] : []),
      `--filename=${join(defaultPath, '/')}`,
      ...attach(parent),
    ]);
    if (code !== 0) return null;
    // The paths "/a" and "/b" are printed as "/a///b", which splits at the first two slashes into
    // "/a" and "/b".
    return multiple ? output.split(IN_NO_PATH) : [output];
  }

  async save(
    { title, defaultPath = '', filters }: SaveDialogOptions,
    parent: number | undefined,
  ): Promise<string | null> {
    const { code, output } = await this.#run([
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      `--title=${title}`,
      `--filename=${belowHome(defaultPath)}`,
      ...filterArguments(filters),
      ...attach(parent),
    ]);
    return code === 0 ? output : null;
  }

  /**
   * For the buttons Save, Discard and Cancel without further options, Save (0) becomes the OK
   * button, Cancel (2) the cancel button, and Discard (1) an extra button that is recognised by
   * its printed label.
   */
  async message(options: MessageBoxOptions, parent: number | undefined): Promise<number> {
    const { type = 'info', title, defaultId = 0, signal } = options;
    const { buttons, cancel, accept } = buttonsOf(options);
    // A single underscore would mark a shortcut key. The printed answer is compared with this
    // doubled form, the one the program was given.
    const label = (index: number): string => (buttons[index] ?? '').replaceAll('_', '__');
    const others = buttons.map((_, index) => index).filter((index) => index !== accept && index !== cancel);
    // A question box has two buttons of its own, so a single button gets a plain box, and a
    // question is then shown as information.
    const shape =
      buttons.length === 1
        ? [`--${type === 'question' ? 'info' : type}`, `--ok-label=${label(0)}`]
        : [
            '--question',
            `--icon-name=dialog-${type === 'info' ? 'information' : type}`,
            // Whoever is typing when the box appears presses the button that has the focus.
            ...(defaultId === cancel ? ['--default-cancel'] : []),
            `--ok-label=${label(accept)}`,
            `--cancel-label=${label(cancel)}`,
            ...others.map((index) => `--extra-button=${label(index)}`),
          ];
    const { code, output } = await this.#run(
      [...shape, `--title=${title}`, `--text=${textOf(options)}`, '--no-markup', '--width=420', ...attach(parent)],
      signal,
    );
    // Every other code needs the output to tell an extra button from a cancelled box. Of two extra
    // buttons with the same label, the first is answered.
    if (code === 0) return accept;
    // An extra button also ends with "cancelled", but prints its label.
    return others.find((index) => label(index) === output) ?? cancel;
  }
}

class KDialog implements DialogProgram {
  readonly #run: Run;

  constructor(runProgram: Run) {
    this.#run = runProgram;
  }

  async open(
    { title, choose, multiple, defaultPath = homedir(), filters }: OpenDialogOptions,
    parent: number | undefined,
  ): Promise<readonly string[] | null> {
    const shape =
      choose === 'folder'
        ? ['--getexistingdirectory', defaultPath]
        : ['--getopenfilename', defaultPath, ...patternsOf(filters)];
    const { code, output } = await this.#run([
      `--title=${title}`,
      ...(multiple ? ['--multiple', '--separate-output'] : []),
      ...attach(parent),
      ...shape,
    ]);
    // The code comes first: the output of a cancelled dialog is no path. With several files, each
    // stands on its own line.
    if (code !== 0) return null;
    return multiple ? output.split('\n') : [output];
  }

  async save(
    { title, defaultPath = '', filters }: SaveDialogOptions,
    parent: number | undefined,
  ): Promise<string | null> {
    const { code, output } = await this.#run([
      `--title=${title}`,
      ...attach(parent),
      '--getsavefilename',
      belowHome(defaultPath),
      ...patternsOf(filters),
    ]);
    return code === 0 ? output : null;
  }

  async message(options: MessageBoxOptions, parent: number | undefined): Promise<number> {
    const { type = 'info', title, signal } = options;
    const { buttons, cancel } = buttonsOf(options);
    const common = [`--title=${title}`, ...attach(parent)];
    const text = escapeMarkup(textOf(options));
    // The only button is the answer however the box was closed, so the code is not read. A program
    // that can't run still rejects.
    if (buttons.length === 1) {
      await this.#run(
        [...common, type === 'error' ? '--error' : type === 'warning' ? '--sorry' : '--msgbox', text],
        signal,
      );
      return 0;
    }
    // Its message boxes know at most three buttons; a list knows any number.
    const { code, output } = await this.#run(
      [...common, '--menu', text, ...buttons.flatMap((button, index) => [String(index), button])],
      signal,
    );
    // The list prints the tag of the chosen row, which is the index passed with it: the third
    // button gives "2" and so 2.
    return code === 0 ? Number(output) : cancel;
  }
}

/**
 * An empty list counts as none and becomes a single OK. Of three buttons the last cancels, and the
 * default 0 accepts. When the default is 2, the cancelling one, the first other button, 0, accepts
 * instead. With one button there is no other, and the -1 of the search is raised to 0.
 */
function buttonsOf({ buttons, defaultId = 0, cancelId }: MessageBoxOptions): {
  buttons: readonly string[];
  cancel: number;
  accept: number;
} {
  const labels = buttons?.length ? buttons : ['OK'];
  const cancel = cancelId ?? labels.length - 1;
  const accept = defaultId === cancel ? labels.findIndex((_, index) => index !== cancel) : defaultId;
  return { buttons: labels, cancel, accept: Math.max(accept, 0) };
}

const textOf = ({ message, detail }: MessageBoxOptions): string => (detail ? `${message}\n\n${detail}` : message);
/**
 * Ampersands go first, or those of the later replacements would be escaped again. Line breaks go
 * last, so that the brackets of their tags stay as they are.
 */
const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>');
const attach = (parent: number | undefined): string[] => (parent === undefined ? [] : [`--attach=${parent}`]);
/** A mere name would be offered in the folder that the app was started from. */
const belowHome = (path: string): string => (path === '' ? join(homedir(), '/') : resolve(homedir(), path));

/**
 * Gives one argument for each filter. A filter "Images" for png becomes "Images | *.png", or
 * "Images | *.[pP][nN][gG]" when the form for any case is passed.
 */
const filterArguments = (filters: readonly FileFilter[] = [], form = (glob: string): string => glob): string[] =>
  filters.map((filter) => `--file-filter=${filter.name} | ${globsOf(filter).map(form).join(' ')}`);
/**
 * All filters share one argument, a line for each, such as "Images (*.png *.jpg)". Without filters
 * the argument is left out altogether.
 */
const patternsOf = (filters: readonly FileFilter[] = []): string[] =>
  filters.length ? [filters.map((filter) => `${filter.name} (${globsOf(filter).join(' ')})`).join('\n')] : [];

function isExecutable(path: string): boolean {
  try {
    // Throws for a missing file as well as for one that may not be executed; both send the search
    // on to the next folder.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function run(program: string, args: readonly string[], env: NodeJS.ProcessEnv, signal?: AbortSignal): Promise<Answer> {
  // Within this function, resolve settles the promise and is not the path function imported above.
  return new Promise((resolve, reject) => {
    execFile(program, args, { env, signal }, (error, stdout, stderr) => {
      // How a cancelled dialog ends can be set to almost any number. These two mean that the program can't run.
      const hasRun = typeof error?.code === 'number' && error.code !== 126 && error.code !== 127;
      // A program that can't be started has a text such as ENOENT as its code, not a number. So
      // does an aborted one, which is why the signal is asked too: an abort must count as
      // cancelled, not as a failure.
      if (error && !hasRun && !signal?.aborted) {
        reject(new DialogUnavailableError(`A dialog cannot be shown: ${stderr.trim() || error.message}`));
        return;
      }
      // An aborted dialog gets code 1, which callers read as cancelled. Only one line break is
      // taken off, since a file name may itself end with one.
      resolve({ code: signal?.aborted ? 1 : Number(error?.code ?? 0), output: stdout.replace(/\n$/, '') });
    });
  });
}
