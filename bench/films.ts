// Films in the running app: exports of a drawn film of 720p in both ways and of footage, the memory they take, scrubbing, and the window meanwhile: node bench/films.ts
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { AgentAtWork } from '../test/support/agents-at-work.ts';
import { writeNumberedFootage } from '../test/support/numbered-footage.ts';
import { printFigures } from './figures.ts';
import { printFrames } from './support/window.ts';

declare const api: PageApi;

const FPS = 30;
const SEEKS = 20;
const SHORT = 4;
const LONG = 16;

/**
 * The drawing code becomes the body of the function that gets the film's time in seconds. What is
 * passed as above comes after the canvas in the page, and the runtime's script after both, so the
 * elements exist when the last script looks them up.
 */
const pageOf = (draw: string, above = ''): string => `<!doctype html><title>Film</title>
  <style>html, body { margin: 0; height: 100% } canvas { display: block }</style>
  <canvas id="film" width="1280" height="720"></canvas>${above}<script src="./tdl-video.js"></script>
  <script>
    const canvas = document.getElementById('film'), context = canvas.getContext('2d');
    TDLVideo.useCanvas(canvas);
    TDLVideo.bind(async (seconds) => { ${draw} });
  </script>`;
/**
 * Sixty bars, one every 12 pixels down the 720, moving 200 pixels a second and wrapping at the
 * right edge. At second 1, bar 10 begins at (200 + 970) % 1280 = 1170.
 */
const DRAWN = `context.fillStyle = '#123'; context.fillRect(0, 0, 1280, 720); context.fillStyle = '#fff';
  for (let index = 0; index < 60; index++) context.fillRect((seconds * 200 + index * 97) % 1280, index * 12, 80, 8);`;
/**
 * The drawing waits for the seek. Without that, the canvas would get whatever frame the video
 * showed before.
 */
const FOOTAGE = `const video = document.getElementById('footage'); await TDLVideo.mediaReady(video);
  await TDLVideo.seekMedia(video, seconds); context.drawImage(video, 0, 0, 1280, 720);`;
const FILMS = {
  'drawn, short': { seconds: SHORT, page: pageOf(DRAWN) },
  'drawn, long': { seconds: LONG, page: pageOf(DRAWN) },
  captured: { seconds: SHORT, page: pageOf(DRAWN, '<p style="position:absolute;top:0;color:red">Above</p>') },
  'with footage': {
    seconds: SHORT,
    page: pageOf(FOOTAGE, '<video id="footage" src="assets/footage.mp4" muted hidden></video>'),
  },
};

await using work = await AgentAtWork.start('Claude Code');
const { page, folder } = work;
for (const [name, film] of Object.entries(FILMS)) {
  const at = join(folder, '.tdl/videos', name);
  mkdirSync(at, { recursive: true });
  writeFileSync(join(at, 'index.html'), film.page);
  const manifest = { width: 1_280, height: 720, fps: FPS, duration: film.seconds };
  writeFileSync(join(at, 'composition.json'), JSON.stringify(manifest));
  if (name === 'with footage') writeNumberedFootage(join(at, 'assets/footage.mp4'), film.seconds);
}
// Exports belong to a thread, and this first message makes one. Its ids are read from the list of
// recent threads once the answer is there.
await work.ask('Hello', { text: 'Good day.' });
await work.answered('Good day.');
const thread = await page.evaluate(async () => {
  const [recent] = await api.invoke('thread:listRecent');
  return { projectId: recent?.projectId ?? '', id: recent?.id ?? '' };
});

/** In MB, of the app and all that it has started. What several share is counted for each. */
function memoryInUse(): number {
  const pages = work.home.processes().map((pid) => {
    try {
      // The second field of statm is the number of resident pages. With pages of 4,096 bytes, 256
      // of them make 1 MB.
      return Number(readFileSync(`/proc/${pid}/statm`, 'utf8').split(' ')[1]);
    } catch {
      // A process may end between the listing and the reading, and then counts as nothing.
      return 0;
    }
  });
  return (pages.reduce((sum, each) => sum + each, 0) * 4_096) / 1_048_576;
}

