import { basename, join, relative } from 'node:path';
import { globMatcher, withoutBraces } from '../../../lib/glob-matcher.ts';
import { parentPath, resolvePath, toPosixPath } from '../../../lib/path-text.ts';
import { sensitiveFileTargets } from '../../../lib/sensitive-file-targets.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS } from '../../../lib/types/app-config.ts';
import type { PolicyFiles } from '../../../lib/types/permission.ts';
import { withOwnValues } from './own-values.ts';
import { remembered } from './policy-files.ts';

/** Files that stay protected inside a project. What values the app took out of them is kept below its own folder. */
export const DEFAULT_PROTECTED_PATTERNS: readonly string[] = [
  ...DEFAULT_BUNDLED_PI_FILE_PATTERNS,
  '*.env',
  '.tdl/secrets/**',
  // Where programs of the command line keep what they sign in with.
  '.*/credentials',
  '.git-credentials',
  '.cargo/credentials.toml',
  '.terraform.d/credentials.tfrc.json',
  '.vault-token',
  '.m2/settings.xml',
  '.my.cnf',
  '.s3cfg',
  'rclone.conf',
  '.config/gh/hosts.yml',
  '.docker/config.json',
  '.kube/config',
  '.config/gcloud/**',
  '.azure/msal_token_cache.*',
  ...withoutBraces(
    '.config/{hub,glab-cli/config.yml,doctl/config.yaml,stripe/config.toml,netlify/config.json,composer/auth.json,configstore/firebase-tools.json}',
  ),
  ...withoutBraces('{.config/.wrangler,.wrangler/config,.oci,.snowflake}/**'),
  ...withoutBraces('.{composer/auth.json,fly/config.yml,railway/config.json,kaggle/kaggle.json,supabase/access-token}'),
  ...withoutBraces('.{azure/accessTokens.json,gemini/oauth_creds.json,boto,databrickscfg,terraformrc}'),
  '.cache/huggingface/*token*',
  '.local/share/com.vercel.cli/auth.json',
  // What they keep in a project.
  '.dev.vars',
  '.streamlit/secrets.toml',
  '*.tfstate',
  '.pgpass',
  '.envrc',
  '.codex/auth.json',
  '.claude/.credentials.json',
  '.pi/agent/auth.json',
  '.pi/agent/models.json',
  'opencode/auth.json',
  // Passwords, and what was typed, which may be one.
  '.password-store/**',
  '.local/share/keyrings/**',
  '.mozilla/**',
  '.config/google-chrome/**',
  '.config/chromium/**',
  ...withoutBraces('.config/{BraveSoftware,microsoft-edge,vivaldi,Bitwarden}/**'),
  ...withoutBraces('{snap/firefox,snap/chromium,.var/app/org.mozilla.firefox,.thunderbird}/**'),
  ...withoutBraces('Library/{Keychains,Application Support/Google/Chrome,Application Support/Firefox}/**'),
  '*.kdbx',
  'etc/shadow',
  '.*_history',
  // The keys that a program was started with.
  'proc/*/environ',
  'run/secrets/**',
];

/** They show which secrets there are, and hold none. Nor does the half of a key that is for everybody. */
const SAMPLE = /(?:^|\.)(?:example|sample|template|dist|defaults)(?:\.env)?$|^(?:id_[\w*-]+|\*)\.pub$/i;

