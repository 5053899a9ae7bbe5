import { cp, lstat, mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_NAME } from '../../../lib/brand.ts';
import {
  harnessGlobalSkillPath,
  SHARED_GLOBAL_SKILL_PATH,
  SHARED_PROJECT_SKILL_PATH,
} from '../../../lib/skills/native-skill-paths.ts';
import { skillInstallDocument } from '../../../lib/skills/skill-frontmatter.ts';
import { marketSkillName, skillMarketIdentity, skillSourceType } from '../../../lib/skills/skill-market-identity.ts';
import type { SkillInstallRequest } from '../../../lib/types/tools/skill-market.ts';
import type { UtilityScope } from '../../../lib/types/utility.ts';
import { isInside } from '../../base/contained-path.ts';
import { SKILL_FILE } from '../../capabilities/skill-folders.ts';
import { GITHUB_WEB } from '../web-reader.ts';
import { MARKET_MARKER_FILE, reconcileFootprint, underHome, type SkillContext } from './skill-context.ts';
import type { SkillCopy } from './skill-install-record-store.ts';
import { runSkillsCli } from './skills-cli.ts';

/** The program's name for whoever reads `.agents/skills`. */
const CANONICAL_AGENT = 'universal';

/** Installs a skill where the request says, records every copy, and answers a summary for the user. */
export async function installMarketSkill(context: SkillContext, request: SkillInstallRequest): Promise<string> {
  const { source, skillId } = skillMarketIdentity(`${request.source}/${request.skillId}`);
  if (source !== request.source || skillId !== request.skillId) throw new TypeError('Skill market ID is invalid');
  if (request.manager === 'tdl') return installManagedSkill(context, request);

  const githubToken = await context.githubToken();
  const known = await context.records.list();
  const summary = await installNativeSkill(context, request, githubToken);
  const ids = await recordInstall(context, request);
  // Harnesses that got the skill earlier may still have an older one: their record keeps its baseline.
  const isWhole = (id: string) =>
    known.find((record) => record.id === id)?.harnessIds?.every((each) => request.harnessIds.includes(each)) ?? true;
  const upstream = await context.market.fetchUpstreamSkillVersion({ source, skillId, githubToken });
  await context.records.setUpstream(ids.filter(isWhole), upstream);
  return summary;
}

async function installManagedSkill(context: SkillContext, request: SkillInstallRequest): Promise<string> {
  if (request.scope === 'harnesses') throw new Error(`${APP_NAME}-managed skills support global or project scope`);
  const { skillMarkdown, description } = await context.market.loadSkillMarketDetail(
    `${request.source}/${request.skillId}`,
  );
  if (skillMarkdown.trim() === '')
    throw new Error(`This source does not expose a readable SKILL.md for ${APP_NAME} to manage`);
  await projectFolders(context, request);
  const name = marketSkillName(request.source, request.skillId);
  const scopes: UtilityScope[] =
    request.scope === 'global'
      ? [{ level: 'global' }]
      : request.projectIds.map((projectId) => ({ level: 'project', projectId }));
  const outcomes = await context.registry.installMany(
    scopes.map((scope) => ({
      kind: 'skill',
      name,
      description,
      enabled: true,
      activation: 'on_demand',
      scope,
      config: { instructions: skillInstallDocument({ markdown: skillMarkdown.trim(), name, description }) },
      harnessBindings: [{ harnessId: '*', strategy: 'skill', transportName: name }],
    })),
    { consolidate: true },
  );
  await reconcileFootprint(context, 'Managed skill install folder was not written:');
  await recordInstall(context, request);
  const added = outcomes.filter(({ action }) => action === 'installed').length;
  return [
    counted('Added', added, `${APP_NAME}-managed`),
    counted('updated', outcomes.length - added, 'existing'),
    counted('removed', outcomes.flatMap(({ removed }) => removed).length, 'duplicate'),
  ]
    .filter(Boolean)
    .join(', ');
}

async function installNativeSkill(
  context: SkillContext,
  request: SkillInstallRequest,
  githubToken: string | null,
): Promise<string> {
  const { source, skillId } = request;
  const roots = await skillRoots(context, request);
  const name = marketSkillName(source, skillId);
  const address = skillSourceType(source) === 'github' ? `${GITHUB_WEB}/${source}` : `https://${source}`;
  const stagingRoot = context.storage.resolve('skills/staging');
  await mkdir(stagingRoot, { recursive: true });
  const staging = await realpath(await mkdtemp(join(stagingRoot, 'install-')));
  try {
    const args = ['add', address, '--skill', skillId, '--agent', CANONICAL_AGENT, '--copy', '-y'];
    const output = await runSkillsCli(args, staging, { githubToken, environment: context.environment });
    const fetched = join(staging, SHARED_PROJECT_SKILL_PATH, skillId);
    const staged = join(staging, name);
    await cp(fetched, staged, { recursive: true, dereference: true, filter: (path) => staysInside(fetched, path) });
    const markdown = await readFile(join(staged, SKILL_FILE), 'utf8');
    await writeFile(join(staged, SKILL_FILE), skillInstallDocument({ markdown, name }));
    await writeFile(join(staged, MARKET_MARKER_FILE), JSON.stringify({ source, skillId }));
    for (const root of roots) await cp(staged, join(root, name), { recursive: true });
    return output || `Installed to ${request.scope === 'projects' ? roots.length : 1} destination(s)`;
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** A link is followed only to a file of the same skill. */
async function staysInside(folder: string, path: string): Promise<boolean> {
  if (!(await lstat(path)).isSymbolicLink()) return true;
  const target = await realpath(path).catch(() => undefined);
  return target !== undefined && isInside(folder, target) && (await lstat(target)).isFile();
}

async function skillRoots(context: SkillContext, request: SkillInstallRequest): Promise<string[]> {
  if (request.scope === 'global') return [underHome(context, SHARED_GLOBAL_SKILL_PATH)];
  if (request.scope === 'projects')
    return (await projectFolders(context, request)).map((folder) => join(folder, SHARED_PROJECT_SKILL_PATH));
  return request.harnessIds.map((harnessId) => {
    const path = harnessGlobalSkillPath(harnessId);
    if (!path) throw new Error('Select only supported harnesses');
    return underHome(context, path);
  });
}

function projectFolders(context: SkillContext, { scope, projectIds }: SkillInstallRequest): Promise<string[]> {
  return Promise.all((scope === 'projects' ? projectIds : []).map((id) => context.resolveProjectPath(id)));
}

function recordInstall(context: SkillContext, request: SkillInstallRequest): Promise<string[]> {
  const { skillId, manager, source, scope, projectIds, harnessIds } = request;
  const skill = { skillId, manager, source, sourceType: skillSourceType(source) };
  const copies: SkillCopy[] =
    scope === 'projects'
      ? projectIds.map((projectId) => ({ ...skill, scope: 'project', projectId }))
      : [scope === 'harnesses' ? { ...skill, scope: 'harness', harnessIds } : { ...skill, scope }];
  return context.records.upsert(copies);
}

function counted(verb: string, count: number, adjective: string): string {
  return count === 0 ? '' : `${verb} ${count} ${adjective} ${count === 1 ? 'skill' : 'skills'}`;
}
