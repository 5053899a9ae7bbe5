/*
 * Lets a scripted agent make a four-second film and checks that the pictures it gets back are the
 * frames it asked for. The steps given to work.ask run in order: start, write the files, preview,
 * capture twice, then grade twice. What the agent was told is read from work.heard, and the
 * pictures from the last request to the model. The same thread then makes a poster, to see that
 * the Studio can go back and forth between both.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { AgentAtWork } from './support/agents-at-work.ts';
import { Browsing } from './support/browsing.ts';

const FOLDER = '.tdl/videos/launch';
/**
 * Ten frames a second put a frame at each tenth: 1.9 s is frame 19, the last red one, and 2 s is
 * frame 20, the first blue one. The two captures therefore sit on either side of the change, and
 * being one frame off would show as a wrong colour.
 */
const MANIFEST = { width: 320, height: 180, fps: 10, duration: 4, audioPolicy: 'silent' };
/** Red for two seconds, then blue. */
const PAGE = `<!doctype html><html lang="en"><title>Launch film</title>
<style>body { margin: 0 } canvas { width: 100%; display: block }</style>
<canvas width="320" height="180"></canvas><script src="./tdl-video.js"></script><script>
  const canvas = document.querySelector('canvas');
  const context = canvas.getContext('2d');
  TDLVideo.useCanvas(canvas);
  TDLVideo.bind((seconds) => {
    context.fillStyle = seconds < 2 ? '#f00' : '#00f';
    context.fillRect(0, 0, canvas.width, canvas.height);
  });
</script></html>`;

test(
  'an agent writes a film, looks at the very frames it asks for, and is graded on what it saw',
  { timeout: 300_000 },
  async () => {
    await using work = await AgentAtWork.start('Claude Code');
    const { app, page, folder, model } = work;
    const film = (operation: string, input: object = {}) =>
      work.call('tdl_util_use', { utility_id: 'tdl:video', operation, input: { directory: FOLDER, ...input } });
    const write = (name: string, content: string) => ({
      tool: 'Write',
      input: { file_path: join(folder, FOLDER, name), content },
    });
    const judged = { score: 9, evidence: 'The colours change at two seconds.' };
    // The times are what the agent claims to have looked at. Of a film of 4 s, 0, 2 and 3 leave
    // out the end and bring the demand for a closing frame, while 0, 2 and 4 are graded.
    const critique = (...times: number[]) =>
      film('critique', {
        entry: 'index.html',
        reviewEvidence: {
          frames: times.map((time) => ({ time, evidence: 'One colour.' })),
          playback: 'It changes once.',
          audio: 'Silent, as intended.',
        },
        dimensions: {
          philosophy: judged,
          hierarchy: judged,
          detail: judged,
          functionality: judged,
          innovation: judged,
        },
        fixes: [],
        criticalIssues: [],
      });

    await work.ask(
      '@tdl-video A film for the launch',
      film('start'),
      write('composition.json', JSON.stringify(MANIFEST)),
      write('index.html', PAGE),
      film('preview', { attention: 'focus' }),
      film('capture', { time: 1.9 }),
      film('capture', { time: 2 }),
      critique(0, 2, 3),
      critique(0, 2, 4),
      { text: 'The film is ready.' },
    );
    await work.answered('The film is ready.');
    const { heard } = work;
    // A failure would print all that the agent was told.
    for (const told of [
      'Reroruv video session',
      'Frame captured at 1.900s of 4s, 320x180.',
      'Inspect opening, middle and closing frames before grading the film',
      '"rubric":"video-v1"',
    ])
      expect([told, heard.includes(told)]).toEqual([told, true]);
    // The last request carries the conversation so far, pictures included. Asking for at least 100
    // characters passes over short data fields.
    const pictures = [...model.lastRequest.text.matchAll(/"data":"([^"]{100,})"/g)].map(([, data = '']) => data);
    // Shrunk to one pixel without alpha, each picture becomes three bytes, its overall colour.
    const colours = await Promise.all(
      pictures.map(async (data) => [
        ...(await sharp(Buffer.from(data, 'base64')).resize(1, 1).removeAlpha().raw().toBuffer()),
      ]),
    );
    // The list is compared as a whole, so a third picture or a swapped order would fail as well.
    expect(colours).toEqual([
      [255, 0, 0],
      [0, 0, 255],
    ]);

    // The tab shows the moving film again.
    await page.getByRole('tab', { name: 'Browser' }).click();
    const browsing = new Browsing(page);
    await browsing.shows('Launch film');
    await app.screenshot('video-agent');
    await page.getByRole('button', { name: 'Play', exact: true }).click();
    // The page paints blue from 2 s on, so this waits until playing has got that far.
    await expect.poll(() => browsing.colourAt(40, 20)).toBe('#00f');

    // A design of the same thread hides the film no more than the film hides it.
    await work.ask(
      '@tdl-design A poster for it',
      {
        tool: 'Write',
        input: { file_path: join(folder, '.tdl/designs/poster/index.html'), content: '<title>Poster</title>' },
      },
      work.call('tdl_util_use', {
        utility_id: 'tdl:design',
        operation: 'preview',
        input: { directory: '.tdl/designs/poster' },
      }),
      { text: 'The poster is ready.' },
    );
    await work.answered('The poster is ready.');
    const studio = page.getByRole('tabpanel', { name: 'Studio' });
    // The number is the place of the answer in the thread, counted from 0: the film came first,
    // the poster second. Going to the poster, the film and the poster again shows each of them
    // after the other had been open.
    for (const [answer, kind, name] of [
      [1, 'Design', 'poster'],
      [0, 'Film', 'launch'],
      [1, 'Design', 'poster'],
    ] as const) {
      await page.getByRole('button', { name: 'Show in the Studio' }).nth(answer).click();
      await studio.getByRole('combobox', { name: kind }).getByText(name).waitFor();
    }
  },
);
