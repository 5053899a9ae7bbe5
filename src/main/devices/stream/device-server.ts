/*
 * Keeps one copy of the scrcpy server below the configuration root and gives out its path,
 * downloading it only when the file is absent. `path` looks on disk first and otherwise runs
 * `#fetch` through the shared `#fetches`. A failed download becomes a log line and undefined, so a
 * caller meets a missing server as a value and not as an exception.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { fetchVerified } from '../../base/fetch-verified.ts';
import type { Log } from '../../base/logger.ts';
import { writeWhole } from '../../base/stored-files.ts';
import { SCRCPY_VERSION } from './scrcpy-version.ts';

const RELEASE = `https://github.com/Genymobile/scrcpy/releases/download/v${SCRCPY_VERSION}/scrcpy-server-v${SCRCPY_VERSION}`;
/**
 * The digest and the size belong to the release that SCRCPY_VERSION names, so all three change
 * together. A download from the address in the environment must match them too.
 */
const SHA256 = 'deacb991ed2509715160ffdc7907e47b4160eb30d1566217e9047fd5b8850cae';
const MAX_BYTES = 733_706;

/** The program that runs on an Android device to send its screen as video. It is fetched when the first device is watched. */
export class DeviceServer {
  readonly #file: string;
  readonly #log: Pick<Log, 'dev'>;
  readonly #fetches = new SingleFlight<string | undefined>();

  constructor(configRoot: string, log: Pick<Log, 'dev'>) {
    // With the version in the name, a new SCRCPY_VERSION looks for a new file and does not take up
    // the old one.
    this.#file = join(configRoot, 'devices', `scrcpy-server-v${SCRCPY_VERSION}`);
    this.#log = log;
  }

  /** Undefined when it cannot be had now. */
  async path(): Promise<string | undefined> {
    return existsSync(this.#file) ? this.#file : await this.#fetches.run('', () => this.#fetch());
  }

  async #fetch(): Promise<string | undefined> {
    try {
      await mkdir(dirname(this.#file), { recursive: true });
      await writeWhole(this.#file, (destination) =>
        fetchVerified({
          url: process.env['RERORUV_DEVICE_SERVER_URL'] || RELEASE,
          destination,
          checksum: { algorithm: 'sha256', encoding: 'hex', digest: SHA256 },
          maxBytes: MAX_BYTES,
          messages: {
            tooLarge: 'The device server is larger than its release',
            mismatch: 'The device server is not the one that was released',
          },
        }),
      );
      return this.#file;
    } catch (error) {
      this.#log.dev('The device server could not be fetched, so devices are shown as stills:', error);
      return undefined;
    }
  }
}
