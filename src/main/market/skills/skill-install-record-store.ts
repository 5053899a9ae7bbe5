/*
 * Keeps the install records of market skills in one JSON file and guards its shape on the way in
 * and out. Copies are keyed by an ID computed from their own fields, so installing again to the
 * same place changes the existing record and adds none. Writers go through a single private change
 * step, which rewrites the whole list under the current version. The usual order is to upsert
 * copies first and then use the returned IDs to set the upstream baseline.
 */
import { sameSkillSource } from '../../../lib/skills/skill-market-identity.ts';
import {
  SKILL_MANAGERS,
  SKILL_PLACEMENTS,
  type SkillManager,
  type SkillPlacement,
} from '../../../lib/types/tools/skill-market.ts';
import { isRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, textOf } from '../../../lib/wire-readers.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import type { UpstreamVersion } from './skill-market.ts';

/**
 * Written with each change and compared on reading. Raising it makes files with the former number
 * read as empty, unless `parse` learns to convert them.
 */
const VERSION = 1;
const SOURCE_TYPES = ['github', 'well-known'] as const;

/** One placed copy of a market skill. */
export interface SkillCopy {
  skillId: string;
  manager: SkillManager;
  source: string;
  sourceType: (typeof SOURCE_TYPES)[number];
  scope: SkillPlacement;
  projectId?: string;
  harnessIds?: string[];
  /** Of a managed copy as it was installed; a native copy holds its own. */
  installedHash?: string;
}

export interface SkillInstallRecord extends SkillCopy {
  id: string;
  /** What a native copy was last taken from; null until that is known. */
  upstreamHash: string | null;
  skillPath: string | null;
  installedAt: number;
  lastCheckedAt: number | null;
  lastUpdatedAt: number | null;
}

/** Remembers where each copy of a market skill went, to keep it current and to remove it. */
export class SkillInstallRecordStore {
  readonly #store: JsonStore<{ version: number; records: SkillInstallRecord[] }>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'skills/installs.json',
      empty: () => ({ version: VERSION, records: [] }),
      parse: (value) => {
        // Another version, or a value that is no record, reads as no installs at all.
        const stored = isRecord(value) && value['version'] === VERSION ? listOf(value, 'records') : undefined;
        // One unreadable entry is dropped by itself: `readRecord` answers undefined, which becomes
        // an empty array that `flatMap` removes, and its neighbours survive.
        return { version: VERSION, records: (stored ?? []).flatMap((each) => readRecord(each) ?? []) };
      },
      damaged: 'aside',
    });
  }

  async list(): Promise<SkillInstallRecord[]> {
    return (await this.#store.read()).records;
  }

  /** Answers the records' ids. */
  async upsert(copies: readonly SkillCopy[]): Promise<string[]> {
    await this.#change((records) => {
      const byId = new Map(records.map((record) => [record.id, record]));
      for (const copy of copies) {
        const id = recordId(copy);
        const known = byId.get(id);
        // One record stands for the copies of all harnesses, also those of an earlier install.
        const harnessIds = [...new Set([...(known?.harnessIds ?? []), ...(copy.harnessIds ?? [])])];
        // A known record carries its baseline, first install time and check times through a
        // reinstall. Only a new one starts with nulls and the present time.
        const history = known ?? {
          upstreamHash: null,
          skillPath: null,
          installedAt: Date.now(),
          lastCheckedAt: null,
          lastUpdatedAt: null,
        };
        // The order of the spreads matters: fields of the copy win over the history, and the
        // merged harness list wins over both. A copy without an `installedHash` key leaves the
        // earlier hash standing.
        byId.set(id, { ...history, ...copy, id, harnessIds: harnessIds.length > 0 ? harnessIds : undefined });
      }
      return [...byId.values()];
    });
    // Runs parallel to the input, so two copies with the same key give the same ID twice.
    return copies.map(recordId);
  }

  /**
   * Without an upstream version nothing is written, and the earlier baseline stays. Callers can
   * therefore pass on the result of a failed lookup.
   */
  async setUpstream(ids: readonly string[], upstream: UpstreamVersion | undefined): Promise<void> {
    if (upstream) await this.#patch(ids, () => ({ upstreamHash: upstream.hash, skillPath: upstream.skillPath }));
  }

  setInstalledHash(id: string, installedHash: string): Promise<void> {
    return this.#patch([id], () => ({ installedHash }));
  }

  /**
   * The update time is set only for IDs in both lists; an ID that was rewritten but not examined
   * is not touched. With examined `[a, b]` and rewritten `[b]`, both get `lastCheckedAt` and only
   * `b` gets `lastUpdatedAt`.
   */
  markChecked(examined: readonly string[], rewritten: readonly string[], at: number): Promise<void> {
    return this.#patch(examined, (id) => ({ lastCheckedAt: at, ...(rewritten.includes(id) && { lastUpdatedAt: at }) }));
  }

  /**
   * Drops the records of this skill under both managers and in all scopes, while a skill with the
   * same ID from another source stays.
   */
  removeSkill(skillId: string, source: string): Promise<void> {
    return this.#change((records) =>
      records.filter((record) => record.skillId !== skillId || !sameSkillSource(record.source, source)),
    );
  }

  async #patch(ids: readonly string[], fields: (id: string) => Partial<SkillInstallRecord>): Promise<void> {
    // Spares a write to the file when there is nothing to change.
    if (ids.length === 0) return;
    await this.#change((records) =>
      records.map((record) => (ids.includes(record.id) ? { ...record, ...fields(record.id) } : record)),
    );
  }

  /**
   * The change works on the records that the store hands to its updater, not on a list read
   * earlier, so callers should do their merging inside the callback.
   */
  async #change(change: (records: SkillInstallRecord[]) => SkillInstallRecord[]): Promise<void> {
    await this.#store.update(({ records }) => ({ version: VERSION, records: change(records) }));
  }
}

