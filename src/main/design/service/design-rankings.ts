/*
 * Checks a time range that comes in as unknown values, then averages review scores per harness,
 * provider and model on the database worker.
 */
import type { DesignRanking } from '../../../lib/types/design.ts';
import type { Database } from '../../database/database.ts';
import { DESIGN_REVIEW_RUBRIC } from '../review/design-review-service.ts';

const MAX_RANKINGS = 50;

/** How well the screens of each model were judged in a span of time, the best first. */
export async function readDesignRankings(database: Database, from: unknown, to: unknown): Promise<DesignRanking[]> {
  // `!(from >= 0)` also catches NaN. Equal bounds are refused because the query includes `from`
  // but excludes `to`.
  if (typeof from !== 'number' || typeof to !== 'number' || !(from >= 0) || !Number.isFinite(to) || to <= from)
    throw new TypeError('Invalid design ranking date range');
  if (!database.hasMaintenanceWorker())
    throw new Error('Design rankings are temporarily unavailable while the database worker is offline');
  // Only reviews under the current rubric count, so scores from different rubrics are never
  // averaged together. Equal averages are ordered by sample count.
  const read = await database.queryViaWorker<DesignRanking>(
    `SELECT harness, provider, model, COUNT(*) AS samples, ROUND(AVG(score), 2) AS score FROM design_reviews
     WHERE rubric = ? AND created_at >= ? AND created_at < ?
     GROUP BY rubric, harness, provider, model ORDER BY score DESC, samples DESC LIMIT ${MAX_RANKINGS}`,
    [DESIGN_REVIEW_RUBRIC, from, to],
    MAX_RANKINGS,
    { allowPrimaryFallback: false },
  );
  if (!read.ok) throw new Error(read.error || 'Could not read design rankings');
  return read.rows;
}
