import type { Log } from '../base/logger.ts';
import { Database } from './database.ts';

const SILENT: Log = { dev: () => {}, info: () => {}, error: () => {} };

/** A database in memory with the full schema, for a unit test: `using database = await testDatabase()`. */
export async function testDatabase(): Promise<Database & Disposable> {
  const database = new Database(':memory:', { logger: SILENT });
  await database.init();
  return Object.assign(database, { [Symbol.dispose]: () => void database.close() });
}
