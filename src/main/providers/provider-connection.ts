/*
 * Finds out which agent programs this machine has, keeps a row for each agent and sends the rows
 * to the windows as looks proceed. A look marks rows as checking, discovers the commands, asks the
 * programs for their versions, settles the row, then reads who is signed in and settles it again.
 * Harnesses of the catalog and agents added by the user live in separate maps; the latter is
 * brought into line with the configuration on each getAll. Settled harness rows are saved, and
 * read back with the first question.
 */
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { AcpAgent, HarnessAuthStatus, HarnessDescriptor, HarnessDetectionRow } from '../../lib/types/harness.ts';
import { isRecord } from '../../lib/validation.ts';
import { selectNewestCandidate } from '../../lib/version-compare.ts';
import { OPENCODE_HARNESS_ID } from '../../lib/opencode-version.ts';
import type { Windows } from '../../shell/index.ts';
import { harnessSupportsManualCompaction } from '../agents/harness-catalog.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import {
  discoverHarnessRuntimes,
  firstLine,
  probeHarnessRuntime,
  runHarnessCommand,
} from '../drivers/harness-runtime.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import type { HarnessRuntime } from '../drivers/harness-runtime.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { AcpAgentSource } from '../agents/acp-agent-source.ts';

/** Where the rows of the last look are kept, so that the next start shows them at once. */
export interface DetectionSnapshot {
  metaFlag(key: string): string | undefined;
  setMetaFlag(key: string, value: string): void;
}

/** Starts programs; replaced in tests. */
export interface HarnessPrograms {
  discoverHarnessRuntimes: typeof discoverHarnessRuntimes;
  probeHarnessRuntime: typeof probeHarnessRuntime;
  runHarnessCommand: typeof runHarnessCommand;
  resolveExecutablePathAsync: (command: string) => Promise<string | undefined>;
}

export interface ProviderConnectionOptions {
  windows: Pick<Windows, 'all'>;
  /** Those the app can drive: nobody is offered an agent that no thread could use. */
  harnesses: readonly HarnessDescriptor[];
  snapshot: DetectionSnapshot;
  acpAgents: AcpAgentSource;
  /** The one OpenCode installation that everything else drives as well. */
  resolveOpenCodeInstall: () => Promise<{ command: string; version: string; runtime: HarnessRuntime } | undefined>;
  /**
   * Asked only after a harness was found to be available; a rejection counts as not known.
   */
  readSignIn: (harnessId: string) => Promise<HarnessAuthStatus | undefined>;
  /** A harness was installed, removed or upgraded while the app runs. */
  onStatusesChanged: () => void;
  programs?: HarnessPrograms;
}

const PROBE_CACHE_TTL_MS = 60_000;
const ACP_VERSION_TIMEOUT_MS = 8000;
const ACP_VERSION_MAX_BYTES = 16_384;
const SNAPSHOT_KEY = 'harness_detection';
const PROGRAMS: HarnessPrograms = {
  discoverHarnessRuntimes,
  probeHarnessRuntime,
  runHarnessCommand,
  resolveExecutablePathAsync,
};

/**
 * Null, like a missing entry, stands for a command that was not found.
 */
type Runtimes = ReadonlyMap<string, HarnessRuntime | null>;
interface Candidate {
  version: string;
  runtime: HarnessRuntime;
}

/** Knows which coding agents are installed on this machine, where, and at which version. Looks only when asked. */
export class ProviderConnectionService {
  readonly #options: ProviderConnectionOptions;
  readonly #programs: HarnessPrograms;
  readonly #harnesses: readonly HarnessDescriptor[];
  /**
   * Filled from the catalog in the constructor, in the order that getAll gives; setting a row
   * again keeps its place in the Map.
   */
  readonly #statuses = new Map<string, HarnessDetectionRow>();
  readonly #acpRows = new Map<string, HarnessDetectionRow>();
  /**
   * Holds only finished looks of this run. Restored rows are left out, so the first look has
   * nothing to be compared with.
   */
  readonly #lastSettled = new Map<string, HarnessDetectionRow>();
  /**
   * Keyed by harness id: here a full pass and a single check of one harness meet, as they go
   * through different single flights.
   */
  readonly #probes = new KeyedQueue();
  readonly #checks = new SingleFlight<HarnessDetectionRow>();
  readonly #passes = new SingleFlight<HarnessDetectionRow[]>();
  #lastCheckedAt = 0;
  #restored = false;

