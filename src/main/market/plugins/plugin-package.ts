/*
 * Opens one resolved version of a plugin's repository folder and answers what it holds: its skill
 * folders, its MCP servers and its files. Opening lists the tree, drops links and unsupported
 * paths, and merges the package's manifest with what the caller declares. The paths admitted then
 * are the ones that later steps search and download. File contents are fetched when first asked
 * for and kept, so reading a skill and then downloading the package fetches it once.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { mapConcurrent } from '../../../lib/async/work-queue.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { McpServerEntry } from '../../../lib/types/tools/capability.ts';
import type { PluginSource } from '../../../lib/types/tools/plugin.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf } from '../../../lib/wire-readers.ts';
import { parseMcpServersJson } from '../../capabilities/mcp-json-file.ts';
import type { PluginGitHub } from './plugin-github.ts';

const MAX_FILES = 2_000;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const MAX_PACKAGE_BYTES = 50 * 1024 * 1024;
const DOWNLOADS_AT_ONCE = 8;
const LINK_MODE = '120000';
const EXECUTABLE_MODE = '100755';
const MANIFEST_FILES = ['.codex-plugin/plugin.json', '.claude-plugin/plugin.json'];
const MCP_FILES = ['mcp.json', '.mcp.json'];
const PLAIN_NAMES = ['license', 'notice', 'readme', 'makefile'];
const EXTENSIONS =
  /\.(jsonc?|toml|ya?ml|mdx?|txt|[mc]?js|[tj]sx|ts|py|sh|rb|go|rs|java|kt|swift|cs|css|html|xml|svg|sql|graphql|gql)$/;

/**
 * Admits by a list of known names and endings, so a file of another kind, such as a .png, is left
 * out of the package. The test for .env comes first because .env.json would otherwise pass by its
 * ending.
 */
export function isSupportedPackageFile(path: string): boolean {
  const segments = path.toLowerCase().split('/');
  const name = segments.at(-1) ?? '';
  // A tree is outside data: none of its paths may leave the package's folder, on any system.
  if (/[\\:\0]/.test(path) || segments.some((each) => ['', '.', '..', '.git', 'node_modules'].includes(each)))
    return false;
  return !/^\.env(\.|$)/.test(name) && (EXTENSIONS.test(name) || PLAIN_NAMES.includes(name));
}

/** One version of a plugin's files on GitHub, and what the app can use of them. Its hooks are never run. */
export class PluginPackage {
  readonly source: PluginSource;
  readonly #github: PluginGitHub;
  readonly #modes: ReadonlyMap<string, string>;
  /**
   * Holds promises rather than contents, so two readers of a path at the same time share one
   * request. A failed one stays too; trying again takes a newly opened package.
   */
  readonly #files = new Map<string, Promise<Buffer>>();
  #declared: UnknownRecord = {};

  static async open(github: PluginGitHub, source: PluginSource, declared: UnknownRecord): Promise<PluginPackage> {
    const resolved = await github.resolved(source);
    const files = await github.files(resolved);
    const admitted = files.filter(({ path, mode }) => mode !== LINK_MODE && isSupportedPackageFile(path));
    const opened = new PluginPackage(github, resolved, new Map(admitted.map(({ path, mode }) => [path, mode])));
    // The merge is by top-level key, and the caller's declaration wins: its skills replace the
    // manifest's skills as a whole. It needs the instance, since the manifest is read through the
    // same file cache.
    opened.#declared = { ...(await opened.#firstObject(MANIFEST_FILES)), ...declared };
    return opened;
  }

  private constructor(github: PluginGitHub, source: PluginSource, modes: ReadonlyMap<string, string>) {
    this.#github = github;
    this.source = source;
    this.#modes = modes;
  }

  get paths(): string[] {
    return [...this.#modes.keys()];
  }

  async text(path: string): Promise<string> {
    return (await this.#file(path)).toString('utf8');
  }

  /** All below `skills`, and those that the manifests name, each a skill or a folder of skills. */
  skillFolders(): string[] {
    const declared = declaredPaths(this.#declared['skills']);
    // Several plugins may share a repository's root, and with it one `skills` folder; each names its own.
    const places = declared.length > 0 && this.source.path === '' ? declared : ['skills', ...declared];
    // Looks one level deep: with skills as a place, skills/a/SKILL.md counts, but
    // skills/a/b/SKILL.md does not unless skills/a or skills/a/b is declared. A declared ./
    // becomes a dot, which is also the dirname of a SKILL.md at the root.
    return this.paths
      .filter((path) => posix.basename(path) === 'SKILL.md')
      .map((path) => posix.dirname(path))
      .filter((folder) => places.includes(folder) || places.includes(posix.dirname(folder)));
  }

  async servers(): Promise<McpServerEntry[]> {
    // Either the map of servers itself, or one or more paths to a file with it. Of the paths, the
    // first that exists is read, declared ones before the usual names; with none, the result
    // starts from an empty object.
    const declared = this.#declared['mcpServers'];
    const document = isRecord(declared)
      ? declared
      : await this.#firstObject([...declaredPaths(declared), ...MCP_FILES]);
    // Many files are the map of servers itself.
    return parseMcpServersJson({ mcpServers: recordOf(document, 'mcpServers') ?? document });
  }

  async download(folder: string): Promise<void> {
    if (this.#modes.size > MAX_FILES) throw new Error(`This plugin has more than ${MAX_FILES} files`);
    let bytes = 0;
    // Everything is fetched and measured before the first write, so a package that is too large or
    // fails to load leaves the folder untouched. The sum is of the bytes received, over all
    // downloads at once.
    const contents = await mapConcurrent(this.paths, DOWNLOADS_AT_ONCE, async (path) => {
      const content = await this.#file(path);
      if ((bytes += content.length) > MAX_PACKAGE_BYTES) throw new Error('This plugin is too large to be installed');
      return { path, content };
    });
    for (const { path, content } of contents) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content, { mode: this.#modes.get(path) === EXECUTABLE_MODE ? 0o755 : 0o644 });
    }
  }

  #file(path: string): Promise<Buffer> {
    return this.#files.getOrInsertComputed(path, () => this.#github.file(this.source, path, MAX_FILE_BYTES));
  }

  async #firstObject(paths: readonly string[]): Promise<UnknownRecord> {
    // Only the first path that was admitted counts; the others are not merged in. No path at all
    // gives an empty object, but a file that is there and holds no object is an error.
    const path = paths.find((each) => this.#modes.has(each));
    const value = path ? parseJson(await this.text(path)) : {};
    if (!isRecord(value)) throw new Error(`The plugin’s ${path} is not a JSON object`);
    return value;
  }
}

/**
 * Takes a string or a list of them and brings each into the form of the tree's paths: ./skills/a/
 * becomes skills/a. Anything that is no string is dropped.
 */
function declaredPaths(value: unknown): string[] {
  return [value]
    .flat()
    .filter((path) => typeof path === 'string')
    .map((path) => posix.normalize(path).replace(/\/$/, ''));
}
