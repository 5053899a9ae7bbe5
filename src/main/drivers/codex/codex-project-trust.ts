import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { tomlStatements } from '../../../lib/formats/toml-statements.ts';
import { tomlValue } from '../../../lib/formats/toml-value.ts';
import { readPlainFile } from '../../base/read-plain-file.ts';
import { projectFolders, secretInstructions } from '../project-program-search.ts';

const MAX_INSTRUCTIONS = 32 * 1024;

interface ProjectTrust {
  projects: Record<string, { trust_level: 'trusted' | 'untrusted' }>;
}

/**
 * Whether Codex follows the project's own settings, rules and tool servers. Told nothing, it trusts by itself, and for good,
 * each project that it may write to.
 */
export async function projectTrust(projectPath: string, isTrusted: boolean): Promise<ProjectTrust> {
  // It knows folders by their real place, and looks at each up to the repository's.
  const folders = projectFolders(await realpath(projectPath).catch(() => projectPath));
  const level = { trust_level: isTrusted ? 'trusted' : 'untrusted' } as const;
  return { projects: Object.fromEntries(folders.map((folder) => [folder, level])) };
}

/**
 * What a conversation knows as it was when it was loaded, and no later: which of the project's folders have skills, and the
 * user's own tool servers. Not more, for what runs in the conversation ends when it is loaded anew.
 */
export async function readAtLoading(projectPath: string, codexHome: string): Promise<unknown> {
  const ofProject = projectFolders(projectPath)
    .map((folder) => join(folder, '.codex'))
    .filter((folder) => folder !== codexHome);
  const servers = await Promise.all(
    [codexHome, ...ofProject].map((folder) => toolServers(join(folder, 'config.toml'))),
  );
  return [
    // Codex makes the folder itself for its sandbox, and leaves it empty.
    ofProject.filter((folder) => existsSync(join(folder, 'skills'))),
    createHash('sha256').update(servers.join('')).digest('hex'),
  ];
}

/** As they are written in the file. */
async function toolServers(path: string): Promise<string> {
  const text = String(await readPlainFile(path).catch(() => '')).replaceAll('\r\n', '\n');
  return tomlStatements(text)
    .filter(({ table, key }) => (table[0] ?? key?.[0]) === 'mcp_servers')
    .map(({ start, end }) => text.slice(start, end))
    .join('');
}

/** For a process that leaves the project's settings out, but for the conversations that are loaded with trust. */
export async function withoutProjectSettings(projectPath: string): Promise<string[]> {
  return ['-c', `projects=${tomlValue((await projectTrust(projectPath, false)).projects)}`];
}

/** The project's instructions run nothing, and still count where Codex leaves them out with the rest. */
export async function projectInstructions(projectPath: string): Promise<string> {
  const withheld = await secretInstructions('codex', projectPath);
  const texts = projectFolders(projectPath).map(async (folder) => {
    const read = async (name: string) => {
      const path = join(folder, name);
      return withheld.includes(path) ? '' : String(await readPlainFile(path));
    };
    return read('AGENTS.override.md').catch(() => read('AGENTS.md').catch(() => ''));
  });
  return (await Promise.all(texts)).reverse().filter(Boolean).join('\n\n').slice(0, MAX_INSTRUCTIONS);
}
