/** The thread table under a given name, which a rebuild needs. */
export const threadsTableSql = (name: string) => `CREATE TABLE IF NOT EXISTS ${name} (
  id TEXT PRIMARY KEY NOT NULL,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  provider_id TEXT NOT NULL DEFAULT '',
  title TEXT NOT NULL DEFAULT 'New Thread',
  title_source TEXT NOT NULL DEFAULT 'default' CHECK (title_source IN ('default','auto','manual')),
  status TEXT NOT NULL DEFAULT 'created' CHECK (status IN ('created','planning','awaiting_approval','spec','executing','working-paused','interrupted','completed','failed')),
  pinned INTEGER NOT NULL DEFAULT 0,
  pinned_at INTEGER,
  bookmarked INTEGER NOT NULL DEFAULT 0,
  sort_order INTEGER,
  scope_sort_order INTEGER,
  archived INTEGER NOT NULL DEFAULT 0,
  read INTEGER NOT NULL DEFAULT 1,
  branch TEXT,
  feature_slug TEXT,
  authored_work_kind TEXT CHECK (authored_work_kind IN ('design','video')),
  authored_work_kinds TEXT,
  scope_bucket_id TEXT DEFAULT 'default',
  bound_scope_project_id TEXT,
  bound_scope_scope_id TEXT,
  bound_scope_home_project_id TEXT,
  run_base TEXT,
  dispatch_origin TEXT,
  park_reason TEXT,
  settings TEXT,
  context_usage TEXT,
  session_id TEXT,
  session_harness_id TEXT,
  session_account_id TEXT,
  turn_model TEXT,
  lost_turns INTEGER,
  free_waits INTEGER,
  waits_for TEXT,
  dismissed_spec_id TEXT,
  dismissed_spec_version INTEGER,
  audit_state TEXT CHECK (audit_state IN ('offered','running','report_ready','reworking')),
  loop_iteration INTEGER,
  active_audit_id TEXT,
  active_audit_version INTEGER,
  assignment_id TEXT,
  assignment_role TEXT CHECK (assignment_role IN ('coordinator','worker')),
  assignment_task_id TEXT,
  coordinator_thread_id TEXT,
  achievement_role TEXT CHECK (achievement_role IN ('coordinator','auditor')),
  achievement_goal TEXT,
  auditor_thread_id TEXT,
  user_input_locked INTEGER NOT NULL DEFAULT 0,
  engineering INTEGER NOT NULL DEFAULT 0,
  independent_audit INTEGER NOT NULL DEFAULT 0,
  independent_audit_initialized INTEGER NOT NULL DEFAULT 0,
  assistant_id TEXT,
  assistant_icon_type TEXT,
  assistant_icon TEXT,
  schedule_override TEXT,
  scheduled INTEGER,
  last_run_at INTEGER,
  last_dispatched_at INTEGER,
  last_success_at INTEGER,
  assistant_getting_started INTEGER NOT NULL DEFAULT 0,
  assistant_task_id TEXT,
  group_participants TEXT,
  group_title TEXT,
  last_error TEXT,
  last_error_at INTEGER,
  last_outcome TEXT CHECK (last_outcome IN ('completed','failed','parked')),
  drafting INTEGER NOT NULL DEFAULT 0,
  draft_json TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  last_activity INTEGER NOT NULL,
  status_at INTEGER,
  undone_files TEXT,
  working_directory TEXT NOT NULL DEFAULT ''
);`;

/**
 * A thread's newer activity moves its coordinator up and clears the coordinator's manual order:
 * activity 500 raises 300 to 500, but leaves 700 alone. Message search goes through a view that
 * prefers indexed_text over search_text. The triggers must use that same coalesce, since the
 * index's 'delete' command needs the exact text that was indexed. The search metadata shares the
 * message's rowid and has its own update trigger, so a changed role or session does not touch the
 * index. SQLite runs delete triggers for cascaded rows too, so deleting a thread also clears its
 * messages' index entries, metadata and attachment grants.
 */
