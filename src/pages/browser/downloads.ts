/*
 * Reads a project's downloads once, then keeps them up to date from the main process's events, in
 * a map by id.
 */
import type { BrowserDownload } from '../../lib/types/browser/browser-chrome.ts';
import { useEffect, useState } from 'react';
import { useWorkspace } from '../state/workspace.ts';

/** Of a project's browser or the global one, oldest first; undefined until they were read. */
export function useDownloads(projectId: string): readonly BrowserDownload[] | undefined {
  const { api, notices } = useWorkspace();
  const [downloads, setDownloads] = useState<ReadonlyMap<string, BrowserDownload>>();
  useEffect(() => {
    // Turned off by the cleanup, so an answer for an earlier project that comes late can't replace
    // the current one's list.
    let isCurrent = true;
    void notices.attempt(async () => {
      const listed = await api.invoke('browser:listDownloads', projectId);
      if (isCurrent) setDownloads(new Map(listed.map((download) => [download.id, download])));
    });
    // Setting an id that is already in the map keeps its place, so progress doesn't disturb the
    // order.
    const stops = [
      api.on('browser:download', (download) => setDownloads((known) => new Map(known).set(download.id, download))),
      api.on('browser:downloadRemoved', (id) =>
        setDownloads((known) => new Map([...(known ?? [])].filter(([each]) => each !== id))),
      ),
    ];
    return () => {
      isCurrent = false;
      for (const stop of stops) stop();
    };
  }, [api, notices, projectId]);
  // The events come for all projects and go into the map unsorted, so the project is picked out
  // here.
  return downloads && [...downloads.values()].filter((download) => download.projectId === projectId);
}
