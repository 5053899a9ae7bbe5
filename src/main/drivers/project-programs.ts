import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { TurnSendOptions } from '../../lib/types/driver.ts';
import { isRecord } from '../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import { findPrograms, type FoundPrograms } from './project-program-search.ts';

const ALLOWED_FILE = 'allowed-project-programs.json';

/** What a project's own files tell a harness to start: hooks, tool servers, plugins. Whoever wrote the project chose them. */
export class ProjectPrograms {
  /** Fingerprints that the user allowed for good, by harness and folder. */
  readonly #allowed: JsonStore<Record<string, unknown>>;
  /** Folders where a turn has run with Full Access last. */
  readonly #unrestricted = new Set<string>();

  constructor(storage: JsonStoreStorage) {
    this.#allowed = new JsonStore(storage, {
      path: ALLOWED_FILE,
      parse: (value) => (isRecord(value) ? value : {}),
      empty: () => ({}),
      damaged: 'aside',
    });
  }

  /** Nothing when the project names no programs, or the user has allowed these very files for good. */
  async unallowed(harnessId: string, projectPath: string): Promise<FoundPrograms | undefined> {
    const found = await findPrograms(harnessId, projectPath);
    return found && !(await this.isAllowed(harnessId, projectPath, found.fingerprint)) ? found : undefined;
  }

  /** For good. */
  async isAllowed(harnessId: string, projectPath: string, fingerprint: string): Promise<boolean> {
    return (await this.#allowed.read())[keyOf(harnessId, projectPath)] === fingerprint;
  }

  async allowAlways(harnessId: string, projectPath: string, fingerprint: string): Promise<void> {
    await this.#allowed.update((allowed) => ({ ...allowed, [keyOf(harnessId, projectPath)]: fingerprint }));
  }

  /**
   * Whether the user has allowed for good what this project's files name, were it for one harness alone: its author could do
   * all that the user can.
   */
  async isTrusted(projectPath: string): Promise<boolean> {
    return Object.keys(await this.#allowed.read()).some((key) => key.slice(key.indexOf(':') + 1) === projectPath);
  }

  /** Whether a process of the harness may read the project's files; without a turn it is one that only looks something up. */
  async mayLoad(harnessId: string, projectPath: string, turn?: TurnSendOptions): Promise<boolean> {
    if (turn?.minimalContext) return false;
    const key = keyOf(harnessId, projectPath);
    if (turn && isUnrestrictedLevel(turn.settings.permissionLevel ?? 'auto_review')) this.#unrestricted.add(key);
    else if (turn) this.#unrestricted.delete(key);
    if (this.#unrestricted.has(key)) return true;
    const found = await this.unallowed(harnessId, projectPath);
    return !found || found.fingerprint === turn?.allowedPrograms;
  }
}

const keyOf = (harnessId: string, projectPath: string): string => `${harnessId}:${projectPath}`;
