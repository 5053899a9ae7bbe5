/*
 * Starts the language service with the app and passes the requests of pages on to it. A request is
 * validated, then either goes straight to the service, when it concerns no project, or first has
 * its folder, settings and trust looked up. Those lookups take time, so the editors of each page
 * are tracked alongside: a request whose editor has gone meanwhile is dropped, and a page that
 * ends has its editors closed for it.
 */
import { mkdir } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { DEFAULT_IDE_LANGUAGE_SERVERS, packagesForCommand } from '../../lib/language-servers.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { IdeAction, IdeAnswer } from '../../lib/types/ide.ts';
import { validateEntityId } from '../../lib/validation.ts';
import type { PageContents } from '../../shell/index.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import type { Core } from '../core/core.ts';
import { validateIdeRequest } from '../ipc/validation/ide-request.ts';
import { entryUrl } from '../entry-url.ts';
import { IdeService } from './ide-service.ts';

/** They concern no project. */
const ROOTLESS_ACTIONS: ReadonlySet<IdeAction> = new Set(['inventory', 'install', 'check', 'close', 'cancel']);

export async function startLanguage(core: Core): Promise<IdeService> {
  const toolFolder = join(core.configRoot, 'language-servers');
  await mkdir(toolFolder, { recursive: true });
  const service = new IdeService({
    script: entryUrl('./language/ide-worker.ts'),
    toolFolder,
    packagesFor: packagesForCommand,
    environment,
    defaultServers: DEFAULT_IDE_LANGUAGE_SERVERS,
    onServerStarted: (pid) => core.agentProcesses.watchProcess(undefined, pid, 'language server', core.configRoot),
  });
  // A change that does not touch the language servers leaves the running ones alone.
  core.hooks.settingsChanged.add((_config, { ideLanguageServers }) => {
    if (ideLanguageServers) service.configure(ideLanguageServers);
  });
  core.onQuit('services', 'language servers', () => service.stop());
  serve(core, service);
  return service;
}

/** The way of the pages to the language servers. */
export function serve(
  { ipc, storage, projectFilesService, projectManager, projectTrust }: Served,
  service: Pick<IdeService, 'attachRenderer' | 'request'>,
): void {
  const editors = new Editors((owner) =>
    service.request('', { owner, action: 'close', path: '', caseSensitive: false }),
  );
  /** Asks whether a server may run code of the project. */
  const allow = async (projectId: string, serverId: string | undefined): Promise<IdeAnswer> => {
    const { ideLanguageServers = DEFAULT_IDE_LANGUAGE_SERVERS } = await storage.getConfig();
    const server = ideLanguageServers.find(({ id }) => id === serverId);
    const project = await projectManager.getProject(projectId);
    const program = server && { command: server.command, file: `${server.name} runs code of the project` };
    // An unknown project or server raises no question. The answer is empty in every case, so the
    // caller does not learn from it what was decided.
    if (project && program) await projectTrust.request(project, [program]);
    return {};
  };
  ipc.handle('projectFiles:ide', async ({ sender }, project, value, scopeBucketId, threadId) => {
    service.attachRenderer(sender);
    const request = validateIdeRequest(value);
    const { owner, action } = request;
    // Comes before the service is asked, so that a request of this editor still looking up its
    // folder finds it gone.
    if (action === 'close') editors.leave(sender, owner);
    // These skip the check of the project ID, so a page may send them without a project.
    if (ROOTLESS_ACTIONS.has(action))
      return service.request('', request, (await storage.getConfig()).ideLanguageServers);
    const projectId = validateEntityId(project, 'Project ID');
    if (action === 'allow') return allow(projectId, request.serverId);
    // Has to precede the awaits below: only an editor entered by now can be seen to leave during
    // them.
    const isOpen = editors.enter(sender, owner);
    const root = await projectFilesService.ideRoot(
      projectId,
      scopeBucketId == null ? undefined : validateEntityId(scopeBucketId, 'Scope bucket ID'),
      threadId == null ? undefined : validateEntityId(threadId, 'Thread ID'),
    );
    const { ideLanguageServers } = await storage.getConfig();
    const { path } = (await projectManager.getProject(projectId)) ?? {};
    // A project that no longer exists has no path and counts as not trusted.
    const runsProjectCode = path !== undefined && (await projectTrust.isGiven(path));
    // Its servers would start again, and nobody would end them.
    return isOpen() ? service.request(root, request, ideLanguageServers, runsProjectCode) : {};
  });
}

interface Served {
  ipc: Pick<Core['ipc'], 'handle'>;
  storage: { getConfig(): Promise<Pick<AppConfig, 'ideLanguageServers'>> };
  projectFilesService: Pick<Core['projectFilesService'], 'ideRoot'>;
  projectManager: Pick<Core['projectManager'], 'getProject'>;
  projectTrust: Pick<Core['projectTrust'], 'isGiven' | 'request'>;
}

/** The editors of each page. One that is closed or loads anew cannot say that they are gone. */
class Editors {
  readonly #close: (owner: string) => Promise<unknown>;
  /**
   * A page keeps its set, even an empty one, until its document ends; the set stands for the one
   * listener on that page.
   */
  readonly #open = new Map<PageContents, Set<string>>();

  constructor(close: (owner: string) => Promise<unknown>) {
    this.#close = close;
  }

  /** Answers whether the editor is still there, for when its request has found its folder. */
  enter(page: PageContents, owner: string): () => boolean {
    const owners = this.#open.get(page) ?? this.#follow(page);
    owners.add(owner);
    // Looks in this very set, not in the map. When the page has loaded anew and the same owner
    // enters again, it does so in a new set, and the old request still gets false.
    return () => owners.has(owner);
  }

  leave(page: PageContents, owner: string): void {
    this.#open.get(page)?.delete(owner);
  }

  #follow(page: PageContents): Set<string> {
    const owners = new Set<string>();
    this.#open.set(page, owners);
    const stopListening = page.onDocumentEnded(() => {
      // The listener serves one document only; the next enter of the page follows it afresh.
      stopListening();
      this.#open.delete(page);
      // A close that fails is ignored, as the page that could be told is gone.
      for (const owner of owners) this.#close(owner).catch(() => undefined);
      // Turns the checks handed out by enter to false for requests still under way.
      owners.clear();
    });
    return owners;
  }
}

/** Servers are scripts for a recent Node.js, which the app itself brings. */
async function environment(): Promise<NodeJS.ProcessEnv> {
  const env = await buildProcessEnvironmentAsync();
  // The app's own folder comes first, so its programs win over others of the same name. A missing
  // PATH is filtered out, since joining it would leave an empty entry, which some systems read as
  // the current folder.
  return { ...env, PATH: [dirname(process.execPath), env['PATH']].filter(Boolean).join(delimiter) };
}
