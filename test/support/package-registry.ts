/*
 * Serves installed packages over HTTP in the form npm asks for: metadata built from each
 * `package.json`, and a tarball packed on demand from the package's folder. Each request is
 * recorded by its decoded path before it is answered, so failed ones are listed too. The metadata
 * carries the tarball's checksum, so both kinds of answer rely on the same cached archive.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

/** An npm registry on this machine, with the packages that are installed in a folder. */
export class PackageRegistry {
  readonly requests: string[] = [];
  readonly #server: Server;
  readonly #folder: string;

  private constructor(server: Server, folder: string) {
    this.#server = server;
    this.#folder = folder;
    server.on('request', ({ url = '' }, response) => {
      const path = decodeURIComponent(url);
      this.requests.push(path);
      try {
        response.end(this.#answer(path));
      } catch {
        response.writeHead(404).end('{}');
      }
    });
  }

  static async start(folder: string): Promise<PackageRegistry> {
    // Port 0 lets the system pick a free one, so `address` is only known once the server listens.
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    return new PackageRegistry(server, folder);
  }

  get address(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Connections kept alive would otherwise hold back the `close` event awaited below.
    this.#server.closeAllConnections();
    this.#server.close();
    await once(this.#server, 'close');
  }

  #answer(path: string): string | Buffer {
    const [, name = '', rest] = /^\/((?:@[^/]+\/)?[^/]+)(?:\/(.*))?$/.exec(path) ?? [];
    if (rest === 'package.tgz') return this.#pack(name);
    const {
      devDependencies: _,
      scripts: __,
      ...manifest
    } = JSON.parse(readFileSync(join(this.#folder, name, 'package.json'), 'utf8')) as {
      version: string;
      devDependencies?: unknown;
      scripts?: unknown;
    };
    const tarball = this.#pack(name);
    const dist = {
      tarball: `${this.address}/${name}/package.tgz`,
      shasum: createHash('sha1').update(tarball).digest('hex'),
    };
    const { version } = manifest;
    if (rest === 'latest') return JSON.stringify({ ...manifest, dist });
    return JSON.stringify({
      name,
      'dist-tags': { latest: version },
      versions: { [version]: { ...manifest, dist } },
    });
  }

  readonly #packed = new Map<string, Buffer>();
  /**
   * Packing again could yield other bytes, which would no longer match the `shasum` already handed
   * out.
   */
  #pack(name: string): Buffer {
    const known = this.#packed.get(name);
    if (known) return known;
    const packed = execFileSync(
      'tar',
      ['-cz', '--exclude=./node_modules', '--transform=s,^\\.,package,', '-C', join(this.#folder, name), '.'],
      { maxBuffer: 256 * 1024 * 1024 },
    );
    this.#packed.set(name, packed);
    return packed;
  }
}
