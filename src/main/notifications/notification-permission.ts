/*
 * Tracks whether macOS lets the app's notices through, sends a test notice and opens the system's
 * notification settings. Deliveries drive the state: a shown notice leads to recordShown, a thrown
 * error to recordFailure, and both pass through #change, which tells the listener and stores the
 * status. The stored status has to be read before the first verification, because it decides
 * whether one is sent. Off macOS the status stays at its first value and is left out of the
 * answer.
 */
import { dirname, join } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import type {
  NotificationPermission as PermissionAnswer,
  NotificationTestResult,
} from '../../lib/types/notification.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Notifications } from '../../shell/notifications.ts';
import { type Log, Logger } from '../base/logger.ts';
import { runProgram } from '../base/run-program.ts';

const PERMISSION_FILE = 'notifications/permission.json';
/**
 * answer() may be called often while the status is denied, and without this pause each call would
 * attempt another notice.
 */
const VERIFY_INTERVAL_MS = 5_000;
const TEST_TIMEOUT_MS = 8_000;
const READ_LIMITS = { timeoutMs: 5_000, maxBytes: 65_536 };
const SETTINGS_LINKS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.notifications',
  win32: 'ms-settings:notifications',
};

export const UNSUPPORTED = 'System notifications are not supported on this device.';

type Status = 'prompt' | 'granted' | 'denied';

export interface AppIdentity {
  bundleIdentifier: string;
  signatureIdentifier: string;
}

export interface NotificationPermissionOptions {
  storage: { read(path: string): Promise<unknown>; write(path: string, value: unknown): Promise<void> };
  native: Notifications;
  openLink(url: string): Promise<unknown>;
  changed(answer: PermissionAnswer): void;
  platform?: NodeJS.Platform;
  /** Nothing where either name can't be read. */
  readIdentity?: () => Promise<AppIdentity | undefined>;
  log?: Log;
}

/**
 * Whether notices reach the user. macOS does not tell, so each delivery is the answer: one that is shown proves the
 * permission, and only its own refusal denies it. Other systems ask nobody.
 */
export class NotificationPermission {
  readonly #with: NotificationPermissionOptions;
  readonly #isMac: boolean;
  readonly #log: Log;
  #status: Status = 'prompt';
  /**
   * Set while the last refusal came with two differing names. It is not stored: after a restart a
   * denied status first reads as 'macos-denied', until a verification finds the mismatch again.
   */
  #mismatch: AppIdentity | undefined;
  #isMismatchLogged = false;
  /**
   * Zero lets the first verification through at once, since Date.now() is far above the interval.
   */
  #verifiedAt = 0;

  constructor(options: NotificationPermissionOptions) {
    this.#with = options;
    this.#isMac = (options.platform ?? process.platform) === 'darwin';
    this.#log = options.log ?? Logger;
  }

