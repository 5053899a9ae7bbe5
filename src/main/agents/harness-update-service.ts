/*
 * Compares installed agents with their newest release and prepares the terminal command that
 * updates them. A check starts from the detection row, asks Homebrew first if the path belongs to
 * one of its packages, then the published source, and stores the result in a map that getAll
 * reads. A handoff goes through the possible install routes in a fixed order and takes the first
 * that fits. Both paths treat catalog harnesses and ACP agents separately. Checks for one id and
 * whole passes are shared between callers, while release lookups wait in a single queue.
 */
import { isAbsolute, relative, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { HarnessUpdateStatus } from '../../lib/types/providers/harness-install.ts';
import type { AcpAgent, HarnessDetectionRow, TerminalHandoff } from '../../lib/types/harness.ts';
import { compareVersions, parseMajorVersion } from '../../lib/version-compare.ts';
import {
  prepareHarnessTerminalHandoff,
  prepareTerminalCommandHandoff,
  prepareWslTerminalHandoff,
} from '../drivers/harness-terminal.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import type { UpdateSource } from '../drivers/installation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { acpCommandName, acpUpdateCommandFor } from './acp-agent-rules.ts';
import { type Log, Logger } from '../base/logger.ts';
import { findHarness, listHarnesses } from './harness-catalog.ts';
import { requireHarnessId } from './harness-install-service.ts';
import { homebrewPackageFor, homebrewUpgradeArgs, HomebrewVersionReader } from './homebrew-packages.ts';
import { npmPackageOf } from './install-channels.ts';
import { npmPrefixOf } from './npm-prefix.ts';
import {
  ACP_UPDATE_SOURCES,
  extractHarnessVersion,
  fetchLatest,
  type FetchLatest,
  updateSourceOf,
} from './published-versions.ts';

/**
 * Half an hour, 1,800,000 ms, counted from the end of the last complete pass.
 */
const PASS_LIFETIME_MS = 30 * 60_000;
/** Lets the main loop keep up between the programs. */
const PAUSE_MS = 100;

export interface HarnessUpdateOptions {
  detection: { getAll(): HarnessDetectionRow[] };
  agents: {
    isAcpAgentId(id: string): boolean;
    findAcpAgent(id: string): Promise<AcpAgent | undefined>;
    ensureAcpAgentsLoaded(): Promise<void>;
    currentAcpAgents(): readonly AcpAgent[];
  };
  /** The folder the app's own code runs from. */
  appFolder: string;
  fetchLatest?: FetchLatest;
  homebrew?: Pick<HomebrewVersionReader, 'read'>;
  log?: Log;
}

/**
 * The checking methods return only this part; check adds the id and the time in one place.
 */
type Outcome = Omit<HarnessUpdateStatus, 'harnessId' | 'checkedAt'>;

/** Knows which agents are behind their newest release, and the command that changes that. A look that failed never counts as up to date. */
export class HarnessUpdateService {
  readonly #options: HarnessUpdateOptions;
  readonly #fetchLatest: FetchLatest;
  readonly #homebrew: Pick<HomebrewVersionReader, 'read'>;
  readonly #log: Log;
  /**
   * Held in memory and written by check alone, so after a restart every id is idle until it is
   * checked.
   */
  readonly #statuses = new Map<string, HarnessUpdateStatus>();
  readonly #checks = new SingleFlight<HarnessUpdateStatus>();
  readonly #passes = new SingleFlight<HarnessUpdateStatus[]>();
  readonly #lookups = new KeyedQueue();
  /**
   * Zero lies so far back that the first checkAll does a real pass even without force.
   */
  #lastPassAt = 0;

  constructor(options: HarnessUpdateOptions) {
    this.#options = options;
    this.#fetchLatest = options.fetchLatest ?? fetchLatest;
    this.#homebrew = options.homebrew ?? new HomebrewVersionReader();
    this.#log = options.log ?? Logger;
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    // The argument comes from a window, so only a literal true counts as force, not merely a
    // truthy value.
    ipc.handle('harnessUpdates:checkAll', (_event, force) => this.checkAll(force === true));
    ipc.handle('harnessUpdates:check', (_event, id) => this.check(requireHarnessId(id)));
    ipc.handle('harnessUpdates:handoff', (_event, id) => this.handoff(requireHarnessId(id)));
  }

  getAll(): HarnessUpdateStatus[] {
    // The current ids drive the list: an unchecked one shows as idle, and a removed agent
    // disappears even while its old status is still in the map.
    return this.#ids().map((harnessId) => this.#statuses.get(harnessId) ?? { harnessId, state: 'idle' });
  }

  async checkAll(force = false): Promise<HarnessUpdateStatus[]> {
    // Inside the lifetime the stored statuses are returned, including those renewed since by a
    // single check.
    if (!force && Date.now() - this.#lastPassAt < PASS_LIFETIME_MS) return this.getAll();
    // Callers that arrive during a pass get that pass's result, and force does not start a second
    // one beside it.
    return this.#passes.run('all', async () => {
      // Has to come before #ids, which reads the current agents synchronously and cannot wait for
      // them to load.
      await this.#options.agents.ensureAcpAgentsLoaded();
      const statuses: HarnessUpdateStatus[] = [];
      for (const id of this.#ids()) {
        if (statuses.length > 0) await pause(PAUSE_MS);
        statuses.push(await this.check(id));
      }
      // Set only when the loop has finished, so a pass that throws does not hold back the next
      // attempt.
      this.#lastPassAt = Date.now();
      return statuses;
    });
  }

  check(harnessId: string): Promise<HarnessUpdateStatus> {
    // The key is the id: two requests for one harness share a check, while different harnesses may
    // be checked side by side.
    return this.#checks.run(harnessId, async () => {
      const outcome = this.#options.agents.isAcpAgentId(harnessId)
        ? await this.#checkAgent(harnessId)
        : await this.#checkHarness(harnessId);
      const status = { harnessId, ...outcome, checkedAt: Date.now() };
      // Reached only if the check did not throw; otherwise the earlier status stays in place.
      this.#statuses.set(harnessId, status);
      return status;
    });
  }

  /** The command that updates it, for the app's terminal. */
  async handoff(harnessId: string): Promise<TerminalHandoff> {
    if (this.#options.agents.isAcpAgentId(harnessId)) return this.#agentHandoff(harnessId);
    const harness = findHarness(harnessId);
    if (!harness) throw new Error(`Unknown harness: ${harnessId}`);
    const { name } = harness;
    const update = agentRecord(harnessId)?.update;
    if (!update) throw new Error(`No self-update command is configured for harness: ${harnessId}`);
    const row = this.#row(harnessId);
    // Stands before the install routes, because a copy that belongs to the app must not be updated
    // by any of them.
    if (row?.executionTarget?.kind === 'bundled' || isAppOwnedInstall(this.#options.appFolder, row?.resolvedPath)) {
      throw new Error(`${name} is bundled with Reroruv   it updates with the app.`);
    }
    // The path of the detected program decides who owns it. A Homebrew package is upgraded through
    // brew even if the harness has its own update command.
    const brew = await homebrewPackageFor(row?.resolvedPath);
    if (brew)
      return terminal(
        `Update ${name} with Homebrew`,
        await prepareTerminalCommandHandoff('brew', homebrewUpgradeArgs(brew)),
      );
    // The copy lives inside the distribution, so the update runs there on the detected path and
    // not on a program of the same name in Windows.
    if (row?.executionTarget?.kind === 'wsl' && row.resolvedPath) {
      return terminal(
        `Update ${name}`,
        await prepareWslTerminalHandoff(row.executionTarget.distribution, row.resolvedPath, update.args),
      );
    }
    const prefix = await npmPrefixOf(row?.resolvedPath);
    const npmPackage = npmPackageOf(harnessId);
    // Passing the prefix makes npm replace the copy that was found instead of adding another under
    // its default prefix. A program at /x/lib/node_modules/cline/bin/cline, for example, is
    // updated with --prefix /x. If neither byNpm nor isOwn holds, the harness's own command is
    // used further down.
    if (prefix && npmPackage !== undefined && (update.byNpm || prefix.isOwn))
      return terminal(
        `Update ${name}`,
        await prepareTerminalCommandHandoff(prefix.npm, [
          'install',
          '-g',
          `${npmPackage}@latest`,
          '--prefix',
          prefix.path,
        ]),
      );
    const { reinstall } = update;
    // The negated >= also covers a major version that is not a number: NaN >= 2 is false, so a
    // reinstall is chosen. With below at 2, version 1.19.5 is reinstalled and 2.0.14 goes on to
    // the update command.
    if (reinstall && !(parseMajorVersion(row?.version ?? '') >= reinstall.below)) {
      const [command, ...args] = reinstall.command;
      return terminal(`Update ${name}`, await prepareTerminalCommandHandoff(command, args));
    }
    // Without a detection row, the command name from the catalog is used.
    return terminal(
      `Update ${name}`,
      await prepareHarnessTerminalHandoff(row?.activeCommand ?? harness.command, update.args),
    );
  }

  async #agentHandoff(id: string): Promise<TerminalHandoff> {
    const agent = await this.#options.agents.findAcpAgent(id);
    if (!agent) throw new Error('This ACP agent is no longer configured.');
    const brew = await homebrewPackageFor(this.#row(id)?.resolvedPath);
    if (brew)
      return terminal(
        `Update ${agent.name} with Homebrew`,
        await prepareTerminalCommandHandoff('brew', homebrewUpgradeArgs(brew)),
      );
    // An empty line splits into no words, which leaves command undefined and leads to the error
    // below.
    const [command, ...args] = splitAcpUpdateCommand(acpUpdateCommandFor(agent) ?? '');
    if (!command) throw new Error(`${agent.name} has no update command. Set one while editing the agent.`);
    return terminal(`Update ${agent.name}`, await prepareTerminalCommandHandoff(command, args));
  }

  async #checkHarness(id: string): Promise<Outcome> {
    const row = this.#row(id);
    if (row?.status !== 'available') return { state: 'error', detail: 'Harness is not installed   nothing to update.' };
    const currentVersion = extractHarnessVersion(row.version);
    // Spread into the outcomes so that an unreadable version leaves the key out instead of setting
    // it to undefined.
    const known = currentVersion === undefined ? {} : { currentVersion };
    if (row.executionTarget?.kind === 'bundled' || isAppOwnedInstall(this.#options.appFolder, row.resolvedPath)) {
      return { state: 'current', ...known, detail: 'Bundled with Reroruv   updates with the app.' };
    }
    // Asked before the published source; once Homebrew gives a comparison, no other lookup is
    // made.
    const homebrew = await this.#homebrewOutcome(row, currentVersion);
    if (homebrew) return homebrew;
    const source = updateSourceOf(id);
    if (!source) return { state: 'error', ...known, detail: 'No update source is configured for this harness.' };
    const latestVersion = await this.#latest(id, source);
    if (latestVersion === undefined)
      return { state: 'error', ...known, detail: 'Update check failed   are you online?' };
    // The latest version is known here, so comparison yields nothing only if the installed version
    // could not be read. That is an error and not 'current'.
    return (
      comparison(currentVersion, latestVersion) ?? {
        state: 'error',
        ...known,
        latestVersion,
        detail: 'Versions could not be compared.',
      }
    );
  }

  /** Nothing is wrong with an agent whose releases nobody can look up. */
  async #checkAgent(id: string): Promise<Outcome> {
    const agent = await this.#options.agents.findAcpAgent(id);
    if (!agent) return { state: 'error', detail: 'This ACP agent is no longer configured.' };
    const row = this.#row(id);
    if (row?.status !== 'available')
      return { state: 'error', detail: 'The agent is not installed   nothing to update.' };
    const currentVersion = extractHarnessVersion(row.version);
    const known = currentVersion === undefined ? {} : { currentVersion };
    const homebrew = await this.#homebrewOutcome(row, currentVersion);
    if (homebrew) return homebrew;
    // Tested before the lookup, so an agent that could not be updated anyway costs no request.
    if (!acpUpdateCommandFor(agent))
      return { state: 'idle', ...known, detail: 'No update command is set for this agent.' };
    const source = ACP_UPDATE_SOURCES[acpCommandName(agent.command)];
    if (!source)
      return { state: 'idle', ...known, detail: 'The app does not track a published version for this agent.' };
    // A failed lookup gives undefined here and ends as idle without a latestVersion, where a
    // catalog harness would report an error.
    const latestVersion = await this.#latest(id, source);
    return (
      comparison(currentVersion, latestVersion) ?? {
        state: 'idle',
        ...known,
        ...(latestVersion !== undefined && { latestVersion }),
      }
    );
  }

  /** Another channel's list may count its releases differently, so a package of Homebrew's is compared with what Homebrew offers. */
  async #homebrewOutcome(
    { resolvedPath }: HarnessDetectionRow,
    currentVersion: string | undefined,
  ): Promise<Outcome | undefined> {
    const owner = await homebrewPackageFor(resolvedPath);
    // Without an owner the reader is not asked, and the undefined result sends the caller on to
    // its next source.
    const versions = owner && (await this.#homebrew.read(owner, currentVersion));
    // The version Homebrew reports as installed goes before the detected one, which serves only if
    // the former cannot be read. If no comparison is possible, the caller also moves on.
    return (
      versions &&
      comparison(extractHarnessVersion(versions.installed) ?? currentVersion, extractHarnessVersion(versions.latest))
    );
  }

  /** One question at a time, however many windows ask. */
  #latest(id: string, source: UpdateSource): Promise<string | undefined> {
    return this.#lookups.run('latest', async () => {
      try {
        // The await is needed inside the try: a promise returned bare would reject past the catch,
        // and the callers rely on undefined for a failed lookup.
        return await this.#fetchLatest(source);
      } catch (error) {
        this.#log.dev(`[harness-update] ${id} lookup failed:`, error);
        return undefined;
      }
    });
  }

  #ids(): string[] {
    return [...listHarnesses(), ...this.#options.agents.currentAcpAgents()].map(({ id }) => id);
  }

  #row(id: string): HarnessDetectionRow | undefined {
    return this.#options.detection.getAll().find((row) => row.id === id);
  }
}

