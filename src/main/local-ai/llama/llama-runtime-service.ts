import { chmod, mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import type { LlamaRuntimeStatus } from '../../../lib/types/local-ai.ts';
import { isExecutableFile } from '../../base/executable-path.ts';
import { extractArchive } from '../../base/extract-archive.ts';
import { fetchVerified } from '../../base/fetch-verified.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { OwnedProcessJournal } from '../../base/owned-process-journal.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { isRecycledPid } from '../../base/process-ownership.ts';
import { type ProcessTable, readProcessTable } from '../../base/process-table.ts';
import { killTree } from '../../base/process-tree-stop.ts';
import { runProgram } from '../../base/run-program.ts';
import { LLAMA_JOURNAL } from './llama-journal.ts';
import { discoverInstallations } from './llama-installations.ts';
import { LLAMA_RELEASE, type LlamaRelease, type LlamaRuntimeAsset } from './llama-release.ts';

const VERSION_TIMEOUT_MS = 5_000;
const MAX_OUTPUT_BYTES = 65_536;
const SEARCH_DEPTH = 4;

interface LlamaRuntimeOptions {
  configRoot: string;
  release?: LlamaRelease;
  platform?: NodeJS.Platform;
  architecture?: string;
  home?: string;
  environment?: () => Promise<Readonly<Record<string, string | undefined>>>;
  readProcesses?: () => Promise<ProcessTable>;
  log?: Log;
}

/**
 * The machine's llama.cpp server, or a pinned release that the app installs beside whatever the user has. It also
 * remembers the servers that the app starts, so that the next launch can end what a crash left behind.
 */
export class LlamaRuntimeService {
  readonly #root: string;
  readonly #release: LlamaRelease;
  readonly #platform: NodeJS.Platform;
  readonly #platformKey: string;
  readonly #home: string;
  readonly #environment: () => Promise<Readonly<Record<string, string | undefined>>>;
  readonly #readProcesses: () => Promise<ProcessTable>;
  readonly #journal: OwnedProcessJournal;
  readonly #log: Log;
  readonly #downloads = new SingleFlight<LlamaRuntimeStatus>();
  readonly #builds = new Map<string, Promise<number | null>>();
  #status: LlamaRuntimeStatus | undefined;
  #selected: () => void = () => undefined;

  constructor({
    configRoot,
    release = LLAMA_RELEASE,
    platform = process.platform,
    architecture = process.arch,
    home = homedir(),
    environment = buildProcessEnvironmentAsync,
    readProcesses = readProcessTable,
    log = Logger,
  }: LlamaRuntimeOptions) {
    this.#root = join(configRoot, 'speech', 'runtime');
    this.#release = release;
    this.#platform = platform;
    this.#platformKey = `${platform}-${architecture}`;
    this.#home = home;
    this.#environment = environment;
    this.#readProcesses = readProcesses;
    this.#journal = new OwnedProcessJournal(join(configRoot, LLAMA_JOURNAL), { log });
    this.#log = log;
  }

  /** `force` looks again: people install one meanwhile. */
  async status(force = false): Promise<LlamaRuntimeStatus> {
    if (this.#status && !force) return this.#status;
    const [path, build] = [this.selectedPath(), this.selectedBuild()];
    this.#status = await this.#look();
    if (path !== this.selectedPath() || build !== this.selectedBuild()) this.#selected();
    return this.#status;
  }

  /** The server in use, as the last look found it. */
  selectedPath(): string | null {
    return this.#status?.selectedPath ?? null;
  }

  /** Its llama.cpp build, as far as it tells: an old one refuses newer models. */
  selectedBuild(): number | null {
    return this.#status?.selectedBuild ?? null;
  }

  /** `listener` hears when a look finds another server to use, or none any more. */
  onSelected(listener: () => void): void {
    this.#selected = listener;
  }

  managedDirectory(): string {
    return join(this.#root, `llama-${this.#release.tag}`);
  }

  /** Installs the pinned release; callers that come meanwhile wait for the same. The user has agreed before. */
  download(signal: AbortSignal, onProgress?: (received: number) => void): Promise<LlamaRuntimeStatus> {
    return this.#downloads.run('runtime', async () => {
      const asset = this.#release.assets[this.#platformKey];
      if (!asset) throw new Error(`No packaged llama.cpp runtime for ${this.#platformKey}.`);
      const staging = join(this.#root, 'staging');
      await rm(staging, { recursive: true, force: true });
      try {
        await this.#install(asset, staging, signal, onProgress);
      } finally {
        await rm(staging, { recursive: true, force: true }).catch(() => undefined);
      }
      return this.status(true);
    });
  }

  registerServerProcess(pid: number, command: string, cwd: string): void {
    this.#journal.register(pid, command, cwd);
  }

  unregisterServerProcess(pid: number): void {
    this.#journal.unregister(pid);
  }

  /** After a clean end there is nothing to look for at the next launch. */
  async clearOrphanJournal(): Promise<void> {
    this.#journal.clear();
    await this.#journal.flush();
  }

  /** Ends the servers of earlier launches that nobody owns any more, and nothing else. */
  async recoverOrphans(): Promise<{ killed: number[]; skipped: number[] }> {
    const roots = await this.#journal.load();
    const killed: number[] = [];
    const skipped: number[] = [];
    if (roots.length === 0) return { killed, skipped };
    // Windows doesn't tell an orphan from the child of a process whose id was given away again.
    const table = this.#platform === 'win32' ? undefined : await this.#readProcesses().catch(() => undefined);
    if (!table) return { killed, skipped: roots.map(({ pid }) => pid) };
    for (const { pid, command, recordedAt = Infinity } of roots) {
      const live = table.get(pid);
      const isServer =
        live && command !== '' && live.command.includes(command) && !isRecycledPid(live.startedAt, recordedAt);
      if (isServer && !table.isOrphan(live)) {
        // Another running instance's, which keeps its entry.
        skipped.push(pid);
        continue;
      }
      if (isServer) await killTree(pid, { known: table });
      (isServer ? killed : skipped).push(pid);
      this.#journal.unregister(pid);
    }
    await this.#journal.flush();
    if (killed.length > 0) this.#log.info('Reaped orphaned llama-server processes', killed);
    return { killed, skipped };
  }

  async #look(): Promise<LlamaRuntimeStatus> {
    const managed = await this.#locateBinary(this.managedDirectory()).catch(() => null);
    const { tag, assets } = this.#release;
    const installations = await discoverInstallations({
      serverName: this.#serverName,
      managed: managed === null ? null : { path: managed, tag },
      environment: await this.#environment(),
      home: this.#home,
      platform: this.#platform,
    });
    const [selected] = installations;
    const build = selected && (await this.#detectBuild(selected.realPath));
    const asset = assets[this.#platformKey];
    return {
      available: selected !== undefined,
      ...(selected?.version !== undefined && { version: selected.version }),
      ...(selected && { selectedPath: selected.realPath }),
      ...(typeof build === 'number' && { selectedBuild: build }),
      installations,
      managedDir: this.managedDirectory(),
      releaseTag: tag,
      downloadRequired: selected === undefined && asset !== undefined,
      ...(asset && { downloadName: asset.archiveName, downloadByteSize: asset.byteSize }),
    };
  }

  get #serverName(): string {
    return this.#platform === 'win32' ? 'llama-server.exe' : 'llama-server';
  }

  /** Asked once for each program: it has to be started for that. */
  #detectBuild(path: string): Promise<number | null> {
    const known = this.#builds.get(path);
    if (known) return known;
    const build = readBuild(path);
    this.#builds.set(path, build);
    return build;
  }

  async #install(
    asset: LlamaRuntimeAsset,
    staging: string,
    signal: AbortSignal,
    onProgress?: (received: number) => void,
  ): Promise<void> {
    const unpacked = join(staging, 'unpacked');
    await mkdir(unpacked, { recursive: true });
    const archive = join(staging, asset.archiveName);
    await fetchVerified({
      url: `${this.#release.baseUrl}/${asset.archiveName}`,
      destination: archive,
      checksum: { algorithm: 'sha256', encoding: 'hex', digest: asset.sha256 },
      maxBytes: asset.byteSize,
      messages: {
        tooLarge: 'Download exceeded the expected size.',
        mismatch: 'The llama.cpp runtime download failed its checksum verification.',
      },
      signal,
      onProgress,
    });
    if ((await stat(archive)).size !== asset.byteSize)
      throw new Error('The llama.cpp runtime download has an unexpected size.');
    // The system's tar reads gzipped tars everywhere, and ZIP archives on Windows.
    await extractArchive('tar', ['-xf', archive, '-C', unpacked], signal);
    const server = await this.#locateBinary(unpacked, false);
    if (this.#platform !== 'win32') await chmod(server, 0o755).catch(() => undefined);
    // Only a whole one takes the place of the former.
    await rm(this.managedDirectory(), { recursive: true, force: true });
    await rename(unpacked, this.managedDirectory());
    // The same path may hold another build now.
    this.#builds.clear();
  }

  /** An unpacked program may still lack the permission to run. */
  async #locateBinary(folder: string, mustRun = true): Promise<string> {
    const isServer = (path: string): Promise<boolean> =>
      mustRun ? isExecutableFile(path, this.#platform) : isExecutableFile(path, 'win32');
    for (const place of ['', 'build/bin', 'bin']) {
      const path = join(folder, place, this.#serverName);
      if (await isServer(path)) return path;
    }
    const found = await this.#searchBelow(folder, SEARCH_DEPTH, isServer);
    if (found === undefined) throw new Error(`The ${this.#serverName} binary was not found in the downloaded runtime.`);
    return found;
  }

  async #searchBelow(
    folder: string,
    depth: number,
    isServer: (path: string) => Promise<boolean>,
  ): Promise<string | undefined> {
    if (depth === 0) return undefined;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.filter((each) => each.isDirectory())) {
      const below = join(folder, entry.name);
      const path = join(below, this.#serverName);
      if (await isServer(path)) return path;
      const deeper = await this.#searchBelow(below, depth - 1, isServer);
      if (deeper !== undefined) return deeper;
    }
    return undefined;
  }
}

async function readBuild(path: string): Promise<number | null> {
  const { end, code, stdout, stderr } = await runProgram(path, ['--version'], {
    env: await buildProcessEnvironmentAsync(),
    timeoutMs: VERSION_TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  // Before it had versions, the build stood in their place. What is built without its whole history counts from 0 or 1.
  const build = /(?:\bbuild|version:)\s+(\d{4,})\b(?!\.)/.exec(`${stdout.toString()}\n${stderr.toString()}`)?.[1];
  return end === 'exit' && code === 0 && build !== undefined ? Number(build) : null;
}
