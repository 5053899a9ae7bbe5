/*
 * Maps projects between their table rows and the Project objects the program uses. COLUMNS drives
 * the SELECT, the INSERT and the order of the bound values, so a new column has to be added there,
 * in ProjectRow and in both mapping functions. Some reads exist twice, directly and through the
 * worker, and share their SQL. Listing and searching leave archived projects out, while lookups by
 * id or path still find them.
 */
import type { Row, SqlValue } from '../../../lib/types/database.ts';
import type { ChangeTrackingMode, Project, ProjectSource } from '../../../lib/types/project.ts';
import type { Database } from '../database.ts';
import { readRows } from '../read-rows.ts';
import { unarchivedEntitySql } from './history-repo.ts';
import { containedText, containsSql } from './thread-repo-search.ts';

export type ProjectDatabase = Pick<Database, 'run' | 'get' | 'all' | 'queryViaWorker'>;

/**
 * Flags are stored as 0 or 1 and absent values as NULL; rowToProject and projectToRow translate
 * both.
 */
interface ProjectRow extends Row {
  id: string;
  name: string;
  path: string;
  source: ProjectSource;
  host: string | null;
  vantle_id: string | null;
  provider_id: string;
  workflow_id: string;
  thread_limit: number;
  hidden: number;
  pinned: number;
  sort_order: number | null;
  icon: string | null;
  color: string | null;
  icon_type: string | null;
  custom_svg: string | null;
  change_tracking_mode: ChangeTrackingMode;
  has_deployments: number;
  created_at: number;
  updated_at: number;
}

/**
 * The id must stay first: the upsert cuts off the first column to get those it updates. The
 * remaining order is free, since names, placeholders and values are all derived from this list.
 */
const COLUMNS = [
  'id',
  'name',
  'path',
  'source',
  'host',
  'vantle_id',
  'provider_id',
  'workflow_id',
  'thread_limit',
  'hidden',
  'pinned',
  'sort_order',
  'icon',
  'color',
  'icon_type',
  'custom_svg',
  'change_tracking_mode',
  'has_deployments',
  'created_at',
  'updated_at',
] as const;

/**
 * The queries use the table without an alias, so its own name serves as one. It refers to the
 * outer row, so it fits just in a query on projects.
 */
const NOT_ARCHIVED = unarchivedEntitySql('project', 'projects');
const SELECT_SQL = `SELECT ${COLUMNS.join(', ')} FROM projects`;
/**
 * Filters neither archived nor hidden projects: whoever knows the id gets the project.
 */
const GET_SQL = `${SELECT_SQL} WHERE id = ?`;

/** Projects nobody has placed yet come first, the latest change first, then the placed ones in their order. */
export const LIST_SQL = `${SELECT_SQL} WHERE ${NOT_ARCHIVED} ORDER BY sort_order ASC, updated_at DESC`;

// An insert-or-replace would delete the old row first, and its threads with it.
const UPSERT_SQL = `INSERT INTO projects (${COLUMNS.join(', ')}) VALUES (${COLUMNS.map(() => '?').join(', ')})
  ON CONFLICT(id) DO UPDATE SET ${COLUMNS.slice(1)
    .map((column) => `${column} = excluded.${column}`)
    .join(', ')}`;

export class ProjectRepo {
  readonly #database: ProjectDatabase;

  constructor(database: ProjectDatabase) {
    this.#database = database;
  }

  get(id: string): Project | undefined {
    return this.#first(GET_SQL, id);
  }

  /** Fails when the read does, so that an unreadable project is never taken for a missing one. */
  async getViaWorker(id: string): Promise<Project | undefined> {
    const [row] = await this.#read<ProjectRow>(GET_SQL, [id], 1);
    return row && rowToProject(row);
  }

  /**
   * Hidden projects are included, with hidden set. A project without a place has NULL as its
   * sort_order, which SQLite puts before any number in ascending order.
   */
  list(): Project[] {
    return this.#database.all<ProjectRow>(LIST_SQL).map(rowToProject);
  }

  async listViaWorker(): Promise<Project[]> {
    return (await this.#read<ProjectRow>(LIST_SQL)).map(rowToProject);
  }

  /** Archived and hidden projects included: what is missing here has no row at all. */
  async listIdsViaWorker(): Promise<string[]> {
    return (await this.#read<{ id: string }>('SELECT id FROM projects')).map((row) => row.id);
  }

  /** Those with a folder on this machine, archived ones too. */
  listLocal(): Project[] {
    return this.#database.all<ProjectRow>(`${SELECT_SQL} WHERE source = 'local' AND path <> ''`).map(rowToProject);
  }

  /** An archived project still owns its folder. With a host that lies on another machine. */
  findByPath(path: string, host?: string): Project | undefined {
    // Where several projects share a folder, the one created first wins. Without a host, a row
    // matches if it is local or has no host; with one, it must be an ssh project on exactly that
    // host.
    return host === undefined
      ? this.#first(
          `${SELECT_SQL} WHERE path = ? AND (source = 'local' OR host IS NULL) ORDER BY created_at LIMIT 1`,
          path,
        )
      : this.#first(
          `${SELECT_SQL} WHERE source = 'ssh' AND host = ? AND path = ? ORDER BY created_at LIMIT 1`,
          host,
          path,
        );
  }

