import { existsSync } from 'node:fs';
import { isAbsolute, posix, relative } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { toPosixPath } from '../../lib/path-text.ts';
import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { TurnSendOptions } from '../../lib/types/driver.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { isRecord } from '../../lib/validation.ts';
import { recordOf, textsIn } from '../../lib/wire-readers.ts';
import { formerPlace } from '../base/contained-path.ts';
import { mayBeInRepository } from '../git/git-folder.ts';
import { areProgramsHeld, holdPrograms, moveHeldPrograms, releasePrograms } from '../git/held-programs.ts';
import {
  hasWorkedHere,
  isUnread,
  repositoriesBelow,
  type RepositoryProgram,
  repositoryPrograms,
} from '../git/repository-programs.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import { forbiddenBy } from './project-program-files.ts';
import { findPrograms, type FoundPrograms } from './project-program-search.ts';

const ALLOWED_FILE = 'allowed-project-programs.json';
const CHECKOUTS = 'checkouts';
const FORBIDDEN = 'forbidden';
/** Branches differ in their files, and each was allowed. */
const MOST_ALLOWED = 50;
const IS_HOOK = /^(?:core\.hookspath=|[a-z\d-]+$)/;

/**
 * What a project's own files tell a harness to start: hooks, tool servers, plugins. Whoever wrote the project chose them. Threads
 * work where the project's folder really lies, and so each is known by that place.
 */
export class ProjectPrograms {
  /**
   * Fingerprints that the user allowed for good, by harness and folder; by checkout, the project that it belongs to; and by
   * harness and folder, what the project forbids.
   */
  readonly #allowed: JsonStore<Record<string, unknown>>;
  /** By harness and folder, where a turn has run with Full Access last. Each harness asks an object of its own. */
  static readonly #unrestricted = new Set<string>();
  /** By folder, where the last turn's git may start what the repository names. */
  static readonly #gitIsFree = new Set<string>();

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

  /**
   * What the repositories there have git start, where the user has not allowed it. Hooks alone don't count once git has
   * worked in one: many projects set up their own.
   */
  async unallowedOfGit(projectPath: string): Promise<RepositoryProgram[]> {
    if (await this.isTrusted(projectPath)) return [];
    const isHeld = await areProgramsHeld(projectPath);
    const found = await Promise.all(
      [projectPath, ...(await repositoriesBelow(projectPath))].map(async (place) => {
        const programs = (await mayBeInRepository(place))
          ? await repositoryPrograms(place).catch(noneUnlessUnread)
          : [];
        const areHooks = programs.length > 0 && programs.every(({ command }) => IS_HOOK.test(command));
        if (areHooks && !isHeld && (await hasWorkedHere(place))) return [];
        const folder = toPosixPath(relative(projectPath, place));
        return programs.map((program) => ({ ...program, file: posix.join(folder, program.file) }));
      }),
    );
    // Git itself also names those of submodules.
    return [...new Map(found.flat().map((program) => [`${program.file}\n${program.command}`, program])).values()];
  }

