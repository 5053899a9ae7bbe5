/**
 * Keeps one checkpoint per turn id and at most one active turn per thread of a project, so
 * starting another must replace or remove the first. Neither table has a foreign key, so deleting
 * a thread does not cascade to them.
 */
export const CHECKPOINTS_SQL = `
CREATE TABLE IF NOT EXISTS turn_checkpoints (
  turn_id TEXT PRIMARY KEY NOT NULL,
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  data TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_turn_checkpoints_thread ON turn_checkpoints (thread_id, created_at);
CREATE INDEX IF NOT EXISTS idx_turn_checkpoints_project ON turn_checkpoints (project_id);
CREATE TABLE IF NOT EXISTS active_turns (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  turn_id TEXT NOT NULL,
  owner_pid INTEGER,
  PRIMARY KEY (project_id, thread_id)
);
`;
