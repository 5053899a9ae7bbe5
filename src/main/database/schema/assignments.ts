/**
 * Defines the storage of assignments: each version is a row of its own, and one workflow row per
 * project and coordinator thread points to the active and the approved version. With version 3
 * active and 2 approved, both stay in the version table and only the pointers differ. Deleting the
 * coordinator thread cascades to the versions where foreign keys are enforced; the other four
 * tables declare no such link, so their rows need a removal of their own. An operation's result is
 * keyed by assignment, operation and tool, so the same operation id under another tool is a
 * separate row, while an exact repeat conflicts.
 */
export const ASSIGNMENTS_SQL = `
CREATE TABLE IF NOT EXISTS assignment_versions (
  assignment_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  project_id TEXT NOT NULL,
  coordinator_thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  spec_id TEXT,
  spec_version INTEGER,
  status TEXT NOT NULL CHECK (status IN ('draft','approved','running','attention','completed','failed','stopped')),
  data TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (assignment_id, version)
);
CREATE INDEX IF NOT EXISTS idx_assignment_versions_coordinator ON assignment_versions (project_id, coordinator_thread_id);
CREATE TABLE IF NOT EXISTS assignment_workflow (
  project_id TEXT NOT NULL,
  coordinator_thread_id TEXT NOT NULL,
  assignment_id TEXT NOT NULL,
  active_version INTEGER NOT NULL,
  approved_version INTEGER,
  status TEXT NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, coordinator_thread_id)
);
CREATE TABLE IF NOT EXISTS assignment_operations (
  operation_id TEXT NOT NULL,
  assignment_id TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  result TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (assignment_id, operation_id, tool_name)
);
CREATE TABLE IF NOT EXISTS assignment_coordinator_snapshots (
  assignment_id TEXT NOT NULL,
  snapshot_hash TEXT NOT NULL,
  snapshot_json TEXT NOT NULL,
  claimed_at INTEGER NOT NULL,
  PRIMARY KEY (assignment_id, snapshot_hash)
);
CREATE TABLE IF NOT EXISTS assignment_api_capabilities (
  token TEXT PRIMARY KEY NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('coordinator','worker')),
  assignment_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  task_id TEXT,
  created_at INTEGER NOT NULL
);
`;
