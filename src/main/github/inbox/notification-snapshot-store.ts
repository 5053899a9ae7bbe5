/*
 * Keeps each account's saved and done rows in one JSON file. A change first goes into a set in
 * memory and leaves it only when a write has succeeded. Reads lay that set over the file, and each
 * write replays all that is waiting, so a later write carries what an earlier one failed to store.
 */
import type { GitHubNotification } from '../../../lib/types/source-control/github-notification.ts';
import { assertRecord, isRecord } from '../../../lib/validation.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

export const SNAPSHOTS_FILE = 'github-notifications.json';
const SNAPSHOTS_VERSION = 2;

export type SnapshotList = 'saved' | 'done';
export type AccountSnapshots = Record<SnapshotList, Record<string, GitHubNotification>>;

interface GitHubNotificationSnapshots {
  version: typeof SNAPSHOTS_VERSION;
  accounts: Record<string, AccountSnapshots>;
}

/**
 * The set tells changes apart by identity, so two for the same thread both wait and are replayed
 * in order; the last one wins.
 */
interface Change {
  accountId: string;
  list: SnapshotList;
  threadId: string;
  /** Null takes it off the list. */
  row: GitHubNotification | null;
}

/** The Saved and Done lists of each account, which GitHub doesn't list. */
export class NotificationSnapshotStore {
  readonly #document: JsonStore<GitHubNotificationSnapshots>;
  readonly #log: Log;
  /** Laid over the file until a write has taken them. */
  readonly #unwritten = new Set<Change>();
  /** Gets the lists of a file from before there could be several accounts. */
  #firstAccountId: string | undefined;

  constructor(storage: JsonStoreStorage, log: Log = Logger) {
    this.#log = log;
    this.#document = new JsonStore(storage, {
      path: SNAPSHOTS_FILE,
      // Looks the account up when the file is parsed, since it is still unknown when the store is
      // built.
      parse: (value) => parseSnapshots(value, this.#firstAccountId ?? ''),
      empty: noSnapshots,
      damaged: 'aside',
      log,
    });
  }

  async load(accountId: string): Promise<AccountSnapshots> {
    this.#firstAccountId ??= accountId;
    // Copied before the read: a change written and dropped from the set while the file is being
    // read could otherwise be missing from both.
    const changes = [...this.#unwritten];
    const document = await this.#document.read().catch(noSnapshots);
    return listsOf(withChanges(document, changes), accountId);
  }

  /**
   * Resolves even if the write fails; the change then lives only in memory until another write
   * succeeds.
   */
  async set(accountId: string, list: SnapshotList, threadId: string, row: GitHubNotification | null): Promise<void> {
    this.#firstAccountId ??= accountId;
    this.#unwritten.add({ accountId, list, threadId, row });
    const changes = [...this.#unwritten];
    try {
      await this.#document.update((document) => withChanges(document, changes));
      // Drops just the changes this write took. One added meanwhile stays for its own write.
      for (const change of changes) this.#unwritten.delete(change);
    } catch (error) {
      this.#log.error('GitHub notification snapshots could not be saved', error);
    }
  }
}

function noSnapshots(): GitHubNotificationSnapshots {
  return { version: SNAPSHOTS_VERSION, accounts: {} };
}

/**
 * Puts empty lists into the document for an unknown account, so rows added to the result become
 * part of the document.
 */
function listsOf({ accounts }: GitHubNotificationSnapshots, accountId: string): AccountSnapshots {
  return (accounts[accountId] ??= { saved: {}, done: {} });
}

/**
 * Changes the document in place. Replaying a change that is already in the file does no harm, as
 * it sets the same row or deletes a missing key.
 */
function withChanges(document: GitHubNotificationSnapshots, changes: readonly Change[]): GitHubNotificationSnapshots {
  for (const { accountId, list, threadId, row } of changes) {
    const rows = listsOf(document, accountId)[list];
    if (row) rows[threadId] = flagged(row, list);
    else delete rows[threadId];
  }
  return document;
}

/**
 * The flags follow the list, so a thread on both lists has two copies that differ in them.
 */
function flagged(row: GitHubNotification, list: SnapshotList): GitHubNotification {
  return { ...row, saved: list === 'saved', done: list === 'done' };
}

function parseSnapshots(value: unknown, firstAccountId: string): GitHubNotificationSnapshots {
  const stored = assertRecord(value, 'Notification snapshots');
  const accounts =
    (stored['version'] ?? 1) === 1 ? { [firstAccountId]: stored } : assertRecord(stored['accounts'], 'Accounts');
  const lists = Object.entries(accounts).map(
    ([id, account]) => [id, { saved: parseList(account, 'saved'), done: parseList(account, 'done') }] as const,
  );
  return { version: SNAPSHOTS_VERSION, accounts: Object.fromEntries(lists) };
}

/**
 * A malformed list or row is left out rather than failing the whole file. Rows are keyed by their
 * own id, not the stored key.
 */
function parseList(account: unknown, list: SnapshotList): Record<string, GitHubNotification> {
  const stored = isRecord(account) && account[list];
  const rows = isRecord(stored) ? Object.values(stored).filter(isRow) : [];
  return Object.fromEntries(rows.map((row) => [row.id, flagged(row, list)]));
}

function isRow(value: unknown): value is GitHubNotification {
  return isRecord(value) && typeof value['id'] === 'string' && typeof value['title'] === 'string';
}
