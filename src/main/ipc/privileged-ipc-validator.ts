import { lstat, realpath } from 'node:fs/promises';
import { isAbsolute, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { SUPPORT_EMAIL } from '../../lib/brand.ts';
import type { IpcEvent, SenderFrame } from '../../shell/index.ts';
import { Logger } from '../base/logger.ts';
import { isInside } from '../base/contained-path.ts';

const MAX_EXTERNAL_URL_LENGTH = 8_192;
const MAX_SCOPED_PATH_LENGTH = 16_384;
const MAX_LOGGED_URL_LENGTH = 512;
const WEB_PROTOCOLS = new Set(['https:', 'http:']);
const CONTROL_CHARACTER = /\p{Cc}/u;
const UNTRUSTED_SENDER = 'Privileged IPC rejected: sender frame is not trusted';

/** Who may name which local paths. Asked anew at every call, so that changes take effect at once. */
export interface PathScopes {
  projectRoots(): Promise<readonly string[]>;
  appArtifactRoots(): Promise<readonly string[]>;
  /** Whether one canonical file is approved for itself. */
  isApprovedFile?(path: string): Promise<boolean>;
}

type ScopedPathReason = 'missing' | 'out_of_scope';

/** A well-formed path that was refused. */
export class ScopedPathError extends Error {
  override readonly name = 'ScopedPathError';
  readonly reason: ScopedPathReason;

  constructor(reason: ScopedPathReason) {
    super(
      reason === 'missing'
        ? 'Path does not resolve to an existing file or directory'
        : 'Path is outside the approved project or user-selected scopes',
    );
    this.reason = reason;
  }
}

/** Decides which documents may ask the main process at all, and which addresses and paths they may name. */
export class PrivilegedIpcValidator {
  readonly #navigationTargets: ReadonlySet<string>;
  readonly #scopes: PathScopes | undefined;
  readonly #userSelectedFiles = new Set<string>();
  readonly #userSelectedRoots = new Set<string>();

  constructor(options: { navigationTargets?: readonly string[]; scopes?: PathScopes } = {}) {
    const targets = (options.navigationTargets ?? []).map((target) => normalizedAddress(target, 'keep-fragment'));
    this.#navigationTargets = new Set(targets.filter((target) => target !== null));
    this.#scopes = options.scopes;
  }

  /** Only the top frame of one of the app's own documents. Neither query nor fragment loads another document. */
  isTrustedSenderFrame(frame: SenderFrame | null | undefined): boolean {
    if (!frame || typeof frame.url !== 'string' || frame.url === '' || frame.parent) return false;
    return this.#isTarget(normalizedAddress(frame.url, 'drop-fragment'));
  }

  assertTrustedSender(event: Pick<IpcEvent, 'senderFrame'>): void {
    const frame = event.senderFrame;
    if (this.isTrustedSenderFrame(frame)) return;
    Logger.error(UNTRUSTED_SENDER, {
      url: typeof frame?.url === 'string' ? frame.url.slice(0, MAX_LOGGED_URL_LENGTH) : '',
      subframe: Boolean(frame?.parent),
    });
    throw new Error(UNTRUSTED_SENDER);
  }

  /** Whether the app window may show this address. */
  isTrustedNavigation(url: string): boolean {
    return this.#isTarget(normalizedAddress(url, 'keep-fragment'));
  }

  /** The address, fit to be handed to the operating system's default program. */
  validateExternalUrl(value: unknown): string {
    if (typeof value !== 'string' || value === '' || value.length > MAX_EXTERNAL_URL_LENGTH) {
      throw new TypeError(`External URL must be a string of at most ${MAX_EXTERNAL_URL_LENGTH} characters`);
    }
    if (CONTROL_CHARACTER.test(value)) throw new TypeError('External URL must not contain control characters');
    const url = URL.parse(value);
    if (url === null) throw new TypeError('External URL is malformed');
    if (url.protocol === 'mailto:' && url.pathname === SUPPORT_EMAIL) {
      // A mail program could be made to attach files or copy others by further keys.
      if ([...url.searchParams.keys()].some((key) => key !== 'subject' && key !== 'body')) {
        throw new TypeError('Support email accepts only a subject and body');
      }
      return url.href;
    }
    if (!WEB_PROTOCOLS.has(url.protocol)) throw new TypeError(`External URL scheme "${url.protocol}" is not supported`);
    if (url.username !== '' || url.password !== '') throw new TypeError('External URL must not contain credentials');
    return url.href;
  }

  /** Admits one file the user chose. A path that does not exist is not recorded. */
  async registerUserSelectedFile(path: string): Promise<void> {
    await grant(this.#userSelectedFiles, path);
  }

  /** Admits everything below a folder the user chose. */
  async registerUserSelectedRoot(path: string): Promise<void> {
    await grant(this.#userSelectedRoots, path);
  }

  /** The canonical path of what a page names, if a page may reach it. Act on the answer, never on the page's text. */
  async resolveScopedPath(value: unknown): Promise<string> {
    const path = await canonicalOf(absolutePath(value));
    if (path === null) throw new ScopedPathError('missing');
    if (this.#userSelectedFiles.has(path)) return path;
    if (await this.#scopes?.isApprovedFile?.(path)) return path;
    for (const root of await this.#roots()) {
      const canonicalRoot = await canonicalOf(root);
      if (canonicalRoot !== null && isInside(canonicalRoot, path)) return path;
    }
    throw new ScopedPathError('out_of_scope');
  }

  /** As `resolveScopedPath`, for what a page wants copied. A link stays one: whoever copies refuses it, with the reason. */
  async resolveScopedSource(path: string): Promise<string> {
    const canonical = await this.resolveScopedPath(path);
    return (await lstat(path)).isSymbolicLink() ? path : canonical;
  }

  async #roots(): Promise<string[]> {
    const [projects, artifacts] = await Promise.all([
      this.#scopes?.projectRoots() ?? [],
      this.#scopes?.appArtifactRoots() ?? [],
    ]);
    return [...projects, ...artifacts, ...this.#userSelectedRoots].filter(
      (root) => typeof root === 'string' && root !== '',
    );
  }

  #isTarget(address: string | null): boolean {
    return address !== null && this.#navigationTargets.has(address);
  }
}

function normalizedAddress(value: string, fragment: 'keep-fragment' | 'drop-fragment'): string | null {
  const url = URL.parse(value);
  if (url === null) return null;
  url.search = '';
  if (fragment === 'drop-fragment') url.hash = '';
  return url.href;
}

function absolutePath(value: unknown): string {
  if (typeof value !== 'string' || value === '' || value.length > MAX_SCOPED_PATH_LENGTH) {
    throw new TypeError(`Path must be a string of at most ${MAX_SCOPED_PATH_LENGTH} characters`);
  }
  if (CONTROL_CHARACTER.test(value)) throw new TypeError('Path must not contain control characters');
  const path = value.startsWith('file://') ? pathOfFileUrl(value) : value;
  if (!isAbsolute(path)) throw new TypeError('Path must be absolute');
  return normalize(path);
}

function pathOfFileUrl(url: string): string {
  try {
    return fileURLToPath(url);
  } catch {
    throw new TypeError('Path is not a valid file URL');
  }
}

async function canonicalOf(path: string): Promise<string | null> {
  try {
    return await realpath(path);
  } catch {
    return null;
  }
}

async function grant(granted: Set<string>, path: string): Promise<void> {
  const canonical = await canonicalOf(path);
  if (canonical !== null) granted.add(canonical);
}
