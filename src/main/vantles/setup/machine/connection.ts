/*
 * Tells whether a machine can be reached and what it is made of, in one status shape for this
 * computer, a saved Vantle and settings still being edited. A draft gets a temporary entry, its
 * own secret lookup and its own SSH client, and then goes through the same inspection as a saved
 * Vantle. That inspection turns failures into a 'disconnected' status, whereas trouble in
 * preparing a draft, such as an unavailable vault, is thrown.
 */
import { statfs } from 'node:fs/promises';
import { arch, availableParallelism, homedir, hostname, platform, totalmem, uptime } from 'node:os';
import { errorText } from '../../../../lib/error-text.ts';
import type {
  VantleConnectionStatus,
  VantleEntry,
  VantleSecretRefs,
  VantleSettingsInput,
  VantleSpecs,
} from '../../../../lib/types/vantle.ts';
import type { VantleRegistry } from '../../registry/vantle-registry.ts';
import { connectionInspectCommand } from '../../ssh/remote-commands.ts';
import { remoteShell } from '../../ssh/vantle-remote-shell.ts';
import { type HostTrust, VantleSsh } from '../../ssh/vantle-ssh.ts';

const INSPECT_TIMEOUT_MS = 20_000;
const TEST_TIMEOUT_MS = 60_000;
const DRAFT_ID = 'draft';
/**
 * Pairs each secret in the input with the entry field that holds its reference; 'satisfies' has
 * the compiler check both names.
 */
const DRAFT_SECRETS = {
  password: 'passwordRef',
  privateKey: 'privateKeyRef',
  passphrase: 'passphraseRef',
} as const satisfies Partial<Record<keyof VantleSettingsInput, keyof VantleSecretRefs>>;

export async function localVantleConnection(): Promise<VantleConnectionStatus> {
  // Describes the file system that holds the home directory. bavail counts the blocks open to
  // ordinary users, which can be fewer than all free ones.
  const disk = await statfs(homedir());
  return {
    state: 'connected',
    checkedAt: Date.now(),
    latencyMs: 0,
    specs: {
      hostname: hostname(),
      platform: platform(),
      architecture: arch(),
      cpuCount: availableParallelism(),
      memoryBytes: totalmem(),
      diskBytes: disk.blocks * disk.bsize,
      diskAvailableBytes: disk.bavail * disk.bsize,
      nodeVersion: process.version,
      uptimeSeconds: Math.round(uptime()),
    },
  };
}

/** Says what is wrong in the answer; never fails. */
export async function inspectVantleConnection(
  ssh: Pick<VantleSsh, 'execute' | 'inspectProtection'>,
  vantleId: string,
): Promise<VantleConnectionStatus> {
  const startedAt = Date.now();
  try {
    const command = connectionInspectCommand(await remoteShell(ssh, vantleId));
    const specs = readSpecs(await ssh.execute(vantleId, command, '', { timeoutMs: INSPECT_TIMEOUT_MS }));
    // Taken before the protection check, so the latency covers finding the shell and reading the
    // specs, but not that check.
    const checkedAt = Date.now();
    const sshProtection = await ssh.inspectProtection(vantleId);
    return { state: 'connected', checkedAt, latencyMs: checkedAt - startedAt, sshProtection, specs };
  } catch (error) {
    return {
      state: 'disconnected',
      checkedAt: Date.now(),
      sshProtection: { state: 'unverified' },
      error: errorText(error) || 'Could not connect to this Vantle.',
    };
  }
}

/** Tries settings that nobody has saved; their secrets stay in memory, and only for as long. */
export async function testDraftConnection(
  registry: Pick<VantleRegistry, 'require' | 'storage' | 'vault'>,
  trust: HostTrust,
  input: VantleSettingsInput,
  signal?: AbortSignal,
): Promise<VantleConnectionStatus> {
  const existing = input.id === undefined ? undefined : await registry.require(input.id);
  const { name, icon, color, connection } = input;
  const now = Date.now();
  // Order decides here: a saved entry overrides the values above it, its id included, and brings
  // its stored secret references along, while the connection from the input comes last and wins.
  const draft: VantleEntry = {
    id: DRAFT_ID,
    kind: 'ssh',
    name,
    icon,
    color,
    order: 0,
    createdAt: now,
    updatedAt: now,
    ...existing,
    connection,
  };
  const secrets = new Map<string, string>();
  for (const field of ['password', 'privateKey', 'passphrase'] as const) {
    const secret = input[field];
    // Undefined keeps the stored secret, an empty string drops its reference from the draft, and
    // other text takes its place for this trial.
    if (secret === undefined) continue;
    if (!registry.vault.isAvailable()) throw new Error('The encrypted secret vault is unavailable.');
    const ref = DRAFT_SECRETS[field];
    if (secret === '') delete draft[ref];
    else {
      draft[ref] = `draft:${field}`;
      secrets.set(`draft:${field}`, secret);
    }
  }
  // Spans the whole trial, whereas the inspection's own limit applies to a single command.
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(new Error('Connection timed out after 60 seconds.')), TEST_TIMEOUT_MS);
  try {
    // References made above resolve from the map, all others from the vault. Any id yields the
    // draft, so DRAFT_ID works below even when the entry carries a saved id.
    const source = {
      storage: registry.storage,
      vault: { resolve: async (ref: string) => secrets.get(ref) ?? registry.vault.resolve(ref) },
      require: async () => draft,
    };
    // Sharing is off so that a connection already open to the same machine cannot stand in for a
    // login with these settings.
    const ssh = new VantleSsh(source, {
      trust,
      signal: AbortSignal.any([deadline.signal, ...(signal ? [signal] : [])]),
      sharesConnections: false,
    });
    // The await matters: without it the finally block would stop the timer and empty the secrets
    // while the inspection still needs them.
    return await inspectVantleConnection(ssh, DRAFT_ID);
  } finally {
    clearTimeout(timer);
    secrets.clear();
  }
}

/**
 * Relies on the order of the lines: host name, system, architecture, processors, memory, disk,
 * free disk, Node version, uptime.
 */
function readSpecs(answer: string): VantleSpecs {
  const lines = answer.trim().split(/\r?\n/);
  // A missing or extra line would shift values into the wrong fields, so any other count is
  // refused.
  if (lines.length !== 9) throw new Error('The Vantle returned an unexpected system response.');
  const [hostName = '', system = '', architecture = '', cpus, memory, disk, free, node = '', up] = lines;
  return {
    hostname: hostName,
    platform: system,
    architecture,
    cpuCount: amount(cpus),
    memoryBytes: amount(memory),
    diskBytes: amount(disk),
    diskAvailableBytes: amount(free),
    ...(node !== 'not-installed' && { nodeVersion: node }),
    uptimeSeconds: amount(up),
  };
}

/**
 * One unusable number rejects the whole answer; inspectVantleConnection reports the error as
 * 'disconnected'.
 */
function amount(line: string | undefined): number {
  const value = Number(line);
  if (!Number.isFinite(value) || value < 0) throw new Error('Invalid Vantle system specification.');
  return value;
}
