import { createHash } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import { readBranch } from '../../git/git-folder.ts';
import { readAlong } from '../project-program-search.ts';
import { type Stamp, stampsAt, stampsIn, withFoldersAbove } from '../start-files.ts';
import { imports } from './program-files.ts';

const SETTINGS =
  /^(?:settings(?:\.local)?\.json|(?:AGENTS|CLAUDE)\.md|rules|agents|commands|output-styles|skills|workflows)$/;
const OF_ACCOUNT = new RegExp(String.raw`${SETTINGS.source}|^\.credentials\.json$`);
/** In the project's folder and each one above it, with what git calls its user. */
const AROUND_PROJECT = ['AGENTS.md', 'CLAUDE.md', 'CLAUDE.local.md', '.gitconfig', '.git/config'];
const ORGANISATION_FOLDERS = [
  '/etc/claude-code',
  '/Library/Application Support/ClaudeCode',
  String.raw`C:\Program Files\ClaudeCode`,
];
const WITH_IMPORTS = /(?:AGENTS|CLAUDE(?:\.local)?)\.md$|[\\/]rules[\\/].*\.md$/;
const WITH_HOOKS = /settings(?:\.local)?\.json$|managed-settings\.d/;
/** It makes a plugin of a skill, with hooks of its own. */
const PLUGIN = /[\\/]\.claude-plugin[\\/]/;
/** Hooks of these events have nothing to say before a turn. */
const EVENT_OF_TURN =
  /^(?:(?:Pre|Post)(?:Tool|Compact)|User|Permission|Notification|Subagent|Stop|Task|Teammate|Elicit|SessionEnd)/;

export interface ClaudeStartPlace {
  projectPath: string;
  /** Where the account keeps its settings. */
  configFolder: string;
  /** The conversation that goes on. */
  nativeSessionId: string | undefined;
  /** What git says of the project's files. */
  repository: string | undefined;
}

/**
 * Changes with all that Claude Code reads once, as it starts: a turn in a process that started earlier would not hear of
 * it. Undefined where hooks would run before there is a turn.
 */
export async function readsAtStart({
  projectPath,
  configFolder,
  nativeSessionId,
  repository,
}: ClaudeStartPlace): Promise<string | undefined> {
  const conversations = join(configFolder, 'projects');
  const [user, branch, projects, ...found] = await Promise.all([
    signedInUser(configFolder),
    readBranch(projectPath),
    readdir(conversations).catch(() => []),
    stampsIn(configFolder, OF_ACCOUNT),
    ...ORGANISATION_FOLDERS.map((folder) => stampsIn(folder)),
    ...withFoldersAbove(projectPath).flatMap((folder) => [
      stampsIn(join(folder, '.claude'), SETTINGS),
      ...AROUND_PROJECT.map((name) => stampsAt(join(folder, name))),
    ]),
  ]);
  const stamps = new Map(found.flat());
  if ([...stamps.keys()].some((path) => PLUGIN.test(path))) return undefined;
  if (await runHooksEarly([...stamps.keys()].filter((path) => WITH_HOOKS.test(path)))) return undefined;
  const remembered = projects.map((project) => stampsIn(join(conversations, project, 'memory')));
  const imported = [...stamps.keys()].filter((path) => WITH_IMPORTS.test(path)).map(stampsOfImports);
  for (const [path, stamp] of (await Promise.all([...remembered, ...imported])).flat()) stamps.set(path, stamp);
  // A process that waits touches its conversation without adding to it.
  const sizes = await Promise.all(
    projects.map((project) =>
      stat(join(conversations, project, `${nativeSessionId}.jsonl`)).then(
        ({ size }) => size,
        () => 0,
      ),
    ),
  );
  const facts = [
    new Date().toDateString(),
    user,
    repository,
    branch,
    Math.max(...sizes),
    [...stamps].sort(([one], [other]) => (one < other ? -1 : 1)),
  ];
  return createHash('sha256').update(JSON.stringify(facts)).digest('hex');
}

/** Who it is stands in a file that changes with every start of the program. */
async function signedInUser(configFolder: string): Promise<(string | undefined)[]> {
  const states = [`${configFolder}.json`, join(configFolder, '.claude.json')];
  const texts = await Promise.all(states.map((path) => readFile(path, 'utf8').catch(() => '')));
  return texts.map((text) => /"oauthAccount"\s*:\s*\{[^}]*\}/.exec(text)?.[0]);
}

async function stampsOfImports(path: string): Promise<Stamp[]> {
  const [, ...imported] = await Array.fromAsync(readAlong(path, imports));
  return (await Promise.all(imported.map((each) => stampsAt(each)))).flat();
}

async function runHooksEarly(settings: readonly string[]): Promise<boolean> {
  const texts = await Promise.all(settings.map((path) => readFile(path, 'utf8').catch(() => '')));
  return texts.some((text) => {
    const parsed = parseRecord(text || '{}');
    const { hooks, enabledPlugins } = parsed ?? {};
    const events = Object.keys(hooks ?? {});
    // Plugins bring hooks of their own, and the program may make more of a broken file than we can.
    return (
      !parsed ||
      Object.values(enabledPlugins ?? {}).includes(true) ||
      !events.every((event) => EVENT_OF_TURN.test(event))
    );
  });
}