/** They tell that a file is there, who may read it or which names stand in it, and no value. Only in an .env has each line a name. */
const LOOKS =
  /(?<=(?:^|[;&|(!\n]|\b(?:if|elif|while|until|then|do|else))\s{0,9})(?:ls|stat|test|\[\[?|touch|chmod|wc|ssh-add|(?:cut\s+-d\s?["']?=["']?\s+-f\s?1|awk\s+-F\s?["']?=["']?\s+'\{\s?print\s\$1\s?\}'|sed\s+(?:-E\s+)?["']s\/=\.\*\/[\w=*<>. -]{0,20}\/["'])(?=(?:\s{1,9}["']?(?=[^\s;&|"'$`]{0,200}\.env[\w.-]{0,40}["']?(?:[\s;&|)>]|$))[^\s;&|"'$`]{1,240}["']?)+\s{0,9}(?:[;&|)\n]|\d?>|$))|grep\s+-\w{0,4}[qc]\w{0,4}\s+(?:"[^"$`]*"|'[^']*'|[\w^=.-]+)|git\s+(?:check-ignore|ls-files|log(?![^;&|\n]{0,400}\s(?:-\w*[pucLU]|--(?:patch|binary|cc|unified|remerge|diff-merges)))|rm\s+(?:-\w+\s+)?--cached))\s(?![^;&|\n]{0,1000}\|\s*(?:xargs|parallel|while)\b)(?:[^;&|\n$`<>()"']|"[^"$`\n]{0,200}"|'[^'\n]{0,200}')*/g;
/** As in `cat .env | cut -d= -f1`. */
const PIPED_NAMES =
  /(?<=(?:^|[;&|(\n])\s{0,9})(?:cat|grep\s+-v\s+["']\^#["'])\s+([^\s;&|"'$`<>()]{1,200})\s{0,9}\|\s{0,9}((?:cut|awk|sed)\s(?:(?!\s#)[^;&|\n<>]){1,100}?)(?=\s{0,9}(?:[;&|)\n]|\d?>|$))/g;
/** A line that goes on with a value, as those of a private key do. */
const VALUE_LINE = /^[^\s=#][^=\n]*$/m;
/** The project's own program starts with these values, as it does for the user, */
const STARTED_WITH =
  /(?<=\b(?:node|docker\s+compose|docker-compose)\s+)--env-file[=\s]\s*[^\s;&|$`()"']+(?=\s+(?:[\w\x80-\uffff./-]+\.[cm]?[jt]s|up|down|build|pull|ps)(?:\s|$))/g;
/** also where the shell takes them in, if it does nothing else. */
const TAKEN_IN =
  /^((?:\s*cd\s+[^\s;&|$`]+\s*&&)?)\s*(?:set\s+-a\s*(?:;|&&)\s*)?(?:(?:source|\.)\s+[^\s;&|$`()]+|export\s+\$\((?:grep\s+-v\s+\S+|cat)\s+[^\s;&|$`()]+\s*\|\s*xargs\))\s*(?:;|&&|\n)\s*(?:set\s+\+a\s*(?:;|&&|\n)\s*)?(?=(?:(?:npm|pnpm|yarn|bun)\s+(?:start|test|run|dev|build)|make|(?:npx\s+)?(?:node|tsx|python[\d.]*|ruby)\s+(?:-m\s+pytest|[\w\x80-\uffff./-]+\.\w+)|(?:go|cargo)\s+(?:run|test)|(?:(?:npx|bunx|pnpm|yarn|poetry\s+run|uv\s+run)\s+)?(?:prisma|drizzle-kit|knex|alembic|flask\s+run|uvicorn|gunicorn|pytest|vitest|jest|playwright|next|vite)|(?:python3?\s+)?manage\.py|docker\s+compose\s+up)(?!\s+(?:env|\w*shell|-p)\b|[\w-])[^;&|\n$`<>]*(?:2>&1)?\s*(?:\|\s*(?:head|tail)\b[\s\w-]*)?$)/;
/** It is only made where there is none. */
const MADE_ONCE =
  /(?<=(?:\btest\s{1,9}-[ef]|\[\s{1,9}-[ef])\s{1,9}["']?([^\s;&|$`()"']{1,200})["']?(?:\s{1,9}\]{1,2})?(?:\s{0,9}&&\s{0,9}echo\s[^;&|\n$`<>]{0,100})?\s{0,9}\|\|\s{0,9}cp\s{1,9}[^\s;&|$`()"']{1,200}\s{1,9}["']?)\1(?=["']?(?:[\s;]|$))/g;
const MADE_IF_MISSING =
  /(?<=(?:(?:\btest|\[)\s{1,9}!|!\s{1,9}(?:test|\[{1,2}))\s{1,9}-[ef]\s{1,9}["']?([^\s;&|$`()"']{1,200})["']?(?:\s{1,9}\]{1,2})?\s{0,9}(?:&&|;?\s{0,9}then)\s{1,9}cp\s{1,9}[^\s;&|$`()"']{1,200}\s{1,9}["']?)\1(?=["']?(?:[\s;]|$))/g;
const MADE_WITHOUT_HARM =
  /(?<=\bcp\s{1,9}-n\s{1,9}[^\s;&|$`()"']{1,200}\s{1,9})[^\s;&|$`()"']{1,200}(?=\s{0,9}(?:[;&|\n]|\d?>|$))/g;
/** An archive is made without them. */
const LEFT_OUT = /(?<=\bzip\s[^;&|\n]{0,400}\s)(?:-x|--exclude)\s[^;&|\n$`<>]*?(?=\s-|[;&|\n]|$)/g;
/** A connection is made with its key. */
const CONNECTED_WITH = /(?<=\b(?:ssh|scp|sftp)\s(?:[^;&|\n"']{0,400}\s)?)-i\s*[^\s;&|$`()"']+/g;
/** Programs read all settings of a project so. */
const TAKEN_SETTINGS =
  /\bdotenv_values\(([^()\n]{0,200})\)|(?<=\bdotenv\b.{0,20})\.config\(([^()\n]{0,200})\)\.parsed/g;
/** What `find` looks for, where another program gets what it finds. */
const FOUND =
  /(?<!\s(?:!|-not)\s{0,9})(?<=\s)-i?name(?=\s)(?=[^;&\n]{0,1000}(?:\s-(?:exec|ok)|\|\s{0,9}(?:xargs|parallel|while)\b))/g;
/** May name several files, as in `.env{,.local}`, */
const UNQUOTED = /[^\s;&|"']+/g;
/** but nobody means more than these. */
const MAX_NAMES = 1_000;
/** A word with escapes, as in `my\\ notes`, */
const WORD = /(?:\\[^\w\n]|[^\s;&|<>"'\\])+/g;
/** and one with a choice of letters, as in `.[e]nv`. */
const LETTERS = /\[(?:([^\]\s!^])|[^\]\s]{2,40})\]/g;
/** Other signs hardly ever stand in a path. */
const PLAIN_PATH = /^[^()=!;${}<>|"'`,]*$/;
/** A folder that only the shell knows, mostly the project's own. */
const UNKNOWN_FOLDER = /(?:\$\([^()\n]{0,200}\)|`[^`\n]{0,200}`|\$\{?\w{1,64}\}?)(?=\/)/g;
const ENTERED = /(?:\bcd|\bpushd|\s-C)\s+(?:"([^"]+)"|'([^']+)'|([^\s;&|()"']+))/g;
const MAX_FOLDERS = 8;
const KNOWN_FOLDERS = [
  ['HOME', '~'],
  ['PWD', '.'],
  // As in `/proc/$PPID/environ`.
  ['PPID', 'self'],
] as const;
/** Whichever program it is, as in `/proc/$(pgrep node)/environ`. */
const NUMBER = /(?<=\/proc\/)(?:\d{1,9}|\$\$|\$\([^()\n]{1,200}\)|`[^`\n]{1,200}`|\$\{?\w{1,64}\}?)(?=\/)/g;
/** As in `"$HOME"/.ssh`. */
const QUOTED_START = /"([^"\s]{1,400})"(?=\/)/g;

/** The protected files that a command names: to read them, to write over them or to send them away. */
export function protectedFilesOf(
  written: string,
  projectRoot: string,
  patterns: readonly string[],
  uncached: PolicyFiles,
): string[] {
  const files = remembered(uncached);
  const foldersNamed = (text: string): string[] =>
    [...text.matchAll(ENTERED)].slice(0, MAX_FOLDERS).map((found) => found.slice(1).find(Boolean) ?? '');
  const hasLongValue = (look: string): boolean =>
    (look.match(/[^\s"']*\.env[\w.-]*/g) ?? []).some((name) =>
      ['.', ...foldersNamed(written)].some((folder) =>
        VALUE_LINE.test(files.read(resolvePath(resolvePath(projectRoot, folder), name)) ?? ''),
      ),
    );
  const command = withOwnValues(written.replace(NUMBER, 'self'), KNOWN_FOLDERS)
    .replace(QUOTED_START, '$1')
    .replace(/\bfile:\/\/(?=[.~])/g, '')
    .replace(WORD, (word) => (word.includes('\\') ? `"${word.replace(/\\(.)/g, '$1')}"` : word))
    .replace(LETTERS, (_, letter = '?') => letter)
    .replace(MADE_ONCE, '')
    .replace(MADE_IF_MISSING, '')
    .replace(MADE_WITHOUT_HARM, '')
    .replace(PIPED_NAMES, '$2 $1')
    .replace(LOOKS, (look) => (/^(?:cut|awk|sed)\s/.test(look) && hasLongValue(look) ? look : ''))
    .replace(STARTED_WITH, '')
    .replace(TAKEN_IN, '$1')
    .replace(LEFT_OUT, '')
    .replace(CONNECTED_WITH, '')
    .replace(FOUND, '')
    .replace(TAKEN_SETTINGS, (_, python?: string, node?: string) => {
      const [, file = '.env'] = /["'`]([^"'`]+)["'`]/.exec(python ?? node ?? '') ?? [];
      return `.readFileSync('${file}')`;
    })
    .replace(UNQUOTED, (word) => (word.includes('{') ? withoutBraces(word, MAX_NAMES).join(' ') : word));
  const entered = foldersNamed(command);
  const folders = [projectRoot];
  const home = files.realPath('~') ?? '/';
  const place = (folder: string, path: string): string =>
    followed(resolvePath(folder, path.replace(/^~(?=$|\/)/, home)), files);
  for (const folder of entered) folders.push(place(folders.at(-1) ?? '', folder));
  // An earlier state holds files that are gone, and on another machine none can be looked at.
  const isUnseen =
    /\bgit\s+(?:\S{1,200}\s+){0,4}(?:show|cat-file)\s|\bssh\s|\b(?:kubectl|oc|docker|docker-compose|podman)\s(?:[^\n]{0,400}\s)?(?:exec|run)\s/.test(
      command,
    ) ||
    entered.some((folder) => /[$`]/.test(folder)) ||
    files.realPath(projectRoot) === undefined;
  const read = [
    ...(command.match(UNKNOWN_FOLDER) ?? []),
    command.replace(UNKNOWN_FOLDER, '.').replaceAll('`', ' '),
  ].join('\n');
  const found = folders.flatMap((folder) =>
    sensitiveFileTargets(
      'bash',
      { command: read },
      folder,
      patterns,
      (path) => place(folder, path),
      (path) => (isUnseen && PLAIN_PATH.test(path)) || files.realPath(path) !== undefined,
    ),
  );
  return [...new Set(found.map(({ path }) => path))];
}

/** Whether a harness finds such a file that takes a command as it is written. */
export function isPlainlyNamed(
  command: string,
  projectRoot: string,
  patterns: readonly string[],
  files: PolicyFiles,
): boolean {
  const home = files.realPath('~') ?? '/';
  const place = (path: string): string => followed(resolvePath(projectRoot, path.replace(/^~(?=$|\/)/, home)), files);
  const exists = (path: string): boolean => files.realPath(path) !== undefined;
  return sensitiveFileTargets('bash', { command }, projectRoot, patterns, place, exists).length > 0;
}

/** Matches any part of the way from a folder: a name, or names in a row up to the file's. */
export function protectedNameMatcher(patterns: readonly string[]): (root: string, path: string) => boolean {
  const matches = globMatcher(...patterns.map((pattern) => pattern.toLowerCase()));
  return (root, path) => {
    if (SAMPLE.test(basename(path))) return false;
    const names = toPosixPath(relative(root, path)).toLowerCase().split('/');
    return names.some((name, at) => matches(name) || matches(names.slice(at).join('/')));
  };
}

/** Answers the place that is protected, which may lie behind a link. */
export function protectedPathMatcher(
  projectRoot: string,
  patterns: readonly string[],
  files: PolicyFiles,
): (resolved: string) => string | undefined {
  const isNamed = protectedNameMatcher(patterns);
  return (resolved) => {
    if (isNamed(projectRoot, resolved)) return resolved;
    const target = followed(resolved, files);
    return isNamed(followed(projectRoot, files), target) ? target : undefined;
  };
}

/** Where a path leads, also that of a file which is yet to be made. */
export function followed(path: string, files: PolicyFiles): string {
  const parent = parentPath(path);
  return files.realPath(path) ?? (parent === path ? path : join(followed(parent, files), basename(path)));
}
