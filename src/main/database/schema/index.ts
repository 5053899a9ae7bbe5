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

/**
 * The whole schema. Every statement is conditional, so it also runs on a file that has some of the tables;
 * hence no index here may name a column that an older file lacks.
 */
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

/** Indexes on columns that older files receive in a migration: for new files only. */
export const DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL = `
CREATE INDEX IF NOT EXISTS idx_sticky_notes_sort ON sticky_notes (sort_order);
CREATE INDEX IF NOT EXISTS idx_usage_events_project ON usage_events (project_id, created_at, id);
CREATE INDEX IF NOT EXISTS idx_threads_assistant_task ON threads (assistant_task_id);
`;
