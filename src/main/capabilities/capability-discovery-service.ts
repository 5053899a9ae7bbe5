/*
 * Reads skill folders and MCP config files from disk at each call and keeps no listing in between.
 * The harness specs say which paths below a home or project root belong to which harness, and the
 * same helpers serve both levels. Claims, gathered per level, decide where a shared skill gives
 * way to a harness's own one of the same name. Each listed entry carries a source, which the
 * methods that read, change, delete or move take to find the skill or server again.
 */
import { cp, realpath, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { SHARED_PROJECT_SKILL_PATH as SHARED_SKILL_DIR } from '../../lib/skills/native-skill-paths.ts';
import { redact } from '../../lib/secrets/redaction.ts';
import { skillSearchKeywords } from '../../lib/skills/skill-keywords.ts';
import type {
  CapabilityEntry,
  CapabilityLists,
  CapabilitySource,
  McpCapabilitySource,
  McpFileFormat,
  McpServerContent,
  McpServerDocument,
  SkillDocument,
  SkillRelocation,
} from '../../lib/types/tools/capability.ts';
import { PI_AGENT_ID } from '../../lib/agents.ts';
import { isInside } from '../base/contained-path.ts';
import { replaceFile } from '../base/replace-file.ts';
import { DEFAULT_SPEC, HARNESS_SPECS, harnessSpec, type HarnessCapabilitySpec } from './harness-specs.ts';
import { folderEntries, parseSkillFrontmatter, readText, replaceFolder, SKILL_FILE } from './skill-folders.ts';

/** A skill's name in lower case, to the harnesses whose own folders hold it. */
type SkillClaims = Map<string, Set<string>>;
/**
 * Spread into an entry as it is made; discover passes an empty one, so its entries name neither
 * harness nor project.
 */
type Attribution = Pick<CapabilityEntry, 'harnessId' | 'projectId'>;

export interface ProjectFolder {
  id: string;
  path: string;
}

/** The home folder or a project. */
interface Level {
  root: string;
  isProject: boolean;
}

const PI_MCP_FILE = 'mcp.json';
/**
 * Loaded at the first use; later calls get the same module from the import cache.
 */
const mcpFiles = () => import('./mcp-files.ts');

/** Finds the skills and servers that harnesses keep by themselves, and changes them in place. Nothing here throws. */
export class CapabilityDiscoveryService {
  readonly #home: Level;

  constructor(home = homedir()) {
    this.#home = { root: home, isProject: false };
  }

  /** What one harness sees in one project. */
  async discover(projectPath: string, harnessId: string): Promise<CapabilityLists> {
    // A harness without a spec is treated by the default one.
    const spec = harnessSpec(harnessId) ?? DEFAULT_SPEC;
    const found: CapabilityLists = { mcp: [], skill: [] };
    for (const level of [this.#home, projectLevel(projectPath)]) {
      // Claims hold for their own level: a Deploy in a harness folder at home hides the shared
      // deploy at home, but not the one in the project.
      const claims = await this.#claims(level);
      const own = await ownCapabilities(spec, level, {});
      const skills = [...own.skill, ...(await sharedSkills(spec, level))];
      found.mcp.push(...own.mcp);
      // A name that nobody claims passes by the fallback. A claimed one stays for its claimants
      // alone: if claude-code has its own deploy, codex doesn't get the shared one, while
      // claude-code keeps both.
      found.skill.push(...skills.filter(({ name }) => claims.get(name.toLowerCase())?.has(harnessId) ?? true));
    }
    return { mcp: distinct(found.mcp), skill: distinct(found.skill) };
  }

  /** Everything of every harness, each entry with its harness and project. */
  async discoverAll(projects: readonly ProjectFolder[]): Promise<CapabilityLists> {
    const levels: [Level, Attribution][] = [
      [this.#home, {}],
      ...projects.map(({ id, path }): [Level, Attribution] => [projectLevel(path), { projectId: id }]),
    ];
    const found: CapabilityLists = { mcp: [], skill: [] };
    for (const spec of HARNESS_SPECS) {
      for (const [level, attribution] of levels) {
        const own = await ownCapabilities(spec, level, { harnessId: spec.id, ...attribution });
        found.mcp.push(...own.mcp);
        found.skill.push(...own.skill);
      }
    }
    for (const [level, attribution] of levels) {
      const claims = await this.#claims(level);
      const shared = await scanSkillDir(sharedDir(level), 'global', attribution);
      // Here a claim by any harness drops the shared skill, whereas discover still lists it for
      // the claimant.
      found.skill.push(...shared.filter(({ name }) => !claims.has(name.toLowerCase())));
    }
    return found;
  }

  /** Pi loads these by itself; they are listed to be edited. */
  async discoverPiMcp(
    agentDirectories: readonly string[],
    projects: readonly ProjectFolder[],
  ): Promise<CapabilityEntry[]> {
    // The set keeps a directory that is given twice from listing its servers twice.
    const files = new Set(agentDirectories.map((directory) => join(directory, PI_MCP_FILE)));
    const lists = await Promise.all([
      ...[...files].map((file) => readMcpConfig(file, 'mcpServers', { harnessId: PI_AGENT_ID })),
      ...projects.map(({ id, path }) =>
        readMcpConfig(join(path, '.pi', PI_MCP_FILE), 'mcpServers', { harnessId: PI_AGENT_ID, projectId: id }),
      ),
    ]);
    return lists.flat();
  }

  /**
   * Collects the config files of all harnesses and of Pi first, keyed by path, so that a file
   * shared by several harnesses is checked and reported once. The format noted last for a path is
   * the one it is checked against.
   */
  async findBrokenFiles(agentDirectories: readonly string[], projects: readonly ProjectFolder[]): Promise<string[]> {
    const formats = new Map<string, McpFileFormat>();
    for (const { globalConfigPaths, projectConfigPaths, mcpFormat } of HARNESS_SPECS) {
      for (const file of globalConfigPaths) formats.set(join(this.#home.root, file), mcpFormat);
      for (const { path } of projects) for (const file of projectConfigPaths) formats.set(join(path, file), mcpFormat);
    }
    for (const folder of [...agentDirectories, ...projects.map(({ path }) => join(path, '.pi'))])
      formats.set(join(folder, PI_MCP_FILE), 'mcpServers');
    const { isBrokenMcpFile } = await mcpFiles();
    // A missing file is judged like an empty one. The empty arrays that stand for files in order
    // vanish when the list is flattened.
    const broken = await Promise.all(
      [...formats].map(async ([path, format]) => (isBrokenMcpFile(format, (await readText(path)) ?? '') ? path : [])),
    );
    return broken.flat();
  }

  /**
   * Joins both levels, unlike discover: a name claimed by claude-code at home and by codex in the
   * project ends up with both. The maps are built anew for each call, so adding to one of them
   * changes nothing elsewhere.
   */
  async harnessSkillClaims(projectPath: string): Promise<SkillClaims> {
    const [claims, ofProject] = await Promise.all([this.#claims(this.#home), this.#claims(projectLevel(projectPath))]);
    for (const [name, claimants] of ofProject) claims.set(name, claimants.union(claims.get(name) ?? new Set()));
    return claims;
  }

  async readSkill(source: CapabilitySource): Promise<SkillDocument | null> {
    return source.kind === 'skill' ? readSkillFolder(source.path) : null;
  }

  async updateSkill(source: CapabilitySource, instructions: string): Promise<boolean> {
    // Blank text is refused because a skill with an empty file would drop out of the lists.
    if (source.kind !== 'skill' || instructions.trim() === '') return false;
    return succeeds(replaceFile(join(source.path, SKILL_FILE), instructions));
  }

  /**
   * Removes the whole folder, not just SKILL.md. Without the force option a folder that is already
   * gone counts as a failure.
   */
  async deleteSkill(source: CapabilitySource): Promise<boolean> {
    return source.kind === 'skill' && succeeds(rm(source.path, { recursive: true }));
  }

  /**
   * No ids, or a star among them, mean the shared folder. A harness with several folders of its
   * own yields all of them, one with none falls back to the shared folder, and the set merges
   * repeats. Ids without a spec add nothing, so a list of just those comes back empty and
   * relocateSkill gives up.
   */
  #skillDestinationDirs(harnessIds: readonly string[], projectPath?: string): string[] {
    const level = projectPath ? projectLevel(projectPath) : this.#home;
    const ids = harnessIds.map((id) => id.trim()).filter(Boolean);
    if (ids.length === 0 || ids.includes('*')) return [sharedDir(level)];
    const folders = ids
      .flatMap((id) => harnessSpec(id) ?? [])
      .map((spec) => skillDirs(spec, level))
      .flatMap((own) => (own.length > 0 ? own : [sharedDir(level)]));
    return [...new Set(folders)];
  }

  /** One copy for each destination; the old folder goes once all of them hold the skill. */
  async relocateSkill(
    source: CapabilitySource,
    { harnessIds, instructions, projectId }: SkillRelocation,
    projectPath?: string,
  ): Promise<SkillDocument | null> {
    // A project id without a path is refused, as the skill would otherwise land in the home
    // folder.
    if (source.kind !== 'skill' || instructions.trim() === '' || (projectId && !projectPath)) return null;
    const name = basename(source.path);
    const targets = this.#skillDestinationDirs(harnessIds, projectPath).map((folder) => join(folder, name));
    // Joined to a destination, such a name would stand for the skills folder itself or its parent,
    // and that would then be replaced as a whole.
    if (!targets[0] || ['', '.', '..'].includes(name)) return null;
    return (await succeeds(moveSkill(source.path, targets, instructions.trim()))) ? readSkillFolder(targets[0]) : null;
  }

  /**
   * Null stands for a source of another kind, an unreadable file and an entry that can't be parsed
   * alike.
   */
  async readMcp(source: CapabilitySource): Promise<McpServerDocument | null> {
    if (source.kind !== 'mcp') return null;
    const raw = await readText(source.configPath);
    const entry = raw === undefined ? null : (await mcpFiles()).parseMcpFile(source, raw);
    return entry && { ...entry, configPath: source.configPath };
  }

  async updateMcp(source: CapabilitySource, content: McpServerContent): Promise<boolean> {
    const { rewriteMcpEntry } = await mcpFiles();
    return source.kind === 'mcp' && changeMcpFile(source, (raw) => rewriteMcpEntry(source, raw, content));
  }

  async deleteMcp(source: CapabilitySource): Promise<boolean> {
    const { removeMcpEntry } = await mcpFiles();
    return source.kind === 'mcp' && changeMcpFile(source, (raw) => removeMcpEntry(source, raw));
  }

  /**
   * Reads the harnesses' own skill folders at one level and notes who holds which name. Folders
   * without a usable SKILL.md claim nothing.
   */
  async #claims(level: Level): Promise<SkillClaims> {
    const claims: SkillClaims = new Map();
    for (const spec of HARNESS_SPECS) {
      for (const folder of skillDirs(spec, level)) {
        for (const entry of await folderEntries(folder)) {
          const path = join(folder, entry.name);
          // A link that leads elsewhere than the shared folders counts as the harness's own skill,
          // just like a real folder.
          const isOwn = entry.isSymbolicLink() ? !(await this.#leadsIntoSharedLayer(path)) : entry.isDirectory();
          // The name in the front matter counts, not that of the folder: a folder own with the
          // name Deploy claims deploy.
          const name = isOwn ? (await readSkillFolder(path))?.name.toLowerCase() : undefined;
          if (name) claims.set(name, (claims.get(name) ?? new Set<string>()).add(spec.id));
        }
      }
    }
    return claims;
  }

  /** Such a link is the shared skill itself, no copy for one harness. */
  async #leadsIntoSharedLayer(link: string): Promise<boolean> {
    // From /p/.claude/skills/linked three steps up give /p, so a link in a project may lead into
    // the project's shared folder or the home's.
    const layers = [sharedDir(this.#home), sharedDir(projectLevel(dirname(dirname(dirname(link)))))];
    const [target, ...shared] = await Promise.all([link, ...layers].map(realPath));
    // The target must lie inside a shared folder; a link to that folder as a whole is not one
    // skill. A dangling link has no target and gives false, but then claims nothing, as no skill
    // can be read through it.
    return !!target && shared.some((layer) => layer && layer !== target && isInside(layer, target));
  }
}

/** One line on a server, without the credentials that an address may carry. */
export function mcpDetail({
  transport,
  command,
  url,
}: Pick<McpServerContent, 'transport' | 'command' | 'url'>): string {
  // Cuts what stands between the slashes and the at sign, so //user@host/mcp becomes //host/mcp.
  // The pattern stops at the next slash, which leaves an at sign in the path alone. For stdio the
  // arguments are not shown.
  const target = transport === 'stdio' ? command : redact((url ?? '').replace(/\/\/[^/@]*@/, '//'));
  return `${transport} · ${target ?? ''}`;
}

function projectLevel(root: string): Level {
  return { root, isProject: true };
}

function sharedDir({ root }: Level): string {
  return join(root, SHARED_SKILL_DIR);
}

function skillDirs(spec: HarnessCapabilitySpec, { root, isProject }: Level): string[] {
  return (isProject ? spec.projectSkillDirs : spec.globalSkillDirs).map((folder) => join(root, folder));
}

/**
 * Files and folders are read side by side, yet the results keep the order of the spec.
 */
async function ownCapabilities(
  spec: HarnessCapabilitySpec,
  level: Level,
  attribution: Attribution,
): Promise<CapabilityLists> {
  const files = level.isProject ? spec.projectConfigPaths : spec.globalConfigPaths;
  const [mcp, skill] = await Promise.all([
    Promise.all(files.map((file) => readMcpConfig(join(level.root, file), spec.mcpFormat, attribution))),
    Promise.all(skillDirs(spec, level).map((folder) => scanSkillDir(folder, 'harness', attribution, spec))),
  ]);
  return { mcp: mcp.flat(), skill: skill.flat() };
}

/** Those that the harness doesn't read are listed as switched off. */
async function sharedSkills(spec: HarnessCapabilitySpec, level: Level): Promise<CapabilityEntry[]> {
  const skills = await scanSkillDir(sharedDir(level), 'global', {}, spec);
  if (!spec.ignoresSharedLayer) return skills;
  // Holds the real paths behind the entries of the harness's own folders. If .claude/skills/linked
  // leads to the shared linked, that skill is switched on, and a shared deploy without such a link
  // is off.
  const linked = new Set<string | undefined>();
  for (const folder of skillDirs(spec, level))
    for (const { name } of await folderEntries(folder)) linked.add(await realPath(join(folder, name)));
  return Promise.all(
    skills.map(async (skill) => ({ ...skill, enabled: linked.has(await realPath(skill.detail ?? '')) })),
  );
}

/**
 * A skill that lacks the front matter field named by skillsNeed is still listed, but switched off.
 * For that test the front matter is parsed again without the folder's name as a stand-by, so a
 * borrowed name doesn't count.
 */
async function scanSkillDir(
  folder: string,
  origin: CapabilityEntry['origin'],
  attribution: Attribution,
  { skillsNeed }: Pick<HarnessCapabilitySpec, 'skillsNeed'> = {},
): Promise<CapabilityEntry[]> {
  const entries: CapabilityEntry[] = [];
  for (const entry of await folderEntries(folder)) {
    // A symbolic link is no directory here, which keeps a link to a shared skill from being listed
    // a second time as the harness's own.
    const skill = entry.isDirectory() ? await readSkillFolder(join(folder, entry.name)) : null;
    if (!skill) continue;
    const { name, description, instructions, path } = skill;
    entries.push({
      id: `${origin}:skill:${path}`,
      name,
      kind: 'skill',
      origin,
      enabled: !skillsNeed || parseSkillFrontmatter(instructions, '')[skillsNeed] !== '',
      description,
      searchKeywords: skillSearchKeywords(instructions),
      detail: path,
      source: { kind: 'skill', path },
      ...attribution,
    });
  }
  return entries;
}

/**
 * A folder whose SKILL.md is missing or empty is no skill and gives null. The folder's name serves
 * where the front matter has none.
 */
async function readSkillFolder(path: string): Promise<SkillDocument | null> {
  const instructions = await readText(join(path, SKILL_FILE));
  return instructions ? { ...parseSkillFrontmatter(instructions, basename(path)), instructions, path } : null;
}

async function readMcpConfig(
  configPath: string,
  format: McpFileFormat,
  attribution: Attribution,
): Promise<CapabilityEntry[]> {
  const raw = await readText(configPath);
  if (raw === undefined) return [];
  // The id joins path and server name, so servers of the same name in different files stay apart.
  // The source repeats format and name because a later change has to find the entry by them.
  return (await mcpFiles()).parseMcpFileEntries(format, raw).map((server) => ({
    id: `harness:mcp:${configPath}:${server.name}`,
    name: server.name,
    kind: 'mcp',
    origin: 'harness',
    enabled: server.enabled,
    detail: mcpDetail(server),
    source: { kind: 'mcp', configPath, format, serverName: server.name },
    ...attribution,
  }));
}

/**
 * Works on the text as it is on disk now, not as it was when listed. A null from the change means
 * that nothing is written, and the caller gets false, as it does when reading or writing fails.
 */
async function changeMcpFile(
  { configPath }: McpCapabilitySource,
  change: (raw: string) => string | null,
): Promise<boolean> {
  const raw = await readText(configPath);
  const text = raw === undefined ? null : change(raw);
  return text !== null && succeeds(replaceFile(configPath, text));
}

/**
 * Throws on the first failure, and the source is removed last, so a failed copy leaves it in
 * place. Targets that were finished before the failure stay.
 */
async function moveSkill(source: string, targets: readonly string[], instructions: string): Promise<void> {
  const realSource = await realpath(source);
  let isStillNeeded = false;
  for (const target of targets) {
    // The target may be the source by path or by a link. Replacing it would destroy what is being
    // copied, so just the text is written there, and the source is kept at the end.
    if (resolve(source) === target || (await realPath(target)) === realSource) {
      isStillNeeded = true;
      await replaceFile(join(target, SKILL_FILE), instructions);
      continue;
    }
    await replaceFolder(target, async (folder) => {
      // Links are followed, because a relative one could lead nowhere from the new place. A
      // dangling link therefore fails the move.
      await cp(realSource, folder, { recursive: true, dereference: true });
      await replaceFile(join(folder, SKILL_FILE), instructions);
    });
  }
  // Takes the given path, not the real one: if the source is itself a link, the link goes and the
  // folder behind it stays.
  if (!isStillNeeded) await rm(source, { recursive: true, force: true });
}

/**
 * An entry met again keeps the place of the first and the content of the last. Ids contain the
 * path, so this happens when two folders or levels lead to the same file path.
 */
function distinct(entries: readonly CapabilityEntry[]): CapabilityEntry[] {
  return [...new Map(entries.map((entry) => [entry.id, entry])).values()];
}

/**
 * Turns a missing path or dangling link into undefined, so that callers can compare paths without
 * a catch of their own.
 */
function realPath(path: string): Promise<string | undefined> {
  return realpath(path).catch(() => undefined);
}
