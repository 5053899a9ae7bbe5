import { join } from 'node:path';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import type { PreviewFolder, PreviewTarget } from '../../../lib/design/preview-identity.ts';
import { CANVAS_ENTRY, CANVAS_PATH } from '../../../lib/design/screen-entries.ts';
import { errorText } from '../../../lib/error-text.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import type { BrowserService } from '../../browser/browser-service.ts';
import type { DirectoryPreviews } from '../../core/directory-previews.ts';
import { resolveServedEntry, resolveServedFolder, servedFileUrl } from '../roots/served-folder.ts';

/** The server makes it from the folder, which holds no such file. */
export const DESIGN_VIRTUAL_ENTRIES: readonly string[] = [CANVAS_PATH];

/** What was shown where, so that it is found again after a restart. */
export interface PreviewTargets {
  /** The port of the folder's last server. */
  portFor(folder: PreviewFolder, portOf: (root: string) => number | null): number | null;
  tabFor(target: PreviewTarget, exists: (tabId: string) => boolean): string | null;
  rememberServer(folder: PreviewFolder, server: { root: string; port: number }): void;
  rememberTab(target: PreviewTarget, tabId: string): void;
}

export interface DesignPreviewDependencies {
  previews: Pick<DirectoryPreviews, 'open' | 'registrationFor'>;
  /** Null without a window. */
  browser(): Promise<BrowserService | null>;
  targets?: PreviewTargets;
}

export interface DesignPreviewRequest {
  projectId: string;
  threadId: string;
  /** Holds the folder. */
  projectPath: string;
  directory: unknown;
  defaultRoot: string;
  /** How records and answers name the folder; relative to `projectPath` when absent. */
  display?: string;
  entry?: unknown;
  /** A screen may have a tab of its own; all else goes to the thread's one work tab. */
  tab: 'screen' | 'thread';
  attention: 'focus' | 'background';
  reveal: boolean;
}

export interface DesignPreview {
  directory: string;
  entry: string | null;
  url: string;
  origin: string;
  served: 'file' | 'folder listing';
  tab: 'opened' | 'reused' | null;
  tabId: string | null;
}

/** What an agent is told that showed a page before it was written. */
export async function missingPageNote(folder: string, entry: string | null): Promise<string> {
  // A folder is listed.
  if (entry === null || DESIGN_VIRTUAL_ENTRIES.includes(entry) || (await pathIsAccessible(join(folder, entry))))
    return '';
  return `There is no ${entry} in this folder, so the tab says “Not found” until you write it.`;
}

/** Serves a design's folder and shows it in the browser, where it is already open if possible. */
export async function openDesignPreview(
  { previews, browser: findBrowser, targets }: DesignPreviewDependencies,
  request: DesignPreviewRequest,
): Promise<DesignPreview> {
  const { projectId, threadId, attention, reveal } = request;
  const folder = resolveServedFolder(request.projectPath, request.directory, request.defaultRoot);
  const directory = request.display ?? folder.display;
  const key: PreviewFolder = { projectId, threadId, directory };
  const port = targets?.portFor(key, (root) => previews.registrationFor(root)?.port ?? null) ?? null;
  const server = await previews.open(folder.absolute, { port }).catch((error: unknown) => {
    throw new Error(
      `The design folder "${directory}" is not there yet. Write the design into it first, or name a folder that exists. Underlying error: ${errorText(error)}`,
      { cause: error },
    );
  });
  const named = request.entry === CANVAS_ENTRY ? CANVAS_PATH : request.entry;
  const page = resolveServedEntry(folder.absolute, named, DESIGN_VIRTUAL_ENTRIES);
  const entry = page?.segments.join('/') ?? null;
  const url = servedFileUrl(server.url, page);
  const origin = webOrigin(server.url) ?? server.url;
  const target: PreviewTarget = { ...key, entry };
  const browser = await findBrowser();
  const shown = await (async () => {
    if (!browser) return null;
    const { surfaces } = browser.design;
    if (request.tab === 'thread') return surfaces.showThreadWorkTab({ projectId, threadId, url, attention, reveal });
    const preferredTabId = targets?.tabFor(target, (tabId) => browser.tabs.get(tabId) !== undefined) ?? null;
    return surfaces.openDesignScreen({ ...target, url, reveal, preferredTabId });
  })();
  if (browser && shown?.tabId) browser.marks.markDesignTab(shown.tabId, { directory, origin });
  targets?.rememberServer(key, { root: server.root, port: server.port });
  if (request.tab === 'screen' && shown?.tabId) targets?.rememberTab(target, shown.tabId);
  return {
    directory,
    entry: page?.requested ?? null,
    url,
    origin,
    served: page ? 'file' : 'folder listing',
    tab: shown?.tab ?? null,
    tabId: shown?.tabId ?? null,
  };
}
