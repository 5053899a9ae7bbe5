import { execFile, spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, isAbsolute } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { succeeds } from '../lib/async/succeeds.ts';
import { errorCode } from '../lib/error-code.ts';
import type { SessionBus } from './session-bus.ts';

const run = promisify(execFile);
/** An opener that belongs to no desktop waits until the opened program has ended. */
const PATIENCE = 10_000;

/** Programs of the desktop that show what the app does not show itself. Both fail with a sentence. */
export interface External {
  /** Opens an address, or a file or folder, with the program that the person chose for its kind. */
  open(target: string): Promise<void>;
  /** Shows a file or folder, selected, in the file manager. */
  showInFolder(path: string): Promise<void>;
}

interface ExternalOptions {
  readonly sessionBus?: SessionBus;
  readonly env?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
}

type Command = readonly [string, ...string[]];

/** Without the cache that desktops keep of their programs, `gio` knows none, where `xdg-open` still finds the browser. */
function openersOf(platform: NodeJS.Platform, target: string): readonly Command[] {
  if (platform === 'darwin') return [['open', target]];
  if (platform === 'win32') return [['rundll32', 'url.dll,FileProtocolHandler', target]];
  return [
    ['gio', 'open', target],
    ['xdg-open', target],
  ];
}

export function createExternal({
  sessionBus,
  env = process.env,
  platform = process.platform,
}: ExternalOptions = {}): External {
  async function open(target: string): Promise<void> {
    let failure: unknown;
    for (const [program, ...args] of openersOf(platform, target)) {
      try {
        await runOpener(program, args, env);
        return;
      } catch (error) {
        if (!isNotInstalled(error)) failure = error;
      }
    }
    if (isAbsolute(target) && !(await succeeds(access(target))))
      throw new Error(`${target} is not there any more. It was moved or deleted.`);
    if (failure) throw new Error(`No program on this computer opens ${target}.`, { cause: failure });
    throw new Error(`${target} can't be opened, because neither gio nor xdg-open is installed.`);
  }

  return {
    open,
    async showInFolder(path) {
      if (platform === 'darwin') {
        await run('open', ['-R', path], { env });
      } else if (platform === 'win32') {
        // It ends with 1 also when it has shown the file.
        await run('explorer', [`/select,${path}`], { env }).catch((error) => {
          if (isNotInstalled(error)) throw error;
        });
      } else if (!(await selectInFileManager(sessionBus, path))) {
        await open(dirname(path));
      }
    },
  };
}

/** The opened program gets the opener's output: on one that is closed behind it, its next warning would end it. */
function runOpener(program: string, args: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((resolve, reject) => {
    const opener = spawn(program, args, { env, stdio: 'ignore', detached: true });
    const isStillOpen = setTimeout(() => {
      opener.unref();
      resolve();
    }, PATIENCE);
    opener.on('error', reject);
    opener.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`${program} ended with code ${code}`))));
    opener.on('close', () => clearTimeout(isStillOpen));
  });
}

async function selectInFileManager(sessionBus: SessionBus | undefined, path: string): Promise<boolean> {
  const connection = await sessionBus?.connect();
  if (!connection) return false;
  const name = 'org.freedesktop.FileManager1';
  return await succeeds(
    connection.bus.invoke({
      destination: name,
      path: '/org/freedesktop/FileManager1',
      interface: name,
      member: 'ShowItems',
      signature: 'ass',
      body: [[pathToFileURL(path).href], ''],
    }),
  );
}

const isNotInstalled = (error: unknown): boolean => errorCode(error) === 'ENOENT';
