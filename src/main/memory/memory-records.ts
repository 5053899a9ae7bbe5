/*
 * Turns unknown values into typed memory entries and proposals. Whole lists of entries and newly
 * given memory are checked strictly and throw at the first problem, while a stored proposal that
 * fails is answered as undefined, so that its queue can drop it and keep the rest. All of them
 * share the small field checks at the end, which fill in a default only for undefined.
 * `isSameMemory` then compares checked values to find a repetition.
 */
import { memoryPlaceOf, memoryScopeKey, validateMemoryScopes } from '../../lib/memory/memory-scopes.ts';
import { isModelKey } from '../../lib/providers/model-key.ts';
import {
  MEMORY_CATEGORIES,
  MEMORY_ENTRY_MARKER,
  MEMORY_LIMITS,
  MEMORY_PRIORITIES,
  MEMORY_PROPOSAL_STATUSES,
  MEMORY_SOURCES,
  type MemoryCategory,
  type MemoryEntry,
  type MemoryOwners,
  type MemoryPriority,
  type MemoryProposal,
  type MemoryScope,
  type MemorySource,
} from '../../lib/types/memory.ts';
import {
  assertEnum,
  assertRecord,
  validateBoundedString,
  validateEntityId,
  type UnknownRecord,
} from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import {
  holdsSecret,
  isSafeMemoryId,
  MAX_ID_LENGTH,
  normalizeText,
  repairSlicedTitle,
  singleLine,
} from './memory-text.ts';

export const MAX_MODEL_KEYS = 32;

/** The distinct keys. */
export function validateModelKeys(value: unknown, label: string): string[] {
  // Only undefined counts as no keys; null fails the array check below.
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new TypeError(`${label} must be an array`);
  // Counted before duplicates are removed, so 33 copies of one key are refused although one would
  // remain.
  if (value.length > MAX_MODEL_KEYS) throw new TypeError(`${label} supports at most ${MAX_MODEL_KEYS} models`);
  const keys = value.map((item: unknown, index) => {
    // The key is tested in the trimmed form that is also returned, so spaces around it do no harm.
    // A NUL character is refused anywhere in the text.
    const isValid = typeof item === 'string' && !item.includes('\0') && isModelKey(item.trim());
    if (!isValid) throw new TypeError(`${label} item ${index} is invalid`);
    return item.trim();
  });
  // Comparing after the trim makes a key with and without surrounding spaces count as one, at the
  // place where it first stood.
  return [...new Set(keys)];
}

/** The entries of one file, as a page, an import or the file itself gives them. */
export function validateMemoryEntries(list: unknown): MemoryEntry[] {
  if (!Array.isArray(list)) throw new TypeError('Memory entries must be a list');
  // Checked before the items, so that an oversized list fails without each entry being validated.
  if (list.length > MEMORY_LIMITS.maxEntries)
    throw new TypeError(`Memory supports at most ${MEMORY_LIMITS.maxEntries} entries`);
  const ids = new Set<string>();
  const entries = list.map((value: unknown, index) => {
    const entry = validateEntry(value, `Memory entry ${index}`);
    // IDs must be unique within a file because `mergeEntries` keeps entries in maps by ID, where
    // the later of two would hide the earlier.
    if (ids.has(entry.id)) throw new TypeError(`Duplicate memory entry ID: ${entry.id}`);
    ids.add(entry.id);
    return entry;
  });
  // Counts the content alone, in UTF-16 units as `length` does; labels are left out. A sum of
  // exactly the limit still passes.
  if (entries.reduce((sum, { content }) => sum + content.length, 0) > MEMORY_LIMITS.maxAggregateCharacters)
    throw new TypeError(`Memory content exceeds ${MEMORY_LIMITS.maxAggregateCharacters} aggregate characters`);
  return entries;
}

