/*
 * Scores utilities against a search query and, separately, against the technologies of a project.
 * The ranking turns each utility into normalized texts, which it caches by id, then adds points
 * for the query's words and counts the identifiers that are also project terms. The project's
 * terms come from its root manifest and marker files and have the form that the ranking takes.
 * Both sides must pass through the same normalization and splitting, or equal words would no
 * longer compare equal.
 */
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
/**
 * Looked up with the result of normalizeCapability, so a key in any other form would never be
 * found.
 */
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
  // Join writes undefined as an empty text, so optional fields may be passed unchecked. An
  // underscore or hyphen also becomes a blank: "web_search" turns into "web search".
  return texts
    .join(' ')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

const tokensOf = (text: string): string[] => [...new Set(text.split(' ').filter(Boolean))];

interface SearchTexts {
  name: string;
  description: string;
  metadata: string;
  /** What is compared with the project's technologies. */
  identifiers: string[];
}

export interface RankedUtility {
  utility: Utility;
  /** How well it fits the query's words. */
  lexical: number;
  /** How well it fits the project; only orders equal matches. */
  affinity: number;
}

/**
 * Holds one entry per utility id and replaces it when its stamp differs, so one instance must be
 * kept across searches for the cache to help.
 */
export class UtilityRanking {
  /** By utility id. Reading the words out of every skill would take most of a search. */
  readonly #texts = new Map<string, SearchTexts & { stamp: string }>();

  /** The best first; equal ones keep their order. */
  rank(utilities: readonly ResolvedUtility[], query: string, projectTerms: ReadonlySet<string>): RankedUtility[] {
    const asked = normalized(query);
    const tokens = tokensOf(asked);
    return utilities
      .map((resolved) => {
        const { name, description, metadata, identifiers } = this.#textsOf(resolved);
        // Matches parts of words too: "script" is found in "typescript". A field counts once,
        // however often it holds the words.
        const points = (words: string, inName: number, inDescription: number, inMetadata: number): number =>
          (name.includes(words) ? inName : 0) +
          (description.includes(words) ? inDescription : 0) +
          (metadata.includes(words) ? inMetadata : 0);
        // Every text includes the empty one, so without this check a blank query would give each
        // utility 200 points. The query "web search" for a web_search utility named "Web Search",
        // with neither word in its description, gets 100 + 40 here and 2 × (12 + 3) for its words:
        // 170.
        const whole = asked === '' ? 0 : points(asked, 100, 60, 40);
        return {
          utility: resolved.utility,
          lexical: tokens.reduce((sum, token) => sum + points(token, 12, 6, 3), whole),
          affinity: identifiers.filter((token) => projectTerms.has(token)).length * 10,
        };
      })
      .toSorted((a, b) => b.lexical - a.lexical || b.affinity - a.affinity);
  }

  #textsOf({ utility, binding: { nativeCapability = '', transportName } }: ResolvedUtility): SearchTexts {
    const { id, kind, updatedAt } = utility;
    // An edit that leaves updatedAt, capability and transport name unchanged keeps the old words
    // in use.
    const stamp = `${updatedAt} ${nativeCapability} ${transportName}`;
    const known = this.#texts.get(id);
    if (known?.stamp === stamp) return known;
    const name = normalized(utility.name);
    const own = normalized(id, nativeCapability, transportName, ...configurationWords(utility));
    const aliases = CAPABILITY_ALIASES.get(normalizeCapability(nativeCapability));
    // The alias words go into the metadata alone. Among the identifiers, a general word such as
    // "web" or "application" could match a dependency and raise the affinity of a whole kind.
    const texts = {
      stamp,
      name,
      description: normalized(utility.description),
      metadata: `${own} ${normalized(kind, aliases, KIND_ALIASES[kind])}`,
      identifiers: tokensOf(`${name} ${own}`),
    };
    this.#texts.set(id, texts);
    return texts;
  }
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
      // Only image descriptors are left here. A new kind needs a case of its own if its
      // configuration has other fields.
      return [utility.config.harnessId, utility.config.providerId, utility.config.modelId];
  }
}

/** Read from the project's root alone. Never rejects. */
export async function projectTechnologyTerms(projectPath: string): Promise<ReadonlySet<string>> {
  // Each read has its own catch, so a missing or broken manifest still leaves the marker files,
  // and the reverse.
  const [packages, files] = await Promise.all([
    packageNames(join(projectPath, 'package.json')).catch(() => []),
    readdir(projectPath).catch(() => []),
  ]);
  // Package names are split as well: "react-dom" gives "react" and "dom", and a utility with the
  // identifier "react" then gains 10 affinity. Marker file names must match exactly, case
  // included.
  return new Set(tokensOf(normalized(...packages, ...files.flatMap((file) => PROJECT_TECH_MARKERS.get(file) ?? []))));
}

/**
 * Rejects when the file is missing or is not valid JSON; the caller turns that into an empty list.
 */
async function packageNames(path: string): Promise<string[]> {
  const info = await stat(path);
  // The size is checked before the read, so an oversized manifest is never loaded or parsed.
  if (!info.isFile() || info.size > MAX_MANIFEST_BYTES) return [];
  const manifest: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!isRecord(manifest)) return [];
  const dependencies = DEPENDENCY_FIELDS.map((field) => manifest[field]).filter(isRecord);
  // Dependency keys are always strings; the filter is there for the manifest's own name, which may
  // be absent or of another type.
  return [manifest['name'], ...dependencies.flatMap(Object.keys)].filter((name) => typeof name === 'string');
}
