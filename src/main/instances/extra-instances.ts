import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import type { Dialogs } from '../../shell/index.ts';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { type Log, Logger } from '../base/logger.ts';
import { processExists } from '../base/process-exists.ts';

const MAX_EXTRA_INSTANCES = 8;
/** Tells a launched instance which slot is its own. */
const SLOT_VARIABLE = 'RERORUV_INSTANCE_SLOT';
const SLOTS_FOLDER = 'electron-instances';
/** In this time a new instance has made itself known to the others. */
const START_LIMIT_MS = 60_000;

type NewInstanceResult =
  | { ok: true; slot: number }
  | { ok: false; reason: 'limit' }
  | { ok: false; reason: 'spawn'; detail: string };

interface ExtraInstancesOptions {
  root: string;
  /** What starts the app, with its arguments. */
  command: readonly string[];
  dialogs: Pick<Dialogs, 'showMessage'>;
  instances: { isRunOwnerAlive(pid: number): boolean };
  environment?: NodeJS.ProcessEnv;
  log?: Log;
}

/** The slot this launch was started for; nothing for an ordinary one. */
export function instanceSlot(environment: NodeJS.ProcessEnv = process.env): number | undefined {
  const slot = Number(environment[SLOT_VARIABLE]);
  return Number.isInteger(slot) && slot >= 1 && slot <= MAX_EXTRA_INSTANCES ? slot : undefined;
}

/** Each slot has a browser profile of its own: two browsers on one would damage it. */
export function slotProfile(root: string, slot: number): string {
  return join(root, SLOTS_FOLDER, `slot-${slot}`);
}

/** Of the instance that an ordinary launch starts. */
export const firstProfile = (root: string): string =>
  join(root, isUnpackagedLaunch() ? 'dev-browser-profile' : 'electron');

/** Of all instances that there can be. */
export const allProfiles = (root: string): string[] => [
  firstProfile(root),
  ...Array.from({ length: MAX_EXTRA_INSTANCES }, (_, index) => slotProfile(root, index + 1)),
];

/** Of the extra instances that are gone. */
export const endedProfiles = (root: string, instances: ExtraInstancesOptions['instances']): string[] =>
  Array.from({ length: MAX_EXTRA_INSTANCES }, (_, index) => index + 1)
    .filter((slot) => !isTaken(pidFile(root, slot), instances))
    .map((slot) => slotProfile(root, slot));

/** Called by the instance that runs in the slot. */
export function occupySlot(root: string, slot: number, log: Log = Logger): void {
  try {
    writeFileSync(pidFile(root, slot), String(process.pid), { mode: 0o600 });
  } catch (error) {
    log.error('Extra instance profile could not be configured:', error);
  }
}

/** More windows of the app, each a process of its own on the same projects and threads. */
export class ExtraInstances {
  readonly #with: ExtraInstancesOptions;
  readonly #log: Log;

  constructor(options: ExtraInstancesOptions) {
    this.#with = options;
    this.#log = options.log ?? Logger;
  }

  /** For the user's wish in a menu. Never rejects. */
  async openNewInstance(): Promise<void> {
    const result = this.spawnNewInstance();
    if (result.ok) return;
    const detail =
      result.reason === 'limit'
        ? `The maximum of ${MAX_EXTRA_INSTANCES} extra instances is already running. Close one and try again.`
        : result.detail || 'The new instance could not be started.';
    try {
      await this.#with.dialogs.showMessage({
        type: 'warning',
        title: 'New Instance',
        message: `A second ${APP_NAME} could not be opened`,
        detail,
        buttons: ['OK'],
      });
    } catch (error) {
      this.#log.error('Could not report the failed new instance', error);
    }
  }

  spawnNewInstance(): NewInstanceResult {
    const {
      root,
      command: [program = process.execPath, ...args],
      environment = process.env,
    } = this.#with;
    let slot: number | undefined;
    try {
      mkdirSync(join(root, SLOTS_FOLDER), { recursive: true, mode: 0o700 });
      slot = this.#reserveSlot();
      if (slot === undefined) return { ok: false, reason: 'limit' };
    } catch (error) {
      this.#log.error('Could not prepare the new instance profile', error);
      return this.#failed(slot, error);
    }
    try {
      const child = spawn(program, args, {
        detached: true,
        stdio: 'ignore',
        env: { ...environment, [SLOT_VARIABLE]: String(slot) },
      });
      child.on('error', (error) => this.#log.error('New instance could not start', error));
      if (child.pid === undefined) return this.#failed(slot, '');
      // Until it has come up, its slot is taken in its name.
      writeFileSync(pidFile(root, slot), String(child.pid), { mode: 0o600 });
      child.unref();
      this.#log.info('Opened a new instance', { slot, pid: child.pid });
      return { ok: true, slot };
    } catch (error) {
      this.#log.error('New instance could not start', error);
      return this.#failed(slot, error);
    }
  }

  /** In the name of this process at first, so that another instance does not take the same one. */
  #reserveSlot(): number | undefined {
    for (let slot = 1; slot <= MAX_EXTRA_INSTANCES; slot += 1) {
      const path = pidFile(this.#with.root, slot);
      if (isTaken(path, this.#with.instances)) continue;
      rmSync(path, { force: true });
      try {
        writeFileSync(path, String(process.pid), { mode: 0o600, flag: 'wx' });
        return slot;
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
      }
    }
    return undefined;
  }

  #failed(slot: number | undefined, error: unknown): NewInstanceResult {
    if (slot !== undefined) rmSync(pidFile(this.#with.root, slot), { force: true });
    return { ok: false, reason: 'spawn', detail: errorText(error) };
  }
}

/** The number of a process that is long gone may belong to any program by now. */
function isTaken(path: string, instances: ExtraInstancesOptions['instances']): boolean {
  try {
    const pid = Number(readFileSync(path, 'utf8'));
    if (!Number.isInteger(pid) || pid <= 0 || !processExists(pid)) return false;
    return instances.isRunOwnerAlive(pid) || Date.now() - statSync(path).mtimeMs < START_LIMIT_MS;
  } catch {
    return false;
  }
}

/** Beside the profile, which the browser may empty. */
function pidFile(root: string, slot: number): string {
  return `${slotProfile(root, slot)}.pid`;
}
