import { useCallback } from 'react';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { PageHistory, WorkHistory } from '../../lib/types/design.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useStudioVersion } from './studio-news.ts';

const steps = new KeyedQueue();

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
    (by: -1 | 1) =>
      notices.attempt(() =>
        // The screen may have changed since it was asked for, by a first step or by another program.
        steps.run(`${threadId} ${directory} ${entry}`, async () => {
          const now = await api.invoke('design:pageHistory', projectId, threadId, directory, entry);
          const next = now.revisions[now.cursorIndex + by];
          if (next)
            await api.invoke('design:historyRestoreFile', projectId, threadId, directory, entry, next.revisionId);
        }),
      ),
    [api, notices, projectId, threadId, directory, entry],
  );
  return { answer, history, restore, step };
}
