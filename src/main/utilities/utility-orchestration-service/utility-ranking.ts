import { readdir, stat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { skillSearchKeywords } from '../../../lib/skills/skill-keywords.ts';
import type { ResolvedUtility, Utility, UtilityKind } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import { normalizeCapability } from '../registry/utility-matching.ts';

const MAX_MANIFEST_BYTES = 1_000_000;
const DEPENDENCY_FIELDS = ['dependencies', 'devDependencies', 'peerDependencies', 'optionalDependencies'];

const COMPUTER_WORDS =
  'computer desktop screen mouse keyboard click type scroll gui ui application app browser chrome safari firefox visual automation control interact open launch';
const CAPABILITY_ALIASES = new Map([
  [
    'scope',
    'scope worktree work tree checkout isolate isolated separate parallel branch sandbox copy clone git repository working directory',
  ],
  ['computer_use', COMPUTER_WORDS],
]);
const KIND_ALIASES: Readonly<Record<UtilityKind, string>> = {
  mcp: 'mcp integration connector server external tools',
  skill: 'skill instructions workflow knowledge procedure',
  web_search: 'web internet online search research lookup',
  web_fetch: 'web internet url page website fetch read download',
  computer_use: COMPUTER_WORDS,
  provider: 'provider model api inference',
  image_descriptor: 'image descriptor describe vision picture photo screenshot see look visual ocr caption alt text',
};

/** A file at a project's root, and the technologies it stands for. */
const PROJECT_TECH_MARKERS = new Map([
  ['tsconfig.json', 'typescript'],
  ['deno.json', 'deno'],
  ['Cargo.toml', 'rust cargo'],
  ['go.mod', 'go golang'],
  ['pyproject.toml', 'python'],
  ['requirements.txt', 'python'],
  ['Gemfile', 'ruby'],
  ['composer.json', 'php'],
  ['pom.xml', 'java maven'],
  ['build.gradle', 'java gradle android'],
  ['build.gradle.kts', 'kotlin gradle android'],
  ['Package.swift', 'swift'],
  ['pubspec.yaml', 'dart flutter'],
  ['mix.exs', 'elixir'],
  ['Dockerfile', 'docker'],
  ['compose.yaml', 'docker'],
  ['docker-compose.yml', 'docker'],
  ['main.tf', 'terraform'],
  ['wrangler.toml', 'cloudflare'],
  ['vercel.json', 'vercel'],
  ['netlify.toml', 'netlify'],
  ['firebase.json', 'firebase'],
]);

/** Lower case, with one blank for every run of what is neither letter nor digit. */
function normalized(...texts: readonly (string | undefined)[]): string {
  return texts
    .join(' ')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

const tokensOf = (text: string): string[] => [...new Set(text.split(' ').filter(Boolean))];

/** How well a utility fits the words of a query, and how well the project's technologies. */
export function scoreUtility(
  { utility, binding }: ResolvedUtility,
  query: string,
  projectTerms: ReadonlySet<string>,
): { lexical: number; affinity: number } {
  const { id, kind } = utility;
  const name = normalized(utility.name);
  const identifiers = normalized(id, binding.nativeCapability, binding.transportName, ...configurationWords(utility));
  const aliases = CAPABILITY_ALIASES.get(normalizeCapability(binding.nativeCapability ?? ''));
  const metadata = `${identifiers} ${normalized(kind, aliases, KIND_ALIASES[kind])}`;
  const description = normalized(utility.description);
  const points = (words: string, inName: number, inDescription: number, inMetadata: number): number =>
    (name.includes(words) ? inName : 0) +
    (description.includes(words) ? inDescription : 0) +
    (metadata.includes(words) ? inMetadata : 0);
  const asked = normalized(query);
  return {
    lexical:
      asked === ''
        ? 0
        : tokensOf(asked).reduce((sum, token) => sum + points(token, 12, 6, 3), points(asked, 100, 60, 40)),
    affinity: tokensOf(`${name} ${identifiers}`).filter((token) => projectTerms.has(token)).length * 10,
  };
}

/** What names a server or a provider when its description is sparse; never a credential, a variable or a header. */
function configurationWords(utility: Utility): (string | undefined)[] {
  switch (utility.kind) {
    case 'mcp':
      return [utility.config.command, ...(utility.config.args ?? []), utility.config.url];
    case 'skill':
      return [...(utility.config.supportingFiles ?? []), skillSearchKeywords(utility.config.instructions)];
    case 'web_search':
    case 'web_fetch':
      return [utility.config.provider, utility.config.endpoint];
    case 'computer_use':
      return [utility.config.backend, utility.config.endpoint];
    case 'provider':
      return [utility.config.providerId, utility.config.defaultModel, utility.config.endpoint];
    default:
      return [utility.config.harnessId, utility.config.providerId, utility.config.modelId];
  }
}

/** Read from the project's root alone. Never rejects. */
export async function projectTechnologyTerms(projectPath: string): Promise<ReadonlySet<string>> {
  const [packages, files] = await Promise.all([
    packageNames(join(projectPath, 'package.json')).catch(() => []),
    readdir(projectPath).catch(() => []),
  ]);
  return new Set(tokensOf(normalized(...packages, ...files.flatMap((file) => PROJECT_TECH_MARKERS.get(file) ?? []))));
}

async function packageNames(path: string): Promise<string[]> {
  const info = await stat(path);
  if (!info.isFile() || info.size > MAX_MANIFEST_BYTES) return [];
  const manifest: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!isRecord(manifest)) return [];
  const dependencies = DEPENDENCY_FIELDS.map((field) => manifest[field]).filter(isRecord);
  return [manifest['name'], ...dependencies.flatMap(Object.keys)].filter((name) => typeof name === 'string');
}
