/*
 * Asks Codex's app server page by page for the account's models and maps each to the catalog's
 * form, with the context windows read beforehand.
 */
import type { CatalogModel } from '../../../lib/types/provider-catalog.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { mapCodexModel } from './codex-models.ts';
import type { CodexDriver } from './codex-driver.ts';

const MAX_PAGES = 10;

/** What the signed-in account may use. */
export class CodexDriverCapabilities {
  readonly #driver: CodexDriver;

  constructor(driver: CodexDriver) {
    this.#driver = driver;
  }

  async discoverModels(projectPath: string): Promise<CatalogModel[]> {
    const { runtime, catalog } = this.#driver.units;
    const windows = await catalog.codexWindowCatalog(projectPath);
    return runtime.withAppServerHost(projectPath, 'Codex model discovery completed', async (host) => {
      const models: CatalogModel[] = [];
      let cursor: string | undefined;
      // Ends at the first answer without a cursor. The cap keeps a server that hands out cursors
      // forever from holding the loop; pages past the tenth are not read.
      for (let page = 0; page < MAX_PAGES; page += 1) {
        const answer = await runtime.appServerRequest(host, 'model/list', cursor === undefined ? {} : { cursor });
        // An entry that `mapCodexModel` gives nothing for is dropped, and the rest of the page
        // stays.
        models.push(...(listOf(answer, 'data') ?? []).flatMap((model) => mapCodexModel(model, windows) ?? []));
        cursor = textOf(answer, 'nextCursor');
        if (cursor === undefined) break;
      }
      return models;
    });
  }
}
