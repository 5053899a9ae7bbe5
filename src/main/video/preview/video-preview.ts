import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import { browserContextKey } from '../../../lib/browser/partitions.ts';
import { VIDEO_PROJECT_ENTRY } from '../../../lib/design/composition-manifest.ts';
import { videoCaptureUrl } from '../../../lib/design/composition-scripts.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { BrowserService } from '../../browser/browser-service.ts';
import type { TabOpenResult } from '../../browser/design/design-surfaces.ts';
import type { DirectoryPreviews } from '../../core/directory-previews.ts';
import type { PreviewTargets } from '../../design/preview/design-preview.ts';
import { resolveServedEntry, resolveServedFolder, servedFileUrl } from '../../design/roots/served-folder.ts';

export interface VideoPreviewDependencies {
  previews: Pick<DirectoryPreviews, 'open'>;
  targets: Pick<PreviewTargets, 'rememberServer'>;
  /** Null without a window. */
  browser(): Promise<BrowserService | null>;
}

export interface VideoPreviewRequest {
  projectId: string;
  threadId: string;
  /** Holds the folder, which `directory` names relative to it. */
  projectPath: string;
  directory: string;
  /** How records and answers name the folder. */
  display: string;
  defaultRoot: string;
  /** The composition's own page when absent. */
  entry?: unknown;
  attention: 'focus' | 'background';
  reveal: boolean;
  /** In the board's own view, or in the thread's tab, which its agent shares. */
  mode: 'board' | 'thread';
  /** Shows the film standing still at that second. */
  captureSeconds?: number;
}

export interface VideoPreview {
  directory: string;
  entry: string | null;
  /** The film as it plays. */
  playUrl: string;
  origin: string;
  served: 'file' | 'folder listing';
  /** What the tab was asked to show. */
  url: string;
  tab: TabOpenResult['tab'] | null;
  tabId: string | null;
}

/** Serves a composition and shows it. A tab that shows it already is left alone, and what plays there goes on. */
export async function openVideoPreview(
  { previews, targets, browser: findBrowser }: VideoPreviewDependencies,
  request: VideoPreviewRequest,
): Promise<VideoPreview> {
  const { display: directory, captureSeconds } = request;
  const folder = resolveServedFolder(request.projectPath, request.directory, request.defaultRoot);
  const server = await previews.open(folder.absolute).catch((error: unknown) => {
    throw new Error(
      `The composition folder "${directory}" is not there yet. Write the composition into it first, or name a folder that exists. Underlying error: ${errorText(error)}`,
      { cause: error },
    );
  });
  targets.rememberServer({ projectId: request.projectId, threadId: request.threadId, directory }, server);
  const page = resolveServedEntry(folder.absolute, request.entry ?? (await ownPage(folder.absolute)));
  const playUrl = servedFileUrl(server.url, page);
  const url = captureSeconds === undefined ? playUrl : videoCaptureUrl(playUrl, captureSeconds);
  const browser = await findBrowser();
  const shown = browser && show(browser, request, url);
  return {
    directory,
    entry: page?.requested ?? null,
    playUrl,
    origin: webOrigin(server.url) ?? server.url,
    served: page ? 'file' : 'folder listing',
    url,
    tab: shown?.tab ?? null,
    tabId: shown?.tabId ?? null,
  };
}

function show(
  { design: { surfaces }, tabs, agentTabs }: BrowserService,
  { projectId, threadId, display: directory, attention, reveal, mode }: VideoPreviewRequest,
  url: string,
): TabOpenResult {
  if (mode === 'board') return surfaces.showCompositionBoardTab({ projectId, threadId, directory, url });
  const known = tabs.get(agentTabs.agentTabIds.get(browserContextKey(projectId, threadId)) ?? '');
  if (known?.view.navigation.url !== url)
    return surfaces.showThreadWorkTab({ projectId, threadId, url, attention, reveal });
  if (reveal) surfaces.revealTab(known.tabId);
  return { tabId: known.tabId, tab: 'reused' };
}

async function ownPage(folder: string): Promise<string | null> {
  return access(join(folder, VIDEO_PROJECT_ENTRY)).then(
    () => VIDEO_PROJECT_ENTRY,
    () => null,
  );
}
