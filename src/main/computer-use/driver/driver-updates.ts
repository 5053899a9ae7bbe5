import { stripVTControlCharacters } from 'node:util';
import { errorText } from '../../../lib/error-text.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import type { CuaDriverInstallation, CuaUpdateCheck, CuaUpdateProgress } from '../../../lib/types/computer-use.ts';
import { compareVersions } from '../../../lib/version-compare.ts';
import type { Log } from '../../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { runProgram } from '../../base/run-program.ts';
import { DRIVER_ENVIRONMENT, firstJsonObject, runDriver } from './driver-program.ts';

const UPDATE_CHECK_TIMEOUT_MS = 30_000;
const UPDATE_APPLY_TIMEOUT_MS = 15 * 60_000;
const UPDATE_PROGRESS_INTERVAL_MS = 250;
const UPDATE_OUTPUT_TAIL_LINES = 6;
const MAX_MILESTONE_LENGTH = 200;
/** A download's scale alone may be some megabytes. */
const MAX_UPDATER_OUTPUT_BYTES = 64 * 1_048_576;
const ENDED_BY_SIGNAL =
  "Cua's installer was stopped before it had finished, and the installed version did not change. Try again, or update it by hand.";

type Publish = (progress: CuaUpdateProgress) => void;

interface UpdaterOutcome {
  started: boolean;
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  timedOut: boolean;
  /** The last of what it reported. */
  tail: string[];
}

/** How long the new version may take to show, after an installer that was cut off and after one that ended. */
export interface UpdatePace {
  verifyMs: number;
  quickMs: number;
  stepMs: number;
}

interface UpdateOptions {
  selected: () => Promise<CuaDriverInstallation | undefined>;
  log: Log;
  pace?: UpdatePace | undefined;
}

/** The driver's makers are asked by the driver itself. */
export async function readUpdateCheck(binary: string, skipCache: boolean): Promise<CuaUpdateCheck> {
  const args = ['check-update', '--json', ...(skipCache ? ['--no-cache'] : [])];
  const { code, text, error } = await runDriver(binary, args, UPDATE_CHECK_TIMEOUT_MS);
  if (code !== 0 && text.trim() === '')
    throw new Error(`Cua Driver could not check for updates${error ? `: ${error}` : '.'}`);
  const answer = firstJsonObject(text);
  if (!answer) throw new Error('Cua Driver did not return a readable release check.');
  const failure = textOf(answer, 'error')?.trim();
  if (failure) throw new Error(`Cua Driver could not check for updates: ${failure}`);
  const [currentVersion, latestVersion] = [textOf(answer, 'current_version'), textOf(answer, 'latest_version')];
  if (!currentVersion || !latestVersion)
    throw new Error('Cua Driver did not report the released versions it compared.');
  const available = answer['update_available'];
  const optional = {
    channel: textOf(answer, 'selected_channel', 'current_channel'),
    checkedAt: textOf(answer, 'checked_at'),
    releaseNotesUrl: textOf(answer, 'release_notes_url'),
    installCommand: textOf(answer, 'install_command'),
  };
  return {
    currentVersion,
    latestVersion,
    updateAvailable: typeof available === 'boolean' ? available : compareVersions(latestVersion, currentVersion) > 0,
    cached: answer['cache_hit'] === true,
    ...optional,
  };
}

/** Replaces the selected installation by the driver's own updater, which checks signatures and rolls back. */
export class DriverUpdater {
  readonly #options: UpdateOptions;
  readonly #pace: UpdatePace;

  constructor(options: UpdateOptions) {
    this.#options = options;
    this.#pace = options.pace ?? { verifyMs: 120_000, quickMs: 5_000, stepMs: 1_000 };
  }

  /** Answers the new installation, or undefined when the version stayed what it was. */
  async runUpdate(publish: Publish): Promise<CuaDriverInstallation | undefined> {
    const installation = await this.#options.selected();
    if (!installation) throw new Error('Install Cua Driver before updating it');
    publish({ state: 'updating', detail: "Starting Cua's installer" });
    const { started, exitCode, signal, timedOut, tail } = await runCuaUpdater(installation.realPath, publish);
    if (!started) throw new Error(tail.join(' ').trim() || 'Cua Driver could not start its own updater.');
    // It stops the driver in the middle of the exchange, and with it the updater that is being waited for.
    const isCutOff = timedOut || signal !== null;
    const changed = await this.#waitForVersionChange(
      installation.version,
      isCutOff ? this.#pace.verifyMs : this.#pace.quickMs,
    );
    if (changed || exitCode === 0) return changed;
    const reason = timedOut
      ? "Cua's installer did not finish in time and the installed version did not change."
      : signal !== null
        ? ENDED_BY_SIGNAL
        : "Cua's installer failed and the installed version did not change.";
    this.#options.log.dev('Cua update failed:', { exitCode, signal, tail });
    throw new Error([reason, ...tail].join('\n'));
  }

  async #waitForVersionChange(
    previous: string | undefined,
    budgetMs: number,
  ): Promise<CuaDriverInstallation | undefined> {
    const end = Date.now() + budgetMs;
    for (;;) {
      const now = await this.#options.selected();
      if (now?.version !== undefined && now.version !== previous) return now;
      if (Date.now() >= end) return undefined;
      await new Promise((resolve) => setTimeout(resolve, this.#pace.stepMs));
    }
  }
}

async function runCuaUpdater(binary: string, publish: Publish): Promise<UpdaterOutcome> {
  const tail: string[] = [];
  const env = { ...(await buildProcessEnvironmentAsync()), ...DRIVER_ENVIRONMENT };
  let unfinished = '';
  let published = { at: 0, detail: '' };
  const hear = (chunk: Buffer): void => {
    const lines = (unfinished + chunk.toString('utf8')).split(/[\r\n]/);
    unfinished = lines.pop()?.slice(-MAX_MILESTONE_LENGTH) ?? '';
    for (const detail of lines.flatMap((line) => installerMilestone(line) ?? [])) {
      if (tail.at(-1) !== detail) tail.push(detail);
      if (tail.length > UPDATE_OUTPUT_TAIL_LINES) tail.shift();
      if (Date.now() - published.at < UPDATE_PROGRESS_INTERVAL_MS || published.detail === detail) continue;
      published = { at: Date.now(), detail };
      publish({ state: 'updating', detail });
    }
  };
  const { end, code, signal, error } = await runProgram(binary, ['update', '--apply'], {
    env,
    timeoutMs: UPDATE_APPLY_TIMEOUT_MS,
    maxBytes: MAX_UPDATER_OUTPUT_BYTES,
    onOutput: hear,
  });
  if (end === 'failed')
    return { started: false, exitCode: null, signal: null, timedOut: false, tail: error ? [errorText(error)] : [] };
  return { started: true, exitCode: code, signal, timedOut: end === 'timeout', tail };
}

/** Undefined for an empty line and for a download's scale. */
function installerMilestone(line: string): string | undefined {
  const text = stripVTControlCharacters(line).trim();
  if (!/[A-Za-z]{2}/.test(text) || /^[\s\d.%#=>|[\]-]*\d%/.test(text)) return undefined;
  return text.slice(0, MAX_MILESTONE_LENGTH);
}