export const THREADS_SQL = `
${threadsTableSql('threads')}
CREATE INDEX IF NOT EXISTS idx_threads_project_scope ON threads (project_id, scope_bucket_id);
CREATE INDEX IF NOT EXISTS idx_threads_assistant_task ON threads (assistant_task_id);
CREATE INDEX IF NOT EXISTS idx_threads_coordinator ON threads (coordinator_thread_id);
CREATE INDEX IF NOT EXISTS idx_threads_status ON threads (status);
CREATE INDEX IF NOT EXISTS idx_threads_activity ON threads (last_activity DESC, id);
CREATE TRIGGER IF NOT EXISTS threads_coordinator_activity AFTER UPDATE OF last_activity ON threads WHEN new.coordinator_thread_id IS NOT NULL BEGIN
  UPDATE threads SET last_activity = new.last_activity, sort_order = NULL WHERE id = new.coordinator_thread_id AND last_activity < new.last_activity;
END;
CREATE TRIGGER IF NOT EXISTS threads_coordinator_activity_insert AFTER INSERT ON threads WHEN new.coordinator_thread_id IS NOT NULL BEGIN
  UPDATE threads SET last_activity = new.last_activity, sort_order = NULL WHERE id = new.coordinator_thread_id AND last_activity < new.last_activity;
END;
CREATE TRIGGER IF NOT EXISTS threads_forget_words AFTER DELETE ON threads BEGIN
  INSERT OR REPLACE INTO maintenance_meta (key, value) VALUES ('deleted_words', 'indexed');
END;
CREATE TABLE IF NOT EXISTS agent_messages (
  id TEXT PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  session_id TEXT,
  role TEXT NOT NULL CHECK (role IN ('user','assistant')),
  origin TEXT NOT NULL DEFAULT 'provider' CHECK (origin IN ('user','assistant','harness','orchestrator','subagent','compaction','provider')),
  visibility TEXT NOT NULL DEFAULT 'conversation' CHECK (visibility IN ('conversation','working_trace','subagent_trace','hidden')),
  parts TEXT NOT NULL DEFAULT '[]',
  search_text TEXT NOT NULL DEFAULT '',
  indexed_text TEXT,
  content_hash TEXT,
  transport_parts TEXT,
  transport_origin TEXT CHECK (transport_origin IN ('user','assistant','harness','orchestrator','subagent','compaction','provider')),
  model_id TEXT,
  provider_id TEXT,
  harness_id TEXT,
  account_id TEXT,
  account_label TEXT,
  vantle_id TEXT,
  vantle_label TEXT,
  vantle_appearance_json TEXT,
  thinking_level TEXT,
  references_json TEXT,
  project_references_json TEXT,
  author TEXT,
  created_at INTEGER NOT NULL,
  completed_at INTEGER,
  cost REAL,
  tokens_json TEXT,
  normalized_usage_json TEXT,
  tokens_total INTEGER,
  rate_limits_json TEXT,
  usage_credits_json TEXT,
  context_window INTEGER,
  context_used INTEGER,
  context_estimated INTEGER,
  generation_ms INTEGER,
  error TEXT,
  structured_output TEXT,
  unread TEXT CHECK (unread IN ('step','turn','stopped'))
);
CREATE INDEX IF NOT EXISTS idx_agent_messages_thread_timeline ON agent_messages (thread_id, session_id, created_at, id);
CREATE INDEX IF NOT EXISTS idx_agent_messages_analytics ON agent_messages (created_at, role, harness_id);
CREATE INDEX IF NOT EXISTS idx_agent_messages_unread ON agent_messages (thread_id) WHERE unread IS NOT NULL;
CREATE TABLE IF NOT EXISTS attachment_grants (
  message_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  canonical_path TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (message_id, canonical_path)
);
CREATE INDEX IF NOT EXISTS idx_attachment_grants_thread ON attachment_grants (thread_id);
CREATE TABLE IF NOT EXISTS agent_message_search_meta (
  rowid INTEGER PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL,
  role TEXT NOT NULL,
  visibility TEXT NOT NULL,
  session_id TEXT,
  created_at INTEGER NOT NULL
);
CREATE VIEW IF NOT EXISTS indexed_messages AS SELECT rowid, coalesce(indexed_text, search_text) AS search_text FROM agent_messages;
CREATE VIRTUAL TABLE IF NOT EXISTS agent_messages_fts USING fts5 (search_text, content='indexed_messages', content_rowid='rowid', prefix='1 2');
CREATE TRIGGER IF NOT EXISTS agent_messages_search_insert AFTER INSERT ON agent_messages BEGIN
  INSERT INTO agent_messages_fts (rowid, search_text) VALUES (new.rowid, coalesce(new.indexed_text, new.search_text));
  INSERT OR REPLACE INTO agent_message_search_meta (rowid, thread_id, role, visibility, session_id, created_at)
    VALUES (new.rowid, new.thread_id, new.role, new.visibility, new.session_id, new.created_at);
END;
CREATE TRIGGER IF NOT EXISTS agent_messages_search_delete AFTER DELETE ON agent_messages BEGIN
  INSERT INTO agent_messages_fts (agent_messages_fts, rowid, search_text) VALUES ('delete', old.rowid, coalesce(old.indexed_text, old.search_text));
  DELETE FROM agent_message_search_meta WHERE rowid = old.rowid;
  DELETE FROM attachment_grants WHERE message_id = old.id;
END;
CREATE TRIGGER IF NOT EXISTS agent_messages_search_update AFTER UPDATE OF search_text, indexed_text ON agent_messages
WHEN coalesce(old.indexed_text, old.search_text) IS NOT coalesce(new.indexed_text, new.search_text) BEGIN
  INSERT INTO agent_messages_fts (agent_messages_fts, rowid, search_text) VALUES ('delete', old.rowid, coalesce(old.indexed_text, old.search_text));
  INSERT INTO agent_messages_fts (rowid, search_text) VALUES (new.rowid, coalesce(new.indexed_text, new.search_text));
END;
CREATE TRIGGER IF NOT EXISTS agent_messages_meta_update AFTER UPDATE OF thread_id, role, visibility, session_id, created_at ON agent_messages BEGIN
  UPDATE agent_message_search_meta SET thread_id = new.thread_id, role = new.role, visibility = new.visibility, session_id = new.session_id, created_at = new.created_at
    WHERE rowid = new.rowid;
END;
CREATE TABLE IF NOT EXISTS provider_sync_cursors (
  thread_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  message_count INTEGER NOT NULL DEFAULT 0,
  last_message_id TEXT NOT NULL DEFAULT '',
  synced_at INTEGER NOT NULL,
  PRIMARY KEY (thread_id, session_id)
);
CREATE TABLE IF NOT EXISTS thread_notes (
  thread_id TEXT PRIMARY KEY NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  body TEXT NOT NULL DEFAULT '',
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS browser_tab_notes (tab_id TEXT PRIMARY KEY NOT NULL, body TEXT NOT NULL DEFAULT '', created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS sticky_notes (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  icon_type TEXT,
  custom_svg TEXT,
  image_path TEXT,
  color TEXT NOT NULL,
  body TEXT NOT NULL DEFAULT '',
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_sticky_notes_updated ON sticky_notes (updated_at DESC);
CREATE INDEX IF NOT EXISTS idx_sticky_notes_sort ON sticky_notes (sort_order);
CREATE TABLE IF NOT EXISTS plans (thread_id TEXT PRIMARY KEY NOT NULL, content TEXT NOT NULL, approved INTEGER NOT NULL DEFAULT 0, created_at INTEGER NOT NULL, approved_at INTEGER);
CREATE TABLE IF NOT EXISTS checklists (thread_id TEXT PRIMARY KEY NOT NULL, data TEXT NOT NULL, created_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS thread_transfer_locks (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('adopt','release')),
  holder_pid INTEGER NOT NULL,
  token TEXT NOT NULL,
  acquired_at INTEGER NOT NULL,
  expires_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, thread_id, role)
);
`;
