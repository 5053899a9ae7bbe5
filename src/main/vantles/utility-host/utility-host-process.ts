import { type ChildProcess, spawn } from 'node:child_process';
import { isRecord } from '../../../lib/validation.ts';
import { processExists } from '../../base/process-exists.ts';
import type { UtilityHostLink } from '../service/daemon/utility-host-link.ts';
import { callVantleUtility, loopbackUrl, valueOf } from './host-http.ts';
import { openVantleUtilityHostLog } from './host-log.ts';
import {
  readVantleUtilityHostState,
  removeVantleUtilityHostState,
  type VantleUtilityHostState,
  waitForVantleUtilityHostState,
} from './host-state.ts';
import { isUtilityId } from './turn-input.ts';
import { HOST_SECRET_FORGET, HOST_SECRETS, HOST_SECRETS_ENABLED, HOST_STATUS } from './utility-host.ts';

const WAIT_MS = 10_000;
const CHECK_MS = 2_000;
/** The machine may ask its credential store several times. */
const ADMIN_TIMEOUT_MS = 15_000;

interface HostProcessOptions {
  home: string;
  revision: string;
  /** How the service starts itself, before the mode. */
  command: readonly [runtime: string, file: string];
}

/** The utility host as the daemon sees it: a child that is started when somebody needs it. */
export class UtilityHostProcess implements UtilityHostLink {
  readonly #options: HostProcessOptions;
  #child: ChildProcess | undefined;

  constructor(options: HostProcessOptions) {
    this.#options = options;
  }

  async ensureRunning(): Promise<{ port: number }> {
    return { port: (await this.#ensureHost()).port };
  }

  async administer(method: string, input: unknown): Promise<unknown> {
    const { path, body } = adminRequest(method, input);
    const { port, hostToken: token } = await this.#ensureHost();
    const options = { method: body ? 'POST' : 'GET', token, timeoutMs: ADMIN_TIMEOUT_MS } as const;
    return valueOf(await callVantleUtility(`${loopbackUrl(port)}${path}`, body, options), path);
  }

  stop(): void {
    this.#child?.kill();
  }

  /** Reads the state file every time, so a host that was still starting is found and not started twice. */
  async #ensureHost(): Promise<VantleUtilityHostState> {
    const { home } = this.#options;
    const published = await readVantleUtilityHostState(home);
    if (published && (await this.#isUsable(published))) return published;
    if (published) await removeVantleUtilityHostState(home, published.hostToken);
    this.#child ??= this.#start();
    const started = await waitForVantleUtilityHostState(home, WAIT_MS);
    if (!started) throw new Error('The Vantle utility host did not start.');
    return started;
  }

  /** A host that outlived its daemon may be of the release that an update replaced, and a process id may be another's. */
  async #isUsable({ pid, revision, port, hostToken: token }: VantleUtilityHostState): Promise<boolean> {
    if (!processExists(pid)) return false;
    if (pid === this.#child?.pid) return true;
    if (revision !== this.#options.revision) return false;
    const options = { method: 'GET', token, timeoutMs: CHECK_MS } as const;
    return callVantleUtility(`${loopbackUrl(port)}${HOST_STATUS}`, undefined, options).then(
      ({ answer }) => answer?.ok === true,
      () => false,
    );
  }

  #start(): ChildProcess {
    const { home, command } = this.#options;
    const [runtime, file] = command;
    const child = spawn(runtime, [file, 'utility-host'], { stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true });
    const forget = (): void => {
      if (this.#child === child) this.#child = undefined;
    };
    child.on('error', forget).on('exit', forget);
    child.stderr.pipe(openVantleUtilityHostLog(home));
    return child;
  }
}

/** Checked before a host is started for it. */
function adminRequest(method: string, input: unknown): { path: string; body?: object } {
  const fields = isRecord(input) ? input : {};
  if (method === 'utility-secrets') return { path: HOST_SECRETS };
  if (method === 'utility-secrets-enabled') {
    const { enabled } = fields;
    if (typeof enabled !== 'boolean') throw new Error('The Vantle secret store needs enabled to be true or false.');
    return { path: HOST_SECRETS_ENABLED, body: { enabled } };
  }
  const { utilityId = null } = fields;
  if (utilityId === null) return { path: HOST_SECRET_FORGET, body: {} };
  if (!isUtilityId(utilityId)) throw new Error('Forgetting a Vantle credential needs a valid utilityId.');
  return { path: HOST_SECRET_FORGET, body: { utilityId } };
}