function validateEntry(value: unknown, name: string): MemoryEntry {
  const record = assertRecord(value, name);
  const id = validateBoundedString(record['id'], `${name} ID`, 1, MAX_ID_LENGTH);
  if (!isSafeMemoryId(id)) throw new TypeError(`${name} has an unsafe ID`);
  const label = validateLabel(record['label'], `${name} label`);
  // `name` is also passed as the subject of the secret message, which then reads “Memory entry 3
  // appears to contain …”. The number is the index in the list, counted from 0.
  const content = validateContent(record['content'], `${name} content`, name);
  if (typeof record['enabled'] !== 'boolean') throw new TypeError(`${name} enabled must be a boolean`);
  const { updatedAt, createdAt } = record;
  // The one timestamp that must be there, since it stands in for a missing `createdAt` or
  // `lastReinforced`.
  if (!isCount(updatedAt, 0)) throw new TypeError(`${name} updatedAt must be a safe timestamp`);
  const category = categoryOf(record['category'], `${name} category`);
  const priority = priorityOf(record['priority'], `${name} priority`);
  const source =
    record['source'] === undefined ? 'manual' : assertEnum(record['source'], MEMORY_SOURCES, `${name} source`);
  // Checked for every category, so malformed keys fail the entry even where the result leaves them
  // out because the category is not `models`.
  const modelKeys = validateModelKeys(record['modelKeys'], `${name} model keys`);
  if (category === 'models' && modelKeys.length === 0) throw new TypeError(`${name} requires at least one model`);
  const frequency = countOr(record['frequency'], 1, 1, `${name} frequency`);
  const lastReinforced = countOr(record['lastReinforced'], updatedAt, 0, `${name} lastReinforced`);
  const owners = validateOwners(record, name);
  // A bad `createdAt` is replaced instead of refused: with `updatedAt` 1000 and `createdAt` -5,
  // both become 1000. A bad `lastReinforced` has already thrown above.
  return {
    id,
    label,
    content,
    enabled: record['enabled'],
    createdAt: isCount(createdAt, 0) ? createdAt : updatedAt,
    updatedAt,
    category,
    priority,
    scopes: scopesOf(record, `${name} scopes`),
    source,
    frequency,
    lastReinforced,
    ...owners,
    ...(category === 'models' && { modelKeys }),
  };
}

/** Nothing when the stored value is no proposal. */
export function normalizeStoredProposal(value: unknown, now = Date.now()): MemoryProposal | undefined {
  // The checks used below report problems by throwing; the catch turns them all into undefined.
  try {
    const record = assertRecord(value, 'Proposal');
    const id = validateBoundedString(record['id'], 'Proposal ID', 1, MAX_ID_LENGTH);
    if (!isSafeMemoryId(id)) return undefined;
    const content = validateBoundedString(record['content'], 'Proposal content', 1, MEMORY_LIMITS.maxEntryCharacters);
    const category = categoryOf(record['category'], 'Proposal category');
    const modelKeys = validateModelKeys(record['modelKeys'], 'Proposal model keys');
    // A proposal without a creation time counts as made now, and a missing `expiresAt` is reckoned
    // from this value. With `createdAt` 1000 it expires at 1000 plus `proposalExpiryMs`.
    const createdAt = countOr(record['createdAt'], now, 0, 'Proposal createdAt');
    // Unlike an entry, a proposal of category `models` without any key is kept, and simply has no
    // `modelKeys`.
    return {
      id,
      label: repairSlicedTitle(validateLabel(record['label'], 'Proposal label'), content),
      content,
      category,
      priority: priorityOf(record['priority'], 'Proposal priority'),
      scopes: scopesOf(record, 'Proposal scopes'),
      ...validateOwners(record, 'Proposal'),
      ...(category === 'models' && modelKeys.length > 0 && { modelKeys }),
      createdAt,
      expiresAt: countOr(record['expiresAt'], createdAt + MEMORY_LIMITS.proposalExpiryMs, 0, 'Proposal expiresAt'),
      status:
        record['status'] === undefined
          ? 'pending'
          : assertEnum(record['status'], MEMORY_PROPOSAL_STATUSES, 'Proposal status'),
      ...(record['learnedIn'] !== undefined && { learnedIn: validateEntityId(record['learnedIn'], 'Proposal thread') }),
      ...(typeof record['learnedFrom'] === 'string' && { learnedFrom: record['learnedFrom'] }),
    };
  } catch {
    // `MemoryQueues` leaves out items answered as undefined, so one unusable proposal does not
    // make the whole queue unreadable.
    return undefined;
  }
}

type Meaning = Pick<MemoryEntry, 'scopes' | 'content' | keyof MemoryOwners>;

/** What tells places of one kind apart that share a file or a queue. */
const OWNERS = { scope: 'scopeBucketId', thread: 'threadId', routine: 'assistantId', task: 'threadId' } as const;

/** For the same audience or place, in the same words. */
export function isSameMemory(one: Meaning, other: Meaning): boolean {
  // Scopes that name no single place have no owner to compare. For `project` the owner is not
  // compared either, so callers must compare within the queue or file of one project. Elsewhere
  // the owner counts: the same sentence for threads `a` and `b` is two memories.
  const place = memoryPlaceOf(one.scopes);
  return (
    memoryScopeKey(one.scopes) === memoryScopeKey(other.scopes) &&
    (place === undefined || place === 'project' || one[OWNERS[place]] === other[OWNERS[place]]) &&
    normalizeText(one.content) === normalizeText(other.content)
  );
}

/** As a page, an agent or a model gives it. */
export interface UncheckedMemory extends MemoryOwners {
  /**
   * These four stay unknown until `checkNewMemory` has looked at them; the owners it inherits are
   * already typed and are not checked there.
   */
  category?: unknown;
  priority?: unknown;
  scopes?: unknown;
  modelKeys?: unknown;
}

