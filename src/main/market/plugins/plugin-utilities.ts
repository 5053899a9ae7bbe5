/*
 * Turns an opened plugin package into the skills and MCP servers that the registry can take.
 * Placeholders for the plugin's root become the absolute package folder, as the texts are used
 * outside of it. Skills are read from their SKILL.md, servers from the package's server entries.
 * Secrets found in a server's environment or headers leave the result by a side door: they go into
 * the caller's map, and the utility carries just references to them.
 */
import { join, posix } from 'node:path';
import { generatedSecretRef } from '../../../lib/secrets/secret-refs.ts';
import { skillFrontmatter, skillInstallDocument } from '../../../lib/skills/skill-frontmatter.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { McpServerEntry } from '../../../lib/types/tools/capability.ts';
import type { PluginCandidate } from '../../../lib/types/tools/plugin.ts';
import type { Utility, UtilityCredential } from '../../../lib/types/utility.ts';
import { setSecretsApart } from '../../../lib/utilities/utility-secrets.ts';
import { SKILL_FILE } from '../../capabilities/skill-folders.ts';
import type { PluginPackage } from './plugin-package.ts';

const PLUGIN_ROOT = /\$\{(?:CLAUDE_|CODEX_)?PLUGIN_ROOT\}/g;
/**
 * The first group is the variable's name, the second its fallback: PORT and 8080 for
 * ${PORT:-8080}.
 */
const VARIABLE = /\$\{([A-Za-z_]\w*)(?::-([^}]*))?\}/g;

/** A skill or server of a package as the registry takes it. */
export type PluginUtility = Pick<Utility, 'kind' | 'name' | 'description' | 'config' | 'credentials'>;

export interface PackageFolder {
  absolute: string;
  /** To the configuration root. */
  relative: string;
}

/** `secrets` gets the keys that the package carries in the clear, by the references its credentials name. */
export async function pluginUtilities(
  plugin: PluginCandidate,
  files: PluginPackage,
  folder: PackageFolder,
  secrets: Map<string, string>,
): Promise<PluginUtility[]> {
  // The order of the folders is kept whichever file arrives first. One skill that can't be read
  // fails the whole call.
  const skills = await Promise.all(files.skillFolders().map((path) => skillUtility(plugin, files, path, folder)));
  const servers = (await files.servers()).map((server) => serverUtility(plugin, server, folder, secrets));
  return [...skills, ...servers];
}

async function skillUtility(
  plugin: PluginCandidate,
  files: PluginPackage,
  path: string,
  folder: PackageFolder,
): Promise<PluginUtility> {
  const document = posix.join(path, SKILL_FILE);
  // The replacement is a function because in a plain string a dollar sign in the folder's path
  // could be read as a pattern such as $&.
  const markdown = (await files.text(document)).replace(PLUGIN_ROOT, () => folder.absolute);
  // A skill at the package's root has the path . and no folder name to fall back on, so it takes
  // the plugin's name.
  const name = cutText(skillFrontmatter(markdown, 'name') ?? (path === '.' ? plugin.name : posix.basename(path)), 120);
  const description = skillFrontmatter(markdown, 'description') ?? plugin.description;
  // The slash after the path keeps skills/ab/x.md out of the skill skills/a. A skill at the root
  // takes in all other files of the package.
  const others = files.paths.filter((each) => each !== document && (path === '.' || each.startsWith(`${path}/`)));
  const whereabouts = others.length > 0 ? `\n\nThe files of this skill lie in ${join(folder.absolute, path)}.` : '';
  return {
    kind: 'skill',
    name,
    description: cutText(description, 2_000),
    config: {
      instructions: skillInstallDocument({ markdown, name, description }) + whereabouts,
      ...(others.length > 0 && { supportingFiles: others.map((each) => posix.join(folder.relative, each)) }),
    },
    credentials: [],
  };
}

function serverUtility(
  plugin: PluginCandidate,
  { name, transport, command = '', args = [], url = '', environment = {}, headers = {} }: McpServerEntry,
  folder: PackageFolder,
  secrets: Map<string, string>,
): PluginUtility {
  const credentials: UtilityCredential[] = [];
  // Puts in what is known now: ${PORT:-8080} becomes 8080. A variable without a fallback, or with
  // an empty one, stays as written.
  const filled = (text: string) =>
    text
      .replace(PLUGIN_ROOT, () => folder.absolute)
      .replace(VARIABLE, (whole, _name, fallback?: string) => fallback || whole);
  // The package is no working folder here, so its own files need their whole paths.
  const located = (text: string) => (text.startsWith('./') ? join(folder.absolute, text) : filled(text));
  const withReferences = (entries: Record<string, string>) => {
    // What filled left standing becomes a reference to the environment: Bearer ${TOKEN} turns into
    // Bearer {env:TOKEN}. The root must be filled in before, since this pattern would match its
    // placeholder too.
    const known = Object.entries(entries).map(([key, text]) => [key, filled(text).replace(VARIABLE, '{env:$1}')]);
    const apart = setSecretsApart(Object.fromEntries(known));
    // The value goes into the map alone, under a new reference, and the credential names that
    // reference. The caller has to store the map, or the required credential points to nothing.
    for (const { variable, value } of apart.secrets) {
      const secretRef = generatedSecretRef();
      secrets.set(secretRef, value);
      credentials.push({ id: variable, label: variable, secretRef, required: true, environmentVariable: variable });
    }
    return apart.values;
  };
  return {
    kind: 'mcp',
    name: cutText(name, 120),
    description: plugin.description,
    config:
      transport === 'stdio'
        ? { transport, command: located(command), args: args.map(located), environment: withReferences(environment) }
        : { transport, url: filled(url), headers: withReferences(headers) },
    credentials,
  };
}
