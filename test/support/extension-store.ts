import { execFile } from 'node:child_process';
import { createHash, createPublicKey } from 'node:crypto';
import { once } from 'node:events';
import { cp, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { deriveExtensionId } from '../../src/main/extensions/packages/extension-key.ts';

const PROGRAMS = join(import.meta.dirname, '../programs/node_modules');
/** Extensions as people install them: they have a content script and a pop-up, an options page, a module as worker. */
export const REAL_EXTENSIONS = {
  consent: join(PROGRAMS, '@duckduckgo/autoconsent/dist/addon-mv3'),
  recorder: join(PROGRAMS, 'puppeteer-stream/extension'),
  remote: join(PROGRAMS, 'playwriter/dist/extension'),
} as const;

interface Release {
  version: string;
  bytes: Buffer;
  /** What the store says of it, where that is not the truth. */
  declared: { hash?: string; size?: number };
}

/** The Chrome Web Store, with packages that the browser itself has packed and signed. */
export class ExtensionStore {
  readonly #server: Server;
  readonly #folder: string;
  readonly #releases = new Map<string, Release>();
  /** How many requests for a release are being answered, and the most there were. */
  readonly load = { now: 0, most: 0 };
  /** The first request for a release is answered once so many are there. */
  gathers = 1;
  readonly #gathered = Promise.withResolvers<void>();

  private constructor(server: Server, folder: string) {
    this.#server = server;
    this.#folder = folder;
    server.on('request', ({ url = '' }, response) => void this.#answer(new URL(url, this.url), response));
  }

  /** Works in an empty folder. */
  static async start(folder: string): Promise<ExtensionStore> {
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    return new ExtensionStore(server, folder);
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** The name stands for a publisher: under the same one, an extension keeps its id, which is answered. */
  async publish(publisher: string, source: string, change: (manifest: Manifest) => void = () => {}): Promise<string> {
    const folder = join(await mkdtemp(join(this.#folder, 'package-')), basename(source));
    await cp(source, folder, { recursive: true });
    const manifestPath = join(folder, 'manifest.json');
    const manifest = JSON.parse(await readFile(manifestPath, 'utf8')) as Manifest;
    // A store's package has none: its publisher's signature says whose it is.
    delete manifest['key'];
    change(manifest);
    await writeFile(manifestPath, JSON.stringify(manifest));
    const key = join(this.#folder, `${publisher}.pem`);
    const hasKey = await readFile(key).then(
      () => true,
      () => false,
    );
    await promisify(execFile)(process.env['RERORUV_BROWSER'] ?? 'chromium', [
      '--headless',
      '--no-sandbox',
      `--user-data-dir=${join(this.#folder, 'profile')}`,
      `--pack-extension=${folder}`,
      ...(hasKey ? [`--pack-extension-key=${key}`] : []),
    ]);
    if (!hasKey) await cp(`${folder}.pem`, key);
    const id = idOf(await readFile(key, 'utf8'));
    this.#releases.set(id, { version: manifest.version, bytes: await readFile(`${folder}.crx`), declared: {} });
    return id;
  }

  release(id: string): Release {
    const release = this.#releases.get(id);
    if (!release) throw new Error('The store has no such extension');
    return release;
  }

  /** Serves bytes as an extension's package. */
  offer(id: string, bytes: Buffer, version = '1.0'): void {
    this.#releases.set(id, { version, bytes, declared: {} });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.closeAllConnections();
    this.#server.close();
    await once(this.#server, 'close');
  }

  async #answer({ pathname, searchParams }: URL, response: ServerResponse): Promise<void> {
    if (pathname !== '/') {
      response.end(this.#releases.get(pathname.slice(1))?.bytes);
      return;
    }
    const asked = new URLSearchParams(searchParams.get('x') ?? '');
    const id = asked.get('id') ?? '';
    this.load.now += 1;
    this.load.most = Math.max(this.load.most, this.load.now);
    if (this.load.now >= this.gathers) this.#gathered.resolve();
    await this.#gathered.promise;
    await new Promise((resolve) => setTimeout(resolve, 20));
    this.load.now -= 1;
    response.end(
      `<?xml version="1.0" encoding="UTF-8"?><gupdate xmlns="http://www.google.com/update2/response" protocol="2.0"><app appid="${id}" status="ok">${this.#describe(id, asked.get('v'))}</app></gupdate>`,
    );
  }

  #describe(id: string, installed: string | null): string {
    const release = this.#releases.get(id);
    if (!release) return '<updatecheck status="error-unknownApplication"/>';
    if (release.version === installed) return '<updatecheck status="noupdate"/>';
    const { version, bytes, declared } = release;
    const hash = declared.hash ?? createHash('sha256').update(bytes).digest('hex');
    return `<updatecheck codebase="${this.url}/${id}?a=1&amp;b=2" fp="" hash_sha256="${hash}" size="${declared.size ?? bytes.length}" status="ok" version="${version}"/>`;
  }
}

type Manifest = Record<string, unknown> & { version: string };

function idOf(privateKey: string): string {
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'der' });
  return deriveExtensionId(publicKey);
}
