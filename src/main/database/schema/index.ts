import { ARCHIVES_SQL } from './archives.ts';
import { ASSIGNMENTS_SQL } from './assignments.ts';
import { ASSISTANTS_SQL } from './assistants.ts';
import { CHECKPOINTS_SQL } from './checkpoints.ts';
import { DESIGN_SQL } from './design.ts';
import { PLANNING_SQL } from './planning.ts';
import { PROJECTS_SQL } from './projects.ts';
import { STORAGE_SQL } from './storage.ts';
import { THREADS_SQL } from './threads.ts';
import { USAGE_SQL } from './usage.ts';
import { WORKFLOWS_SQL } from './workflows.ts';

/** The whole schema. Every statement is conditional, so it also completes a file that has some of the tables. */
export const DATABASE_SCHEMA_SQL = [
  STORAGE_SQL,
  PROJECTS_SQL,
  THREADS_SQL,
  ARCHIVES_SQL,
  WORKFLOWS_SQL,
  USAGE_SQL,
  CHECKPOINTS_SQL,
  ASSIGNMENTS_SQL,
  PLANNING_SQL,
  ASSISTANTS_SQL,
  DESIGN_SQL,
].join('');

/** For new files only: an older one receives the column, and then the index, when its usage ledger is rebuilt. */
export const DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL = `
CREATE INDEX IF NOT EXISTS idx_usage_events_project ON usage_events (project_id, created_at, id);
`;
