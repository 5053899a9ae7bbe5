import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);
/** An opener that belongs to no desktop waits until the opened program has ended. */
const PATIENCE = 10_000;

/** Programs of the desktop that show what the app does not show itself. */
export interface External {
  /** Opens an address, or a file or folder, with the program that the person chose for its kind. Fails with a sentence. */
  open(target: string): Promise<void>;
}

export interface ExternalOptions {
  readonly env?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
}

/** The first opener that is installed decides. */
export function openersOf(platform: NodeJS.Platform, target: string): readonly (readonly [string, ...string[]])[] {
  if (platform === 'darwin') return [['open', target]];
  if (platform === 'win32') return [['rundll32', 'url.dll,FileProtocolHandler', target]];
  return [['gio', 'open', target], ['xdg-open', target]];
}

export function createExternal({ env = process.env, platform = process.platform }: ExternalOptions = {}): External {
  return {
    async open(target) {
      for (const [program, ...args] of openersOf(platform, target)) {
        try {
          await run(program, args, { env, timeout: PATIENCE });
          return;
        } catch (error) {
          if (isStillOpen(error)) return;
          if (!isNotInstalled(error)) throw new Error(`No program on this computer opens ${target}.`, { cause: error });
        }
      }
      throw new Error(`${target} cannot be opened, because neither gio nor xdg-open is installed.`);
    },
  };
}

const isNotInstalled = (error: unknown): boolean => error instanceof Error && 'code' in error && error.code === 'ENOENT';
const isStillOpen = (error: unknown): boolean => error instanceof Error && 'killed' in error && error.killed === true;