  upsert(project: Project): void {
    const row = projectToRow(project);
    // Replaces the whole row except its id, created_at included, so the caller must pass the
    // complete project. Leaving out icon clears it, and leaving out sortOrder sends the project
    // back among those not yet placed.
    this.#database.run(UPSERT_SQL, ...COLUMNS.map((column): SqlValue => row[column]));
  }

  setSortOrder(id: string, order: number): void {
    // Leaves updated_at alone, so moving a project does not count as a change to it.
    this.#database.run('UPDATE projects SET sort_order = ? WHERE id = ?', order, id);
  }

  delete(id: string): void {
    // An archive entry names its project just by kind and id. One left behind would hide a project
    // stored later under the same id.
    this.#database.run("DELETE FROM archives WHERE kind = 'project' AND entity_id = ?", id);
    this.#database.run('DELETE FROM projects WHERE id = ?', id);
  }

  /** Every word must stand in the name or the path; projects that begin with the whole query come first. */
  search(query: string, limit: number): Project[] {
    // A blank query gives no words and so no word conditions; the hidden and archive filters still
    // apply.
    const words = query.trim().split(/\s+/).filter(Boolean);
    // The line break between name and path keeps a word from matching across the two: words are
    // split at whitespace and can't contain one. With name app and path /src, the word app/src
    // finds nothing.
    const matches = words.map(() => containsSql('(name || char(10) || path)'));
    // The values are bound in the order of the placeholders: one for each word, the whole query
    // for the sorting, then the limit. Two words make four values. A limit of 2.9 becomes 2 and a
    // negative one 0, because SQLite takes a negative LIMIT as no limit at all.
    return this.#database
      .all<ProjectRow>(
        `${SELECT_SQL} WHERE ${['hidden = 0', NOT_ARCHIVED, ...matches].join(' AND ')}
       ORDER BY ${containsSql('name')} DESC, updated_at DESC LIMIT ?`,
        ...words.map(containedText),
        containedText(query.trim()).slice(1),
        Math.max(0, Math.trunc(limit)),
      )
      .map(rowToProject);
  }

  #first(sql: string, ...params: SqlValue[]): Project | undefined {
    const row = this.#database.get<ProjectRow>(sql, ...params);
    return row && rowToProject(row);
  }

  async #read<T extends object>(sql: string, params: SqlValue[] = [], maxRows = 0): Promise<T[]> {
    return readRows(this.#database.queryViaWorker<T>(sql, params, maxRows), 'Projects');
  }
}

export function rowToProject(row: ProjectRow): Project {
  // Absent values leave their key out altogether, since spreading false adds nothing, and flags
  // appear just when they are set. The checks compare with null, so a sortOrder of 0 survives.
  return {
    id: row.id,
    name: row.name,
    path: row.path,
    source: row.source,
    ...(row.host !== null && { host: row.host }),
    ...(row.vantle_id !== null && { vantleId: row.vantle_id }),
    providerId: row.provider_id,
    workflowId: row.workflow_id,
    threadLimit: row.thread_limit,
    ...(row.hidden === 1 && { hidden: true as const }),
    ...(row.pinned === 1 && { pinned: true as const }),
    ...(row.sort_order !== null && { sortOrder: row.sort_order }),
    ...(row.icon !== null && { icon: row.icon }),
    ...(row.color !== null && { color: row.color }),
    ...(row.icon_type !== null && { iconType: row.icon_type }),
    ...(row.custom_svg !== null && { customSvg: row.custom_svg }),
    changeTrackingMode: row.change_tracking_mode,
    ...(row.has_deployments === 1 && { hasDeployments: true as const }),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

function projectToRow(project: Project): ProjectRow {
  // The reverse of rowToProject. An absent value becomes NULL through ??, which keeps a sortOrder
  // of 0, and a flag that is absent or false becomes 0.
  return {
    id: project.id,
    name: project.name,
    path: project.path,
    source: project.source,
    host: project.host ?? null,
    vantle_id: project.vantleId ?? null,
    provider_id: project.providerId,
    workflow_id: project.workflowId,
    thread_limit: project.threadLimit,
    hidden: project.hidden ? 1 : 0,
    pinned: project.pinned ? 1 : 0,
    sort_order: project.sortOrder ?? null,
    icon: project.icon ?? null,
    color: project.color ?? null,
    icon_type: project.iconType ?? null,
    custom_svg: project.customSvg ?? null,
    change_tracking_mode: project.changeTrackingMode,
    has_deployments: project.hasDeployments ? 1 : 0,
    created_at: project.createdAt,
    updated_at: project.updatedAt,
  };
}
