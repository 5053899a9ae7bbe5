/*
 * Turns the name of a permission into hyphenated words and judges it by them: how risky it is,
 * whether it runs a shell, deletes, or merely reads. The risk check normalizes the name itself.
 * The checks for shell and destructive names compare it as given, so they need the output of
 * `normalizePermissionName`.
 */
import { normalizeInteractionName } from '../../../lib/conversation/tool-names.ts';
import type { PermissionRisk } from '../../../lib/types/permission.ts';

/** Raised by the app's own agent when a tool touches a file of the user's block list. */
export const SENSITIVE_FILES_PERMISSION = 'bundled-pi-sensitive-files';

/**
 * `sensitive` makes `SENSITIVE_FILES_PERMISSION` critical.
 */
const CRITICAL_TERMS = new Set([
  'destroy',
  'wipe',
  'purge',
  'sudo',
  'admin',
  'secret',
  'secrets',
  'credential',
  'credentials',
  'password',
  'payment',
  'purchase',
  'sensitive',
]);
const HIGH_RISK_TERMS = new Set([
  'bash',
  'shell',
  'exec',
  'execute',
  'command',
  'terminal',
  'run',
  'delete',
  'remove',
  'unlink',
  'kill',
  'install',
  'deploy',
  'publish',
  'push',
  'send',
  'upload',
]);
const DESTRUCTIVE_TERMS = new Set([
  'delete',
  'remove',
  'unlink',
  'destroy',
  'wipe',
  'purge',
  'erase',
  'drop',
  'truncate',
]);

const SHELL_PERMISSIONS = new Set(['shell', 'bash', 'shell-exec']);
/** Names of the same tool in other harnesses. */
const SHELL_ALIASES = new Set([
  'exec',
  'execcommand',
  'execute',
  'executecommand',
  'executebash',
  'commandexecution',
  'localshell',
  'runcommand',
  'runshellcommand',
  'runinterminal',
  'runterminalcmd',
  'shellcommand',
  'terminal',
]);
/**
 * Written without hyphens, as `isSafeAutoPermission` strips them before it looks here.
 */
const SAFE_AUTO_PERMISSIONS = new Set([
  'read',
  'readfile',
  'readfiles',
  'readmanyfiles',
  'viewfile',
  'view',
  'list',
  'ls',
  'listfiles',
  'listdir',
  'listdirectory',
  'glob',
  'findfiles',
  'find',
  'grep',
  'grepsearch',
  'search',
  'searchfiles',
  'searchtext',
  'searchfilecontent',
  'codebasesearch',
]);

/** Lower-case words joined by single hyphens, whatever harness named the permission. */
export function normalizePermissionName(permission: string): string {
  // Before the split, since `exec-command` would not be found in `SHELL_PERMISSIONS`.
  if (SHELL_ALIASES.has(normalizeInteractionName(permission))) return 'shell-exec';
  // Capitals must part the words before they are lowered: `readFile` becomes `read-file`. A name
  // without letters or digits becomes empty.
  return permission
    .replace(/([a-z\d])([A-Z])/g, '$1-$2')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter((word) => word !== '')
    .join('-');
}

export function classifyPermissionRisk(permission: string): PermissionRisk {
  const name = normalizePermissionName(permission);
  const terms = name.split('-');
  // The gravest match wins, so `sudo-delete` is critical, not high.
  if (terms.some((term) => CRITICAL_TERMS.has(term))) return 'critical';
  if (terms.some((term) => HIGH_RISK_TERMS.has(term))) return 'high';
  // The whole name must match here: `read-file` is low, but `read-mail` medium, like whatever is
  // unknown.
  return isSafeAutoPermission(name) ? 'low' : 'medium';
}

/** It only reads, lists or searches. */
export function isSafeAutoPermission(name: string): boolean {
  return SAFE_AUTO_PERMISSIONS.has(name.replaceAll('-', ''));
}

export function isShellPermission(name: string): boolean {
  return SHELL_PERMISSIONS.has(name);
}

export function isDestructivePermission(name: string): boolean {
  // Whole words count: `delete-file` matches, `deleted-file` does not.
  return name.split('-').some((term) => DESTRUCTIVE_TERMS.has(term));
}
