import type { Log } from '../base/logger.ts';
import { Database } from './database.ts';

const SILENT: Log = { dev: () => {}, info: () => {}, error: () => {} };

/** A database with the full schema, in memory if no file is named, for a unit test: `using database = await testDatabase()`. */
export async function testDatabase(path = ':memory:'): Promise<Database & Disposable> {
  const database = new Database(path, { logger: SILENT });
  await database.init();
  return Object.assign(database, { [Symbol.dispose]: () => void database.close() });
}
