/*
 * Keeps each value as an item of the desktop keyring by running `secret-tool`. Lookups, stores and
 * removals name the same service and key attributes, so they meet the same item. The exit decides
 * the outcome: 0 is success, a silent 1 means that the item is absent, and the rest becomes an
 * error or, in the probe, a reason for being unavailable.
 */
import { VANTLE_UTILITY_SECRET_SERVICE } from './secret-names.ts';
import type { ProbeResult, RunSecretCommand, SecretBackend, SecretCommandResult } from './secret-backend.ts';

const PROBE_KEY = 'probe';

/** The desktop's keyring, through the `secret-tool` program. */
export class LinuxSecretServiceBackend implements SecretBackend {
  readonly id = 'linux-secret-service';
  readonly #run: RunSecretCommand;
  readonly #environment: NodeJS.ProcessEnv;

  constructor(run: RunSecretCommand, environment: NodeJS.ProcessEnv) {
    this.#run = run;
    this.#environment = environment;
  }

  async probe(): Promise<ProbeResult> {
    if (!this.#environment['DBUS_SESSION_BUS_ADDRESS'])
      return unavailable('No desktop session is open for this account, so its keyring cannot be reached.');
    // Nothing is written for the probe. A miss is as good as a hit, because the keyring had to
    // respond to report it.
    const result = await this.#run(['secret-tool', 'lookup', ...attributes(PROBE_KEY)]);
    if (result.code === undefined)
      return unavailable('The program `secret-tool` is not installed. It comes with libsecret-tools.');
    if (result.code === 0 || isMiss(result)) return { available: true };
    return unavailable(`The keyring of this account does not answer${detailOf(result)}.`);
  }

  async read(key: string): Promise<string | undefined> {
    const result = await this.#run(['secret-tool', 'lookup', ...attributes(key)]);
    if (result.code === 0) return result.stdout;
    if (isMiss(result)) return undefined;
    throw failure('read', key, result);
  }

  async write(key: string, value: string): Promise<void> {
    // The value travels as input, and storing under the same attributes again replaces the item.
    const result = await this.#run(['secret-tool', 'store', '--label=Reroruv', ...attributes(key)], value);
    if (result.code !== 0) throw failure('write', key, result);
  }

  async remove(key: string): Promise<void> {
    const result = await this.#run(['secret-tool', 'clear', ...attributes(key)]);
    // Removing an absent item ends with the silent exit 1, which the interface does not count as a
    // failure.
    if (result.code !== 0 && !isMiss(result)) throw failure('remove', key, result);
  }
}

function attributes(key: string): string[] {
  return ['service', VANTLE_UTILITY_SECRET_SERVICE, 'key', key];
}

/** A keyring without the item has nothing to say; one that fails says why. */
function isMiss({ code, stderr }: SecretCommandResult): boolean {
  return code === 1 && stderr === '';
}

function detailOf({ stderr }: SecretCommandResult): string {
  // Empty when the program said nothing; otherwise at most 300 characters go into the message.
  return stderr && `: ${stderr.slice(0, 300)}`;
}

function failure(verb: string, key: string, result: SecretCommandResult): Error {
  return new Error(
    `The secret service could not ${verb} \`${key}\` (secret-tool exit ${result.code ?? 'unknown'}${detailOf(result)}).`,
  );
}

function unavailable(reason: string): ProbeResult {
  return { available: false, reason };
}
