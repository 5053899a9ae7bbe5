/*
 * Tests the editing of one film against an app that exists in memory, with its document, its
 * revision number and its notices of change. Each test opens an editor, waits for the first
 * answer, and then changes the film from the user's side through `caption` or `change`, or from an
 * agent's side through `put`. By holding back or refusing answers, the tests bring about the
 * orders of events in which changes could get lost.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { VideoEditAsset, VideoStudioDocument } from '../../lib/types/video.ts';
import { OUTDATED_FILM, validateVideoStudio } from '../../lib/video/studio-document.ts';
import { FilmActions } from './film-actions.ts';
import { FilmEdit } from './film-edit.ts';

beforeEach(() => {
  // Listeners on the global object are taken and dropped, so the editor can be opened without a
  // window.
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('removeEventListener', () => {});
});

/** A film's folder as the app keeps it, and an editor of it. */
function openFilm() {
  // Holds one listener for each channel; a second one on the same channel would replace the first.
  const listeners = new Map<string, (...payload: string[]) => void>();
  const kept = { document: validateVideoStudio({}), revision: 0 };
  // `refusal` makes saves fail with that sentence, and `beforeAnswer` holds an answer back. Tests
  // swap both while the editor is open.
  const control = { refusal: '', beforeAnswer: async (_channel: string): Promise<void> => {} };
  const changed = () => listeners.get('design:historyChanged')?.('p', 'film');
  const answer = () => ({ document: kept.document, revision: String(kept.revision), manifest: null });
  // Stands for a save by anyone: the revision goes up first, then the notice goes out, so whoever
  // reads on the notice finds the new document.
  const put = (document: VideoStudioDocument): void => {
    Object.assign(kept, { document, revision: kept.revision + 1 });
    changed();
  };
  const api = {
    on: (channel: string, listener: () => void) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    async invoke(
      channel: string,
      ...[, , , document, revision]: [string, string, string, VideoStudioDocument, string]
    ) {
      if (channel === 'video:save') {
        if (control.refusal) throw new Error(control.refusal);
        // An editor that has not seen the latest revision is refused, which makes it fetch, merge
        // and save again.
        if (revision !== String(kept.revision)) throw new Error(OUTDATED_FILM);
        put(document);
      }
      // Taken before the wait, so an answer that is held back tells of the film as it was when
      // asked. Channels other than `video:save` get the same kind of answer.
      const said = answer();
      await control.beforeAnswer(channel);
      return said;
    },
  };
  const losses: string[] = [];
  const place = { projectId: 'p', threadId: 't', directory: 'film' };
  const film = new FilmEdit(api as unknown as PageApi, place, (sentence) => losses.push(sentence));
  const close = film.open();
  const caption = (text: string) => film.change((document) => void (document.captions = [{ text, start: 0, end: 1 }]));
  const shown = () => film.state.get()?.document.captions[0]?.text;
  const saved = () => kept.document.captions[0]?.text;
  return {
    film,
    close,
    caption,
    shown,
    saved,
    put,
    control,
    losses,
    quit: () => listeners.get('window:beforeQuit')?.(),
    isOpen: () => vi.waitUntil(() => film.state.get()),
  };
}

// The first save has sent "one" and hangs when "two" is typed. The two later saves wait for it;
// one of them then sends "two", and the other must not settle before that is done.
test('whoever waits for a save has everything saved, also what changed during the one before', async () => {
  const { film, caption, saved, control, isOpen } = openFilm();
  await isOpen();
  const first = Promise.withResolvers<void>();
  control.beforeAnswer = () => first.promise;
  caption('one');
  const saves = [film.save()];
  caption('two');
  saves.push(
    film.save(),
    film.save().then(() => expect(saved()).toBe('two')),
  );
  first.resolve();
  // Also brings up the expectation inside the third save, which would otherwise fail unheard.
  await Promise.all(saves);
  // The timeline is made of what is saved.
  caption('three');
  await film.enable();
  expect(saved()).toBe('three');
});

test('an old answer never replaces what was saved since, and an agent’s change during a save is shown', async () => {
  const { film, caption, shown, put, control, isOpen } = openFilm();
  await isOpen();
  const late = Promise.withResolvers<void>();
  control.beforeAnswer = () => late.promise;
  const reading = film.read();
  // The read above already waits for its own promise, so this lets later calls through and keeps
  // that one waiting.
  control.beforeAnswer = async () => {};
  caption('mine');
  await film.save();
  late.resolve();
  await reading;
  // Taking over the old answer would have emptied the steps back, so `canUndo` shows as well that
  // it was dropped.
  expect([shown(), film.state.get()?.canUndo]).toEqual(['mine', true]);

  control.beforeAnswer = async (channel) => {
    if (channel !== 'video:save') return;
    // Comes after the user's document is kept but before the save is answered, so that answer
    // doesn't know of it, and a further read has to bring it.
    put(validateVideoStudio({ captions: [{ text: 'agent', start: 0, end: 1 }] }));
  };
  caption('mine again');
  await film.save();
  // The save settles before that read does, hence the wait.
  await vi.waitUntil(() => shown() === 'agent');
});

test('what lies on a locked track is not removed, and the reader hears why', async () => {
  const { film, put, isOpen } = openFilm();
  await isOpen();
  const locked = { id: 'words', kind: 'caption', name: 'Words', locked: true };
  const edit = { version: 1, background: 'black', duration: 4, tracks: [locked] };
  put(validateVideoStudio({ edit, captions: [{ text: 'kept', start: 0, end: 1, trackId: 'words' }] }));
  await vi.waitUntil(() => film.state.get()?.document.edit);
  const tell = vi.fn();
  film.select({ kind: 'caption', index: 0 });
  new FilmActions(film, 30, tell).remove(false);
  expect([film.state.get()?.document.captions.length, tell.mock.calls.length]).toEqual([1, 1]);
});

