import { mkdir } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { DEFAULT_IDE_LANGUAGE_SERVERS, packagesForCommand } from '../../lib/language-servers.ts';
import type { IdeAction } from '../../lib/types/ide.ts';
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
  core.hooks.settingsChanged.add((_config, { ideLanguageServers }) => {
    if (ideLanguageServers) service.configure(ideLanguageServers);
  });
  core.onQuit('services', 'language servers', () => service.stop());
  serve(core, service);
  return service;
}

function serve({ ipc, storage, projectFilesService }: Core, service: IdeService): void {
  const editors = new Editors((owner) =>
    service.request('', { owner, action: 'close', path: '', caseSensitive: false }),
  );
  ipc.handle('projectFiles:ide', async ({ sender }, project, value, scopeBucketId, threadId) => {
    service.attachRenderer(sender);
    const request = validateIdeRequest(value);
    const root = ROOTLESS_ACTIONS.has(request.action)
      ? ''
      : await projectFilesService.ideRoot(
          validateEntityId(project, 'Project ID'),
          scopeBucketId == null ? undefined : validateEntityId(scopeBucketId, 'Scope bucket ID'),
          threadId == null ? undefined : validateEntityId(threadId, 'Thread ID'),
        );
    editors.note(sender, request.owner, request.action);
    return service.request(root, request, (await storage.getConfig()).ideLanguageServers);
  });
}

/** A page that is closed or loads anew cannot say that its editors are gone. */
class Editors {
  readonly #close: (owner: string) => Promise<unknown>;
  readonly #open = new Map<PageContents, Set<string>>();

  constructor(close: (owner: string) => Promise<unknown>) {
    this.#close = close;
  }

  note(page: PageContents, owner: string, action: IdeAction): void {
    if (action === 'close') this.#open.get(page)?.delete(owner);
    if (action !== 'sync') return;
    const owners = this.#open.get(page) ?? this.#follow(page);
    owners.add(owner);
  }

  #follow(page: PageContents): Set<string> {
    const owners = new Set<string>();
    this.#open.set(page, owners);
    const stopListening = page.onDocumentEnded(() => {
      stopListening();
      this.#open.delete(page);
      for (const owner of owners) this.#close(owner).catch(() => undefined);
    });
    return owners;
  }
}

/** Servers are scripts for a recent Node.js, which the app itself brings. */
async function environment(): Promise<NodeJS.ProcessEnv> {
  const env = await buildProcessEnvironmentAsync();
  return { ...env, PATH: [dirname(process.execPath), env['PATH']].filter(Boolean).join(delimiter) };
}
