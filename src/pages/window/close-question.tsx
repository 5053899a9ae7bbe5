import { useEffect, useState } from 'react';
import { isRecord } from '../../lib/validation.ts';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import { mayLeavePages } from '../browser/browser-news.ts';
import { theyRun } from '../terminal/running-commands.ts';
import { Store, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Confirm } from '../ui/confirm.tsx';

interface CloseRequest {
  projects: { projectId: string; projectName: string; threadCount: number }[];
  downloads: unknown[];
  localAiDownloads: unknown[];
  /** What runs in terminals that would end. */
  commands: string[];
  /** How many are being worked on. */
  films: number;
  /** How many could not be saved yet. */
  answers: number;
  park?: true;
  /** An update waits for the end of the app. */
  install?: true;
  /** Files with changes that only this window has. */
  unsaved: string[];
  /** Agents that wait for an answer. */
  waiting: number;
  /** Messages that this window sends once there is room on their machine. */
  held: number;
}

/** Answers the app's question whether the window may close. Drafts are saved before any answer. */
export function CloseQuestion() {
  const workspace = useWorkspace();
  const { api, drafts, notices, folders, outbox, threads } = workspace;
  const [question] = useState(() => new Store<CloseRequest | null>(null));
  const request = useStore(question);

  useEffect(() => {
    const saveNow = () => {
      // Settings of one line are saved as their field is left.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      void drafts.flush();
    };
    const stops = [
      api.on(
        'window:confirmClose',
        (...payload: unknown[]) =>
          void drafts.flush().then(async () => {
            if (!(await mayLeavePages(workspace))) return void notices.attempt(() => api.invoke('app:declineClose'));
            const asked = readRequest(payload[0]);
            asked.waiting = [...threads.all.get().values()].filter((thread) => needOf(thread) === 'answer').length;
            asked.held = outbox.held.get().size;
            // The next version begins with what is not saved.
            if (!asked.install) asked.unsaved = folders.unsaved();
            if (
              asked.park ||
              asked.projects.length ||
              asked.downloads.length ||
              asked.localAiDownloads.length ||
              asked.commands.length ||
              asked.films ||
              asked.answers ||
              asked.unsaved.length
            )
              question.set(asked);
            else void notices.attempt(() => api.invoke('app:confirmClose'));
          }),
      ),
      api.on('window:beforeQuit', saveNow),
      api.on('window:beforePark', saveNow),
    ];
    return () => stops.forEach((stop) => stop());
  }, [workspace, api, drafts, notices, folders, outbox, threads, question]);

  if (!request) return null;
  const answer = (confirmed: boolean) => {
    question.set(null);
    if (confirmed && !request.install) folders.leaveUnsaved();
    void notices.attempt(() => {
      if (!confirmed) return api.invoke('app:declineClose');
      return request.park ? api.invoke('app:parkWindow') : api.invoke('app:confirmClose', true);
    });
  };
  const save = async () => {
    await folders.saveAll();
    // A slow disk leaves time to choose otherwise.
    if (question.get() !== request) return;
    const left = { ...request, unsaved: folders.unsaved() };
    if (request.park || reason(left)) question.set(left);
    else answer(true);
  };
  return (
    <Confirm
      title={request.park ? 'Close the window?' : 'Quit now?'}
      confirm={request.park ? 'Close it' : 'Quit'}
      cancel="Stay"
      onAnswer={answer}
    >
      {reason(request)}
      {request.unsaved.length > 0 && (
        <button type="button" className="quiet" onClick={() => void save()}>
          Save {request.unsaved.length === 1 ? 'it' : 'them'}
        </button>
      )}
    </Confirm>
  );
}

function reason({
  park,
  projects,
  downloads,
  localAiDownloads,
  commands,
  films,
  answers,
  unsaved,
  waiting,
  held,
}: CloseRequest): string {
  const text = unsaved.length
    ? `${unsaved.slice(0, 3).join(', ')}${unsaved.length > 3 ? ' and more' : ''} ${unsaved.length === 1 ? 'is' : 'are'} not saved`
    : '';
  const running = commands.length > 0 && `${theyRun(commands)} in a terminal`;
  if (park)
    return [
      waiting > 0 && `${waiting === 1 ? 'One agent waits' : `${waiting} agents wait`} for you.`,
      `${waiting > 0 ? 'The others' : 'Agents'} go on with their work, and so do exports of films. The browser, previews and terminals of this window end.`,
      held > 0 && 'What waits for room stays in its thread, unsent.',
      running && `${running}: that is stopped.`,
      text && `${text}: that is lost.`,
    ]
      .filter(Boolean)
      .join(' ');
  const threads = projects.reduce((sum, project) => sum + project.threadCount, 0);
  const files = downloads.length + localAiDownloads.length;
  const stopped = [
    threads &&
      `${threads} ${threads === 1 ? 'agent is' : 'agents are'} at work in ${projects.map((project) => project.projectName).join(', ')}`,
    files && `${files} ${files === 1 ? 'download is' : 'downloads are'} not finished`,
    films && `${films} ${films === 1 ? 'film is' : 'films are'} being worked on`,
    running,
  ]
    .filter(Boolean)
    .join(', and ');
  return [
    answers &&
      `${answers} ${answers === 1 ? 'answer is' : 'answers are'} not saved yet, and quitting loses ${answers === 1 ? 'it' : 'them'}.`,
    stopped && `${stopped}. Quitting stops that.`,
    text && `${text}. Quitting loses what you changed there.`,
  ]
    .filter(Boolean)
    .join(' ');
}

function readRequest(value: unknown): CloseRequest {
  const record = isRecord(value) ? value : {};
  const listOf = (field: unknown): unknown[] => (Array.isArray(field) ? field : []);
  return {
    projects: listOf(record.projects).filter(isWorkingProject),
    downloads: listOf(record.downloads),
    localAiDownloads: listOf(record.localAiDownloads),
    commands: listOf(record.commands).filter((command) => typeof command === 'string'),
    films: typeof record.films === 'number' ? record.films : 0,
    answers: typeof record.answers === 'number' ? record.answers : 0,
    unsaved: [],
    waiting: 0,
    held: 0,
    ...(record.park === true && { park: true }),
    ...(record.install === true && { install: true }),
  };
}

function isWorkingProject(value: unknown): value is CloseRequest['projects'][number] {
  return isRecord(value) && typeof value.projectName === 'string' && typeof value.threadCount === 'number';
}
