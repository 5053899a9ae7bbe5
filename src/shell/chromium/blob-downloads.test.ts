/*
 * Runs the gathering of downloads without a browser: a session over a stub connection records what
 * is sent, and the browser's events are dispatched by hand. Each offer plays one download from its
 * beginning to its end, and the page's listener notes what it hears.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { BlobDownload } from '../page-contents.ts';
import { gatherBlobDownloads } from './blob-downloads.ts';
import { type DevToolsConnection, DevToolsSession } from './devtools-connection.ts';

test('a window hears of each file that it made, also of one that the disk did not take', async () => {
  const sent: unknown[] = [];
  const send: DevToolsConnection['send'] = async (method, params) => void sent.push([method, params]);
  const root = new DevToolsSession({ send } as DevToolsConnection, undefined);
  const folder = join(mkdtempSync(join(tmpdir(), 'blobs-')), 'downloads');
  const heard: BlobDownload[] = [];
  await gatherBlobDownloads(root, folder, () => ({ downloaded: (download) => void heard.push(download) }));
  const offer = (guid: string, url: string, state: 'completed' | 'canceled') => {
    root.dispatch('Browser.downloadWillBegin', { guid, url, frameId: 'page', suggestedFilename: `${guid}.png` });
    // The first event must report nothing and keep the entry; the second settles it, with a path
    // for 'completed' and null for 'canceled'.
    for (const each of ['inProgress', state] as const)
      root.dispatch('Browser.downloadProgress', { guid, state: each, receivedBytes: 1, totalBytes: 1 });
  };
  offer('whole', 'blob:1', 'completed');
  offer('half', 'blob:2', 'canceled');
  offer('foreign', 'https://a.example', 'canceled');
  expect(heard).toEqual([
    { url: 'blob:1', name: 'whole.png', file: join(folder, 'whole') },
    { url: 'blob:2', name: 'half.png', file: null },
  ]);
  // An address without 'blob:' is cancelled as soon as it begins, so its later progress finds no
  // entry and nothing is heard.
  expect(sent.at(-1)).toEqual(['Browser.cancelDownload', { guid: 'foreign' }]);
});
