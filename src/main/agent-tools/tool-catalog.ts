/*
 * Collects the tools that each harness offers to its model, together with the application's own
 * tools, and caches the result briefly. `listTools` validates the selection, tries the cache and
 * otherwise calls `#discover`, which asks the drivers in parallel. A harness that cannot answer is
 * listed with a reason instead of failing the whole catalog. Cached catalogs are handed out as
 * copies.
 */
import type { ApplicationTool } from '../../lib/planning/application-tools.ts';
import type {
  ToolCatalog,
  ToolCatalogContext,
  ToolCatalogEntry,
  ToolCatalogHarness,
} from '../../lib/types/tools/capability.ts';
import type { AgentDriver } from '../../lib/types/driver.ts';
import { validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import { resolveProjectPath } from '../chat/chat-engine/changes/turn-paths.ts';

const TOOL_CATALOG_TTL_MS = 30_000;
const UNSUPPORTED = 'This harness does not expose model-visible tool schemas.';
const NO_PROJECT_NOTICE = 'Open a configured thread to inspect the live harness and model tool catalog.';

interface Inspection {
  harness: ToolCatalogHarness;
  tools: ToolCatalogEntry[];
}

/** What the tool inspector shows. A repeat visit starts no harness. */
export class ToolCatalogs {
  readonly #engine: ChatEngine;
  readonly #appTools: () => readonly ApplicationTool[];
  /**
   * Keyed by the validated selection. `models` holds the provider snapshot current when the entry
   * was stored and is compared by identity.
   */
  readonly #cache = new Map<string, { catalog: ToolCatalog; at: number; models: unknown }>();

  constructor(engine: ChatEngine, appTools: () => readonly ApplicationTool[]) {
    this.#engine = engine;
    this.#appTools = appTools;
  }

  /**
   * An empty or missing id means that nothing is selected, and it is left out before the rest is
   * validated. `force` skips the cache and is also passed on when a default model is resolved.
   */
  async listTools(
    projectId: unknown,
    harnessId: unknown,
    providerId: unknown,
    modelId: unknown,
    force: boolean,
  ): Promise<ToolCatalog> {
    const context: ToolCatalogContext = withoutAbsent({
      projectId: projectId ? validateEntityId(projectId, 'Project ID') : undefined,
      harnessId: harnessId ? validateEntityId(harnessId, 'Harness ID') : undefined,
      providerId: providerId ? validateBoundedString(providerId, 'Provider ID', 1, 128) : undefined,
      modelId: modelId ? validateBoundedString(modelId, 'Model ID', 1, 256) : undefined,
    });
    const { state } = this.#engine;
    // The context is built in a fixed field order, so equal selections give equal keys, such as
    // `{"projectId":"p","harnessId":"h"}`.
    const key = JSON.stringify(context);
    const cached = this.#cache.get(key);
    // Every refresh of the providers puts another snapshot there.
    if (!force && cached?.models === state.sharedProviderCatalog && Date.now() - cached.at < TOOL_CATALOG_TTL_MS)
      return structuredClone(cached.catalog);
    const catalog = await this.#discover(context, force);
    this.#cache.set(key, { catalog, at: Date.now(), models: state.sharedProviderCatalog });
    // The cache keeps the original. Returning it directly would let a caller's edits show up in
    // later visits.
    return structuredClone(catalog);
  }

  async #discover(context: ToolCatalogContext, force: boolean): Promise<ToolCatalog> {
    const engine = this.#engine;
    const { projectId } = context;
    const appTools = this.#appTools();
    // Ids for which no driver comes back are dropped here and do not appear in the catalog at all.
    const drivers = (await Promise.all(engine.harnessIds().map((id) => engine.sharedDriver(id)))).filter(
      (driver) => driver !== undefined,
    );
    const project = projectId && { id: projectId, path: await resolveProjectPath(engine, projectId) };
    const inspect = async (driver: AgentDriver): Promise<Inspection> => {
      const { id, name } = driver;
      // The count covers the application tools even when the harness lists none itself, because
      // those are added for each driver below.
      const without = (status: 'unavailable' | 'unsupported', detail: string): Inspection => ({
        harness: { id, name, status, detail, toolCount: appTools.length },
        tools: [],
      });
      // Lack of support is checked before the project, so such a harness is reported as
      // `unsupported` with or without an open project.
      if (!driver.listTools) return without('unsupported', UNSUPPORTED);
      if (!project) return without('unavailable', 'Open a configured thread to inspect this harness.');
      // Catching inside `inspect` matters: one rejection would otherwise make `Promise.all` reject
      // and lose the answers of the other harnesses.
      try {
        const isOwn = id === context.harnessId;
        // The selected provider and model apply to the selected harness, and only as a pair. With
        // one of them missing, or for another harness, the driver's default is resolved for this
        // project.
        const { providerId, modelId } =
          isOwn && context.providerId && context.modelId
            ? context
            : await engine.units.turns.resolveDriverDefaultModel(id, project.path, project.id, force);
        if (!providerId || !modelId)
          return without('unavailable', 'No provider and model are available for discovery.');
        const listed = await driver.listTools(project.path, providerId, modelId);
        const sentWhen = isOwn ? 'Current project, provider, and model' : `${name} default provider and model`;
        // With 12 application tools and 30 from the harness, `toolCount` is 42, though `tools`
        // here holds just the 30.
        return {
          harness: { id, name, status: 'available', providerId, modelId, toolCount: appTools.length + listed.length },
          tools: listed.map((tool) => ({
            name: tool.name,
            description: tool.description ?? '',
            inputSchema: tool.inputSchema ?? {},
            source: 'harness',
            sentWhen,
            harnessId: id,
          })),
        };
      } catch (error) {
        return without('unavailable', error instanceof Error ? error.message : `${name} tool discovery failed.`);
      }
    };
    const inspections = await Promise.all(drivers.map(inspect));
    // Application tools are repeated for each driver, including those that could not be inspected:
    // 3 drivers and 12 tools make 36 rows.
    const appRows = drivers.flatMap(({ id: harnessId }) =>
      appTools.map((tool): ToolCatalogEntry => ({ ...tool, source: 'application', harnessId })),
    );
    return {
      context,
      tools: [...appRows, ...inspections.flatMap(({ tools }) => tools)],
      harnesses: inspections.map(({ harness }) => harness),
      notices: project ? [] : [NO_PROJECT_NOTICE],
    };
  }
}