  constructor(options: ProviderConnectionOptions) {
    this.#options = options;
    this.#programs = options.programs ?? PROGRAMS;
    this.#harnesses = options.harnesses;
    for (const harness of this.#harnesses) this.#statuses.set(harness.id, baseRow(harness));
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('providers:getStatus', () => this.getAll());
    ipc.handle('providers:check', (_event, id) => this.checkOne(String(id)));
    ipc.handle('providers:checkAll', (_event, force) => this.checkAll(force === true));
  }

  getAll(): HarnessDetectionRow[] {
    this.#restore();
    // May start checks of new or changed ACP agents in the background; the rows returned do not
    // wait for them.
    this.#syncAcpRows();
    return [...this.#statuses.values(), ...this.#acpRows.values()];
  }

  /** Looks at every harness; an answer of the last minute is used again unless forced. */
  async checkAll(force = false): Promise<HarnessDetectionRow[]> {
    // The time starts at 0, so the first call looks. After a pass that ended at 100000, a call at
    // 159999 gets the known rows and one at 160000 looks again. Single checks do not move this
    // time.
    if (!force && Date.now() - this.#lastCheckedAt < PROBE_CACHE_TTL_MS) return this.getAll();
    // All callers share one key, so a forced call that comes during an unforced pass gets that
    // pass and no second one.
    return this.#passes.run('all', () => this.#runCheckAll(force));
  }

  checkOne(id: string): Promise<HarnessDetectionRow> {
    return this.#checks.run(id, () =>
      this.#options.acpAgents.isAcpAgentId(id) ? this.#probeAcpAgent(id) : this.#runCheckOne(id),
    );
  }

  /** With the first question, since the service is made before its stores are open. */
  #restore(): void {
    if (this.#restored) return;
    this.#restored = true;
    for (const [id, known] of readSnapshot(this.#options.snapshot)) {
      const row = this.#statuses.get(id);
      // A row that is being checked or is settled is newer than the snapshot and stays as it is.
      // Saved ids that the catalog no longer has find no row and are dropped.
      if (row?.status === 'idle') this.#statuses.set(id, { ...row, ...known });
    }
  }

  async #runCheckAll(force: boolean): Promise<HarnessDetectionRow[]> {
    // Has to come before the marking: a row marked as checking is no longer idle and would miss
    // its saved version and path.
    this.#restore();
    for (const { id } of this.#harnesses) this.#markChecking(id);
    this.#broadcast();
    const runtimes = await this.#discover(this.#harnesses.flatMap(commandsOf), force);
    // Each program takes a second or more to answer, so they are asked side by side.
    await Promise.all([
      ...this.#harnesses.map((harness) => this.#look(harness, runtimes)),
      ...this.#options.acpAgents.currentAcpAgents().map(({ id }) => this.checkOne(id)),
    ]);
    // Set only once all have answered, so a pass that throws leaves the next call free to look
    // again.
    this.#lastCheckedAt = Date.now();
    this.#save();
    return this.getAll();
  }

  async #runCheckOne(id: string): Promise<HarnessDetectionRow> {
    const harness = this.#harnesses.find((each) => each.id === id);
    if (!harness) return { ...unknownRow(id), status: 'error', detail: 'Unknown provider' };
    this.#restore();
    this.#markChecking(id);
    this.#broadcast();
    const row = await this.#look(harness, await this.#discover(commandsOf(harness), true));
    this.#save();
    return row;
  }

  /** Pages learn that the harness is there before they learn who is signed in to it. */
  #look(harness: HarnessDescriptor, runtimes: Runtimes): Promise<HarnessDetectionRow> {
    return this.#probes.run(harness.id, async () => {
      const found = await this.#probe(harness, runtimes);
      if (found.status !== 'available') return this.#settle(found);
      // The row marked as checking still carries the last known sign-in. It is shown while the new
      // answer is awaited, so that pages do not lose it in between.
      const known = this.#statuses.get(harness.id)?.signIn;
      this.#settle({ ...found, ...(known && { signIn: known }) });
      const signIn = await this.#options.readSignIn(harness.id).catch(() => undefined);
      // Built from found and not from the interim row, so a sign-in that can no longer be read
      // disappears.
      return this.#settle({ ...found, ...(signIn && { signIn }) });
    });
  }

  async #discover(commands: readonly string[], force: boolean): Promise<Runtimes> {
    // A failed discovery counts as nothing found: the rows then end as not_found, except for an
    // OpenCode installation that was resolved separately.
    return this.#programs.discoverHarnessRuntimes(commands, { force }).catch(() => new Map());
  }

  /** Every outcome becomes a row. */
  async #probe(harness: HarnessDescriptor, runtimes: Runtimes): Promise<HarnessDetectionRow> {
    const canonical =
      harness.id === OPENCODE_HARNESS_ID
        ? await this.#options.resolveOpenCodeInstall().catch(() => undefined)
        : undefined;
    if (canonical) return availableRow(harness, canonical);
    // Keeps the order of commandsOf, the harness's own command first; null and missing entries
    // both vanish.
    const found = commandsOf(harness).flatMap((command) => runtimes.get(command) ?? []);
    const failures: string[] = [];
    const candidates: Candidate[] = [];
    for (const runtime of found) {
      if (runtime.target.kind === 'bundled' && runtime.version) {
        candidates.push({ version: runtime.version, runtime });
        continue;
      }
      const answer = await this.#programs.probeHarnessRuntime(runtime, harness.versionArgs);
      // With 1.4.0 from opencode and 'opencode v2.0.18' from opencode2, both become candidates and
      // the second is chosen below. Failures are told only when no candidate is chosen.
      if (answer.ok) candidates.push({ version: firstLine(answer.stdout, answer.stderr), runtime });
      else failures.push(`${runtime.command}: ${answer.reason}`);
    }
    const best = selectNewestCandidate(candidates);
    if (best) return availableRow(harness, best);
    const [first] = found;
    if (first) {
      return {
        ...baseRow(harness),
        status: 'error',
        resolvedPath: first.resolvedPath,
        executionTarget: first.target,
        ...(failures[0] && { detail: failures[0] }),
      };
    }
    const where = process.platform === 'win32' ? 'Windows PATH or in WSL' : 'PATH';
    return { ...baseRow(harness), status: 'not_found', detail: `"${harness.command}" not found on ${where}` };
  }

  #markChecking(id: string): void {
    const row = this.#statuses.get(id);
    if (!row) return;
    // An old failure must not stand beside a running check; version, path and sign-in stay visible
    // meanwhile.
    const { detail: _, ...rest } = row;
    this.#statuses.set(id, { ...rest, status: 'checking' });
  }

  #settle(row: HarnessDetectionRow): HarnessDetectionRow {
    (row.transport === 'acp' ? this.#acpRows : this.#statuses).set(row.id, row);
    this.#broadcast();
    // Comes after storing and sending, so whoever is told of a change already gets the new row
    // from getAll.
    this.#noteSettled(row);
    return row;
  }

  /** The first look after a start only says what there is; later ones say what changed. */
  #noteSettled(row: HarnessDetectionRow): void {
    const previous = this.#lastSettled.get(row.id);
    this.#lastSettled.set(row.id, row);
    // Sign-in is not compared, so the second settling of one look reports nothing. 1.0.0 followed
    // by 1.1.0, or available by not_found, is a change; a missing version equals an empty one.
    const changed = previous && (previous.status !== row.status || (previous.version ?? '') !== (row.version ?? ''));
    if (changed) this.#options.onStatusesChanged();
  }

  #broadcast(): void {
    const rows = this.getAll();
    for (const window of this.#options.windows.all()) sendToRenderer(window.contents, 'providers:status', rows);
  }

  #save(): void {
    // Rows still being checked are left out, so the next start does not show a check that nobody
    // runs; ACP rows come from the configuration again.
    const rows = [...this.#statuses.values()].filter(isSettled);
    try {
      this.#options.snapshot.setMetaFlag(SNAPSHOT_KEY, JSON.stringify(rows));
    } catch {
      /* the next start looks again before it can show anything */
    }
  }

  #syncAcpRows(): void {
    const agents = this.#options.acpAgents.currentAcpAgents();
    const ids = new Set(agents.map((agent) => agent.id));
    for (const id of this.#acpRows.keys()) if (!ids.has(id)) this.#acpRows.delete(id);
    for (const agent of agents) {
      const row = this.#acpRows.get(agent.id);
      if (row && row.name === agent.name && row.command === agent.command && row.enabled === agent.enabled) continue;
      // Stored before the check below starts, since that check comes back to this method; finding
      // the row in place, it does not start another one for the same agent.
      this.#acpRows.set(agent.id, {
        ...acpRow(agent),
        status: row?.status ?? 'idle',
        ...(row?.resolvedPath && { resolvedPath: row.resolvedPath }),
      });
      if (row?.command !== agent.command) void this.checkOne(agent.id).catch(() => {});
    }
  }

  async #probeAcpAgent(id: string): Promise<HarnessDetectionRow> {
    this.#syncAcpRows();
    const agent = await this.#options.acpAgents.findAcpAgent(id);
    if (!agent) {
      const row = this.#acpRows.get(id) ?? { ...unknownRow(id), transport: 'acp' };
      // Returned without settling, which would put back the row that #syncAcpRows has just
      // removed.
      return { ...row, status: 'error', detail: 'This ACP agent is no longer configured.' };
    }
    const resolvedPath = await this.#programs.resolveExecutablePathAsync(agent.command);
    const version = resolvedPath === undefined ? '' : await this.#acpVersion(agent);
    // Read a second time because the command may change during the look. If it went from mine to
    // other, the result for mine is dropped and the look starts over; a removed agent gives
    // undefined here and ends in the branch above.
    const current = await this.#options.acpAgents.findAcpAgent(id);
    // Whoever asked after the change was given this look to wait for.
    if (current?.command !== agent.command) return this.#probeAcpAgent(id);
    return this.#settle(
      resolvedPath === undefined
        ? { ...acpRow(agent), status: 'error', detail: `"${agent.command}" was not found on PATH.` }
        : { ...acpRow(agent), status: 'available', resolvedPath, ...(version && { version }) },
    );
  }

  async #acpVersion(agent: AcpAgent): Promise<string> {
    try {
      const { stdout, stderr } = await this.#programs.runHarnessCommand(agent.command, ['--version'], {
        env: { ...(await buildProcessEnvironmentAsync()), DO_NOT_TRACK: '1' },
        timeoutMs: ACP_VERSION_TIMEOUT_MS,
        maxOutputBytes: ACP_VERSION_MAX_BYTES,
      });
      return firstLine(stdout, stderr);
    } catch {
      // No version is no failure here: the empty string only leaves the version out of the row.
      return '';
    }
  }
}

