/**
 * Defines the storage of designs and other work folders, mostly keyed by project and directory,
 * with revisions, history positions, reviews and groups beside them. Revisions are read in order
 * through the index on folder and sequence, while the head tables hold the current position for a
 * folder and for each path in it. A review is unique per rubric, source hash, harness, provider
 * and model; the last three are NOT NULL because SQLite treats NULLs as distinct in a UNIQUE rule
 * and would admit duplicates. Group names ignore ASCII case, so "Drafts" and "drafts" clash within
 * one project and kind. No table here declares a foreign key.
 */
export const DESIGN_SQL = `
CREATE TABLE IF NOT EXISTS thread_designs (
  thread_id TEXT PRIMARY KEY NOT NULL,
  project_id TEXT NOT NULL,
  directory TEXT NOT NULL,
  entry TEXT,
  kind TEXT NOT NULL DEFAULT 'design',
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_thread_designs_folder ON thread_designs (project_id, directory);
CREATE TABLE IF NOT EXISTS design_origins (project_id TEXT NOT NULL, directory TEXT NOT NULL, thread_id TEXT NOT NULL, created_at INTEGER NOT NULL, PRIMARY KEY (project_id, directory));
CREATE TABLE IF NOT EXISTS work_path_notices (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  directory TEXT NOT NULL,
  destination TEXT NOT NULL,
  revision TEXT NOT NULL,
  PRIMARY KEY (project_id, thread_id, directory)
);
CREATE TABLE IF NOT EXISTS work_folder_relocations (project_id TEXT NOT NULL, directory TEXT NOT NULL, destination TEXT NOT NULL, PRIMARY KEY (project_id, directory));
CREATE TABLE IF NOT EXISTS authored_work_folders (
  project_id TEXT NOT NULL,
  directory TEXT NOT NULL,
  kind TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  missing INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (project_id, directory)
);
CREATE TABLE IF NOT EXISTS design_revisions (
  id TEXT PRIMARY KEY NOT NULL,
  project_id TEXT NOT NULL,
  directory TEXT NOT NULL,
  "sequence" INTEGER NOT NULL,
  parent_id TEXT,
  cause TEXT NOT NULL,
  digest TEXT NOT NULL,
  files TEXT NOT NULL,
  skipped_files TEXT,
  unavailable_files TEXT,
  changed_files INTEGER NOT NULL DEFAULT 0,
  changed_paths TEXT,
  file_count INTEGER NOT NULL DEFAULT 0,
  total_bytes INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  label TEXT,
  checkpoint_entry TEXT
);
CREATE INDEX IF NOT EXISTS idx_design_revisions_line ON design_revisions (project_id, directory, "sequence");
CREATE TABLE IF NOT EXISTS design_history_heads (project_id TEXT NOT NULL, directory TEXT NOT NULL, cursor_id TEXT, updated_at INTEGER NOT NULL, PRIMARY KEY (project_id, directory));
CREATE TABLE IF NOT EXISTS design_history_page_heads (project_id TEXT NOT NULL, directory TEXT NOT NULL, path TEXT NOT NULL, revision_id TEXT NOT NULL, PRIMARY KEY (project_id, directory, path));
CREATE TABLE IF NOT EXISTS design_reviews (
  id TEXT PRIMARY KEY NOT NULL,
  rubric TEXT NOT NULL,
  source_hash TEXT NOT NULL,
  harness TEXT NOT NULL DEFAULT '',
  provider TEXT NOT NULL DEFAULT '',
  model TEXT NOT NULL DEFAULT '',
  score REAL NOT NULL CHECK (score BETWEEN 0 AND 10),
  project_id TEXT,
  thread_id TEXT,
  directory TEXT,
  entry TEXT,
  created_at INTEGER NOT NULL,
  UNIQUE (rubric, source_hash, harness, provider, model)
);
CREATE INDEX IF NOT EXISTS idx_design_reviews_rubric ON design_reviews (rubric, created_at);
CREATE TABLE IF NOT EXISTS thread_experts (thread_id TEXT PRIMARY KEY NOT NULL, choice TEXT NOT NULL, silent INTEGER NOT NULL DEFAULT 0, signature TEXT NOT NULL DEFAULT '', updated_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS work_groups (
  id TEXT PRIMARY KEY NOT NULL,
  project_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  name TEXT NOT NULL COLLATE NOCASE,
  position INTEGER NOT NULL,
  collapsed INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  UNIQUE (project_id, kind, name)
);
CREATE TABLE IF NOT EXISTS work_group_members (
  project_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  directory TEXT NOT NULL,
  group_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_work_group_members_board ON work_group_members (project_id, kind, position);
CREATE TABLE IF NOT EXISTS work_group_boards (project_id TEXT NOT NULL, kind TEXT NOT NULL, view TEXT NOT NULL DEFAULT 'cards', updated_at INTEGER NOT NULL, PRIMARY KEY (project_id, kind));
`;