  /**
   * The rules by which a project forbids the harness something: also those that stood in its files before, until the user lets
   * them go. Whoever took them out may have been an agent.
   */
  async forbidden(harnessId: string, folder: string, now = forbiddenBy(harnessId, folder)): Promise<string[]> {
    const [rules, allowed] = await Promise.all([now, this.#allowed.read()]);
    const key = keyOf(harnessId, folder);
    const all = (known: Record<string, unknown>) => [...new Set([...rules, ...textsIn(forbiddenIn(known)[key])])];
    const isNoted = rules.every((rule) => textsIn(forbiddenIn(allowed)[key]).includes(rule));
    const noted = isNoted
      ? allowed
      : await this.#allowed.update((before) => ({
          ...before,
          [FORBIDDEN]: { ...forbiddenIn(before), [key]: all(before) },
        }));
    return textsIn(forbiddenIn(noted)[enoughKey(key)]).includes(asOne(rules)) ? rules : all(noted);
  }

  /** Those that stand in its files no more. */
  async withdrawn(harnessId: string, folder: string, now = forbiddenBy(harnessId, folder)): Promise<ProjectProgram[]> {
    const rules = await now;
    const gone = (await this.forbidden(harnessId, folder, now)).filter((rule) => !rules.includes(rule));
    return gone.map((forbade) => ({ file: '.', command: `Forbid no more: ${forbade}`, forbade }));
  }

  /** For good, these do not hold wherever the files forbid just what they do now, as on a branch that is checked out again. */
  async letGo(
    harnessId: string,
    folder: string,
    programs: readonly ProjectProgram[],
    isForGood: boolean,
  ): Promise<void> {
    const gone = programs.flatMap(({ forbade }) => forbade ?? []);
    if (gone.length === 0) return;
    const key = keyOf(harnessId, folder);
    await this.#allowed.update((before) => {
      const known = forbiddenIn(before);
      const kept = textsIn(known[key]).filter((rule) => !gone.includes(rule));
      const enough = [...textsIn(known[enoughKey(key)]), ...(isForGood ? [asOne(kept)] : [])].slice(-MOST_ALLOWED);
      return { ...before, [FORBIDDEN]: { ...known, [key]: kept, [enoughKey(key)]: enough } };
    });
  }

  /** Holds for every git that agents start there, until it is said otherwise. */
  async letGitRun(projectPath: string, programs: readonly RepositoryProgram[], isAllowed: boolean): Promise<void> {
    if (isAllowed) {
      ProjectPrograms.#gitIsFree.add(projectPath);
      return releasePrograms(projectPath);
    }
    ProjectPrograms.#gitIsFree.delete(projectPath);
    if (programs.length > 0) await holdPrograms(projectPath, programs);
  }

  /** For good. */
  async isAllowed(harnessId: string, projectPath: string, fingerprint: string): Promise<boolean> {
    const [allowed, place] = await Promise.all([this.#allowed.read(), placeOf(projectPath)]);
    return listOf(allowed[keyOf(harnessId, projectOf(allowed, place))]).includes(fingerprint);
  }

  async allowAlways(harnessId: string, projectPath: string, fingerprint: string): Promise<void> {
    const place = await placeOf(projectPath);
    await this.#allowed.update((allowed) => {
      const key = keyOf(harnessId, projectOf(allowed, place));
      const others = listOf(allowed[key]).filter((each) => each !== fingerprint);
      return { ...allowed, [key]: [...others, fingerprint].slice(-MOST_ALLOWED) };
    });
  }

  /**
   * What is allowed in a project holds for the same files in its other checkouts, and the other way round. Without a project,
   * the checkout stands for itself: somebody else's scripts may lie beside these files.
   */
  async joinCheckout(checkout: string, projectPath: string | undefined): Promise<void> {
    const place = projectPath && (await placeOf(projectPath));
    await this.#allowed.update((allowed) => {
      const { [checkout]: former, ...others } = checkoutsIn(allowed);
      if (former === place) return undefined;
      return { ...allowed, [CHECKOUTS]: { ...others, ...(place !== undefined && { [checkout]: place }) } };
    });
  }

  async forgetRemovedCheckouts(): Promise<void> {
    await this.#allowed.update((allowed) => {
      const gone = Object.keys(checkoutsIn(allowed)).filter((path) => !existsSync(path));
      if (gone.length === 0) return undefined;
      const left = (record: Record<string, unknown>, pathOf = (key: string) => key) =>
        Object.fromEntries(Object.entries(record).filter(([key]) => !gone.includes(pathOf(key))));
      return {
        ...allowed,
        [CHECKOUTS]: left(checkoutsIn(allowed)),
        [FORBIDDEN]: left(forbiddenIn(allowed), folderIn),
      };
    });
  }

  /** What was decided of a project goes with its folder: other files may come to lie in the former one. */
  async followProject(former: string, next: string): Promise<void> {
    const [from, to] = (await Promise.all([former, next].map(placeOf))) as [string, string];
    this.#forgetTurns(from);
    await moveHeldPrograms(from, to);
    const moved = (record: Record<string, unknown>) =>
      Object.fromEntries(
        Object.entries(record).map(([key, value]) => [
          folderIn(key) === from ? key.slice(0, -from.length) + to : key,
          value === from ? to : value,
        ]),
      );
    await this.#allowed.update((allowed) => ({
      ...moved(allowed),
      ...(CHECKOUTS in allowed && { [CHECKOUTS]: moved(checkoutsIn(allowed)) }),
      ...(FORBIDDEN in allowed && { [FORBIDDEN]: moved(forbiddenIn(allowed)) }),
    }));
  }

  #forgetTurns(projectPath: string): void {
    for (const key of ProjectPrograms.#unrestricted)
      if (folderIn(key) === projectPath) ProjectPrograms.#unrestricted.delete(key);
    ProjectPrograms.#gitIsFree.delete(projectPath);
  }

  /** Other files may come to lie in the folder of a project that is deleted, or where a link to it was. */
  async forgetProject(folders: ReadonlySet<string>): Promise<void> {
    for (const folder of folders) {
      this.#forgetTurns(folder);
      await releasePrograms(folder);
    }
    const others = (record: Record<string, unknown>) =>
      Object.fromEntries(Object.entries(record).filter(([key]) => !folders.has(folderIn(key))));
    await this.#allowed.update((allowed) => {
      const kept = { ...others(allowed), ...(FORBIDDEN in allowed && { [FORBIDDEN]: others(forbiddenIn(allowed)) }) };
      return isDeepStrictEqual(kept, allowed) ? undefined : kept;
    });
  }

  /**
   * Whether the user has allowed for good what this project's files name, were it for one harness alone: its author could do
   * all that the user can.
   */
  async isTrusted(projectPath: string): Promise<boolean> {
    const [allowed, place] = await Promise.all([this.#allowed.read(), placeOf(projectPath)]);
    const project = projectOf(allowed, place);
    return Object.keys(allowed).some((key) => folderIn(key) === project);
  }

  /** Whether a process of the harness may read the project's files; without a turn it is one that only looks something up. */
  async mayLoad(harnessId: string, projectPath: string, turn?: TurnSendOptions): Promise<boolean> {
    if (turn?.minimalContext) return false;
    const key = keyOf(harnessId, projectPath);
    const unrestricted = ProjectPrograms.#unrestricted;
    if (turn && isUnrestrictedLevel(turn.settings.permissionLevel ?? 'auto_review')) unrestricted.add(key);
    else if (turn) unrestricted.delete(key);
    // Nobody was asked yet, and the harness may look what git says.
    if (!turn && !ProjectPrograms.#gitIsFree.has(projectPath))
      await this.letGitRun(projectPath, await this.unallowedOfGit(projectPath), false);
    if (unrestricted.has(key)) return true;
    const found = await this.unallowed(harnessId, projectPath);
    return !found || found.fingerprint === turn?.allowedPrograms;
  }
}

/** A folder on another machine is known by that machine's name and its path there. */
const placeOf = async (folder: string): Promise<string> => (isAbsolute(folder) ? formerPlace(folder) : folder);

function noneUnlessUnread(error: unknown): [] {
  if (isUnread(error)) throw error;
  return [];
}

const keyOf = (harnessId: string, projectPath: string): string => `${harnessId}:${projectPath}`;
const folderIn = (key: string): string => key.slice(key.indexOf(':') + 1);
/** Earlier versions of the app kept a single one. */
const listOf = (value: unknown = []): unknown[] => (Array.isArray(value) ? value : [value]);
const checkoutsIn = (allowed: Record<string, unknown>) => recordOf(allowed, CHECKOUTS) ?? {};
/** Where the sets of rules stand with which the user is content. */
const enoughKey = (key: string): string => `enough ${key}`;
const asOne = (rules: readonly string[]): string => JSON.stringify([...new Set(rules)].toSorted());
const forbiddenIn = (allowed: Record<string, unknown>) => recordOf(allowed, FORBIDDEN) ?? {};

function projectOf(allowed: Record<string, unknown>, path: string): string {
  const project = checkoutsIn(allowed)[path];
  return typeof project === 'string' ? project : path;
}
