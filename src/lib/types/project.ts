export { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from './thread.ts';

export type ProjectSource = 'local' | 'ssh';
export type ChangeTrackingMode = 'git' | 'manual';

/** A folder the user works on. Optional fields are absent, never null. */
export interface Project {
  id: string;
  name: string;
  /** Absolute folder; on the remote host for an SSH project, empty for a hidden container. */
  path: string;
  source: ProjectSource;
  host?: string;
  vantleId?: string;
  providerId: string;
  workflowId: string;
  /** How many threads the shared regular capacity bucket keeps. */
  threadLimit: number;
  hidden?: true;
  pinned?: true;
  sortOrder?: number;
  /** Name of the icon file inside the project's icon folder. */
  icon?: string;
  color?: string;
  iconType?: string;
  customSvg?: string;
  changeTrackingMode: ChangeTrackingMode;
  hasDeployments?: true;
  createdAt: number;
  updatedAt: number;
}

export interface CreateProjectInput {
  name: string;
  path?: string;
  source?: ProjectSource;
  host?: string;
  vantleId?: string;
  providerId?: string;
  workflowId?: string;
  threadLimit?: number;
  /** Skips the duplicate check; a created project is never stored as hidden. */
  hidden?: boolean;
  changeTrackingMode?: ChangeTrackingMode;
  color?: string;
  iconType?: string;
  hasDeployments?: boolean;
}

/**
 * Naming `color`, `iconType` or `customSvg` without a value clears it;
 * the other fields can be changed but never cleared.
 */
export interface UpdateProjectInput {
  name?: string | null;
  path?: string | null;
  source?: ProjectSource | null;
  host?: string | null;
  vantleId?: string | null;
  providerId?: string | null;
  workflowId?: string | null;
  threadLimit?: number | null;
  changeTrackingMode?: ChangeTrackingMode | null;
  color?: string | null;
  iconType?: string | null;
  customSvg?: string | null;
}

/** One conversation per browser tab plus their one reserved parent thread. */
export const GLOBAL_BROWSER_THREAD_LIMIT = 101;
export const DEFAULT_PROJECT_THREAD_LIMIT = 70;

/** A folder or file that the operating system, a drop or a command line handed to the app. */
export interface OpenedPath {
  /** Canonical: absolute, with every link resolved. */
  path: string;
  kind: 'directory' | 'file';
  name: string;
}

export interface GitCloneHandoff {
  command: string;
  args: string[];
  destination: string;
  repoName: string;
}

export type ProjectDeletionPhase = 'folder' | 'browsers' | 'threads' | 'project' | 'cleanup';

export type ProjectDeletionProgress =
  | { projectId: string; status: 'progress'; phase: ProjectDeletionPhase; done?: number; total?: number }
  | { projectId: string; status: 'done' }
  | { projectId: string; status: 'failed'; error: string };