/** Answers how long the frames took, without the start and the check, and the most memory meanwhile. */
async function exportFilm(name: string): Promise<{ took: number; memory: number }> {
  // The last job in the list is taken for the export just started, so exports have to run one at a
  // time. Before there is a job the answer is undefined.
  const look = () =>
    page.evaluate(async ({ projectId, id }) => (await api.invoke('video:jobs', projectId, id)).at(-1), thread);
  await page.evaluate(
    async ([{ projectId, id }, directory]) => {
      // The runtime is written with the timeline.
      await api.invoke('video:editorEnable', projectId, id, directory);
      await api.invoke('video:export', projectId, id, directory);
    },
    [thread, `.tdl/videos/${name}`] as const,
  );
  let [began, ended, memory] = [0, 0, 0];
  for (;;) {
    const job = await look();
    // The time begins at the first look that sees a frame stage and ends at the first later look
    // that sees another. With a look about every 20 ms, plus the time each look takes, a short
    // export is measured less exactly.
    if (job?.stage.startsWith('Frame ')) began ||= performance.now();
    if (began && !ended && !job?.stage.startsWith('Frame ')) ended = performance.now();
    if (job?.state === 'failed') throw new Error(job.error);
    // Stands after the line that sets the end, so a job first seen as completed right after its
    // frames still has one.
    if (job?.state === 'completed') return { took: ended - began, memory };
    // The most of the samples taken, so a peak between two looks is missed.
    memory = Math.max(memory, memoryInUse());
    await pause(20);
  }
}

for (const [name, { seconds }] of Object.entries(FILMS)) {
  const { took, memory } = await exportFilm(name);
  // The short film has 4 × 30 = 120 frames. Taking 2,000 ms for them would be 60.0 frames a
  // second.
  const rate = ((seconds * FPS * 1_000) / took).toFixed(1);
  console.log(`${name.padEnd(16)} ${rate.padStart(6)} frames a second   ${memory.toFixed(0).padStart(6)} MB at most`);
}

const tabId = await page.evaluate(
  async ({ projectId, id }) =>
    (await api.invoke('design:open', projectId, id, '.tdl/videos/with footage', 'index.html', false, 'video')).tabId,
  thread,
);
// The transport has no state until the film in the tab can be steered, and a seek before that
// would measure the loading.
while (!(await page.evaluate((tab) => api.invoke('browser:transportState', tab), tabId))) await pause(100);
const seeks: number[] = [];
for (let index = 0; index < SEEKS; index++) {
  const began = performance.now();
  // The times go up by 1.4 s and wrap at 4: 0, 1.4, 2.8, 0.2, 1.6 and so on. The twenty seeks thus
  // jump forward and back and do not ask for the same time twice.
  await page.evaluate(([tab, to]) => api.invoke('browser:transport', tab, 'freeze', to), [
    tabId,
    ((index * 7 * SHORT) / SEEKS) % SHORT,
  ] as const);
  seeks.push(performance.now() - began);
}
printFigures('a frame with footage after a seek', seeks);

/**
 * Left running on purpose: the page notes its frames while the export below goes on, and the
 * result is collected afterwards. Awaited here, it would measure an idle window.
 */
const gaps = page.evaluate(async () => {
  const times: number[] = [];
  for (let frame = 0; frame < 300; frame += 1)
    times.push(await new Promise<number>((resolve) => requestAnimationFrame(resolve)));
  // Since the first time is cut off, the same index in the full list is the frame before: times of
  // 0, 16 and 50 give gaps of 16 and 34.
  return times.slice(1).map((time, index) => time - (times[index] ?? time));
});
await exportFilm('drawn, short');
printFrames('a frame of the window during an export', await gaps);