export function harnessSelfUpdateArgs(harnessId: string): readonly string[] | undefined {
  return agentRecord(harnessId)?.update?.args;
}

/** A program that came with the app changes only with it. */
export function isAppOwnedInstall(appFolder: string, path: string | undefined): boolean {
  if (path === undefined) return false;
  // From /app, the path /app/x gives 'x' and /app itself gives '', both inside; /application gives
  // '../application', which is outside.
  const inside = relative(appFolder, path);
  // The whole first segment is compared, so a folder inside whose name merely begins with two dots
  // still counts. On Windows a path on another drive comes back absolute, hence the second test.
  return inside.split(sep)[0] !== '..' && !isAbsolute(inside);
}

/** Quotes hold a word together. */
export function splitAcpUpdateCommand(line: string): string[] {
  // A word is an unbroken run of quoted parts and plain characters, so --name='a b' stays one word
  // although it holds a space.
  const words = line.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g) ?? [];
  // The quotes go in a second step, after the words are separated: --name='a b' becomes --name=a
  // b, and c"" becomes c.
  return words.map((word) =>
    word.replace(
      /"([^"]*)"|'([^']*)'/g,
      (_, double: string | undefined, single: string | undefined) => double ?? single ?? '',
    ),
  );
}

/**
 * Gives undefined when either side is unknown, so that each caller decides what this means. An
 * installed version equal to or ahead of the latest counts as current: 0.44.0 against 0.45.0 is an
 * update, 0.44.0 against 0.44.0 is not. The latest version is cleaned for comparing only and is
 * returned as it came.
 */
function comparison(currentVersion: string | undefined, latestVersion: string | undefined): Outcome | undefined {
  if (currentVersion === undefined || latestVersion === undefined) return undefined;
  return {
    state:
      compareVersions(extractHarnessVersion(latestVersion) ?? latestVersion, currentVersion) > 0
        ? 'update_available'
        : 'current',
    currentVersion,
    latestVersion,
  };
}

function terminal(title: string, { command, args }: { command: string; args: string[] }): TerminalHandoff {
  return { kind: 'terminal', command, args, title };
}
