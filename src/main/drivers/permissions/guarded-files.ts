import { basename } from 'node:path';
import { APP_SLUG } from '../../../lib/brand.ts';
import { withoutBraces } from '../../../lib/glob-matcher.ts';
import { isWithinDirectory, parentPath, resolvePath, toPosixPath } from '../../../lib/path-text.ts';
import { getConfigRoot } from '../../base/config-root.ts';
import { protectedNameMatcher } from './protected-paths.ts';

/**
 * What the app itself goes by, beside the files directly in its folder: the database, settings, what the user allowed.
 * Cloned projects and the folders of conversations lie there as well.
 */
const APP_FOLDERS = [
  'agent-git',
  'attention',
  'backups',
  'browser',
  'dev-browser-profile',
  'electron',
  'electron-instances',
  'memory',
  'notifications/permission.json',
  'orchestration',
  'prompts',
  'scheduler',
  'secrets/agent/threads',
  'secrets/vault.json',
  'updater',
  'utilities/computer-use.json',
  'utilities/registry.json',
  'vantles',
];
/** The folder of an account, and in it what the agent signs in with and goes by. Its conversations and skills lie there, too. */
const SIGN_IN =
  /^harness-accounts(?:\/[^/]+)?$|^harness-accounts\/.*(?:auth|credential|token|account|settings|config|\.claude)[^/]*\.(?:json|toml|db)$/i;
/** However a command finds it. */
const DATABASE = new RegExp(`^${APP_SLUG}\\.db(?:-\\w+)?$`);

/** By these a project lets agents do something unasked, or has programs started by them and by git. */
export const PROJECT_RULES = [
  '.git/hooks',
  '.git/hooks/**',
  '.git/config',
  '.claude/settings*.json',
  '.claude/hooks',
  '.claude/hooks/**',
  '.mcp.json',
  '.codex/config.toml',
  '.codex/hooks*',
  '.codex/rules',
  '.codex/rules/**',
  'opencode.json*',
  '.opencode/plugin*',
  '.opencode/plugin*/**',
  '.opencode/tool*',
  '.opencode/tool*/**',
  '.pi/settings.json',
  '.pi/mcp.json',
  '.pi/extensions',
  '.pi/extensions/**',
  '.cline/hooks/**',
  '.cline/plugins/**',
  '.clinerules/hooks/**',
  '.gemini/settings.json',
  '.gemini/config/**',
];

/** What starts by itself, tells who may do what, or tells an agent what it may do. */
const GIVES_RIGHTS = protectedNameMatcher([
  // Shells.
  '.*shrc',
  '.*profile',
  '.*login',
  '.*logout',
  '.zshenv',
  '.bash_aliases',
  '.config/fish/**',
  'etc/profile',
  'etc/profile.d/**',
  'etc/*sh*rc',
  'etc/zsh/**',
  'etc/environment',
  // The desktop, editors and the system.
  '.xinitrc',
  '.xsession*',
  '.pam_environment',
  '.config/autostart/**',
  '.config/environment.d/**',
  '.config/systemd/**',
  '.local/share/systemd/**',
  ...withoutBraces('.config/{i3,sway,hypr,nvim}/**'),
  ...withoutBraces('.{vimrc,vim/**,emacs,emacs.d/**,tmux.conf}'),
  'library/launchagents/**',
  'library/launchdaemons/**',
  'start menu/programs/startup/**',
  'etc/cron*/**',
  'etc/rc.local',
  'etc/init.d/**',
  'etc/ld.so.preload',
  'etc/xdg/autostart/**',
  'systemd/system/**',
  'var/spool/cron/**',
  'sitecustomize.py',
  'usercustomize.py',
  'site-packages/*.pth',
  // Git.
  '.gitconfig',
  '.config/git/**',
  '.git-templates/**',
  'etc/gitconfig',
  // Who may sign in, and as whom.
  '.ssh/**',
  'etc/ssh/**',
  'etc/pam.d/**',
  'etc/passwd',
  'etc/shadow',
  'etc/group',
  'etc/sudoers',
  'etc/sudoers.d/**',
  'pg_hba.conf',
  'etc/hosts',
  'etc/resolv.conf',
  'ca-certificates/**',
  'proc/sys/**',
  'proc/sysrq-trigger',
  // Programs that the app starts, and those that are given passwords.
  ...['claude', 'codex', 'opencode', 'git', 'ssh', 'sudo'].map((name) => `bin/${name}`),
  // Agents.
  ...PROJECT_RULES,
  '.claude.json',
  // They may name commands that start with them, and tell later conversations what to do, in every project.
  ...withoutBraces(
    '{.claude,.codex,.agents,.opencode,.gemini,.cline,.pi/agent,harness-accounts/*}/{skill,command,agent,plugin,prompt,workflow}{,s}/**',
  ),
  // What they tell, every later conversation follows, in all projects.
  '.claude/claude.md',
  '.claude/rules/**',
  '.codex/agents*.md',
  '.gemini/gemini.md',
  '.cline/rules/**',
  '.pi/agent/*.md',
  'harness-accounts/*/*.md',
  'etc/claude-code/**',
  'etc/codex/**',
  'library/application support/claudecode/**',
  '.config/opencode/**',
  '.pi/agent/settings.json',
  '.pi/agent/extensions/**',
]);
const GIVES_RIGHTS_IN_PROJECT = protectedNameMatcher(PROJECT_RULES);
/** Put there as a whole, it brings such files along. */
export const isFolderOfRules = (path: string): boolean =>
  /^\.(?:claude|codex|opencode|pi|gemini)$/.test(basename(path));

/** Modes by which everybody may write, or read. */
const FOR_ALL_TO_WRITE = /^[0-7]?[0-7]{2}[2367]$|(?:^|,)[ug]*[oa][ugoa]*[+=][rxXst]*w/;
const FOR_ALL_TO_READ = /^[0-7]?[0-7]{2}[4-7]$|(?:^|,)[ug]*[oa][ugoa]*[+=][wxXst]*r/;

/** What a command lets everybody do with the files that it names. */
export function openedForAll([program = '', ...words]: readonly string[]): 'write' | 'read' | undefined {
  if (basename(program) !== 'chmod') return undefined;
  const does = (mode: RegExp): boolean => words.some((word) => mode.test(word));
  return does(FOR_ALL_TO_WRITE) ? 'write' : does(FOR_ALL_TO_READ) ? 'read' : undefined;
}

/** Tells the app's own files, which no agent may read or change unasked. */
export function appFileMatcher(root = getConfigRoot()): (path: string) => boolean {
  const folders = APP_FOLDERS.map((name) => resolvePath(root, name));
  return (path) =>
    DATABASE.test(basename(path)) ||
    path === root ||
    path === parentPath(root) ||
    // A file without an ending is a folder for all that is known here.
    (parentPath(path) === root && /.\.\w+$/.test(path)) ||
    folders.some((folder) => isWithinDirectory(folder, path)) ||
    (isWithinDirectory(root, path) && SIGN_IN.test(toPosixPath(path).slice(root.length + 1)));
}

/** Whoever writes there gives rights, also where the file doesn't exist yet. Reading takes nothing. */
export const givesRights = (path: string, isOutside: boolean): boolean =>
  (isOutside ? GIVES_RIGHTS : GIVES_RIGHTS_IN_PROJECT)('/', path) || isFolderOfRules(path);
