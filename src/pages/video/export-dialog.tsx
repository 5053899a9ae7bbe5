/*
 * Starts a film's export and shows how far it has come. The hook asks the app for its jobs, keeps
 * the last export of this film and asks again while that one runs; starting an export sets the new
 * job at once and sets the asking off anew. The dialog fetches nothing itself: it draws the job it
 * is given, and tells the workspace's left exports which running job is being looked at and which
 * one is left.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useEffect, useRef, useState } from 'react';
import type { VideoJobRecord } from '../../lib/types/video.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { WorkPlace } from '../studio/work-history.ts';
import { Operation, type OperationStep } from '../ui/patterns/operation.tsx';
import { leftExportsOf, nameOfFilm, showFilm } from './left-exports.ts';
import './export-dialog.css';

/**
 * Counted from one answer to the next question, so a slow answer delays the next look and two
 * never overlap within one run of the effect.
 */
const LOOK_MS = 400;
/**
 * With `satisfies`, a job state that has no entry here is a type error.
 */
const STATES = {
  running: 'running',
  completed: 'done',
  cancelled: 'skipped',
  failed: 'failed',
} as const satisfies Record<VideoJobRecord['state'], OperationStep['state']>;

/** The film's last export, which goes on while nobody looks. */
export function useExport({ projectId, threadId, directory }: WorkPlace): {
  job: VideoJobRecord | undefined;
  /** Answers whether one has begun. `prepare` answers whether there is something to export. */
  start: (prepare?: () => Promise<boolean>) => Promise<boolean>;
} {
  const { api, notices } = useWorkspace();
  const [job, setJob] = useState<VideoJobRecord>();
  // Counting this up does nothing but run the effect below again.
  const [looks, setLooks] = useState(0);
  useEffect(() => {
    let isShown = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = async (): Promise<void> => {
      // A failed call counts as an empty list: the job disappears and the looking stops until the
      // effect runs again.
      const jobs = await api.invoke('video:jobs', projectId, threadId).catch(() => []);
      // An answer that comes after the cleanup would show another film's job, and start a timer
      // that nobody clears.
      if (!isShown) return;
      const last = jobs.findLast((each) => each.operation === 'export' && each.film === directory);
      setJob(last);
      if (last?.state === 'running') timer = setTimeout(() => void look(), LOOK_MS);
    };
    void look();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [api, projectId, threadId, directory, looks]);
  // A ref changes at once, while state would still hold the old value for a second click that
  // comes before the next render.
  const isStarting = useRef(false);
  const start = async (prepare?: () => Promise<boolean>): Promise<boolean> => {
    // The second click of a double click wants no second film.
    if (isStarting.current) return false;
    isStarting.current = true;
    try {
      if (prepare && !(await prepare())) return false;
      const started = await notices.attempt(() => api.invoke('video:export', projectId, threadId, directory));
      // The one before it is over, and no longer to be shown.
      if (started) setJob(started);
      // The looking ended with the job before, so it has to be set off again for the new one.
      setLooks((now) => now + 1);
      return started !== undefined;
    } finally {
      isStarting.current = false;
    }
  };
  return { job, start };
}

export function ExportDialog({
  place,
  job,
  onAgain,
  onClose,
}: {
  place: WorkPlace;
  job: VideoJobRecord | undefined;
  onAgain: () => void;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  // React calls `Date.now` once, for the first render, so the time doesn't start over with each
  // new answer about the job.
  const [startedAt] = useState(Date.now);
  const { state = 'running', stage = 'Starting', progress = 0, error, files = [] } = job ?? {};
  const stepState = STATES[state];
  const sentence = job && state === 'completed' ? <span title={files[0]}>{nameOfFilm(job)}</span> : (error ?? stage);
  // Undefined until there is a job and again once it is over, so only a running job is looked at
  // or left.
  const running = state === 'running' ? job : undefined;
  useEffect(() => {
    if (running) leftExportsOf(workspace).lookAt(running);
  }, [workspace, running]);
  // Escape, the backdrop and the button all arrive here through `onOpenChange`.
  const close = () => {
    if (running) leftExportsOf(workspace).leave(running);
    onClose();
  };
  const steps: OperationStep[] = [
    {
      id: 'export',
      name: 'MP4',
      state: stepState,
      sentence,
      progress,
      startedAt: state === 'running' ? startedAt : undefined,
    },
  ];
  return (
    <Dialog.Root open onOpenChange={(open) => !open && close()}>
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog form-dialog film-export">
          <Dialog.Title>Export the film</Dialog.Title>
          <Operation label="Export" steps={steps} onRetry={onAgain} />
          <div className="answers">
            {job && state === 'completed' && (
              <button
                type="button"
                className="primary"
                onClick={() => void notices.attempt(() => showFilm(workspace, job))}
              >
                Show in folder
              </button>
            )}
            {state === 'running' && job && (
              <button
                type="button"
                className="plain"
                onClick={() =>
                  void notices.attempt(() => api.invoke('video:cancel', place.projectId, place.threadId, job.id))
                }
              >
                Stop
              </button>
            )}
            <Dialog.Close className="quiet">{state === 'running' ? 'Go on in the background' : 'Close'}</Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
