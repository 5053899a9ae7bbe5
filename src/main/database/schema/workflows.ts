/**
 * Creates the table that holds one owner row per project and coordinator thread.
 */
export const WORKFLOWS_SQL = `
CREATE TABLE IF NOT EXISTS workflow_owners (
  project_id TEXT NOT NULL,
  coordinator_thread_id TEXT NOT NULL,
  owner_pid INTEGER,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, coordinator_thread_id)
);
`;
