/**
 * Defines projects, their boards and a full-text index over name and path. The index stores no
 * copy of the text but refers to the project's rowid, so the triggers have to carry each change
 * over. Its 'delete' command needs exactly the values that were indexed, which is why the triggers
 * pass the old ones, and an update removes the old entry before it adds the new. A write that
 * leaves both name and path equal skips the index. In the listing index, projects without a sort
 * order come first within their pinned group, because SQLite sorts NULL lowest.
 */
export const PROJECTS_SQL = `
CREATE TABLE IF NOT EXISTS projects (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  path TEXT NOT NULL DEFAULT '',
  source TEXT NOT NULL DEFAULT 'local' CHECK (source IN ('local','ssh')),
  host TEXT,
  vantle_id TEXT,
  provider_id TEXT NOT NULL DEFAULT '',
  workflow_id TEXT NOT NULL DEFAULT 'default',
  thread_limit INTEGER NOT NULL DEFAULT 70,
  hidden INTEGER NOT NULL DEFAULT 0,
  pinned INTEGER NOT NULL DEFAULT 0,
  sort_order INTEGER,
  icon TEXT,
  color TEXT,
  icon_type TEXT,
  custom_svg TEXT,
  change_tracking_mode TEXT NOT NULL DEFAULT 'manual' CHECK (change_tracking_mode IN ('git','manual')),
  has_deployments INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_projects_path ON projects (path);
CREATE INDEX IF NOT EXISTS idx_projects_listing ON projects (pinned DESC, sort_order, updated_at DESC);
CREATE VIRTUAL TABLE IF NOT EXISTS project_fts USING fts5 (name, path, content='projects', content_rowid='rowid');
CREATE TRIGGER IF NOT EXISTS projects_fts_insert AFTER INSERT ON projects BEGIN
  INSERT INTO project_fts (rowid, name, path) VALUES (new.rowid, new.name, new.path);
END;
CREATE TRIGGER IF NOT EXISTS projects_fts_delete AFTER DELETE ON projects BEGIN
  INSERT INTO project_fts (project_fts, rowid, name, path) VALUES ('delete', old.rowid, old.name, old.path);
END;
CREATE TRIGGER IF NOT EXISTS projects_fts_update AFTER UPDATE OF name, path ON projects WHEN old.name IS NOT new.name OR old.path IS NOT new.path BEGIN
  INSERT INTO project_fts (project_fts, rowid, name, path) VALUES ('delete', old.rowid, old.name, old.path);
  INSERT INTO project_fts (rowid, name, path) VALUES (new.rowid, new.name, new.path);
END;
CREATE TABLE IF NOT EXISTS scope_boards (project_id TEXT PRIMARY KEY NOT NULL, data TEXT NOT NULL, updated_at INTEGER NOT NULL);
`;
