/*
 * Keeps the installed extensions as the records last seen in the file plus a queue of changes not
 * yet written. Reading replays the queue over those records, so a change shows before it reaches
 * the disk. Writing replays it over what the file holds at that moment, which keeps the work of
 * other instances. Changes are therefore functions that may run several times on different
 * records, and they report "nothing changed" by answering the very object they were given. Call
 * load first, or the registry starts out empty.
 */
import { projectExtensionJar } from '../../../lib/extensions/jars.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { BrowserExtensionRecord } from '../../../lib/types/extension.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { noticeOnce } from '../../storage/unheard-notices.ts';
import { MAX_WARNINGS, readExtensionRecord, readJars, readPagePath, readSiteHosts } from './extension-record.ts';

export const EXTENSION_REGISTRY_PATH = 'browser/extensions.json';
/**
 * Reading keeps the first forty usable entries of the file; adding keeps the forty with the latest
 * times.
 */
export const MAX_EXTENSIONS = 40;
/**
 * Load warnings are recognized by this text, stored ones included, so a new wording would no
 * longer find the old ones.
 */
const LOAD_WARNING_PREFIX = 'It could not be loaded';

interface RegistryFile {
  readonly version: 1;
  readonly updatedAt: string;
  readonly extensions: readonly BrowserExtensionRecord[];
}

type Records = ReadonlyMap<string, BrowserExtensionRecord>;
/** Answers the records as they came when it changes none. */
type Change = (records: Records) => Records;

/**
 * What a caller may change on an installed extension. The time is left out because it is the sort
 * key, which reorder sets.
 */
export type ExtensionPatch = Partial<
  Pick<
    BrowserExtensionRecord,
    | 'enabled'
    | 'boxes'
    | 'pinned'
    | 'optionsPath'
    | 'popupPath'
    | 'hasButton'
    | 'blockedHosts'
    | 'allowedHosts'
    | 'missingCapabilities'
  >
>;

/**
 * The installed extensions. A change holds at once. Every instance writes the one file, so a change is made to what
 * stands there; one that could not be written is tried again with the next.
 */
