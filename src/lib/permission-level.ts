import type { ThreadPermissionLevel } from './types/thread.ts';

/** How much a turn may do without asking the user. */
export type PermissionLevel = ThreadPermissionLevel;

export const PERMISSION_LEVELS: readonly PermissionLevel[] = ['auto_review', 'full_access', 'vantle_mode'];

export function isVantleMode(level: PermissionLevel): boolean {
  return level === 'vantle_mode';
}

/** The user granted everything. */
export function isUnrestrictedLevel(level: PermissionLevel): boolean {
  return level === 'full_access' || level === 'vantle_mode';
}

/** Whether it lets a turn do more than the other one. */
export function isHigherLevel(level: unknown, than: PermissionLevel): boolean {
  return PERMISSION_LEVELS.findIndex((each) => each === level) > PERMISSION_LEVELS.indexOf(than);
}