/** What somebody wants remembered, as an entry or as a proposal. */
export interface CheckedMemory {
  label: string;
  content: string;
  category: MemoryCategory;
  priority: MemoryPriority;
  scopes: MemoryScope[];
  /**
   * Filled for any category, and empty when none were given. `createProposal` stores it only for
   * the category `models`.
   */
  modelKeys: string[];
}

export function checkNewMemory(
  label: string,
  content: string,
  options: UncheckedMemory,
  names: { name: string; secretName: string; modelName: string },
): CheckedMemory {
  // The three names only shape the error messages, so that each caller can speak of its own kind
  // of memory.
  const { name, secretName, modelName } = names;
  // The empty object means that new memory gets no help from the older `scope` and `projectId`
  // fields, which `scopesOf` passes along for stored records.
  const checked = {
    label: validateLabel(label, `${name} label`),
    content: validateContent(content, `${name} content`, secretName),
    category: categoryOf(options.category, `${name} category`),
    priority: priorityOf(options.priority, `${name} priority`),
    scopes: validateMemoryScopes(options.scopes, {}, `${name} scopes`),
    modelKeys: validateModelKeys(options.modelKeys, `${name} model keys`),
  };
  if (checked.category === 'models' && checked.modelKeys.length === 0)
    throw new TypeError(`${modelName} require at least one model`);
  return checked;
}

function validateLabel(value: unknown, label: string): string {
  // The length limits apply to the text as given, before it is brought onto one line. One line is
  // needed because the label is written as a `##` heading, and a break would push its remainder
  // among the marks below.
  const text = singleLine(validateBoundedString(value, label, 1, MEMORY_LIMITS.maxLabelCharacters));
  // `readMemoryMd` splits the file at this mark, so a label holding it would cut its own entry in
  // two at the next reading.
  if (text.includes(MEMORY_ENTRY_MARKER)) throw new TypeError(`${label} holds the mark that separates memory entries`);
  return text;
}

function validateContent(value: unknown, label: string, secretName: string): string {
  const text = validateBoundedString(value, label, 1, MEMORY_LIMITS.maxEntryCharacters);
  if (holdsSecret(text)) throw new TypeError(`${secretName} appears to contain a credential or private key`);
  // As with the label, the mark inside the content would start a new block when the file is read
  // back.
  if (text.includes(MEMORY_ENTRY_MARKER)) throw new TypeError(`${label} holds the mark that separates memory entries`);
  return text;
}

export function sourceOf(value: unknown, label: string): MemorySource {
  return value === undefined ? 'manual' : assertEnum(value, MEMORY_SOURCES, label);
}

function categoryOf(value: unknown, label: string): MemoryCategory {
  // Undefined alone gets the default; null or an unknown word goes to `assertEnum`. `readMemoryMd`
  // uses the same defaults, but also for words it does not know, so the two places have to change
  // together.
  return value === undefined ? 'preference' : assertEnum(value, MEMORY_CATEGORIES, label);
}

function priorityOf(value: unknown, label: string): MemoryPriority {
  return value === undefined ? 'medium' : assertEnum(value, MEMORY_PRIORITIES, label);
}

function scopesOf({ scopes, scope, projectId }: UnknownRecord, label: string): MemoryScope[] {
  // Older records name a single `scope` or only a project. Values of another type are left out
  // here instead of failing.
  const legacy = {
    ...(typeof scope === 'string' && { scope }),
    ...(typeof projectId === 'string' && { projectId }),
  };
  return validateMemoryScopes(scopes, legacy, label);
}

function validateOwners(
  { projectId, scopeBucketId, threadId, assistantId }: UnknownRecord,
  name: string,
): MemoryOwners {
  // Null is not taken as absent here, unlike in the handlers, so it has to pass
  // `validateEntityId`.
  const idOf = (value: unknown, label: string) =>
    value === undefined ? undefined : validateEntityId(value, `${name} ${label}`);
  // Absent owners are left out as keys, so spreading the result into an entry adds no undefined
  // fields.
  return withoutAbsent({
    projectId: idOf(projectId, 'project ID'),
    scopeBucketId: idOf(scopeBucketId, 'scope bucket ID'),
    threadId: idOf(threadId, 'thread ID'),
    assistantId: idOf(assistantId, 'assistant ID'),
  });
}

function isCount(value: unknown, minimum: number): value is number {
  // `isSafeInteger` rules out NaN, infinity, fractions and integers too large to be exact.
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= minimum;
}

function countOr(value: unknown, otherwise: number, minimum: number, label: string): number {
  // For a frequency with default 1 and minimum 1, undefined gives 1, 3 stays 3, and 0 throws
  // instead of being raised to 1.
  if (value === undefined) return otherwise;
  if (!isCount(value, minimum)) throw new TypeError(`${label} must be an integer of at least ${minimum}`);
  return value;
}
