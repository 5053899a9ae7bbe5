/*
 * Signs a user in to and out of an online account and keeps the outcome in two places: address,
 * email and name in a stored file, the session token in the vault. Signing in checks the address,
 * posts the credentials, saves the token and then writes the file; `status` joins both places
 * again. Whether somebody is signed in depends on the vault alone, so the file can outlive a
 * session and still tell the last email.
 */
import { isLocalDevelopmentUrl } from '../../lib/local-development-url.ts';
import type { ProductAccountSignIn, ProductAccountStatus } from '../../lib/types/product-account.ts';
import { isRecord } from '../../lib/validation.ts';
import { type Log, Logger } from '../base/logger.ts';

const ACCOUNT_FILE = 'account.json';
const SESSION_REF = 'reroruv_account_session';
/**
 * The signal also covers reading the body: a reply that stalls midway ends as an unreadable
 * answer.
 */
const TIMEOUT_MS = 15_000;

export interface ProductAccountVault {
  save(value: string, ref: string, metadata: { label: string }): Promise<string>;
  resolve(ref: string): Promise<string>;
  exists(ref: string): Promise<boolean>;
  remove(ref: string): Promise<void>;
}

export interface ProductAccountOptions {
  storage: { read(path: string): Promise<unknown>; write(path: string, value: unknown): Promise<void> };
  /** Absent until the desktop's keyring can be asked. */
  vault: () => ProductAccountVault | undefined;
  log?: Log;
}

/**
 * The user's account with the product's own online service. The service answers JSON: `POST /v1/sign-in` and `/v1/sign-up`
 * take `email`, `password` and `name`, and give a `token`; `POST /v1/sign-out` ends the token's session.
 */
export class ProductAccountService {
  readonly #options: ProductAccountOptions;
  readonly #log: Log;

  constructor(options: ProductAccountOptions) {
    this.#options = options;
    this.#log = options.log ?? Logger;
  }

  /**
   * The file's content is unchecked data, so a field that is missing or not a string is left out
   * of the result.
   */
  async status(): Promise<ProductAccountStatus> {
    const stored = await this.#options.storage.read(ACCOUNT_FILE);
    const { apiBase, email, name } = isRecord(stored) ? stored : {};
    return {
      signedIn: (await this.#options.vault()?.exists(SESSION_REF)) ?? false,
      ...(typeof apiBase === 'string' && { apiBase }),
      ...(typeof email === 'string' && { email }),
      ...(typeof name === 'string' && { name }),
    };
  }

  /** With a name, under a new account. */
  async signIn({ apiBase, email, password, name }: ProductAccountSignIn): Promise<ProductAccountStatus> {
    // Address and vault come before the request, so no session is opened at the service that could
    // not be kept here.
    const base = checkedBase(apiBase);
    const vault = this.#options.vault();
    if (!vault) throw new Error('Secrets are not available yet. Try again in a moment.');
    const answer = await post(new URL(name ? 'v1/sign-up' : 'v1/sign-in', base), {
      email,
      password,
      ...(name && { name }),
    });
    if (!isRecord(answer) || typeof answer.token !== 'string' || answer.token === '')
      throw new Error('The service did not answer with a session');
    // The token goes first: if the vault fails, the file still describes the earlier account.
    await vault.save(answer.token, SESSION_REF, { label: 'Account session' });
    // A name from the service wins over the one typed in.
    const known = typeof answer.name === 'string' ? answer.name : name;
    await this.#options.storage.write(ACCOUNT_FILE, { apiBase: base.href, email, ...(known && { name: known }) });
    return this.status();
  }

  /** Here at once, and there as far as the service can be reached. */
  async signOut(): Promise<ProductAccountStatus> {
    const vault = this.#options.vault();
    const { apiBase } = await this.status();
    // A token that can't be read must not stop its removal; the service is then not told.
    const token = await vault?.resolve(SESSION_REF).catch(() => undefined);
    // Removed before the request, so an unreachable service can't keep the user signed in here.
    await vault?.remove(SESSION_REF);
    if (token && apiBase) {
      await post(new URL('v1/sign-out', checkedBase(apiBase)), {}, token).catch((error: unknown) =>
        this.#log.info('The account session could not be ended at the service:', error),
      );
    }
    return this.status();
  }
}

/** The password travels to this address, so nobody on the way may read it. */
function checkedBase(apiBase: string): URL {
  // `URL.parse` gives null for a malformed address instead of throwing, so both cases end in the
  // same message.
  const url = URL.parse(apiBase.trim());
  if (!url || (url.protocol !== 'https:' && !isLocalDevelopmentUrl(url.href)))
    throw new TypeError('The service address must begin with https://');
  url.search = '';
  url.hash = '';
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return url;
}

async function post(url: URL, body: unknown, token?: string): Promise<unknown> {
  const response = await fetch(url, {
    method: 'POST',
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(TIMEOUT_MS),
    // A redirect could lead the password elsewhere.
    redirect: 'error',
    headers: { 'content-type': 'application/json', ...(token !== undefined && { authorization: `Bearer ${token}` }) },
  }).catch((cause: unknown) => {
    // Timeouts and refused redirects end here too; `cause` tells them apart.
    throw new Error(`${url.host} could not be reached. Check the address and your connection.`, { cause });
  });
  // A body that isn't JSON becomes undefined, so an empty reply to a sign-out passes and an error
  // page falls back to the status code.
  const answer: unknown = await response.json().catch(() => undefined);
  if (response.ok) return answer;
  throw new Error(
    isRecord(answer) && typeof answer.message === 'string'
      ? answer.message
      : `The service refused the request (${response.status}).`,
  );
}
