/*
 * Saves linked media through saveDesignMedia and tries the link check on its own, without reaching
 * the network. The tests fill `answers`, which maps an exact URL to a function that builds its
 * response, and the replacement fetch notes in `asked` what was requested. One case leaves that
 * fetch out, so that the mocked DNS lookup decides instead. What is left in the folder afterwards
 * matters as much as the result, because a failed save must leave neither a finished nor a partial
 * file.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { lookup } from 'node:dns/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { saveDesignMedia } from './design-media.ts';
import { checkDesignMediaSource } from './remote-media.ts';

// Vitest lifts this above the imports, so modules that import `lookup` get the mock as well.
vi.mock('node:dns/promises', () => ({ lookup: vi.fn() }));

let directory: string;
let asked: string[];
let answers: Record<string, () => Response>;

/** The web, without a way out of the process. */
const web: typeof fetch = async (input) => {
  const url = input instanceof Request ? input.url : String(input);
  asked.push(url);
  const answer = answers[url];
  // Shaped like the error of Node's own fetch, with the real reason in `cause`. The test of
  // failures expects that inner text in the message.
  if (!answer) throw new TypeError('fetch failed', { cause: new Error(`no site at ${url}`) });
  return answer();
};
const save = (source: string, name?: string) => saveDesignMedia({ directory, source, name, fetch: web });
/**
 * Gives a function and not a response, because a body can be read only once and the first test
 * saves one URL four times.
 */
const file =
  (type: string, content = 'bytes') =>
  (): Response =>
    new Response(content, type === '' ? { headers: [['content-type', '']] } : { headers: { 'content-type': type } });

beforeEach(() => {
  // The folder `assets` does not exist yet, so a save has to create it. Cleaning up removes its
  // parent, the temporary folder.
  directory = join(mkdtempSync(join(tmpdir(), 'media-')), 'assets');
  asked = [];
  answers = {};
});
afterEach(() => rmSync(join(directory, '..'), { recursive: true }));

test('files get free names of their own, also when they are saved at once', async () => {
  answers['https://cdn.example/a/old%20hero.png?x=1'] = file('image/png; charset=binary');
  answers['https://cdn.example/clip.webm'] = file('application/octet-stream');
  const source = ' https://cdn.example/a/old%20hero.png?x=1 ';
  // Both saves named `hero` compete for one name, and the later one gets `hero-2`. Without a name,
  // `old%20hero.png` is decoded, loses its ending and becomes `old-hero`. From `../ü b` come first
  // `..-ü-b` and then `ü-b`, so no name leads out of the folder.
  const saved = await Promise.all([save(source, 'hero'), save(source, 'hero'), save(source), save(source, '../ü b')]);
  // Sorted, since it is open which of the two `hero` saves wins.
  expect(saved.map(({ filename }) => filename).toSorted()).toEqual([
    'hero-2.png',
    'hero.png',
    'old-hero.png',
    'ü-b.png',
  ]);
  // The declared type says nothing of the kind here, so the ending `.webm` decides.
  expect(await save('https://cdn.example/clip.webm')).toMatchObject({ filename: 'clip.webm', kind: 'video', bytes: 5 });
  // Four files and the clip: a leftover partial file would make it more.
  expect(readdirSync(directory)).toHaveLength(5);
  expect(readFileSync(join(directory, 'hero.png'), 'utf8')).toBe('bytes');
});

test('a file that came there during the download stays', async () => {
  const own = join(directory, 'sea.png');
  answers['https://cdn.example/sea.png'] = () =>
    new Response(
      new ReadableStream(
        {
          // Runs only when the body is read, which is after the name was reserved and found free.
          // The foreign file thus appears at the last moment, and only the final move can notice
          // it.
          pull(controller) {
            writeFileSync(own, 'own');
            controller.enqueue(new Uint8Array(8));
            controller.close();
          },
        },
        // Nothing before somebody reads.
        { highWaterMark: 0 },
      ),
      { headers: { 'content-type': 'image/png' } },
    );
  await expect(save('https://cdn.example/sea.png')).rejects.toThrow('EEXIST');
  expect(readdirSync(directory)).toEqual(['sea.png']);
  expect(readFileSync(own, 'utf8')).toBe('own');
});

test('nothing on this machine or its network is fetched, behind a redirect neither', async () => {
  for (const [source, reason] of [
    ['', 'source is empty'],
    [`https://a.example/${'a'.repeat(4_080)}`, 'source is longer than 4096 characters'],
    ['hero.png', 'source is not a URL'],
    ['http://cdn.example/a.png', 'source must be an https URL, and this one uses "http:"'],
    ['https://me:pw@cdn.example/a.png', 'source must not carry credentials'],
    ['https://2130706433/a.png', 'source must be a public host, and this one is on this machine or the local network'],
    ['https://[::1]/a.png', 'source must be a public host, and this one is on this machine or the local network'],
    ['https://169.254.169.254/', 'source must be a public host, and this one is on this machine or the local network'],
    ['https://intranet/a.png', 'source host must be a public name, and this one is a single label with no domain'],
  ] as const)
    expect(checkDesignMediaSource(source), source).toEqual({ ok: false, reason });
  answers['https://cdn.example/a.png'] = () =>
    new Response(null, { status: 302, headers: { location: 'https://192.168.0.1/a.png' } });
  // Resolves to the same address again, so the save runs in a circle until the limit stops it.
  answers['https://cdn.example/b.png'] = () => new Response(null, { status: 302, headers: { location: '/b.png' } });
  await expect(save('https://cdn.example/a.png')).rejects.toThrow(
    'The source redirected to a URL that cannot be fetched: source must be a public host',
  );
  // The private address was refused before any request went to it.
  expect(asked).toHaveLength(1);
  await expect(save('https://cdn.example/b.png')).rejects.toThrow('The source redirected more than 5 times.');
  // A public name may stand for a private address.
  vi.mocked(lookup).mockResolvedValue([{ address: '10.0.0.7', family: 4 }] as never);
  await expect(saveDesignMedia({ directory, source: 'https://cdn.example/c.png' })).rejects.toThrow(
    'The source leads to this machine or the local network.',
  );
});

test('an error page, an answer that is too large and a broken one leave no file', async () => {
  answers['https://cdn.example/film.mp4'] = file('text/html');
  answers['https://cdn.example/gone.png'] = () => new Response('', { status: 404 });
  // This stream never closes, so only the size ceiling can end the download.
  answers['https://cdn.example/endless.png'] = () =>
    new Response(new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(1024 * 1024)) }), {
      headers: { 'content-type': 'image/png' },
    });
  answers['https://cdn.example/broken.png'] = () =>
    new Response(
      new ReadableStream({
        // Fails once the download is under way, when a partial file already exists and has to be
        // removed.
        pull(controller) {
          controller.enqueue(new Uint8Array(8));
          controller.error(new Error('The line broke'));
        },
      }),
      { headers: { 'content-type': 'image/png' } },
    );
  for (const [name, message] of [
    ['film.mp4', 'The source is not an image, video or audio file: the server served "text/html".'],
    ['gone.png', 'The source answered with HTTP 404.'],
    ['endless.png', 'The source is larger than the 25 MB ceiling for image files.'],
    ['broken.png', 'The line broke'],
    ['absent.png', 'no site at https://cdn.example/absent.png'],
  ])
    await expect(save(`https://cdn.example/${name}`)).rejects.toThrow(message);
  // The folder itself is there, because it is made before the request is sent.
  expect(readdirSync(directory)).toEqual([]);
});
