import { setTimeout as wait } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import { type Log, Logger } from './logger.ts';
import type { Environment } from './node-versions.ts';
import { buildProcessEnvironment, distinctPaths } from './process-environment.ts';
import {
  findWindowsGitRuntime,
  invalidateWindowsGitDiscovery,
  selectedWindowsGitRuntime,
  windowsGitBins,
  type WindowsGitRuntime,
  windowsPathValue,
} from './windows-git.ts';

const INTERACTIVE_WAIT_MS = 750;
const FAILURE_LIFETIME_MS = 60_000;

interface WindowsGitOptions {
  platform: NodeJS.Platform;
  /** The app's own environment, which all that it starts inherits. */
  ownEnvironment: NodeJS.ProcessEnv;
  find: (env: Environment) => Promise<WindowsGitRuntime | undefined>;
  install: (env: Environment) => Promise<WindowsGitRuntime>;
  log: Log;
}

/** Sees to it that Windows has Git, its bash and its ssh: an installed one, else a private copy. Elsewhere it does nothing. */
export class WindowsGitPreparation {
  readonly #options: WindowsGitOptions;
  #attempt: Promise<WindowsGitRuntime> | undefined;
  #failure: { error: Error; until: number } | undefined;

  constructor(options: WindowsGitOptions) {
    this.#options = options;
  }

  /** For work that can't go on without it; may wait for a download. */
  async ensureWindowsGitRuntime(env?: Environment): Promise<WindowsGitRuntime | undefined> {
    if (this.#options.platform !== 'win32') return undefined;
    this.#attempt ??= this.#findOrInstall(env ?? buildProcessEnvironment()).finally(() => (this.#attempt = undefined));
    return this.#attempt;
  }

  startWindowsGitPreparation(env?: Environment): void {
    if (this.#attempt) return;
    this.ensureWindowsGitRuntime(env).catch((error: unknown) =>
      this.#options.log.error('Windows Git background preparation failed', error),
    );
  }

  /** For a launch that somebody waits for: takes what is found at once, and leaves a download to the background. */
  async prepareWindowsGitRuntime(env: Environment): Promise<WindowsGitRuntime | undefined> {
    const { platform, find, log } = this.#options;
    if (platform !== 'win32') return undefined;
    this.startWindowsGitPreparation(env);
    try {
      return (
        selectedWindowsGitRuntime() ??
        (await Promise.race([find(env), wait(INTERACTIVE_WAIT_MS, undefined, { ref: false })]))
      );
    } catch (error) {
      log.info('Windows Git setup unavailable; continuing with native shells', error);
      return undefined;
    }
  }

  async #findOrInstall(env: Environment): Promise<WindowsGitRuntime> {
    const { ownEnvironment, find } = this.#options;
    const runtime = (await find(env)) ?? (await this.#install(env));
    const folders = [...windowsGitBins(runtime.root), ...windowsPathValue(ownEnvironment).split(';')];
    ownEnvironment['PATH'] = distinctPaths(folders.filter(Boolean), 'win32').join(';');
    ownEnvironment['CLAUDE_CODE_GIT_BASH_PATH'] = runtime.bash;
    return runtime;
  }

  async #install(env: Environment): Promise<WindowsGitRuntime> {
    if (this.#failure && Date.now() < this.#failure.until) throw this.#failure.error;
    try {
      const runtime = await this.#options.install(env);
      invalidateWindowsGitDiscovery();
      await this.#options.find(env);
      return runtime;
    } catch (cause) {
      const error = new Error(
        `Windows developer tools could not be prepared. Check your internet connection and retry. ${errorText(cause)}`,
        { cause },
      );
      this.#failure = { error, until: Date.now() + FAILURE_LIFETIME_MS };
      throw error;
    }
  }
}

/** One for the process, like the environment that it changes. */
export const windowsGit = new WindowsGitPreparation({
  platform: process.platform,
  ownEnvironment: process.env,
  find: findWindowsGitRuntime,
  install: async (env) => (await import('./portable-git.ts')).installPortableGit(env),
  log: Logger,
});