  async start(): Promise<void> {
    if (!this.#isMac) return;
    try {
      const stored = await this.#with.storage.read(PERMISSION_FILE);
      if (isRecord(stored) && isStatus(stored.status)) this.#status = stored.status;
    } catch (error) {
      this.#log.dev('Notification permission state restore failed:', error);
    }
    // A stored grant is believed without a notice; 'prompt' and 'denied' are tried again. Start
    // does not wait for the outcome, which arrives through changed.
    if (this.#status !== 'granted') void this.#verify();
  }

  /** Asking also finds out whether a refusal still stands. */
  answer(): PermissionAnswer {
    if (this.#status === 'denied') void this.#verify();
    // This is the answer known so far. If the verification finds a new one, it follows through
    // changed.
    return this.#answer();
  }

  async openSettings(): Promise<boolean> {
    const link = SETTINGS_LINKS[this.#with.platform ?? process.platform];
    // Platforms without an entry, such as Linux, open nothing and get false.
    if (link === undefined) return false;
    await this.#with.openLink(link);
    return true;
  }

  async recordShown(): Promise<void> {
    if (!this.#isMac) return;
    // Left in place, the old mismatch would still be blamed by #describeRefusal when a later test
    // fails for another reason.
    this.#mismatch = undefined;
    if (this.#status !== 'granted') await this.#change('granted');
  }

  /** Anything but the system's refusal may pass, and must not mark the app as blocked. */
  async recordFailure(error: unknown): Promise<void> {
    if (!this.#isMac || !isRefusal(error)) return;
    // Noted now because #mismatch is overwritten below, and the last line needs the old value to
    // see whether the reason has changed.
    const before = { status: this.#status, mismatch: this.#mismatch !== undefined };
    const identity = await (this.#with.readIdentity ?? readMacIdentity)();
    // An identity that can't be read counts as no mismatch, so the reason falls back to
    // 'macos-denied'.
    this.#mismatch = identity && identity.bundleIdentifier !== identity.signatureIdentifier ? identity : undefined;
    if (this.#mismatch && !this.#isMismatchLogged) {
      this.#isMismatchLogged = true;
      const { signatureIdentifier, bundleIdentifier } = this.#mismatch;
      this.#log.error(
        `System notifications cannot be delivered by this build: it is signed as "${signatureIdentifier}" but its bundle identifier is "${bundleIdentifier}", and macOS refuses every notification request whose signing identity differs from the requested bundle identifier.`,
      );
    }
    // A repeated refusal with the same reason tells nobody and writes nothing. Going from
    // 'macos-denied' to a mismatch is passed on although the status stays 'denied'.
    if (before.status !== 'denied' || before.mismatch !== (this.#mismatch !== undefined)) await this.#change('denied');
  }

  async test(silent: boolean): Promise<NotificationTestResult> {
    const timeout = Promise.withResolvers<NotificationTestResult>();
    const timer = setTimeout(
      () =>
        timeout.resolve({
          status: 'failed',
          message: `${this.#isMac ? 'macOS' : 'The system'} did not confirm the test notification.`,
        }),
      TEST_TIMEOUT_MS,
    );
    try {
      // Losing the race does not cancel the delivery: a notice confirmed after nine seconds still
      // reaches recordShown, though the caller was told 'failed' after eight.
      return await Promise.race([this.#deliverTest(silent), timeout.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  async #deliverTest(silent: boolean): Promise<NotificationTestResult> {
    try {
      const shown = await this.#with.native.show({
        title: `${APP_NAME} notifications`,
        body: 'You will be notified when an agent finishes, needs attention, or encounters an error.',
        silent,
      });
      // False means that the system has no notices to offer, which is no refusal, so the status
      // stays as it is.
      if (!shown) return { status: 'unsupported', message: UNSUPPORTED };
      await this.recordShown();
      return { status: 'shown', message: 'Test notification sent. System notifications are ready.' };
    } catch (error) {
      this.#log.error('System notification test failed:', error);
      // Has to finish before the message is built, because it sets the #mismatch that
      // #describeRefusal reads.
      await this.recordFailure(error);
      return { status: 'failed', message: this.#describeRefusal(error) };
    }
  }

  /** Makes the system ask the user, or tells whether they have changed their mind. */
  async #verify(): Promise<void> {
    if (Date.now() - this.#verifiedAt < VERIFY_INTERVAL_MS) return;
    // Stamped before the delivery, so calls made while it is pending are held back too. After one
    // at 10,000 ms, a call at 14,999 returns and one at 15,000 goes ahead.
    this.#verifiedAt = Date.now();
    try {
      const shown = await this.#with.native.show({
        title: `${APP_NAME} notifications`,
        silent: true,
        body: 'You will be notified when an agent finishes, has a specification ready, needs attention, or encounters an error.',
      });
      if (shown) await this.recordShown();
    } catch (error) {
      this.#log.dev('Permission verification delivery was refused:', error);
      await this.recordFailure(error);
    }
  }

  async #change(status: Status): Promise<void> {
    this.#status = status;
    // The listener hears before the write, and a failed write is only logged: the new status holds
    // for this run either way.
    this.#with.changed(this.#answer());
    await this.#with.storage
      .write(PERMISSION_FILE, { status })
      .catch((error: unknown) => this.#log.dev('The notification permission could not be stored:', error));
  }

  #answer(): PermissionAnswer {
    if (!this.#isMac) return { platform: 'other' };
    if (this.#status !== 'denied') return { platform: 'darwin', status: this.#status };
    return {
      platform: 'darwin',
      status: 'denied',
      reason: this.#mismatch ? 'signing-identity-mismatch' : 'macos-denied',
    };
  }

  #describeRefusal(error: unknown): string {
    if (!this.#isMac) return errorText(error);
    if (!this.#mismatch) return 'macOS blocked the test notification.';
    const { signatureIdentifier, bundleIdentifier } = this.#mismatch;
    return `This build cannot deliver system notifications: it is signed as "${signatureIdentifier}" instead of its bundle identifier "${bundleIdentifier}", so macOS refuses every request. Update ${APP_NAME} to a build with the corrected packaging.`;
  }
}

function isStatus(value: unknown): value is Status {
  return value === 'prompt' || value === 'granted' || value === 'denied';
}

function isRefusal(error: unknown): boolean {
  // "UNErrorDomain error 1" matches, while "UNErrorDomain error 10" does not, because the word
  // boundaries ask for a 1 that stands alone.
  return /UNErrorDomain.*\b1\b|UNErrorNotAllowed|notifications are not allowed/i.test(errorText(error));
}

async function readMacIdentity(): Promise<AppIdentity | undefined> {
  // `<App>.app/Contents/MacOS/<program>`
  const contents = join(dirname(process.execPath), '..');
  // The two names come from different places: the bundle's Info file, and the signature of the
  // whole .app folder. codesign prints its description to stderr, which is why that stream is read
  // below.
  const [bundle, signature] = await Promise.all([
    runProgram('defaults', ['read', join(contents, 'Info'), 'CFBundleIdentifier'], READ_LIMITS),
    runProgram('codesign', ['-dv', join(contents, '..')], READ_LIMITS),
  ]);
  const bundleIdentifier = bundle.stdout.toString('utf8').trim();
  const signatureIdentifier = /^Identifier=(.+)$/m.exec(signature.stderr.toString('utf8'))?.[1]?.trim();
  return bundleIdentifier && signatureIdentifier ? { bundleIdentifier, signatureIdentifier } : undefined;
}
