/*
 * Tells the user that a work's folder is gone and offers to restore its last state or to remove
 * the work. It first asks for the history, because the answer decides which buttons appear and how
 * removal is carried out. Restoring and plain removal run through one helper that disables both
 * buttons meanwhile.
 */
import { useState } from 'react';
import type { WorkFolderEntry } from '../../lib/types/design.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { askToRemoveMissing } from './work-actions.ts';
import { keyOfWork, type WorkPlace } from './work-history.ts';

/** In place of a design or film whose folder somebody has moved or deleted. Its history can bring it back. */
export function MissingWork({ place, item }: { place: WorkPlace; item: WorkFolderEntry }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const { projectId, threadId, directory } = place;
  const [isBusy, setBusy] = useState(false);
  const answer = useAnswer(keyOfWork(place), () => api.invoke('design:history', projectId, threadId, directory));
  // Wraps the job in notices.attempt, and isBusy covers its whole run, so a second press can't
  // start another job.
  const carryOut = async (job: () => Promise<unknown>): Promise<void> => {
    setBusy(true);
    await notices.attempt(job);
    setBusy(false);
  };
  if (!answer) return <WorkingLine>Looking for its last state</WorkingLine>;
  const lastState = answer.value?.cursorId;
  // Only null counts as having no history. An answer without a value leaves lastState undefined:
  // no restore is offered, but removal still goes through askToRemoveMissing, as it does when a
  // history is known. With null the work is removed directly.
  const hasHistory = lastState !== null;
  return (
    <StateLine
      mark="fail"
      action={
        <>
          {lastState && (
            <button
              type="button"
              className="plain"
              disabled={isBusy}
              onClick={() =>
                void carryOut(() => api.invoke('design:historyRestore', projectId, threadId, directory, lastState))
              }
            >
              Restore it
            </button>
          )}
          <button
            type="button"
            className="quiet"
            disabled={isBusy}
            onClick={() =>
              hasHistory
                ? askToRemoveMissing(workspace, place, item.name)
                : void carryOut(() => api.invoke('design:removeMissing', projectId, threadId, directory))
            }
          >
            {hasHistory ? 'Remove it with its history' : 'Remove it from the list'}
          </button>
        </>
      }
    >
      {item.name} is no longer in {directory}. Put the folder back{lastState ? ', restore its last state,' : ''} or
      remove it here.
    </StateLine>
  );
}
