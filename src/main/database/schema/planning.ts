/** Files of the newest version from before there were audits lack it. */
export const AUDIT_VERSIONS_SQL = `
CREATE TABLE IF NOT EXISTS audit_versions (
  report_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  data TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (report_id, version)
);
`;

/**
 * The version tables keep a row per version; the workflow tables keep one row per project and
 * thread that points into them. With spec version 3 active and 2 approved, the pointers hold 3 and
 * 2. They are plain values without a foreign key, so the writer must keep them matching existing
 * versions. Only audits, PRD versions and the PRD workflow cascade from their thread. An entry
 * choice may stay NULL, since a CHECK rejects only what is false. A new stage or status needs more
 * than a longer list here: IF NOT EXISTS leaves an existing table, and its old CHECK, as it is.
 */
export const PLANNING_SQL = `${AUDIT_VERSIONS_SQL}
CREATE TABLE IF NOT EXISTS spec_versions (
  spec_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  data TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (spec_id, version)
);
CREATE INDEX IF NOT EXISTS idx_spec_versions_thread ON spec_versions (thread_id);
CREATE TABLE IF NOT EXISTS spec_workflow (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  stage TEXT NOT NULL CHECK (stage IN ('spec_drafting','spec_review','spec_approved')),
  active_spec_id TEXT,
  active_spec_version INTEGER,
  approved_spec_version INTEGER,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, thread_id)
);
CREATE TABLE IF NOT EXISTS prd_versions (
  prd_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  status TEXT NOT NULL CHECK (status IN ('draft','superseded','finalized')),
  data TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (prd_id, version)
);
CREATE INDEX IF NOT EXISTS idx_prd_versions_thread ON prd_versions (thread_id);
CREATE TABLE IF NOT EXISTS prd_workflow (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  entry_choice TEXT CHECK (entry_choice IN ('brainstorm_first','start_prd')),
  stage TEXT NOT NULL CHECK (stage IN ('choice_pending','brainstorming','drafting','finalized')),
  active_prd_id TEXT,
  active_prd_version INTEGER,
  finalized_prd_version INTEGER,
  finalized_input_hash TEXT,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, thread_id)
);
CREATE TABLE IF NOT EXISTS brainstorm_versions (
  brainstorm_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('draft','superseded','finalized')),
  data TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (brainstorm_id, version)
);
CREATE INDEX IF NOT EXISTS idx_brainstorm_versions_thread ON brainstorm_versions (thread_id);
CREATE TABLE IF NOT EXISTS brainstorm_workflow (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  entry_choice TEXT CHECK (entry_choice IN ('brainstorm','spec')),
  stage TEXT NOT NULL CHECK (stage IN ('choice_pending','drafting','skipped','finalized')),
  active_brainstorm_id TEXT,
  active_brainstorm_version INTEGER,
  finalized_brainstorm_version INTEGER,
  finalized_input_hash TEXT,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, thread_id)
);
CREATE TABLE IF NOT EXISTS engineering_lifecycle (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  selection TEXT NOT NULL DEFAULT 'none',
  selected_stages_json TEXT NOT NULL DEFAULT '[]',
  autopilot INTEGER NOT NULL DEFAULT 0,
  active_stage TEXT,
  completed_stages_json TEXT NOT NULL DEFAULT '[]',
  human_gate TEXT,
  resume_token TEXT,
  last_consumed_resume_token TEXT,
  failure TEXT,
  started_at INTEGER,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, thread_id)
);
`;
