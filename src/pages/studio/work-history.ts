import { useCallback } from 'react';
import type { PageHistory, WorkHistory } from '../../lib/types/design.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useStudioVersion } from './studio-news.ts';

/** Names a design or a film in every request. */
export interface WorkPlace {
  readonly projectId: string;
  /** On whose behalf: its folder, and its tab for pictures. */
  readonly threadId: string;
  readonly directory: string;
}

export const keyOfWork = ({ projectId, threadId, directory }: WorkPlace): string =>
  JSON.stringify([projectId, threadId, directory]);

/** The steps of all screens together; `restore` answers once the files are as they were. */
export function useWorkHistory(place: WorkPlace) {
  const { api, notices } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const ask = (): Promise<WorkHistory> => api.invoke('design:history', projectId, threadId, directory);
  const answer = useAnswer(keyOfWork(place), ask, useStudioVersion(projectId));
  const restore = useCallback(
    (revisionId: string) =>
      notices.attempt(() => api.invoke('design:historyRestore', projectId, threadId, directory, revisionId)),
    [api, notices, projectId, threadId, directory],
  );
  return { answer, history: answer?.value, restore };
}

/** The steps of one screen. */
export function usePageHistory(place: WorkPlace, entry: string) {
  const { api, notices } = useWorkspace();
  const { projectId, threadId, directory } = place;
  const ask = (): Promise<PageHistory> => api.invoke('design:pageHistory', projectId, threadId, directory, entry);
  const answer = useAnswer(`${keyOfWork(place)} ${entry}`, ask, useStudioVersion(projectId));
  const history = answer?.value;
  const restore = useCallback(
    (revisionId: string) =>
      notices.attempt(() => api.invoke('design:historyRestoreFile', projectId, threadId, directory, entry, revisionId)),
    [api, notices, projectId, threadId, directory, entry],
  );
  const step = useCallback(
    (by: -1 | 1) => {
      const next = history?.revisions[history.cursorIndex + by];
      if (next) void restore(next.revisionId);
    },
    [history, restore],
  );
  return { answer, history, restore, step };
}