test('what an hour has no room for is not left out without a word', async () => {
  const { film, put, isOpen } = openFilm();
  await isOpen();
  put(validateVideoStudio({ edit: { version: 1, background: 'black', duration: 4 } }));
  await vi.waitUntil(() => film.state.get()?.document.edit);
  const told: string[] = [];
  // 40 minutes, so one fits into the hour and two don't.
  const talk = { id: 'talk', kind: 'video', name: 'talk.mp4', source: 'talk.mp4', duration: 2_400 } as VideoEditAsset;
  const actions = new FilmActions(film, 30, (message) => told.push(message));
  // The first fills 0 to 2,400. The second wants 2,400 seconds where 1,200 are left, and is
  // refused. The third begins at 2,400 and is shortened to 1,200. The fourth begins at the very
  // end, where nothing is left of it.
  actions.place(talk, 0);
  actions.place({ ...talk, id: 'next' }, 0);
  actions.place({ ...talk, id: 'last' }, 2_400);
  actions.place({ ...talk, id: 'late' }, 3_600);
  expect(film.state.get()?.document.edit?.clips.map(({ duration }) => duration)).toEqual([2_400, 1_200]);
  expect(told).toEqual([
    'A film holds at most an hour, and this track has no room for talk.mp4.',
    'A film holds at most an hour, so the end of talk.mp4 is left out.',
    'A film holds at most an hour, and this track has no room for talk.mp4.',
  ]);
});

test('looking at an agent’s change is saved, and is no step to take back', async () => {
  const { film, put, isOpen } = openFilm();
  await isOpen();
  const change = { id: 'c', author: 'agent', at: 1, start: 1, end: 2, label: 'Agent edit', reviewed: false };
  put(validateVideoStudio({ edit: { version: 1, background: 'black', duration: 4, changes: [change] } }));
  await vi.waitUntil(() => film.state.get()?.document.edit);
  // Sets the mark without going through `change`, which is what would add a step back.
  film.markReviewed(change);
  await film.save();
  expect(film.state.get()).toMatchObject({ canUndo: false, document: { edit: { changes: [{ reviewed: true }] } } });
});

test('what could not be saved can be saved again, and is not lost in silence when the editor closes', async () => {
  const { film, close, caption, saved, control, losses, isOpen } = openFilm();
  await isOpen();
  control.refusal = 'The disk is full.';
  caption('one');
  await film.save();
  expect(film.state.get()?.refusal).toBe('The disk is full.');
  control.refusal = '';
  // A plain `save` returns early while a refusal stands; this one clears it first.
  await film.saveAgain();
  expect([saved(), film.state.get()?.refusal]).toEqual(['one', null]);
  control.refusal = 'The disk is full.';
  caption('two');
  // Closing saves at once, without the usual pause. As nobody sees the state any more, the refusal
  // goes to `losses`.
  close();
  await vi.waitUntil(() => losses.length > 0);
  expect(losses).toEqual(['The last change to film is not saved. The disk is full.']);
});

test('what an agent saves while the user types stands beside the user’s words, which are saved without a pause', async () => {
  const { film, put, saved, isOpen } = openFilm();
  const said = (text: string, start: number) => ({ text, start, end: start + 1 });
  // Comes before the first answer has arrived. The notice starts a second read, and the answer to
  // the first is dropped as outdated.
  put(validateVideoStudio({ captions: [said('Welcome', 2), said('Bye', 4)] }));
  await isOpen();
  film.select({ kind: 'caption', index: 0 });
  const type = (text: string) => film.change(({ captions }) => void (captions[0] = said(text, 2)), 'words');
  type('Welcome h');
  // The first is new, the second has made room for it, and the last went.
  put(validateVideoStudio({ captions: [said('Intro', 2), said('Welcome', 3)], captionStyle: 'karaoke' }));
  await film.save();
  // The text comes from the user and the new start from the agent, and "Bye" stays removed
  // although the user's copy still had it.
  expect(film.state.get()).toMatchObject({
    refusal: null,
    document: { captionStyle: 'karaoke', captions: [said('Intro', 2), { text: 'Welcome h', start: 3 }] },
  });
  // The selection follows the caption from index 0 to 1, or the next letter would go into "Intro".
  expect(film.selection.get()).toEqual({ kind: 'caption', index: 1 });

  vi.useFakeTimers();
  try {
    // 110 letters at 100 ms each take 11 seconds without the 600 ms pause that a save waits for.
    // The limit of 10 seconds forces one at about the hundredth letter.
    for (let letters = 1; letters <= 110; letters++) {
      film.change(({ captions }) => void (captions[0] = said('a'.repeat(letters), 0)), 'words');
      await vi.advanceTimersByTimeAsync(100);
    }
    expect(saved()).toMatch(/^a{90,}$/);
  } finally {
    // Put back even after a failure, as the other tests wait in real time.
    vi.useRealTimers();
  }
});

test('what was refused is saved as the app quits, once that is possible again', async () => {
  const { film, caption, saved, control, quit, isOpen } = openFilm();
  await isOpen();
  control.refusal = 'The disk is full.';
  caption('one');
  await film.save();
  // While the refusal stands, this change is kept in the editor and not sent.
  caption('two');
  expect(film.state.get()?.refusal).toBe('The disk is full.');
  control.refusal = '';
  quit();
  await vi.waitUntil(() => saved() === 'two');
});
