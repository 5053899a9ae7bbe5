/**
 * Holds at most one archive time for each pair of kind and entity id, so a project and a thread
 * may use the same id without a clash.
 */
export const ARCHIVES_SQL = `
CREATE TABLE IF NOT EXISTS archives (
  kind TEXT NOT NULL CHECK (kind IN ('project','thread','assistant')),
  entity_id TEXT NOT NULL,
  archived_at INTEGER NOT NULL,
  PRIMARY KEY (kind, entity_id)
);
`;
