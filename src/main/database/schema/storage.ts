/**
 * Defines general key and value tables, custom icons, cleanup exclusions and history entries with
 * a full-text index. The index reads its text from the history table by rowid, so a new indexed
 * column would have to be added to all three triggers; the 'delete' command must get the old
 * content, or stale words remain. In the exclusions, the thread id is NOT NULL because it belongs
 * to the key, where SQLite would otherwise treat NULLs as distinct and accept the same exclusion
 * twice. The id at the end of the history index gives entries with an equal sequence a stable
 * order.
 */
export const STORAGE_SQL = `
CREATE TABLE IF NOT EXISTS db_meta (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS custom_icons (id TEXT PRIMARY KEY NOT NULL, svg TEXT NOT NULL, created_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS maintenance_meta (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS tdl_cleanup_exclusions (
  project_id TEXT NOT NULL,
  scope_bucket_id TEXT NOT NULL,
  thread_id TEXT NOT NULL DEFAULT '',
  path TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, scope_bucket_id, thread_id, path)
);
CREATE TABLE IF NOT EXISTS history_entries (
  id TEXT PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  metadata TEXT,
  "sequence" INTEGER NOT NULL,
  timestamp INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_history_entries_thread ON history_entries (thread_id, "sequence", id);
CREATE VIRTUAL TABLE IF NOT EXISTS history_fts USING fts5 (content, content='history_entries', content_rowid='rowid');
CREATE TRIGGER IF NOT EXISTS history_entries_fts_insert AFTER INSERT ON history_entries BEGIN
  INSERT INTO history_fts (rowid, content) VALUES (new.rowid, new.content);
END;
CREATE TRIGGER IF NOT EXISTS history_entries_fts_delete AFTER DELETE ON history_entries BEGIN
  INSERT INTO history_fts (history_fts, rowid, content) VALUES ('delete', old.rowid, old.content);
END;
CREATE TRIGGER IF NOT EXISTS history_entries_fts_update AFTER UPDATE OF content ON history_entries WHEN old.content IS NOT new.content BEGIN
  INSERT INTO history_fts (history_fts, rowid, content) VALUES ('delete', old.rowid, old.content);
  INSERT INTO history_fts (rowid, content) VALUES (new.rowid, new.content);
END;
`;
