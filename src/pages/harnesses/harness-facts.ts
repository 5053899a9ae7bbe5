import { findAgent } from '../../lib/agents.ts';
import { APP_NAME } from '../../lib/brand.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import type { MarkName } from '../ui/mark.tsx';

export interface HarnessFacts {
  mark: MarkName;
  state: string;
  version: string;
  path: string;
  remark: string;
}

/** What a person wants to know of an agent on this machine. */
export function harnessFacts(row: HarnessDetectionRow, home: string): HarnessFacts {
  const version = row.version?.match(/\d+(\.\d+)+[\w.-]*/)?.[0] ?? '';
  const path =
    row.executionTarget?.kind === 'bundled' ? `comes with ${APP_NAME}` : shortPath(row.resolvedPath ?? '', home);
  switch (row.status) {
    case 'available':
      // Whether somebody is signed in stands beside it.
      return { mark: 'done', state: 'Installed', version, path, remark: row.enabled === false ? 'Switched off' : '' };
    case 'error':
      return { mark: 'fail', state: 'Failed', version, path, remark: row.detail ?? 'Did not answer' };
    case 'checking':
      return { mark: 'run', state: 'Looking', version, path, remark: '' };
    case 'idle':
      return { mark: 'todo', state: 'Not looked for yet', version: '', path: '', remark: '' };
    case 'not_found':
      return { mark: 'todo', state: 'Not installed', version: '', path: '', remark: 'Not installed' };
  }
}

/** `unknown` stands for one that was removed, or while the agents are still looked for. */
export function agentName(rows: readonly HarnessDetectionRow[] | null, harnessId: string, unknown = harnessId): string {
  return rows?.find(({ id }) => id === harnessId)?.name ?? unknown;
}

/** The app runs the sign-ins of some agents itself; the others have a command for it. */
export const signsInHere = (harnessId: string): boolean => findAgent(harnessId)?.signsInHere === true;

/** Paths below the user's own folder read shorter with a tilde. */
export function shortPath(path: string, home: string): string {
  return home && `${path}/`.startsWith(`${home}/`) ? `~${path.slice(home.length)}` : path;
}