export class BrowserExtensionRegistry {
  readonly #store: JsonStore<RegistryFile>;
  #stored: Records = new Map();
  /**
   * In the order they were made. Each stays here until a write that included it has succeeded.
   */
  #unsaved: readonly Change[] = [];

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: EXTENSION_REGISTRY_PATH,
      parse: readRegistryFile,
      empty: () => registryFile(new Map()),
      damaged: 'aside',
    });
  }

  /** Learns what earlier runs and other instances installed. */
  async load(): Promise<void> {
    await this.#store.flush();
    // A write may finish during the read and put newer records in place. The comparison then keeps
    // those instead of the older ones just read.
    const before = this.#stored;
    const read = recordsOf(await this.#store.read());
    if (this.#stored === before) this.#stored = read;
  }

  list(): BrowserExtensionRecord[] {
    return sorted(this.#records());
  }

  get(id: string): BrowserExtensionRecord | null {
    return this.#records().get(id) ?? null;
  }

  async upsert(record: BrowserExtensionRecord): Promise<void> {
    await this.#change((records) => {
      // A record with a known id replaces the old one. Otherwise the lowest installedAt falls out
      // beyond forty, which can be the new record itself if its time is the earliest.
      const newest = sorted(new Map(records).set(record.id, record)).slice(-MAX_EXTENSIONS);
      return new Map(newest.map((each) => [each.id, each]));
    });
  }

  async remove(id: string): Promise<void> {
    await this.#change((records) => {
      if (!records.has(id)) return records;
      const left = new Map(records);
      left.delete(id);
      return left;
    });
  }

  /** Takes every installed extension, exactly once. */
  async reorder(orderedIds: readonly string[]): Promise<void> {
    const records = this.#records();
    const ids = new Set(orderedIds);
    // With three installed, [1, 1, 2] fails the first test, [1] the second and [1, 2, 4] the
    // third.
    if (ids.size !== orderedIds.length || ids.size !== records.size || orderedIds.some((id) => !records.has(id)))
      throw new TypeError('Extension order must contain every installed extension exactly once');
    // The order is kept in installedAt: [3, 1, 2] get now, now + 1 and now + 2.
    const now = Date.now();
    await this.#changeEach((record) => {
      const place = orderedIds.indexOf(record.id);
      // The file may hold an extension that another instance has added since the check. It has no
      // place in the list and keeps its time.
      return place < 0 ? record : { ...record, installedAt: now + place };
    });
  }

  /** Null when it is not installed. */
  async patch(id: string, patch: ExtensionPatch): Promise<BrowserExtensionRecord | null> {
    const { boxes, optionsPath, popupPath, blockedHosts, allowedHosts, ...plain } = patch;
    // These five fields go through the readers of stored records. They are left out when
    // undefined, since spreading undefined would erase the stored value. For the paths null is a
    // value of its own and clears them.
    const clean: ExtensionPatch = {
      ...plain,
      ...(boxes && { boxes: readJars(boxes) }),
      ...(optionsPath !== undefined && { optionsPath: readPagePath(optionsPath) }),
      ...(popupPath !== undefined && { popupPath: readPagePath(popupPath) }),
      ...(blockedHosts && { blockedHosts: readSiteHosts(blockedHosts) }),
      ...(allowedHosts && { allowedHosts: readSiteHosts(allowedHosts) }),
    };
    await this.#changeEach((record) => (record.id === id ? { ...record, ...clean } : record));
    return this.get(id);
  }

  /** Answers whether it is news. */
  warn(id: string, warning: string): Promise<boolean> {
    return this.#changeWarnings(id, (warnings) =>
      warnings.includes(warning) ? warnings : [...warnings, warning].slice(-MAX_WARNINGS),
    );
  }

  /** An extension has one such warning at most; null takes it away. Answers whether that changed anything. */
  setLoadWarning(id: string, reason: string | null): Promise<boolean> {
    return this.#changeWarnings(id, (warnings) => {
      const others = warnings.filter((each) => !each.startsWith(LOAD_WARNING_PREFIX));
      const next = reason === null ? others : [...others, `${LOAD_WARNING_PREFIX} (${reason})`];
      // Compared by content, since filtering always makes a new array. The load warning moves to
      // the end, so repeating its reason after another warning has come in still counts as a
      // change.
      return next.join('\0') === warnings.join('\0') ? warnings : next;
    });
  }

  /** An extension that ran nowhere else stays, with all that the user chose for it. Answers whether any ran there. */
  forgetBox(boxId: string): Promise<boolean> {
    return this.#forgetJars([boxId], false);
  }

  /** An extension that ran nowhere else goes: it was installed for these projects alone. */
  forgetProjectJars(projectIds: readonly string[]): Promise<boolean> {
    return this.#forgetJars(projectIds.map(projectExtensionJar), true);
  }

  #forgetJars(jarIds: readonly string[], dropEmptied: boolean): Promise<boolean> {
    // The empty id is taken out, so no call can forget it.
    const gone = new Set(jarIds.filter((jar) => jar !== ''));
    return this.#changeEach((record) => {
      const boxes = record.boxes.filter((jar) => !gone.has(jar));
      // Filtering only removes, so an equal length means an equal list. An extension that already
      // had no jar leaves here and is not dropped below.
      if (boxes.length === record.boxes.length) return record;
      return dropEmptied && boxes.length === 0 ? undefined : { ...record, boxes };
    });
  }

  #changeWarnings(id: string, change: (warnings: string[]) => string[]): Promise<boolean> {
    return this.#changeEach((record) => {
      // Other records hand back their own array, which the next line takes as unchanged.
      const warnings = record.id === id ? change(record.warnings) : record.warnings;
      return warnings === record.warnings ? record : { ...record, warnings };
    });
  }

  /**
   * Undefined removes a record. If each record comes back as the same object, the same map is
   * answered and nothing is written, so a change must not copy a record needlessly.
   */
  #changeEach(change: (record: BrowserExtensionRecord) => BrowserExtensionRecord | undefined): Promise<boolean> {
    return this.#change((records) => {
      const before = [...records.values()];
      const after = before.map(change);
      return after.every((record, index) => record === before[index])
        ? records
        : new Map(after.filter((record) => record !== undefined).map((record) => [record.id, record]));
    });
  }

  #records(): Records {
    return applied(this.#unsaved, this.#stored);
  }

  async #change(change: Change): Promise<boolean> {
    const before = this.#records();
    // A trial run on the present records: without an effect, nothing is queued or written.
    if (change(before) === before) return false;
    // Done before the first wait, so callers see the change at once. The array is replaced, not
    // extended, because a running write still holds the old one as what it tried.
    this.#unsaved = [...this.#unsaved, change];
    let tried: readonly Change[] = [];
    try {
      // What an earlier write already took along is not written twice.
      const stored = await this.#store.update((file) => {
        // Taken when the write gets its turn, so it includes changes queued while it waited. A
        // later turn that finds the queue empty answers undefined.
        tried = this.#unsaved;
        return tried.length > 0 ? registryFile(applied(tried, recordsOf(file))) : undefined;
      });
      this.#stored = recordsOf(stored);
      // Changes made during the write were not tried and stay queued. No wait may come between
      // this and the line before, or a reader would see written changes applied twice.
      this.#unsaved = this.#unsaved.filter((each) => !tried.includes(each));
    } catch (error) {
      // The queue is left as it is, so the changes still show and go along with the next write.
      Logger.error('The list of browser extensions could not be written:', error);
      noticeOnce({
        id: 'unwritten-extensions',
        type: 'error',
        message: `Changes to the browser’s extensions could not be saved, and may be gone after the next start. ${errorText(error)}`,
      });
    }
    // True means that the change took effect in memory, even if writing it failed.
    return true;
  }
}

const applied = (changes: readonly Change[], records: Records): Records =>
  changes.reduce((result, change) => change(result), records);

/**
 * Sorting is stable, so records with equal times keep the order of the map.
 */
const sorted = (records: Records): BrowserExtensionRecord[] =>
  [...records.values()].toSorted((one, other) => one.installedAt - other.installedAt);

const recordsOf = ({ extensions }: RegistryFile): Records => new Map(extensions.map((record) => [record.id, record]));

const registryFile = (records: Records): RegistryFile => ({
  version: 1,
  updatedAt: new Date().toISOString(),
  extensions: sorted(records),
});

function readRegistryFile(value: unknown): RegistryFile {
  // Throwing gives up the file as a whole, whereas a bad entry inside the list is only skipped.
  if (!isRecord(value) || !Array.isArray(value['extensions'])) throw new TypeError('It holds no list of extensions');
  // One moment for all entries, so those without a time tie and keep the order of the file.
  const now = Date.now();
  const records = new Map<string, BrowserExtensionRecord>();
  for (const entry of value['extensions']) {
    const record = readExtensionRecord(entry, now);
    // The first entry with an id wins. Refused and repeated ones do not count toward the limit.
    if (record && !records.has(record.id)) records.set(record.id, record);
    if (records.size === MAX_EXTENSIONS) break;
  }
  return registryFile(records);
}
