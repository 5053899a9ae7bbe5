/*
 * Runs the preview service against a real folder and asks it over HTTP. The folder is built once,
 * with private names, a name full of markup and links that lead out of it, and the tests share the
 * one address and only read. They check what is served, what is refused and with which status, how
 * byte ranges are answered, and that another account gets nothing.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { formatBytes } from './directory-listing.ts';
import { DirectoryPreviewService } from './directory-preview-service.ts';

const home = mkdtempSync(join(tmpdir(), 'preview-'));
const previews = new DirectoryPreviewService();
/**
 * Set before the tests and ending in `/`, so that paths can be appended directly.
 */
let url: string;

beforeAll(async () => {
  mkdirSync(join(home, 'site/sub folder'), { recursive: true });
  // Beside the served folder, not in it: `way-out` and `away/secret.txt` both lead here.
  writeFileSync(join(home, 'secret.txt'), 'secret');
  writeFileSync(join(home, 'site/index.html'), '<p>Hi</p>');
  writeFileSync(join(home, 'site/ten.txt'), '0123456789');
  writeFileSync(join(home, 'site/empty'), '');
  writeFileSync(join(home, 'site/<b>&.txt'), '');
  symlinkSync('../secret.txt', join(home, 'site/way-out'));
  mkdirSync(join(home, 'site/.git'));
  for (const name of ['.env', '.git/config', 'server.pem']) writeFileSync(join(home, 'site', name), 'secret');
  // An ordinary name for a private file, which is refused only if the link's target is judged as
  // well.
  symlinkSync('.env', join(home, 'site/settings'));
  // Leads to `home`, so `site/away/site` is `site` again. Opening both paths at once must give one
  // and the same server.
  symlinkSync('..', join(home, 'site/away'));
  const [first, second] = await Promise.all([
    previews.open(join(home, 'site')),
    previews.open(join(home, 'site/away/site')),
  ]);
  expect(second).toEqual(first);
  ({ url } = first);
});
afterAll(async () => {
  await previews.dispose();
  rmSync(home, { recursive: true });
});

test('a folder is served with its pages at work, and nothing outside it', async () => {
  const page = await fetch(`${url}index.html`);
  expect([page.status, page.headers.get('content-type'), page.headers.get('cache-control'), await page.text()]).toEqual(
    [200, 'text/html; charset=utf-8', 'no-store', '<p>Hi</p>'],
  );
  // The folder's address gives the listing even though `index.html` exists.
  const listing = await (await fetch(url)).text();
  expect(listing).toContain('&lt;b&gt;&amp;.txt');
  expect(listing).not.toContain('<b>&');
  expect(listing).not.toMatch(/\.env|\.git|server\.pem/);
  expect(listing).toContain('href="./sub%20folder/"');
  // Not followed, so that the redirect itself can be seen: it adds the slash and keeps the query.
  const moved = await fetch(`${url}sub%20folder?x=1`, { redirect: 'manual' });
  expect([moved.status, moved.headers.get('location')]).toEqual([302, '/sub%20folder/?x=1']);
  // A private file gets the same 404 as a missing one, so the status does not reveal it. The
  // encoded `../` is a single path segment, which `fetch` sends as it stands, and it is refused as
  // malformed, like the broken escape `%zz`.
  for (const [path, status] of [
    ['way-out', 404],
    ['away/secret.txt', 404],
    ['%2e%2e%2fsecret.txt', 400],
    ['none', 404],
    ['%2eenv', 404],
    ['.git/config', 404],
    ['server.pem', 404],
    ['settings', 404],
    ['%zz', 400],
  ] as const) {
    expect((await fetch(url + path)).status, path).toBe(status);
  }
  const refused = await fetch(url, { method: 'POST' });
  expect([refused.status, refused.headers.get('allow')]).toEqual([405, 'GET, HEAD']);
  // A site whose name leads to this computer.
  const foreign = await new Promise<number | undefined>((resolve) => {
    // The connection still goes to the preview; only the Host header names another site.
    request(url, { headers: { host: 'site.example' } }, ({ statusCode }) => resolve(statusCode)).end();
  });
  expect(foreign).toBe(403);
});

test('parts of a file are served as they are asked for', async () => {
  // Both ends of a range count, so `0-0` is one byte. Asking for the last 20 of 10 bytes gives the
  // whole file, still as 206. A start at or past the end gets 416, and two ranges at once get the
  // full file with 200.
  for (const [file, range, status, contentRange, body] of [
    ['ten.txt', 'bytes=0-0', 206, 'bytes 0-0/10', '0'],
    ['ten.txt', 'bytes=5-', 206, 'bytes 5-9/10', '56789'],
    ['ten.txt', 'bytes=-20', 206, 'bytes 0-9/10', '0123456789'],
    ['ten.txt', 'bytes=10-', 416, 'bytes */10', ''],
    ['ten.txt', 'bytes=0-1,4-5', 200, null, '0123456789'],
    ['empty', 'bytes=0-', 416, 'bytes */0', ''],
  ] as const) {
    const answer = await fetch(url + file, { headers: { range } });
    expect([answer.status, answer.headers.get('content-range'), await answer.text()], range).toEqual([
      status,
      contentRange,
      body,
    ]);
  }
  const empty = await fetch(`${url}empty`);
  expect([empty.status, empty.headers.get('content-length')]).toEqual([200, '0']);
  // One decimal below 10 and none from there on: 12,300,000 becomes 12.3 and is shown as "12 MB".
  expect([undefined, 999, 1_000, 10_000, 12_300_000].map(formatBytes)).toEqual([
    '',
    '999 B',
    '1.0 kB',
    '10 kB',
    '12 MB',
  ]);
});

test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)(
  'another account of this computer gets nothing (needs root, to be another)',
  async () => {
    // Asked from a child process, because the connection then belongs to the account that the
    // child runs under.
    const ask = `fetch('${url}ten.txt').then(async (answer) => console.log(answer.status, await answer.text()))`;
    const answerTo = (uid: number): Promise<string> =>
      promisify(execFile)(process.execPath, ['-e', ask], { uid }).then(({ stdout }) => stdout.trim());
    // Account 0 is the one that runs the server, since the test is skipped for anyone but root.
    expect(await Promise.all([answerTo(0), answerTo(65_534)])).toEqual(['200 0123456789', '403 Forbidden']);
  },
);
