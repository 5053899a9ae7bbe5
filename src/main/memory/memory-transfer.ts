/*
 * Moves memory entries between the stored memory files and a versioned JSON document. For an
 * export, a checked selection decides which shared entries and which containers are gathered, and
 * the result is serialized with that selection. For an import, the parsed document yields entries
 * that are each given a destination, held against the chosen kind, grouped by file and appended
 * where they fit. The functions share no state of their own; reading and writing go through the
 * `MemoryFiles` passed in.
 */
import { memoryLocationForScopes, memoryPlaceOf } from '../../lib/memory/memory-scopes.ts';
import {
  MEMORY_EXPORT_KINDS,
  type MemoryAudience,
  type MemoryEntry,
  type MemoryExport,
  type MemoryExportKind,
  type MemoryImportPreview,
  type MemoryImportResult,
  type MemoryOwners,
} from '../../lib/types/memory.ts';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { errorText } from '../../lib/error-text.ts';
import { isRecord, validateEntityId } from '../../lib/validation.ts';
import { type MemoryFiles, normalizeEntriesForLocation } from './memory-files.ts';
import { isSameMemory, validateMemoryEntries } from './memory-records.ts';

const MEMORY_EXPORT_FORMAT = 'reroruv-memory';
const MEMORY_EXPORT_VERSION = 1;

/**
 * `both` has no audience here, so its export keeps the shared entries unfiltered.
 */
const AUDIENCES: Partial<Record<MemoryExportKind, MemoryAudience>> = {
  projects: 'projects',
  chats: 'chat',
  assistant: 'assistant',
};

/** What goes out and comes in. The project is that of the kind `project`. */
export interface MemoryExportSelection {
  kind: MemoryExportKind;
  projectId?: string;
}

interface Destination {
  projectId?: string;
  threadId?: string;
}

/**
 * A project ID given with another kind is dropped, not refused. Only `project` needs one, and
 * there it must pass `validateEntityId`, so later steps can rely on it.
 */
export function validateMemoryExportKind(kind: unknown, projectId?: unknown): MemoryExportSelection {
  const known = MEMORY_EXPORT_KINDS.find((each) => each === kind);
  if (!known) throw new TypeError('Memory export scope is invalid');
  if (known !== 'project') return { kind: known };
  if (projectId === undefined) throw new TypeError('A project export requires a project ID');
  return { kind: known, projectId: validateEntityId(projectId, 'Project ID') };
}

export function serializeMemoryExport(selection: MemoryExportSelection, entries: MemoryEntry[]): string {
  const document: MemoryExport = {
    format: MEMORY_EXPORT_FORMAT,
    version: MEMORY_EXPORT_VERSION,
    ...selection,
    entries,
  };
  return `${JSON.stringify(document, null, 2)}\n`;
}

/** Checks every entry by itself; whether they fit a file shows when they are imported. */
export function parseMemoryExport(value: unknown): MemoryImportPreview {
  if (!isRecord(value)) throw new TypeError('The file does not contain a memory export');
  if (value['format'] !== MEMORY_EXPORT_FORMAT) throw new TypeError('The file is not a Reroruv memory export');
  if (value['version'] !== MEMORY_EXPORT_VERSION)
    throw new TypeError('The memory export version is not supported by this app');
  const { entries: list, projectId } = value;
  if (!Array.isArray(list)) throw new TypeError('The memory export contains no entries array');
  const kind = MEMORY_EXPORT_KINDS.find((each) => each === value['kind']);
  if (!kind) throw new TypeError('The memory export kind is invalid');
  if (projectId !== undefined && typeof projectId !== 'string')
    throw new TypeError('The memory export project ID is invalid');
  // One call for each entry lets the error name its place, counted from 0. Two entries that clash
  // with each other pass here and are sorted out in `entriesThatFit`.
  const entries = list.flatMap((entry: unknown, index) => {
    try {
      return validateMemoryEntries([entry]);
    } catch (error) {
      throw new TypeError(`Memory entry ${index} is invalid: ${errorText(error)}`, { cause: error });
    }
  });
  return {
    format: MEMORY_EXPORT_FORMAT,
    version: MEMORY_EXPORT_VERSION,
    kind,
    ...(projectId !== undefined && { projectId }),
    entryCount: entries.length,
    entries,
  };
}

/** Every file of the kind, each once. */
export async function exportEntries(
  files: MemoryFiles,
  { kind, projectId }: MemoryExportSelection,
  leftOut?: (what: string) => void,
): Promise<MemoryEntry[]> {
  // The project ID alone decides here: the entries below that project are returned, without the
  // shared ones.
  if (projectId !== undefined) return files.entriesBelow(projectId, leftOut);
  const audience = AUDIENCES[kind];
  const shared = (await files.readableEntries(undefined, undefined, leftOut)).filter(
    ({ scopes }) => !audience || reaches(scopes, audience),
  );
  // Functions, not lists, so that the projects are looked up only for a kind that needs them.
  const containers = {
    projects: () => files.projectIds(),
    chats: async () => [INBOX_PROJECT_ID],
    assistant: async () => [ASSISTANT_SPACE_ID],
    both: async () => [...(await files.projectIds()), INBOX_PROJECT_ID],
    project: async () => [],
  }[kind];
  const own = await Promise.all((await containers()).map((id) => files.entriesBelow(id, leftOut)));
  return [...shared, ...own.flat()];
}

