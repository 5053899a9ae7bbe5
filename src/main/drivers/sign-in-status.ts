import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJsonc } from '../../lib/formats/jsonc.ts';
import type { HarnessAuthEntry, HarnessAuthStatus } from '../../lib/types/harness.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import { readHarnessHomeFile } from './harness-runtime.ts';
import type { AccountEnvironment, SignIn } from './sign-in.ts';

export const SIGNED_OUT: HarnessAuthStatus = { state: 'unauthenticated', accounts: [] };
/** What asking a harness for its user may take. */
export const STATUS_LIMITS = { timeoutMs: 12_000, maxOutputBytes: 1_048_576 };

/** The form in which ids of providers are compared. */
export function accountId(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '');
}

export function signedIn(accounts: HarnessAuthEntry[]): HarnessAuthStatus {
  return { state: 'authenticated', accounts };
}

export function fromAccounts(accounts: HarnessAuthEntry[]): HarnessAuthStatus {
  return accounts.length > 0 ? signedIn(accounts) : SIGNED_OUT;
}

export function unrecognised(detail: string, succeeded: boolean): HarnessAuthStatus {
  return { state: succeeded ? 'unknown' : 'error', accounts: [], detail };
}

export function method(value: unknown): { method?: string } {
  const way = text(value);
  return way === undefined ? {} : { method: way };
}

export function text(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** The members of an object that are objects themselves, in file order. */
export function members(value: unknown): [string, UnknownRecord][] {
  return isRecord(value)
    ? Object.entries(value).filter((entry): entry is [string, UnknownRecord] => isRecord(entry[1]))
    : [];
}

/** A harness that Windows runs in its Linux keeps its files there; a project's own Linux comes first. */
export async function readHomeObject(
  command: string,
  relativePath: string,
  home: string,
  projectPath?: string,
): Promise<UnknownRecord | undefined> {
  const inLinux = await readHarnessHomeFile(command, relativePath, projectPath);
  return inLinux === undefined ? readObject(join(home, relativePath)) : objectIn(inLinux ?? '');
}

/** The harness's own file; one that is missing or damaged holds nothing to report. */
export async function readObject(path: string): Promise<UnknownRecord | undefined> {
  return objectIn(await readFile(path, 'utf8').catch(() => ''));
}

/** People write comments into some of them. */
function objectIn(text: string): UnknownRecord | undefined {
  const value = parseJsonc(text)?.value;
  return isRecord(value) ? value : undefined;
}

/** False when a harness's credential file is there but cannot be understood: it may hold a sign-in that its status does not show. */
export async function credentialsAreReadable(
  signIn: Pick<SignIn, 'credentialsFile'> | undefined,
  environment: AccountEnvironment,
): Promise<boolean> {
  const path = signIn?.credentialsFile?.(environment);
  const exists = path !== undefined && (await pathIsAccessible(path));
  return !exists || (await readObject(path)) !== undefined;
}
