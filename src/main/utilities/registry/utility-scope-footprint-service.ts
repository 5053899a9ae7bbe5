/*
 * Mirrors the registry's project and thread utilities as folders on disk, each holding a manifest
 * and either a skill document or a server configuration. A pass groups the utilities by root
 * folder, reconciles each root, then prunes roots that no utility uses any more. Within a root the
 * manifests found on disk tell the app's folders from the user's, and that decides which names may
 * be taken and which folders removed. The disk is the only memory between passes, so a pass that
 * stopped halfway is picked up by the next.
 */
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { skillFrontmatter, skillInstallDocument } from '../../../lib/skills/skill-frontmatter.ts';
import { slugOf } from '../../../lib/slug.ts';
import type { Utility, UtilityScope } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { atomicWrite, pathIsAccessible, readTextFile } from '../../base/stored-files.ts';
import { TDL_SCRATCH_DIRECTORY } from '../../drivers/permissions/owned-paths.ts';
import { ensureProjectScratchSpace, isProjectBare } from '../../projects/project-scratch-space.ts';
import { makeScratchFolder } from '../../base/scratch-folder.ts';

/**
 * Its presence, with a string `id` and `name`, is what marks a folder as the app's. Under another
 * file name, folders already laid out would count as the user's and never be removed.
 */
export const UTILITY_INSTALL_MANIFEST = '.tdl-utility.json';
const SKILL_INSTALL_FILE = 'SKILL.md';
const MCP_INSTALL_FILE = 'mcp.json';
const THREAD_UTILITIES_DIRECTORY = 'utilities/threads';
const PROJECT_UTILITIES_DIRECTORY = 'utilities';

type InstalledUtility = Extract<Utility, { kind: 'skill' | 'mcp' }> & {
  scope: Exclude<UtilityScope, { level: 'global' }>;
};

/** What stands under a name in a root: the folder of a utility, by its id, or something of the user's (null). */
type Occupants = Map<string, string | null>;

export interface FootprintDependencies {
  listUtilities(): Promise<Utility[]>;
  /** The local projects. */
  listProjectPaths(): readonly { id: string; path: string }[];
  log?: Log;
}

/**
 * App-owned utilities, global ones and other kinds get no folder. One that stops passing this
 * test, for example by becoming global, loses its folder in the next pass.
 */
export function isInstalledUtility(utility: Utility): utility is InstalledUtility {
  return !utility.appOwned && utility.scope.level !== 'global' && (utility.kind === 'skill' || utility.kind === 'mcp');
}

/** A skill's own name, so that the folder and its document name the same skill; a server's transport name. */
export function utilityInstallFolderNameFor({ kind, name, config, harnessBindings }: InstalledUtility): string {
  const declared =
    kind === 'skill'
      ? skillFrontmatter(config.instructions, 'name')
      : harnessBindings.find(({ transportName }) => transportName)?.transportName;
  // A declared name is used as it stands only with 1 to 128 word characters or hyphens, the first
  // a letter or digit. No slash or dot gets through, so the folder stays directly under its root.
  // Otherwise a slug of the declared name is tried, then one of the utility's name, then the kind.
  if (declared && /^[A-Za-z0-9][\w-]{0,127}$/.test(declared)) return declared;
  return slugOf(declared ?? '') || slugOf(name) || kind;
}

/** Gives every skill and server of a project or a thread a real folder. No credential's value reaches a file. */
export class UtilityScopeFootprintService {
  readonly #threadsFolder: string;
  readonly #deps: FootprintDependencies;
  readonly #log: Log;
  readonly #passes = new KeyedQueue();

  constructor(storage: { resolve(relativePath: string): string }, deps: FootprintDependencies) {
    this.#threadsFolder = storage.resolve(THREAD_UTILITIES_DIRECTORY);
    this.#deps = deps;
    this.#log = deps.log ?? Logger;
  }

  /**
   * Null means that there is nowhere to write: the scope is global, or its project is not among
   * the listed ones.
   */
  #rootFor(scope: UtilityScope): string | null {
    if (scope.level === 'global') return null;
    if (scope.level === 'thread') return join(this.#threadsFolder, scope.threadId);
    const project = this.#deps.listProjectPaths().find(({ id }) => id === scope.projectId);
    return project ? projectRoot(project.path) : null;
  }

  /**
   * Makes the disk match the registry. Passes run one after another and each reads the registry itself, so an older
   * list never undoes a newer one. Never rejects: the next pass repairs what this one could not.
   */
  reconcile(): Promise<void> {
    return this.#passes.run('', () =>
      this.#attempt('Utility install folders could not be reconciled:', () => this.#pass()),
    );
  }

  async #pass(): Promise<void> {
    const installed = (await this.#deps.listUtilities()).filter(isInstalledUtility);
    // Thread roots are built here with the same `join` as in the pruning below, so the keys can be
    // compared as plain strings.
    const groups = Map.groupBy(installed, ({ scope }) => this.#rootFor(scope));
    const projects = new Map(this.#deps.listProjectPaths().map(({ path }) => [projectRoot(path), path]));
    for (const [root, members] of groups) {
      if (root === null) continue;
      // Each root has its own attempt, so a project that cannot be written does not keep the
      // others from being reconciled.
      await this.#attempt('Utility install root could not be reconciled:', async () => {
        const project = projects.get(root);
        // The scratch space is prepared only if the root cannot be reached and the project is not
        // bare. `reconcileRoot` runs whether or not this step was skipped.
        if (project !== undefined && !(await pathIsAccessible(root)) && !(await isProjectBare(project)))
          await ensureProjectScratchSpace(project);
        await reconcileRoot(root, members);
      });
    }
    await this.#attempt('Stale thread utility folders could not be pruned:', async () => {
      for (const entry of await entriesOf(this.#threadsFolder)) {
        const root = join(this.#threadsFolder, entry.name);
        // The whole thread folder goes, whatever it holds. A root whose reconciling failed above
        // is still in `groups`, so it is kept.
        if (entry.isDirectory() && !groups.has(root)) await remove(root);
      }
    });
    await this.#attempt('Stale project utility folders could not be pruned:', async () => {
      // An empty member list removes the folders that carry a manifest and leaves the user's own
      // in place.
      for (const root of projects.keys()) if (!groups.has(root)) await reconcileRoot(root, []);
    });
  }

  async #attempt(failure: string, work: () => Promise<void>): Promise<void> {
    await work().catch((error: unknown) => this.#log.dev(failure, error));
  }
}