/** Adds what is not there yet. What memory holds already is neither changed nor removed. */
export async function importEntries(
  files: MemoryFiles,
  entries: readonly MemoryEntry[],
  selection: MemoryExportSelection,
  isOwnerHere: (owners: MemoryOwners) => Promise<boolean> = async () => true,
): Promise<MemoryImportResult> {
  // One group for each file, so that a file is changed once however many entries go to it.
  const groups = new Map<string, { destination: Destination; entries: MemoryEntry[] }>();
  for (const entry of entries) {
    const destination = importDestinationFor(entry, selection);
    if (!destination || !isOfKind(entry, destination, selection)) continue;
    const { projectId, threadId } = destination;
    // The entry takes the ID of the project it lands in. Exported from project `a` and imported
    // into `b`, a project rule is stored with `b`.
    const rehomed = projectId === undefined ? entry : { ...entry, projectId };
    const [placed] = normalizeEntriesForLocation([rehomed], projectId, threadId);
    // Nobody would ever see it, or be told of it.
    if (!placed || !(await isOwnerHere(placed))) continue;
    // Shared entries have neither ID and meet under `undefined:undefined`; those of a project
    // without a thread meet under `p1:undefined`.
    const key = `${projectId}:${threadId}`;
    const group = groups.get(key) ?? { destination, entries: [] };
    groups.set(key, group);
    group.entries.push(placed);
  }
  let added = 0;
  for (const { destination, entries: incoming } of groups.values()) {
    // The fit is judged inside the callback, against the entries handed over for this very change.
    // `stored` goes back as it came, with the new entries behind it.
    await files.change(destination.projectId, destination.threadId, (stored) => {
      const fitting = entriesThatFit(validateMemoryEntries(stored), incoming);
      added += fitting.length;
      return fitting.length > 0 ? [...stored, ...fitting] : undefined;
    });
  }
  // Whatever was not added counts as skipped, for whichever reason. Of 10 entries, 3 without a
  // destination and 2 already present leave 5 added and 5 skipped.
  return { added, skipped: entries.length - added };
}

/** The file an entry goes to; nothing when it does not say where it belongs. */
function importDestinationFor(
  entry: MemoryEntry,
  { projectId: chosen }: MemoryExportSelection,
): Destination | undefined {
  // The entry's own project ID comes first; the chosen one only fills a gap. An entry without an
  // ID therefore counts as being at home.
  const { projectId = chosen, threadId, scopeBucketId, assistantId } = entry;
  // The same project has another id on another computer, but its scopes and threads are not there.
  const isAtHome = chosen === undefined || projectId === chosen;
  switch (memoryPlaceOf(entry.scopes)) {
    case undefined:
      return memoryLocationForScopes(entry.scopes, entry);
    // A project rule makes sense in another project too, so the chosen project wins over the
    // entry's own.
    case 'project':
      return projectId ? { projectId: chosen ?? projectId } : undefined;
    case 'scope':
      return projectId && scopeBucketId && isAtHome ? { projectId } : undefined;
    case 'thread':
      return projectId && threadId && isAtHome ? { projectId, threadId } : undefined;
    // Routines and tasks live in the assistant space whatever project was chosen. A task also
    // needs its thread ID, which names its file.
    case 'routine':
      return assistantId ? { projectId: ASSISTANT_SPACE_ID } : undefined;
    case 'task':
      return threadId ? { projectId: ASSISTANT_SPACE_ID, threadId } : undefined;
  }
}

/** An import takes exactly what an export of its kind gathers. */
function isOfKind({ scopes }: MemoryEntry, { projectId }: Destination, selection: MemoryExportSelection): boolean {
  switch (selection.kind) {
    case 'both':
      return true;
    case 'project':
      return projectId === selection.projectId;
    case 'projects':
      return projectId === undefined ? reaches(scopes, 'projects') : projectId !== INBOX_PROJECT_ID;
    case 'chats':
      return projectId === undefined ? reaches(scopes, 'chat') : projectId === INBOX_PROJECT_ID;
    case 'assistant':
      return projectId === undefined ? reaches(scopes, 'assistant') : projectId === ASSISTANT_SPACE_ID;
  }
}

/** For entries that several containers share. */
function reaches(scopes: MemoryEntry['scopes'], audience: MemoryAudience): boolean {
  // No scopes at all means no restriction, so such an entry reaches each audience.
  return scopes.length === 0 || scopes.includes(audience);
}

/**
 * Tries the entries one by one, so that one that does not fit costs only itself. With nothing
 * stored and `A`, `A`, `B` coming in, the first `A` is taken, the second is the same memory, and
 * `B` is tried against `A`.
 */
function entriesThatFit(stored: readonly MemoryEntry[], incoming: readonly MemoryEntry[]): MemoryEntry[] {
  const fitting: MemoryEntry[] = [];
  for (const entry of incoming) {
    const present = [...stored, ...fitting];
    if (present.some((each) => isSameMemory(each, entry))) continue;
    try {
      // The whole list is checked, not the entry alone, because limits and clashing IDs show only
      // together.
      validateMemoryEntries([...present, entry]);
      fitting.push(entry);
    } catch {
      // The file is full, or holds another entry under this id.
    }
  }
  return fitting;
}
