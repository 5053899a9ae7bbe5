/*
 * Finds where skills are installed, works out who published them, and removes one publisher's
 * skill from those places. Locations come from the registry and from the skill folders of the home
 * directory and the projects. A folder's publisher is read from its marker, else from a lock file,
 * and what is still unattributed is matched against the install records. Uninstalling builds on
 * that same listing, so a change in how publishers are found also changes which folders get
 * deleted.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import {
  HARNESS_GLOBAL_SKILL_PATHS,
  SHARED_GLOBAL_SKILL_PATH,
  SHARED_PROJECT_SKILL_PATH,
} from '../../../lib/skills/native-skill-paths.ts';
import { marketSkillName, sameSkillSource } from '../../../lib/skills/skill-market-identity.ts';
import type { SkillLocation, SkillUninstallOutcome } from '../../../lib/types/tools/skill-market.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { findHarness } from '../../agents/harness-catalog.ts';
import { folderEntries, readText } from '../../capabilities/skill-folders.ts';
import { GITHUB_WEB } from '../web-reader.ts';
import {
  MARKET_MARKER_FILE,
  projectIdOf,
  reconcileFootprint,
  skillTransportNames,
  underHome,
  type SkillContext,
  type SkillProject,
} from './skill-context.ts';
import type { SkillInstallRecord } from './skill-install-record-store.ts';

const EVERYWHERE = { scope: 'global', label: 'All harnesses' } as const;

/** A folder that the app installs into, with the lock file in which the `skills` program notes its own installs. */
type SkillRoot = Pick<SkillLocation, 'scope' | 'label' | 'path' | 'harnessId' | 'projectId'> & { lockFile: string };

/** Every skill of the registry and of the folders that the app installs into, with its publisher where that is known. */
export async function listInstalledSkillLocations(context: SkillContext): Promise<SkillLocation[]> {
  const projects = context.listProjects();
  const [utilities, native, records] = await Promise.all([
    context.registry.list(),
    nativeSkillLocations(context, projects),
    context.records.list(),
  ]);
  // Registry locations come without a source, as do folders with neither marker nor lock entry.
  // For these the records may supply the publisher, and then the bare skill ID replaces the folder
  // or transport name.
  return [...utilities.flatMap((utility) => registrySkillLocations(utility, projects)), ...native].map((location) =>
    location.source ? location : { ...location, ...recordedPublisher(location, records) },
  );
}

/** Removes one publisher's skill from every place; a folder of the same name that nothing ties to the publisher stays. */
export async function uninstallMarketSkill(
  context: SkillContext,
  skillId: string,
  source: string,
): Promise<SkillUninstallOutcome> {
  // Taken before anything is removed, since the attribution depends on the markers, lock files and
  // records that the steps below delete or make stale.
  const copies = (await listInstalledSkillLocations(context)).filter(
    (location) => location.skillId === skillId && sameSkillSource(location.source, source),
  );
  // Ties a registry entry to the publisher through a location found above in the same scope and
  // project.
  const isAttributed = (utility: Utility) =>
    copies.some(
      ({ manager, scope, projectId }) =>
        manager === 'tdl' && scope === utility.scope.level && projectId === projectIdOf(utility),
    );
  let registryEntries = 0;
  for (const utility of await context.registry.list()) {
    const names = skillTransportNames(utility);
    // The market name contains the source and is proof enough. A bare ID such as `notes` could
    // belong to anyone, so it also needs an attributed location.
    const isOurs =
      names.includes(marketSkillName(source, skillId)) || (names.includes(skillId) && isAttributed(utility));
    if (isOurs && (await context.registry.remove(utility.id))) registryEntries++;
  }
  if (registryEntries > 0) await reconcileFootprint(context, 'Uninstalled skill folders were not removed:');

  // Registry locations have no folder name and fall out here. Without that check their empty path
  // would be joined into a folder to delete.
  const folders = copies.flatMap(({ path, folderName }) => (folderName ? join(path, folderName) : []));
  for (const folder of folders) await rm(folder, { recursive: true, force: true });
  // Comes last, so that a folder that could not be removed keeps its record, and another attempt
  // can still attribute it.
  await context.records.removeSkill(skillId, source);
  return { registryEntries, nativeScopes: folders.length };
}

/**
 * One utility gives a location for each of its transport names. A project that is not in the list
 * is labelled with its ID, and a utility without a project counts as global.
 */
function registrySkillLocations(utility: Utility, projects: readonly SkillProject[]): SkillLocation[] {
  const { scope } = utility;
  const projectId = projectIdOf(utility);
  const project = projects.find(({ id }) => id === projectId)?.name ?? projectId;
  const label = scope.level === 'thread' ? `${project} · thread ${scope.threadId}` : project;
  const place = label === undefined ? EVERYWHERE : { scope: 'project' as const, projectId, label };
  return skillTransportNames(utility).map((skillId) => ({ skillId, manager: 'tdl', path: '', ...place }));
}

