/*
 * Connects pages with one `ProductAccountService`, which is built at registration and returned so
 * that the caller holds the instance the channels use. Sign-in details arrive as unknown data and
 * become a typed value before the service gets them.
 */
import type { ProductAccountSignIn } from '../../lib/types/product-account.ts';
import { isRecord } from '../../lib/validation.ts';
import { type ProductAccountOptions, ProductAccountService } from '../system/product-account-service.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface ProductAccountHandlerContext extends ProductAccountOptions {
  ipc: Pick<TrustedIpcMain, 'handle'>;
}

/** The user's account with the product's own online service. */
export function registerReroruvAccountHandlers({
  ipc,
  ...options
}: ProductAccountHandlerContext): ProductAccountService {
  const account = new ProductAccountService(options);
  ipc.handle('reroruvAccount:status', () => account.status());
  ipc.handle('reroruvAccount:signIn', (_event, details) => account.signIn(signInInput(details)));
  ipc.handle('reroruvAccount:signOut', () => account.signOut());
  return account;
}

function signInInput(value: unknown): ProductAccountSignIn {
  if (!isRecord(value)) throw new TypeError('Sign-in details are required.');
  // A missing name and one made of blanks both end as '', and the result then has no `name` key at
  // all.
  const name = value.name === undefined ? '' : text(value.name, 'Name', 200).trim();
  // Address and email are trimmed before the emptiness check, so blanks alone fail. The password
  // stays as typed, because spaces may belong to it.
  return {
    apiBase: required(text(value.apiBase, 'Service address', 2_048).trim(), 'Service address'),
    email: required(text(value.email, 'Email', 320).trim(), 'Email'),
    password: required(text(value.password, 'Password', 1_024), 'Password'),
    ...(name !== '' && { name }),
  };
}

/**
 * The limit counts the text as sent, before the caller trims it.
 */
function text(value: unknown, label: string, maximumLength: number): string {
  if (typeof value !== 'string' || value.length > maximumLength)
    throw new TypeError(`${label} must be text of at most ${maximumLength} characters`);
  return value;
}

function required(value: string, label: string): string {
  if (value === '') throw new TypeError(`${label} must not be empty`);
  return value;
}
