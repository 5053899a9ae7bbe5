import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { vantleDataRoot } from '../../../lib/vantles/layout.ts';

/** The files of the service below its data root. */
export interface ServicePaths {
  root: string;
  lock: string;
  /** On Windows a named pipe. */
  socket: string;
  runs: string;
  trash: string;
}

/** The data root is moved in tests alone: the app finds the service in the usual place. */
export function servicePaths(
  root = process.env['RERORUV_VANTLE_DATA_ROOT'] || vantleDataRoot(homedir()),
  platform: NodeJS.Platform = process.platform,
): ServicePaths {
  return {
    root,
    lock: join(root, 'service.pid'),
    socket: platform === 'win32' ? `\\\\.\\pipe\\reroruv-vantle-${digest(root)}` : join(root, 'service.sock'),
    runs: join(root, 'runs'),
    trash: join(root, 'trash'),
  };
}

/** Two users of one machine, or two data roots, never share a pipe. */
function digest(root: string): string {
  return createHash('sha256').update(root.toLowerCase()).digest('hex').slice(0, 16);
}

/** How the service starts itself, before the mode. */
export function serviceCommand(): [runtime: string, file: string] {
  return [process.execPath, process.argv[1] ?? ''];
}

/** The digest of the service file that the app installed; empty when the service was started by hand. */
export function serviceRevision(): string {
  return process.env['RERORUV_VANTLE_REVISION'] ?? '';
}