function commandsOf(harness: HarnessDescriptor): string[] {
  return [harness.command, ...(harness.commandAliases ?? [])];
}

function baseRow(harness: HarnessDescriptor): HarnessDetectionRow {
  return {
    id: harness.id,
    name: harness.name,
    command: harness.command,
    integration: harness.integration,
    supportsCustomProviders: harness.supportsCustomProviders,
    supportsManualCompaction: harnessSupportsManualCompaction(harness.id),
    ...(agentRecord(harness.id)?.accounts?.driver && { keepsAccountsApart: true }),
    transport: harness.transport ?? 'native',
    status: 'idle',
  };
}

function availableRow(harness: HarnessDescriptor, { version, runtime }: Candidate): HarnessDetectionRow {
  return {
    ...baseRow(harness),
    status: 'available',
    resolvedPath: runtime.resolvedPath,
    executionTarget: runtime.target,
    version,
    ...(runtime.command !== harness.command && { activeCommand: runtime.command }),
  };
}

function unknownRow(id: string): HarnessDetectionRow {
  return {
    id,
    name: id,
    command: id,
    integration: 'planned',
    supportsCustomProviders: false,
    supportsManualCompaction: false,
    transport: 'native',
    status: 'idle',
  };
}

function acpRow({ id, name, command, enabled }: AcpAgent): HarnessDetectionRow {
  return { ...unknownRow(id), name, command, integration: 'ready', transport: 'acp', enabled };
}

