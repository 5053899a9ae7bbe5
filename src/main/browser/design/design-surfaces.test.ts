import { readFileSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { compositionRenderReadyScript } from '../../../lib/design/composition-scripts.ts';
import type { CompositionFrameCapture } from '../../../lib/types/browser/playback.ts';

const ORIGIN = 'http://127.0.0.1:8080';
const OWNER = { projectId: 'shop', threadId: 'checkout' };
const screen = (entry: string, change: object = {}) => ({
  ...OWNER,
  directory: '.tdl/designs/shop',
  entry,
  url: `${ORIGIN}/${entry}`,
  reveal: false,
  preferredTabId: null,
  ...change,
});

test('each screen has a tab, which is found again for its own conversation alone', async () => {
  const { browser, sent } = await startTestBrowser();
  const { surfaces } = browser.design;
  const first = surfaces.openDesignScreen(screen('index.html'));
  expect(first.tab).toBe('opened');
  expect(surfaces.openDesignScreen(screen('index.html'))).toEqual({ tabId: first.tabId, tab: 'reused' });
  // Prefers a tab of the thread `checkout` but asks for the thread `other`, so the preference must
  // not count.
  const other = surfaces.openDesignScreen(screen('pay.html', { preferredTabId: first.tabId, threadId: 'other' }));
  expect(other).toMatchObject({ tab: 'opened' });
  expect(other.tabId).not.toBe(first.tabId);
  // The same preference from the owning thread does count, although the tab was opened for
  // `index.html`.
  const remembered = surfaces.openDesignScreen(screen('pay.html', { preferredTabId: first.tabId, reveal: true }));
  expect(remembered).toEqual({ tabId: first.tabId, tab: 'reused' });
  await expect
    .poll(() => sent('browser:openRequested').at(-1))
    .toMatchObject([`${ORIGIN}/pay.html`, { requestedTabId: first.tabId, reveal: true }]);
});

test('a thread has one tab for its work, and one board, in which a composition goes on', async () => {
  const { browser, viewOf } = await startTestBrowser();
  const { surfaces } = browser.design;
  const work = { ...OWNER, url: `${ORIGIN}/a.html`, attention: 'background', reveal: false } as const;
  const shown = surfaces.showThreadWorkTab(work);
  expect(surfaces.showThreadWorkTab({ ...work, url: `${ORIGIN}/b.html` })).toEqual({ ...shown, tab: 'reused' });

  const film = (directory: string) => ({ ...OWNER, directory, url: `${ORIGIN}/${directory}/` });
  const board = surfaces.showCompositionBoardTab(film('one'));
  await surfaces.waitForTabLoad(board.tabId);
  // Spied on only after the first load has ended, so that just a second load would be counted.
  const load = vi.spyOn(viewOf(board.tabId).navigation, 'load');
  expect(surfaces.showCompositionBoardTab(film('one'))).toEqual({ ...board, tab: 'reused' });
  expect(load).not.toHaveBeenCalled();
  surfaces.showCompositionBoardTab(film('two'));
  // The second film doesn't share the first one's board: that tab is closed.
  expect(browser.tabs.get(board.tabId)).toBeUndefined();
  expect(() => surfaces.showThreadWorkTab({ ...work, url: 'file:///etc/passwd' })).toThrow('must use http or https');
});

test('a change of a served folder loads its own pages anew, and no wait outlasts its patience', async () => {
  const { browser, show, viewOf } = await startTestBrowser();
  const { surfaces } = browser.design;
  await show('browser:a', `${ORIGIN}/`);
  await show('browser:b', 'http://127.0.0.1:80801/'.replace('80801', '8081'));
  const reload = vi.spyOn(viewOf('browser:a').navigation, 'reload');
  // Only the tab on port 8080 counts; the one on 8081 is another origin.
  expect(surfaces.reloadPreviewOrigin(`${ORIGIN}/`)).toBe(1);
  await expect.poll(() => reload.mock.calls.length).toBe(1);
  // No such tab exists, and the wait must still settle.
  await surfaces.waitForTabLoad('browser:gone');
  // Set by hand and never cleared, so the next wait can end only through its limit of 20.
  viewOf('browser:b').navigation.isLoading = true;
  await surfaces.waitForTabLoad('browser:b', 20);
  // The tab shows `/`, not `/x`, so the measurement must be refused instead of describing another
  // page.
  await expect(surfaces.inspectDesignMotion('browser:a', `${ORIGIN}/x`, { sampleMs: 0 })).rejects.toThrow(
    'The preview navigated',
  );
});

test('whoever is on their way elsewhere gets there, though the page that they leave has changed', async () => {
  const { browser, web, invoke, show, viewOf } = await startTestBrowser();
  await show('browser:a', `${ORIGIN}/`);
  // Held open to keep the navigation under way while the reloads are asked for.
  const answered = Promise.withResolvers<object>();
  web.serve = (url) => (url.startsWith(ORIGIN) ? {} : answered.promise);
  await invoke('browser:navigate', 'browser:a', 'shop', 'checkout', 'https://ada.example/');
  const { navigation } = viewOf('browser:a');
  await expect.poll(() => navigation.isLoading).toBe(true);
  // The tab is still on the old origin here, so both this and `reloadIn` could take it for one to
  // reload and cut off the navigation.
  browser.design.surfaces.reloadPreviewOrigin(ORIGIN);
  browser.tabs.reloadIn(browser.tabs.requireTab('browser:a').partition);
  // Gives a reload that was wrongly begun the chance to run before the new page answers.
  await nextTurn();
  answered.resolve({});
  await expect.poll(() => [navigation.url, navigation.isLoading]).toEqual(['https://ada.example/', false]);
});

test('a film that is renamed while its page gets ready can still be played', async () => {
  const { browser, show } = await startTestBrowser();
  const film = { directory: 'film', origin: ORIGIN, duration: 5, fps: 30, width: 16, height: 9 };
  browser.marks.recogniser = async () => ({ design: null, composition: film });
  const ready = Promise.withResolvers<boolean>();
  const asked = vi.fn();
  // Shown without an address first, so that `answer` is in place before the film's page loads.
  const view = await show('browser:film', null);
  view.answer = (source) => {
    if (source !== compositionRenderReadyScript()) return { installed: true, time: 0, duration: 5 };
    asked();
    return ready.promise;
  };
  await show('browser:film', `${ORIGIN}/`);
  // The rename must fall between the question whether the page is ready and its answer.
  await expect.poll(() => asked.mock.calls.length).toBe(1);
  // Puts a new mark object with another directory on the tab, so arming must not depend on the
  // mark it began with.
  browser.marks.relocateWorkFolder('shop', 'film', 'renamed');
  ready.resolve(true);
  await expect.poll(() => browser.design.transport.isArmed(browser.tabs.requireTab('browser:film'))).toBe(true);
});

test('a moment of a film is kept as a picture beside the work of its thread', async () => {
  const { browser, show, invoke, root } = await startTestBrowser();
  const film = { directory: 'videos/film', origin: ORIGIN, duration: 60, fps: 30, width: 16, height: 9 };
  browser.marks.recogniser = async () => ({ design: null, composition: film });
  browser.design.frames.workRoot = async () => root;
  const view = await show('browser:film', null);
  view.answer = (source) => {
    if (source === compositionRenderReadyScript()) return true;
    if (source.includes('toDataURL')) return 'data:image/png;base64,UE5H';
    // The size that the page reports, 1920 by 1080, is what the capture must return, not the 16 by
    // 9 of the mark.
    return source.startsWith('[') ? [1920, 1080] : { installed: true, rendered: true, time: 0, duration: 60 };
  };
  await show('browser:film', `${ORIGIN}/`);
  const moment = await invoke('browser:captureFrame', 'browser:film', 12.3456);
  // 12.3456 seconds round to 12346 ms, which gives both the file name and the timecode; at 30 fps
  // the moment is 370.368 frames in, hence frame 370.
  const path = expect.stringMatching(/^\.tdl\/work\/video-frames\/film-\w+\/frame-12346\.png$/);
  expect(moment).toMatchObject({ path, timecode: '0:12.346', frame: 370, width: 1920, height: 1080 });
  const { absolutePath } = moment as CompositionFrameCapture;
  // The file must hold the decoded picture, not the text of the data URL.
  expect(readFileSync(absolutePath, 'utf8')).toBe('PNG');
  await expect(invoke('browser:captureFrame', 'browser:film', -3)).rejects.toThrow('must name a non-negative number');
});