function projectRoot(projectPath: string): string {
  return join(projectPath, TDL_SCRATCH_DIRECTORY, PROJECT_UTILITIES_DIRECTORY);
}

async function reconcileRoot(root: string, members: readonly InstalledUtility[]): Promise<void> {
  const occupants = await readOccupants(root);
  const folders = resolveFolders(occupants, members);
  // Covers utilities that are gone and those that moved: once a utility gets `release`, its former
  // `release--1234abcd` no longer maps to it and is deleted.
  for (const [name, owner] of occupants)
    if (owner !== null && folders.get(name)?.id !== owner) await remove(join(root, name));
  for (const [name, utility] of folders) {
    await makeScratchFolder(join(root, name));
    // The manifest comes first in the list. If the second write fails, the folder is still
    // recognised as the utility's; with the order reversed it would pass for the user's and its
    // name would be lost.
    for (const [file, text] of filesOf(utility, name)) {
      const path = join(root, name, file);
      // Unchanged text is not written again, so a pass without changes leaves the files untouched.
      if ((await readTextFile(path)) !== text) await atomicWrite(path, text);
    }
  }
}

async function readOccupants(root: string): Promise<Occupants> {
  const occupants: Occupants = new Map();
  for (const entry of await entriesOf(root)) {
    const folder = join(root, entry.name);
    // An empty folder is left out altogether, so its name is free to take. Files and symbolic
    // links count as the user's.
    if (!entry.isDirectory()) occupants.set(entry.name, null);
    else if ((await entriesOf(folder)).length > 0) occupants.set(entry.name, await manifestOwner(folder));
  }
  return occupants;
}

async function manifestOwner(folder: string): Promise<string | null> {
  const manifest = parseJson((await readTextFile(join(folder, UTILITY_INSTALL_MANIFEST)).catch(() => null)) ?? '');
  return isRecord(manifest) && typeof manifest.id === 'string' && typeof manifest.name === 'string'
    ? manifest.id
    : null;
}

/** A folder of the user's keeps its name: written into, it would be deleted with the utility. */
function resolveFolders(occupants: Occupants, members: readonly InstalledUtility[]): Map<string, InstalledUtility> {
  const folders = new Map<string, InstalledUtility>();
  for (const utility of members) {
    const { id } = utility;
    const preferred = utilityInstallFolderNameFor(utility);
    const owned = [...occupants].flatMap(([name, owner]) => (owner === id ? name : []));
    // For the preferred name `release` and an id starting `1234abcd`, the order is `release`, a
    // folder it already owns, `release--1234abcd`, then 16 characters of the id. A candidate must
    // be unclaimed in this pass and either vacant or its own. Earlier members choose first.
    const name = [preferred, ...owned, `${preferred}--${id.slice(0, 8)}`, `${preferred}--${id.slice(0, 16)}`].find(
      (candidate) => !folders.has(candidate) && (!occupants.has(candidate) || occupants.get(candidate) === id),
    );
    folders.set(name ?? `${preferred}--${id}`, utility);
  }
  return folders;
}

function filesOf(utility: InstalledUtility, folder: string): [name: string, text: string][] {
  const { id, kind, name, description, scope, credentials, updatedAt } = utility;
  // Holds the names of credential variables, not their values, and sorts them so that a new order
  // in the registry does not change the text. `threadId` is undefined for a project scope, and
  // JSON leaves it out.
  const manifest = json({
    version: 1,
    id,
    kind,
    name,
    scope: scope.level,
    projectId: scope.projectId,
    threadId: scope.level === 'thread' ? scope.threadId : undefined,
    credentialVariables: credentials.flatMap(({ environmentVariable }) => environmentVariable ?? []).toSorted(),
    updatedAt,
  });
  if (utility.kind === 'skill') {
    // The document is given the folder's name, suffix included, so the two agree even after a
    // clash.
    const document = skillInstallDocument({ markdown: utility.config.instructions, name: folder, description });
    return [
      [UTILITY_INSTALL_MANIFEST, manifest],
      [SKILL_INSTALL_FILE, `${document}\n`],
    ];
  }
  const { transport, command, args, url, environment, headers } = utility.config;
  // Only these six fields are copied. The filter below drops what has no keys: undefined, `[]`,
  // `{}` and the empty string go, while `http` has four index keys and stays.
  const fields = Object.entries({ transport, command, args, url, environment, headers });
  return [
    [UTILITY_INSTALL_MANIFEST, manifest],
    [MCP_INSTALL_FILE, json(Object.fromEntries(fields.filter(([, value = {}]) => Object.keys(value).length > 0)))],
  ];
}

function json(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

function entriesOf(folder: string) {
  return readdir(folder, { withFileTypes: true }).catch(whenMissing([]));
}

/**
 * A failed deletion is swallowed, so the writes that follow still happen and a later pass can try
 * again.
 */
function remove(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true }).catch(() => undefined);
}