function isSettled(row: Pick<HarnessDetectionRow, 'status'>): boolean {
  return row.status === 'available' || row.status === 'not_found' || row.status === 'error';
}

/** What the last run saw. Identity and abilities come from the catalog, which may have changed since. */
function readSnapshot(snapshot: DetectionSnapshot): Map<string, Partial<HarnessDetectionRow>> {
  try {
    const stored: unknown = JSON.parse(snapshot.metaFlag(SNAPSHOT_KEY) ?? '[]');
    const rows = Array.isArray(stored) ? stored.filter(isStoredRow) : [];
    // Empty fields are left out, so that spreading the result over a catalog row does not
    // overwrite anything with undefined.
    return new Map(
      rows.map(({ id, status, detail, resolvedPath, executionTarget, version, activeCommand, signIn }) => [
        id,
        {
          status,
          ...(detail && { detail }),
          ...(resolvedPath && { resolvedPath }),
          ...(executionTarget && { executionTarget }),
          ...(version && { version }),
          ...(activeCommand && { activeCommand }),
          ...(signIn && { signIn }),
        },
      ]),
    );
  } catch {
    return new Map();
  }
}

/** Only this service writes the rows. */
function isStoredRow(value: unknown): value is HarnessDetectionRow {
  // Only the two fields that restoring cannot do without are checked; the others are taken as they
  // were saved.
  return isRecord(value) && typeof value.id === 'string' && typeof value.status === 'string';
}
