/*
 * Installs market skills in two ways and brings native copies up to date. A managed skill is read
 * from the market and stored in the registry; a native one is fetched by the `skills` program into
 * a staging folder, renamed, marked and then copied to its destinations. Both ways set changed
 * content aside before they overwrite it, and record the install only after the copies are in
 * place. The staging folder lives only as long as the callback that copies out of it.
 */
import { cp, lstat, mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { APP_NAME } from '../../../lib/brand.ts';
import {
  harnessGlobalSkillPath,
  SHARED_GLOBAL_SKILL_PATH,
  SHARED_PROJECT_SKILL_PATH,
} from '../../../lib/skills/native-skill-paths.ts';
import { skillInstallDocument } from '../../../lib/skills/skill-frontmatter.ts';
import { marketSkillName, skillMarketIdentity, skillSourceType } from '../../../lib/skills/skill-market-identity.ts';
import type { SkillInstallOutcome, SkillInstallRequest } from '../../../lib/types/tools/skill-market.ts';
import type { UtilityScope } from '../../../lib/types/utility.ts';
import { isInside } from '../../base/contained-path.ts';
import { SKILL_FILE } from '../../capabilities/skill-folders.ts';
import { GITHUB_WEB } from '../web-reader.ts';
import {
  MARKET_MARKER_FILE,
  reconcileFootprint,
  skillTransportNames,
  underHome,
  type SkillContext,
} from './skill-context.ts';
import { isEditedCopy, keepAside, managedHash, markCopy } from './skill-copies.ts';
import type { SkillCopy } from './skill-install-record-store.ts';
import { runSkillsCli } from './skills-cli.ts';

/** The program's name for whoever reads `.agents/skills`. */
const CANONICAL_AGENT = 'universal';

/** Installs a skill where the request says, and records every copy. What the person had changed there is kept aside. */
export async function installMarketSkill(
  context: SkillContext,
  request: SkillInstallRequest,
): Promise<SkillInstallOutcome> {
  // Building the identity and comparing it with the input refuses IDs that the parser would alter
  // or split differently, such as `../notes`. Both parts later become folder names and program
  // arguments.
  const { source, skillId } = skillMarketIdentity(`${request.source}/${request.skillId}`);
  if (source !== request.source || skillId !== request.skillId) throw new TypeError('Skill market ID is invalid');
  if (request.manager === 'tdl') return installManagedSkill(context, request);

  const githubToken = await context.githubToken();
  // Must be read before `recordInstall`, which merges the new harnesses into the old record. Read
  // afterwards, the list could no longer tell which harnesses had the skill earlier.
  const known = await context.records.list();
  const kept: string[] = [];
  const name = marketSkillName(source, skillId);
  // Resolved before anything is fetched, so an unsupported harness or an unknown project fails
  // while nothing has been written.
  const copies = await nativeCopies(context, request);
  const summary = await withFetchedSkill(context, request, githubToken, async (staged) => {
    const files = await markCopy(staged, { source, skillId });
    for (const copy of copies) {
      // The changed copy has to be put aside first, since the next step overwrites its files.
      if (await isEditedCopy(copy, files)) kept.push(await keepAside(context, name, { copy }));
      // Copies over the folder without emptying it: files of the same name are replaced, and
      // others that lie there remain.
      await cp(staged, copy, { recursive: true });
    }
  });
  const ids = await recordInstall(context, request);
  // Harnesses that got the skill earlier may still have an older one: their record keeps its baseline.
  const isWhole = (id: string) =>
    known.find((record) => record.id === id)?.harnessIds?.every((each) => request.harnessIds.includes(each)) ?? true;
  // The files are already in place, so a failed version lookup does not fail the install. It gives
  // undefined, and `setUpstream` then leaves the baseline alone.
  const upstream = await context.market
    .fetchUpstreamSkillVersion({ source, skillId, githubToken })
    .catch(() => undefined);
  await context.records.setUpstream(ids.filter(isWhole), upstream);
  return { summary: summary || `Installed to ${Math.max(1, request.projectIds.length)} destination(s)`, kept };
}

/** Brings copies up to date, except where the person changed them; answers how many those are. */
export async function updateNativeCopies(
  context: SkillContext,
  request: SkillInstallRequest,
  copies: readonly string[],
): Promise<number> {
  const { source, skillId } = request;
  let left = 0;
  await withFetchedSkill(context, request, await context.githubToken(), async (staged) => {
    const files = await markCopy(staged, { source, skillId });
    for (const copy of copies) {
      if (!(await isEditedCopy(copy, files))) await cp(staged, copy, { recursive: true });
      else {
        // Only the marker file is replaced, and only where the copy does not yet show by itself
        // that it was changed. The person's files stay as they are.
        left += 1;
        // From now on a copy that never said what was installed tells by itself that it was changed.
        if (!(await isEditedCopy(copy))) await cp(join(staged, MARKET_MARKER_FILE), join(copy, MARKET_MARKER_FILE));
      }
    }
  });
  return left;
}

async function installManagedSkill(context: SkillContext, request: SkillInstallRequest): Promise<SkillInstallOutcome> {
  if (request.scope === 'harnesses') throw new Error(`${APP_NAME}-managed skills support global or project scope`);
  const { skillMarkdown, description, unread } = await context.market.loadSkillMarketDetail(
    `${request.source}/${request.skillId}`,
  );
  // Reports why the text could not be read, ahead of the check below that would call it merely
  // empty.
  if (unread !== undefined) throw new Error(unread);
  if (skillMarkdown.trim() === '')
    throw new Error(`This source does not expose a readable SKILL.md for ${APP_NAME} to manage`);
  // The paths are not used. The call is there to reject an unknown project before the registry is
  // touched, so a request for `p` and `gone` installs to neither.
  await projectFolders(context, request);
  const name = marketSkillName(request.source, request.skillId);
  const scopes: UtilityScope[] =
    request.scope === 'global'
      ? [{ level: 'global' }]
      : request.projectIds.map((projectId) => ({ level: 'project', projectId }));
  const config = { instructions: skillInstallDocument({ markdown: skillMarkdown.trim(), name, description }) };
  // Has to come before `installMany`, after which the registry no longer holds the former texts.
  const kept = await keepChangedTexts(context, name, scopes, config.instructions);
  const outcomes = await context.registry.installMany(
    scopes.map((scope) => ({
      kind: 'skill',
      name,
      description,
      enabled: true,
      activation: 'on_demand',
      scope,
      config,
      harnessBindings: [{ harnessId: '*', strategy: 'skill', transportName: name }],
    })),
    { consolidate: true },
  );
  await reconcileFootprint(context, 'Managed skill install folder was not written:');
  const [installed] = outcomes;
  // The hash of the first outcome goes on the record of each requested scope, since they all
  // received the same config. `keepChangedTexts` later compares against it. Without an outcome no
  // hash is stored.
  await recordInstall(context, request, installed && managedHash(installed.utility));
  const added = outcomes.filter(({ action }) => action === 'installed').length;
  // Parts with a zero count are empty strings and drop out below, so one new skill gives only the
  // "Added 1 …" part.
  const counts = [
    counted('Added', added, `${APP_NAME}-managed`),
    counted('updated', outcomes.length - added, 'existing'),
    counted('removed', outcomes.flatMap(({ removed }) => removed).length, 'duplicate'),
  ];
  return { summary: counts.filter(Boolean).join(', '), kept };
}

/** What the registry holds under the name and is neither as it was installed nor what comes now. */
async function keepChangedTexts(
  context: SkillContext,
  name: string,
  scopes: readonly UtilityScope[],
  next: string,
): Promise<string[]> {
  const records = await context.records.list();
  const kept: string[] = [];
  for (const utility of await context.registry.list()) {
    // Scopes are compared by content, so the same name in another project is not taken for the one
    // being replaced.
    const isReplaced =
      skillTransportNames(utility).includes(name) && scopes.some((scope) => isDeepStrictEqual(scope, utility.scope));
    if (!isReplaced || utility.kind !== 'skill' || utility.config.instructions === next) continue;
    // A text whose hash is on record is what an install wrote, so there is nothing of the person's
    // to save.
    if (records.some(({ installedHash }) => installedHash === managedHash(utility))) continue;
    kept.push(await keepAside(context, name, { text: utility.config.instructions }));
  }
  return kept;
}

/** Has `lay` copy the skill from where it lies under its installed name; answers what the program printed. */
async function withFetchedSkill(
  context: SkillContext,
  { source, skillId }: SkillInstallRequest,
  githubToken: string | null,
  lay: (staged: string) => Promise<void>,
): Promise<string> {
  const name = marketSkillName(source, skillId);
  const address = skillSourceType(source) === 'github' ? `${GITHUB_WEB}/${source}` : `https://${source}`;
  const stagingRoot = context.storage.resolve('skills/staging');
  await mkdir(stagingRoot, { recursive: true });
  // The real path is needed because `staysInside` resolves link targets. If the staging root
  // itself lay behind a link, targets within the skill would seem to be outside of it.
  const staging = await realpath(await mkdtemp(join(stagingRoot, 'install-')));
  try {
    const args = ['add', address, '--skill', skillId, '--agent', CANONICAL_AGENT, '--copy', '-y'];
    const output = await runSkillsCli(args, staging, { githubToken, environment: context.environment });
    // The program names the folder after the bare skill ID. It is staged under the market name,
    // which also carries the source, so skills of the same ID from two publishers do not share a
    // folder.
    const fetched = join(staging, SHARED_PROJECT_SKILL_PATH, skillId);
    const staged = join(staging, name);
    // Links are replaced by the content they point to, so the staged copy does not depend on the
    // folder that is about to be removed. Links that fail the filter are left out.
    await cp(fetched, staged, { recursive: true, dereference: true, filter: (path) => staysInside(fetched, path) });
    const markdown = await readFile(join(staged, SKILL_FILE), 'utf8');
    // Gives the document the installed name too, so that it agrees with the folder name.
    await writeFile(join(staged, SKILL_FILE), skillInstallDocument({ markdown, name }));
    // Awaited inside the `try`, because the `finally` block removes the folder that the callback
    // reads from.
    await lay(staged);
    return output;
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** A link is followed only to a file of the same skill. */
async function staysInside(folder: string, path: string): Promise<boolean> {
  // A broken link has no real path and is refused, as is a link to a folder, even one within the
  // skill.
  if (!(await lstat(path)).isSymbolicLink()) return true;
  const target = await realpath(path).catch(() => undefined);
  return target !== undefined && isInside(folder, target) && (await lstat(target)).isFile();
}

/** The folders of the skill in all places that the request names, also where there is none yet. */
export async function nativeCopies(context: SkillContext, request: SkillInstallRequest): Promise<string[]> {
  const name = marketSkillName(request.source, request.skillId);
  return (await skillRoots(context, request)).map((root) => join(root, name));
}

async function skillRoots(context: SkillContext, request: SkillInstallRequest): Promise<string[]> {
  if (request.scope === 'global') return [underHome(context, SHARED_GLOBAL_SKILL_PATH)];
  if (request.scope === 'projects')
    return (await projectFolders(context, request)).map((folder) => join(folder, SHARED_PROJECT_SKILL_PATH));
  // A single harness without a known path makes the whole request fail, instead of being passed
  // over.
  return request.harnessIds.map((harnessId) => {
    const path = harnessGlobalSkillPath(harnessId);
    if (!path) throw new Error('Select only supported harnesses');
    return underHome(context, path);
  });
}

/**
 * Scopes other than projects give an empty list, and one project that cannot be resolved rejects
 * them all.
 */
function projectFolders(context: SkillContext, { scope, projectIds }: SkillInstallRequest): Promise<string[]> {
  return Promise.all((scope === 'projects' ? projectIds : []).map((id) => context.resolveProjectPath(id)));
}

/**
 * Project scope gives one record for each project. Harness scope gives a single record that lists
 * the harnesses, and global scope a single one without a list.
 */
function recordInstall(context: SkillContext, request: SkillInstallRequest, installedHash?: string): Promise<string[]> {
  const { skillId, manager, source, scope, projectIds, harnessIds } = request;
  const skill = {
    skillId,
    manager,
    source,
    sourceType: skillSourceType(source),
    ...(installedHash && { installedHash }),
  };
  const copies: SkillCopy[] =
    scope === 'projects'
      ? projectIds.map((projectId) => ({ ...skill, scope: 'project', projectId }))
      : [scope === 'harnesses' ? { ...skill, scope: 'harness', harnessIds } : { ...skill, scope }];
  return context.records.upsert(copies);
}

/**
 * Answers an empty string for zero, which the caller filters out; 1 takes "skill" and 2 takes
 * "skills".
 */
function counted(verb: string, count: number, adjective: string): string {
  return count === 0 ? '' : `${verb} ${count} ${adjective} ${count === 1 ? 'skill' : 'skills'}`;
}
