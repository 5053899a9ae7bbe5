/**
 * Defines assistants, the revisions of their knowledge, and the link from a dispatched child
 * thread to the thread that started it. The current knowledge sits in the assistant's row, and
 * each revision carries a full text, so reading one needs no other revision. A sequence number may
 * occur once per assistant, so a writer has to pick an unused one. Dispatches are keyed by the
 * child, which gives each child a single initiator, while the index serves the search from the
 * initiator's side. Foreign keys remove revisions with their assistant and dispatches with the
 * child thread, but deleting the initiator does not cascade.
 */
export const ASSISTANTS_SQL = `
CREATE TABLE IF NOT EXISTS assistants (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  scheduled INTEGER DEFAULT 1,
  schedule_name TEXT,
  color TEXT,
  icon TEXT,
  icon_type TEXT,
  custom_svg TEXT,
  schedule TEXT,
  schedule_updated_at INTEGER,
  knowledge TEXT NOT NULL DEFAULT '',
  knowledge_updated_at INTEGER,
  connections TEXT NOT NULL DEFAULT '[]',
  delivery TEXT,
  priority TEXT,
  agents TEXT,
  execution TEXT,
  paused INTEGER NOT NULL DEFAULT 0,
  pinned INTEGER NOT NULL DEFAULT 0,
  pinned_at INTEGER,
  sort_order INTEGER,
  builtin INTEGER NOT NULL DEFAULT 0,
  deleted_runs INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_assistants_listing ON assistants (created_at);
CREATE TABLE IF NOT EXISTS assistant_knowledge_revisions (
  id TEXT PRIMARY KEY NOT NULL,
  assistant_id TEXT NOT NULL REFERENCES assistants(id) ON DELETE CASCADE,
  "sequence" INTEGER NOT NULL,
  cause TEXT NOT NULL CHECK (cause IN ('setup','edit','restore')),
  label TEXT,
  knowledge TEXT NOT NULL,
  characters INTEGER NOT NULL,
  lines INTEGER NOT NULL,
  excerpt TEXT NOT NULL DEFAULT '',
  created_at INTEGER NOT NULL,
  UNIQUE (assistant_id, "sequence")
);
CREATE TABLE IF NOT EXISTS orchestration_dispatches (
  child_project_id TEXT NOT NULL,
  child_thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  initiator_project_id TEXT NOT NULL,
  initiator_thread_id TEXT NOT NULL,
  title TEXT NOT NULL,
  vantle_id TEXT NOT NULL,
  vantle_name TEXT NOT NULL,
  harness_id TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  model_id TEXT NOT NULL,
  thinking_level TEXT,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (child_project_id, child_thread_id)
);
CREATE INDEX IF NOT EXISTS idx_orchestration_dispatches_initiator ON orchestration_dispatches (initiator_project_id, initiator_thread_id);
`;
