import { useEffect, useState } from 'react';
import type { CloseRequest, Work } from '../../lib/types/work.ts';
import { closeWords, quitWords } from '../../lib/workspace/work-words.ts';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import { mayLeavePages } from '../browser/browser-news.ts';
import { Store, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { Confirm } from '../ui/confirm.tsx';
import { inWords } from '../ui/times.ts';

interface Question extends CloseRequest {
  /** The threads whose agents wait for an answer. */
  waiting: string[];
  /** Messages that this window sends once there is room on their machine. */
  held: number;
  /** Which thread would go on by itself, and when. */
  resumes: string;
  /** Somebody asked to save what is not saved, so the window leaves it behind for the next one. */
  isSaving?: boolean;
  /** What is still not saved could not be. */
  hasTried?: boolean;
}

/** Answers the app's question whether the window may close. Drafts are saved before any answer. */
export function CloseQuestion() {
  const workspace = useWorkspace();
  const { api, drafts, notices, folders, outbox, threads } = workspace;
  const [question] = useState(() => new Store<Question | null>(null));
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
        (sent) =>
          void drafts.flush().then(async () => {
            if (!(await mayLeavePages(workspace))) return void notices.attempt(() => api.invoke('app:declineClose'));
            const asked = {
              ...sent,
              work: withUnsaved(workspace, sent),
              waiting: [...threads.all.get().values()]
                .filter((thread) => needOf(thread) === 'answer')
                .map(({ id }) => id),
              held: outbox.held.get().size,
              resumes: sent.park || sent.install ? '' : await resumeWords(workspace),
            };
            if (asked.park || asked.resumes || quitWords(asked.work, asked.waiting)) question.set(asked);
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
    if (confirmed && !request.install && !request.isSaving) folders.leaveUnsaved();
    if (!confirmed && request.hasTried) showUnsaved(workspace);
    void notices.attempt(() => {
      if (!confirmed) return api.invoke('app:declineClose');
      if (request.park) return api.invoke('app:parkWindow');
      return api.invoke('app:confirmClose', quitWords(request.work) !== '');
    });
  };
  const save = async () => {
    const asked = { ...request, isSaving: true, hasTried: false };
    asked.work = withUnsaved(workspace, asked);
    question.set(asked);
    await Promise.all([folders.saveAll(), drafts.flush()]);
    // A slow disk, or a machine out of reach, leaves time to choose otherwise.
    if (question.get() !== asked) return;
    const left = { ...asked, work: withUnsaved(workspace, asked), hasTried: true };
    if (request.park || quitWords(left.work, left.waiting)) question.set(left);
    else answer(true);
  };
  const unsaved = request.work.filter(({ kind }) => kind === 'file').length;
  return (
    <Confirm
      title={request.park ? 'Close the window?' : 'Quit now?'}
      confirm={request.park ? 'Close it' : 'Quit'}
      cancel="Stay"
      onAnswer={answer}
    >
      {request.park ? closeWords(request.work, request.waiting) : quitWords(request.work, request.waiting)}
      {request.resumes && ` ${request.resumes}`}
      {request.park && request.held > 0 && ' What waits for room is sent once the window is open again.'}
      {unsaved > 0 && request.hasTried && ` ${unsaved === 1 ? 'It' : 'They'} could not be saved. Stay to see why.`}
      {unsaved > 0 && (
        <button type="button" className="quiet" onClick={() => void save()}>
          Save {unsaved === 1 ? 'it' : 'them'}
        </button>
      )}
    </Confirm>
  );
}

/** A thread that waits for its limit goes on only while the app runs. Beside other windows that is not up to this one. */
async function resumeWords({ api, threads, pauses }: Workspace): Promise<string> {
  const now = Date.now();
  const times = [...pauses.all.get()].flatMap(([id, { until = 0 }]) => {
    const thread = threads.get(id);
    return thread?.status === 'working-paused' && until > now ? [{ title: thread.title, until }] : [];
  });
  const [first] = times.toSorted((a, b) => a.until - b.until);
  if (!first || (await api.invoke('app:getBackgroundRole').catch(() => 'owner')) !== 'owner') return '';
  return `“${first.title}” goes on by itself ${inWords(first.until, now)} only if Reroruv is open then.`;
}

/** Where the reader works, the first file that could not be saved says why. */
function showUnsaved({ folders, navigation, threads }: Workspace): void {
  const { threadId, sheet } = navigation.place.get();
  const thread = threads.all.get().get(threadId ?? '');
  const isSeen = sheet?.kind === 'page' && sheet.page === 'files';
  const [opened] = folders.opened.unsaved();
  if (!isSeen && thread && folders.of(thread).files.unsaved().length > 0) navigation.openDock('files');
  else if (!isSeen && opened) navigation.openPage('opened-file', opened);
}

/**
 * The window itself knows best what it has not saved. A next version begins with the files that are not. Drafts are only
 * left where they could not be saved.
 */
function withUnsaved(
  { folders, drafts, threads }: Workspace,
  { work, install, isSaving }: CloseRequest & Pick<Question, 'isSaving'>,
): Work[] {
  const unsaved = (name: string, endsWith: Work['endsWith']): Work => ({ kind: 'file', name, endsWith });
  return [
    ...work.filter(({ kind }) => kind !== 'file'),
    ...drafts.unsaved().map((id) => unsaved(`What you wrote in “${threads.get(id)?.title ?? 'a thread'}”`, 'window')),
    ...(install ? [] : folders.unsaved().map((path) => unsaved(path, isSaving ? 'nothing' : 'window'))),
  ];
}