/**
 * Harness IDs are left out on purpose of the key, so installs for several harnesses meet in one
 * record. The source is lowercased, so `ACME/tools` and `acme/tools` agree: a native copy in
 * project `p` gets `native:notes:project:p:acme/tools`.
 */
function recordId({ manager, skillId, scope, projectId, source }: SkillCopy): string {
  return [manager, skillId, scope, projectId ?? '', source.toLowerCase()].join(':');
}

/**
 * Identity, manager, source type, scope and install time are required, and a record lacking one is
 * refused. The remaining fields fall back to undefined or null.
 */
function readRecord(value: unknown): SkillInstallRecord | undefined {
  if (!isRecord(value)) return undefined;
  const { id, skillId, source, installedAt } = value;
  const manager = SKILL_MANAGERS.find((each) => each === value['manager']);
  const sourceType = SOURCE_TYPES.find((each) => each === value['sourceType']);
  const scope = SKILL_PLACEMENTS.find((each) => each === value['scope']);
  if (typeof id !== 'string' || typeof skillId !== 'string' || typeof source !== 'string') return undefined;
  if (typeof installedAt !== 'number' || !manager || !sourceType || !scope) return undefined;
  const harnessIds = listOf(value, 'harnessIds')?.filter((each) => typeof each === 'string');
  const copy = { skillId, manager, source, sourceType, scope, projectId: textOf(value, 'projectId') };
  // The key is computed again from the fields instead of taken from the file, so it matches what
  // `upsert` looks up.
  return {
    id: recordId(copy),
    ...copy,
    harnessIds: harnessIds?.length ? harnessIds : undefined,
    installedHash: textOf(value, 'installedHash'),
    upstreamHash: textOf(value, 'upstreamHash') ?? null,
    skillPath: textOf(value, 'skillPath') ?? null,
    installedAt,
    lastCheckedAt: numberOf(value, 'lastCheckedAt') ?? null,
    lastUpdatedAt: numberOf(value, 'lastUpdatedAt') ?? null,
  };
}