async function nativeSkillLocations(
  context: SkillContext,
  projects: readonly SkillProject[],
): Promise<SkillLocation[]> {
  const lockFile = underHome(context, '.agents/.skill-lock.json');
  const roots: SkillRoot[] = [{ ...EVERYWHERE, path: underHome(context, SHARED_GLOBAL_SKILL_PATH), lockFile }];
  for (const [harnessId, path] of HARNESS_GLOBAL_SKILL_PATHS) {
    const label = findHarness(harnessId)?.name ?? harnessId;
    // A harness that reads the shared folder is covered by the first root. Adding it again would
    // list the same folders twice.
    if (path !== SHARED_GLOBAL_SKILL_PATH)
      roots.push({ scope: 'harness', harnessId, label, path: underHome(context, path), lockFile });
  }
  for (const { id, name, path } of projects) {
    const [folder, lock] = [join(path, SHARED_PROJECT_SKILL_PATH), join(path, 'skills-lock.json')];
    roots.push({ scope: 'project', projectId: id, label: name, path: folder, lockFile: lock });
  }
  // The roots in the home directory share one lock file, so files are made unique first and each
  // is read once. The map holds promises, which the roots await as they need them.
  const locks = new Map([...new Set(roots.map((root) => root.lockFile))].map((file) => [file, readObject(file)]));
  const lists = roots.map(async ({ lockFile: file, ...root }) => {
    const locked = recordOf((await locks.get(file)) ?? {}, 'skills') ?? {};
    const locations: SkillLocation[] = [];
    for (const entry of await folderEntries(root.path)) {
      // Linked skill folders count too, while loose files in the root are skipped.
      if (!entry.isDirectory() && !entry.isSymbolicLink()) continue;
      // The marker inside the folder takes precedence over the lock file.
      const publisher = (await markedPublisher(root.path, entry.name)) ?? lockedPublisher(locked, entry.name);
      // The publisher is spread last so that a marker's skill ID replaces the folder name:
      // `acme-x2f-tools--notes` is then listed as `notes`.
      locations.push({ skillId: entry.name, manager: 'native', folderName: entry.name, ...root, ...publisher });
    }
    return locations;
  });
  return (await Promise.all(lists)).flat();
}

type Publisher = Partial<Pick<SkillLocation, 'source' | 'skillId'>> | undefined;

async function markedPublisher(root: string, folderName: string): Promise<Publisher> {
  const { source, skillId } = await readObject(join(root, folderName, MARKET_MARKER_FILE));
  if (typeof source !== 'string' || typeof skillId !== 'string') return undefined;
  // The marker counts only while the folder bears the name that its publisher and ID lead to. A
  // copy that was renamed is no longer attributed by it, and so not removed on its account.
  return marketSkillName(source, skillId) === folderName ? { source, skillId } : undefined;
}

function lockedPublisher(locked: UnknownRecord, folderName: string): Publisher {
  const address = textOf(recordOf(locked, folderName) ?? {}, 'source');
  if (!address) return undefined;
  const source = address.startsWith(`${GITHUB_WEB}/`) ? address.slice(GITHUB_WEB.length + 1) : address;
  return { source: source.replace(/\.git$/, '') };
}

/**
 * Matches on manager, name, scope, project and harness. A harness record also fits a global
 * location, because a harness that uses the shared folder is listed there as global.
 */
function recordedPublisher(location: SkillLocation, records: readonly SkillInstallRecord[]): Publisher {
  const [first, ...others] = records.filter(
    ({ manager, skillId, source, scope, projectId, harnessIds }) =>
      manager === location.manager &&
      // The app names its native copies after their publisher; a folder with the bare id is somebody else's.
      (marketSkillName(source, skillId) === location.skillId || (manager === 'tdl' && skillId === location.skillId)) &&
      (scope === location.scope || (scope === 'harness' && location.scope === 'global')) &&
      projectId === location.projectId &&
      (!location.harnessId || !harnessIds || harnessIds.includes(location.harnessId)),
  );
  // When the matching records name different publishers the location stays unattributed, so an
  // uninstall does not delete a folder on a guess.
  if (!first || !others.every(({ source }) => sameSkillSource(source, first.source))) return undefined;
  return { skillId: first.skillId, source: first.source };
}

/**
 * A file without text, or with JSON that is no object, gives an empty object, so a missing marker
 * or lock file simply names no publisher.
 */
async function readObject(path: string): Promise<UnknownRecord> {
  const value = parseJson((await readText(path)) ?? '');
  return isRecord(value) ? value : {};
}
