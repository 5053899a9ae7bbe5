/*
 * Takes one film from the agent's first draft through cutting by hand, an edit by the agent and
 * export to a finished file. The footage carries its frame number in the picture, so the test can
 * tell which source frame stands at any moment, both in the window and in the exported file. The
 * cuts build on each other and end up in studio.json, which edit() reads afresh at each call.
 * Later steps depend on that state: the agent's edit addresses the second clip left by the cuts,
 * and the numbers expected in the export follow from both.
 */
import { createHash } from 'node:crypto';
import { copyFileSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { VideoEdit } from '../src/lib/types/video.ts';
import { RunningApp } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { Browsing } from './support/browsing.ts';
import { say } from './support/person.ts';
import { hearsHighTone, probe, readFrameNumbers, writeNumberedFootage } from './support/numbered-footage.ts';

/**
 * Lives in the window, not in this process, so it is used only inside page.evaluate. The
 * declaration gives it a type and no value.
 */
declare const api: PageApi;

const FOLDER = '.tdl/videos/tour';
const FPS = 30;
/**
 * The film lasts 3 s and its footage 4 s, so the clip fills the film and is listed with 3.00 s,
 * not with its full length.
 */
const MANIFEST = { width: 320, height: 180, fps: FPS, duration: 3, audioPolicy: 'required' };
/**
 * Drawing waits for the seek to end. Otherwise the canvas could get the picture of an earlier
 * moment, and the numbers read from it would be wrong.
 */
const PAGE = `<!doctype html><html lang="en"><title>Tour</title>
<style>html, body { margin: 0; height: 100%; background: #000 } #film { width: 100%; height: 100%; object-fit: contain; display: block }</style>
<canvas id="film" width="320" height="180"></canvas>
<video id="footage" src="assets/footage.mp4" muted hidden></video>
<script src="./tdl-video.js"></script>
<script>
  const canvas = document.getElementById('film'), context = canvas.getContext('2d');
  const footage = document.getElementById('footage');
  TDLVideo.useCanvas(canvas);
  TDLVideo.bind(async (seconds) => {
    await TDLVideo.mediaReady(footage);
    await TDLVideo.seekMedia(footage, seconds);
    context.drawImage(footage, 0, 0, canvas.width, canvas.height);
    TDLVideo.drawCaptions(context, seconds, canvas.width, canvas.height);
  });
</script></html>`;

test(
  'a film that an agent writes plays, is cut by pointer and by keyboard, and is exported frame by frame as it was cut',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, folder, home } = work;
    const at = join(folder, FOLDER);
    writeNumberedFootage(join(at, 'assets/footage.mp4'), 4);
    const insert = join(home.makeFolder('clips'), 'insert.mp4');
    writeNumberedFootage(insert, 2);
    const film = (operation: string, input: object = {}) =>
      work.call('tdl_util_use', { utility_id: 'tdl:video', operation, input: { directory: FOLDER, ...input } });
    const write = (name: string, content: string) => ({ tool: 'Write', input: { file_path: join(at, name), content } });
    await work.ask(
      '@tdl-video A short tour',
      film('start'),
      write('composition.json', JSON.stringify(MANIFEST)),
      write('index.html', PAGE),
      film('preview'),
      film('capture', { time: 1 }),
      { text: 'The film is ready.' },
    );
    await work.answered('The film is ready.');
    expect(work.heard.includes('320x180')).toBe(true);

    await page.getByRole('button', { name: 'More tabs' }).click();
    await page.getByRole('menuitem', { name: 'Studio' }).click();
    await page.getByRole('button', { name: 'Play', exact: true }).click();
    await page.getByText(/^0:0[1-3] of 0:03$/).waitFor();
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    await page.getByText('The timeline takes only the footage').waitFor();
    await page.getByRole('button', { name: 'Edit the film' }).click();
    const timeline = page.getByRole('group', { name: 'Timeline' });
    // A clip is named after its file, its start and its length, so waiting for a name is how this
    // test checks the result of each cut.
    const clip = (name: string) => timeline.getByRole('button', { name });
    await clip('footage.mp4, from 0:00.00 for 3.00 s').waitFor();

    // Written before the button is pressed, so that the path is there when the import asks for
    // files.
    writeFileSync(join(home.folder, 'dialog-answers-0.json'), JSON.stringify([[folder], [insert]]));
    await page.getByRole('button', { name: 'Import files' }).click();
    await page.getByTitle('Put it at the playhead').filter({ hasText: 'insert.mp4' }).click();
    await clip('insert.mp4, from 0:03.00 for 2.00 s').waitFor();
    // The same content under another name, so that its entry in the list cannot be mistaken for
    // the imported one.
    const dropped = join(home.makeFolder('clips'), 'dropped.mp4');
    copyFileSync(insert, dropped);
    const target = await timeline.boundingBox();
    // The mouse of Playwright cannot carry files from outside the window, so the drag is sent over
    // the browser's own protocol, in the order of a real one: enter, over, drop.
    const protocol = await page.context().newCDPSession(page);
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await protocol.send('Input.dispatchDragEvent', {
        type,
        x: (target?.x ?? 0) + 300,
        y: (target?.y ?? 0) + 60,
        data: { items: [], files: [dropped], dragOperationsMask: 1 },
      });
    await page.getByTitle('Put it at the playhead').filter({ hasText: 'dropped.mp4' }).waitFor();

    // By pointer: the first clip becomes shorter, and the second follows it. Neither snaps to where the film stopped.
    const playhead = page.getByRole('slider', { name: 'Playhead' });
    await playhead.focus();
    await page.keyboard.press('Home');
    const drag = async (name: string, grip: 'middle' | 'end', seconds: number): Promise<void> => {
      const box = await clip(name).boundingBox();
      if (!box) throw new Error(`${name} is not shown`);
      // Pixels per second, from the width shown and the length in the name. A clip 300 px wide and
      // named "for 3.00 s" gives 100, so -1 second becomes 100 px to the left.
      const scale = box.width / Number(/for (.*) s/.exec(name)?.[1]);
      // The end is gripped 3 px inside the clip, since a point beyond its edge would miss it.
      const [x, y] = [box.x + (grip === 'end' ? box.width - 3 : box.width / 2), box.y + 8];
      await page.mouse.move(x, y);
      await page.mouse.down();
      // Stopping halfway gives the editor more than one movement to follow between press and
      // release.
      await page.mouse.move(x + (seconds * scale) / 2, y);
      await page.mouse.move(x + seconds * scale, y);
      await page.mouse.up();
    };
    await drag('footage.mp4, from 0:00.00 for 3.00 s', 'end', -1);
    // From 3.00 s this leads to 2.01 s, a little beside the new end of the first clip. The editor
    // is to bring it to 2.00 s exactly.
    await drag('insert.mp4, from 0:03.00 for 2.00 s', 'middle', -0.99);
    await clip('insert.mp4, from 0:02.00 for 2.00 s').waitFor();

    // By keyboard: the first clip is split, its second half goes and comes back, and goes again.
    const goTo = async (frame: number): Promise<void> => {
      await playhead.focus();
      await page.keyboard.press('Home');
      for (let tens = 0; tens < Math.floor(frame / 10); tens++) await page.keyboard.press('Shift+ArrowRight');
      for (let ones = 0; ones < frame % 10; ones++) await page.keyboard.press('ArrowRight');
      await expect
        .poll(() => playhead.getAttribute('aria-valuenow').then((now) => Math.round(Number(now) * FPS)))
        .toBe(frame);
    };
    await goTo(30);
    // Frame 30 is 1.00 s, so the clip of 2 s falls into two halves of 1 s.
    await page.keyboard.press('s');
    await clip('footage.mp4, from 0:01.00 for 1.00 s').click();
    // The half is taken out together with its gap, so the insert moves up from 2.00 s to 1.00 s.
    await page.keyboard.press('Shift+Delete');
    await clip('insert.mp4, from 0:01.00 for 2.00 s').waitFor();
    await page.keyboard.press('Control+z');
    await clip('footage.mp4, from 0:01.00 for 1.00 s').waitFor();
    await page.keyboard.press('Control+Shift+z');
    await clip('insert.mp4, from 0:01.00 for 2.00 s').click();
    // With a clip chosen, the arrow moves the clip and not the playhead. One frame is 1/30 s,
    // shown as 0.03.
    await page.keyboard.press('ArrowRight');
    await clip('insert.mp4, from 0:01.03 for 2.00 s').waitFor();
    await page.keyboard.press('ArrowLeft');
    await clip('insert.mp4, from 0:01.00 for 2.00 s').waitFor();
    await goTo(60);
    // The insert is still chosen and its end is cut back to the playhead: from 1.00 s to frame 60,
    // which is 2.00 s, leaves 1.00 s.
    await page.keyboard.press(']');
    await clip('insert.mp4, from 0:01.00 for 1.00 s').waitFor();
    await app.screenshot('film-editor');
    const edit = (): VideoEdit => JSON.parse(readFileSync(join(at, 'studio.json'), 'utf8')).edit;
    const cuts = () => edit().clips.map(({ start, duration }) => [start, duration]);
    await expect.poll(cuts).toEqual([
      [0, 1],
      [1, 1],
    ]);
    // What the picture shows on both sides of the cut is what the file will show.
    const browsing = new Browsing(page);
    // Reads the number as eight columns across the picture, white for 1, with the highest bit at
    // the left. Frame 29 is 00011101: three black columns, three white, one black, one white. Each
    // column is sampled at its centre.
    const shownNumber = async (): Promise<number> => {
      const { width, height } = (await browsing.picture.boundingBox()) ?? { width: 0, height: 0 };
      // The film is centred and takes the full width, so its height follows from 180/320. The row
      // read lies a quarter of that height above the middle.
      const y = height / 2 - (width * 180) / 320 / 4;
      const bits = Array.from({ length: 8 }, (_, bit) => browsing.colourAt(((bit + 0.5) * width) / 8, y));
      return (await Promise.all(bits)).reduce((number, colour) => number * 2 + (colour === '#fff' ? 1 : 0), 0);
    };
    // The cut is at frame 30. Before it the footage still shows its own number, 29. After it the
    // insert counts from its own beginning, so frame 31 of the film shows 1.
    for (const [frame, number] of [
      [29, 29],
      [31, 1],
    ] as const) {
      await goTo(frame);
      await expect.poll(shownNumber).toBe(number);
    }

    // A slider keeps its own keys, and the picture leaves them to the film.
    await page.getByRole('button', { name: 'Cover an area' }).click();
    const amount = page.getByRole('slider', { name: 'Amount' });
    await amount.press('ArrowLeft');
    expect(Number(await amount.inputValue())).toBeLessThan(100);
    const picture = await browsing.picture.boundingBox();
    await browsing.click((picture?.width ?? 0) / 2, (picture?.height ?? 0) / 2);
    await page.keyboard.press('Delete');
    // The cover has to be gone before the export, where the numbers are read from the picture
    // again.
    await clip('Covered area').waitFor({ state: 'detached' });
    await page.keyboard.press('Escape');

    // The agent cuts, too, and what it changed waits to be looked at.
    const revision = () =>
      createHash('sha256')
        .update(JSON.stringify(JSON.parse(readFileSync(join(at, 'studio.json'), 'utf8'))))
        .digest('hex');
    // Kept from before the agent's edit, to be sent later as a revision that is out of date.
    const before = revision();
    await page.keyboard.press('Escape');
    // The input is a function, so that the revision and the clip's id are read from the file when
    // the call is made. With sourceStart 1 the second part begins at frame 30 of the insert.
    work.model.script(
      work.call('tdl_util_use', () => ({
        utility_id: 'tdl:video',
        operation: 'edit',
        input: {
          directory: FOLDER,
          revision: revision(),
          operations: [
            { op: 'duration', seconds: 2 },
            { op: 'set-clip', clipId: edit().clips[1]?.id, sourceStart: 1 },
          ],
        },
      })),
      { text: 'The second part begins later.' },
    );
    await say(page, 'Begin the second part a second later');
    await work.answered('The second part begins later.');
    // Saves a fresh document under the old revision. Passing String as the second handler turns
    // the refusal into text that can be handed back from the window, and "saved" would show that
    // the edit was overwritten.
    const refused = await page.evaluate(
      async ([directory, old]) => {
        const [thread] = await api.invoke('thread:listRecent');
        const { document } = await api.invoke('video:studio', thread!.projectId, thread!.id, directory!);
        return api
          .invoke('video:save', thread!.projectId, thread!.id, directory!, { ...document, captions: [] }, old!)
          .then(() => 'saved', String);
      },
      [FOLDER, before],
    );
    expect(refused).toContain('The agent changed these controls. Reload them before saving.');
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    await timeline.getByRole('button', { name: 'Agent edit, not looked at yet' }).click();
    await expect.poll(() => edit().changes.every(({ reviewed }) => reviewed)).toBe(true);
    await app.screenshot('film-reviewed');

    await page.getByRole('button', { name: 'Export', exact: true }).click();
    await page.getByRole('button', { name: 'Show in folder' }).waitFor();
    const [file = ''] = globSync('.tdl/work/video-exports/*/tour.mp4', { cwd: folder });
    const exported = join(folder, file);
    // Frames 0 to 29 come from the footage and 30 to 59 from the insert, which now starts one
    // second in. The numbers therefore run from 0 to 59 without a break, and a lost, doubled or
    // shifted frame would show.
    expect(readFrameNumbers(exported)).toEqual(Array.from({ length: 2 * FPS }, (_, frame) => frame));
    // The second part begins with the high tone, within a frame of its picture.
    expect([1 - 2 / FPS, 1 + 1 / FPS].map((at) => hearsHighTone(exported, at))).toEqual([false, true]);
    const { streams, format } = probe(exported);
    expect(streams.find(({ codec_type: type }) => type === 'video')).toMatchObject({
      width: 320,
      height: 180,
      nb_read_frames: '60',
    });
    // One decimal allows less than 0.05 s of difference, as sound and picture need not end at the
    // same instant.
    expect(Number(format.duration)).toBeCloseTo(2, 1);

    // One that is stopped leaves the file before it as it was, and nothing else.
    const content = readFileSync(exported);
    await page.getByRole('button', { name: 'Close', exact: true }).click();
    await page.getByRole('button', { name: 'Export', exact: true }).click();
    await page.getByRole('button', { name: 'Stop', exact: true }).click();
    await page.getByText('Video job cancelled').waitFor();
    expect(readFileSync(exported).equals(content)).toBe(true);
    expect(readdirSync(dirname(exported)).toSorted()).toEqual(['closing.jpg', 'middle.jpg', 'opening.jpg', 'tour.mp4']);

    await page.getByRole('button', { name: 'Close', exact: true }).click();
    await page.getByRole('button', { name: 'Export', exact: true }).click();
    // Stop is shown while an export runs, so waiting for it makes sure that the kill hits one at
    // work.
    await page.getByRole('button', { name: 'Stop', exact: true }).waitFor();
    // SIGKILL cannot be caught, so the app has no chance to tidy up. The next start on the same
    // home has to find out by itself that the export was cut off.
    await app.stop('SIGKILL');
    await using next = await RunningApp.start(home);
    await next.page.getByText(/^The export of tour was cut off/).waitFor();
  },
);
