/*
 * Checks how answers about usage become rate limit windows and credits, and where the client gets
 * those answers. The first test hands plain objects to the parser. The other two run the client
 * against a shell script put on `PATH` and against a stubbed `fetch`, so they need neither an
 * installed program nor a server. The temporary folder is new for each test, and stubbed variables
 * and globals are restored after it.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openUsageProviderCandidates, parseOpenUsageAnswer } from '../agents/open-usage.ts';
import { OpenUsageClient } from './open-usage-client.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'open-usage-'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  await rm(folder, { recursive: true, force: true });
});

const limits = (resources: object, plan?: string) => ({ schema: 'limits', providers: { claude: { plan, resources } } });

test('both forms of an answer give the same kind of windows', () => {
  const resetsAt = '2026-12-26T12:00:00.000Z';
  // A utilization of 1.7 is capped at 100 percent, and 18,000 seconds become 300 minutes. With a
  // limit of 0 there is no percentage to work out, so that window keeps its limit alone.
  // `untouched` says nothing of what was used and gives no window.
  const answer = limits({
    session: { kind: 'consumption', utilization: 1.7, windowSeconds: 18_000, resetsAt },
    extra_usage: { kind: 'consumption', used: 5, limit: 0 },
    untouched: { kind: 'consumption', limit: 9, windowSeconds: 60 },
    wallet: { kind: 'balance', available: 12.5, unit: 'USD' },
  });
  expect(parseOpenUsageAnswer(answer, 'claude')).toEqual({
    rateLimits: [
      {
        id: 'openusage:claude:0:session',
        label: 'Session',
        usedPercent: 100,
        resetsAt: Date.parse(resetsAt),
        windowMinutes: 300,
      },
      { id: 'openusage:claude:0:extra_usage', label: 'Extra Usage', limit: 0 },
    ],
    credits: { hasCredits: true, balance: 12.5, planType: 'openusage' },
  });
  // An amount in `credits` is not reported as a balance, unlike the 12.5 in `USD` above; what
  // remains is that there are credits. A named plan takes the place of `openusage`.
  expect(
    parseOpenUsageAnswer(limits({ wallet: { kind: 'balance', available: 3, unit: 'credits' } }, 'Pro'), 'claude'),
  ).toEqual({ rateLimits: [], credits: { hasCredits: true, planType: 'Pro' } });

  // The text line gives no window but still counts, so the unnamed second line becomes "Limit 2".
  // Using 30 of 20 is capped at 100 percent with 0 remaining, 90,000 ms are 1.5 minutes, and a
  // reset time in seconds becomes milliseconds.
  const lines = [
    { type: 'text', label: 'Plan' },
    { type: 'progress', used: 30, limit: 20, periodDurationMs: 90_000, resetsAt: 1_800_000_000 },
  ];
  expect(
    parseOpenUsageAnswer(
      [
        { providerId: 'codex', lines },
        { providerId: 'claude', lines },
      ],
      'claude',
    ),
  ).toEqual({
    rateLimits: [
      {
        id: 'openusage:claude:legacy:1:1',
        label: 'Limit 2',
        usedPercent: 100,
        remaining: 0,
        limit: 20,
        resetsAt: 1_800_000_000_000,
        windowMinutes: 1.5,
      },
    ],
  });
  expect(parseOpenUsageAnswer({ error: 'unknown provider' }, 'claude')).toBeUndefined();
  expect(openUsageProviderCandidates('codex', 'openai')).toEqual(['codex', 'openai']);
});

test('an account with credentials of its own is read by the program, once for all who ask', async () => {
  const program = join(folder, 'openusage');
  // The script notes what it was asked for and fails for unknown names. Its label repeats
  // `PROBE_HOME`, which proves that the account's environment reached the program.
  await writeFile(
    program,
    `#!/bin/sh
echo "$1" >> "${folder}/calls"
[ "$1" = known ] || exit 1
echo '{"providerId":"known","lines":[{"type":"progress","label":"'"$PROBE_HOME"'","used":1,"limit":4}]}'
`,
  );
  await chmod(program, 0o755);
  // The folder goes first, so that this script is found before a program of the same name
  // elsewhere.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
  const client = new OpenUsageClient();
  const read = () =>
    client.readProviderUsage(['', '--version', 'other', 'known'], 'work', { PROBE_HOME: '/home/work' });
  // The first two reads overlap and share one run, and the third finds `known` already read. The
  // empty name and `--version` never reach the program.
  const readings = [...(await Promise.all([read(), read()])), await read()];
  expect(readings.map((reading) => reading?.rateLimits.map(({ label, usedPercent }) => [label, usedPercent]))).toEqual(
    Array(3).fill([['/home/work', 25]]),
  );
  // What nobody knew is asked again.
  expect((await readFile(join(folder, 'calls'), 'utf8')).trim().split('\n')).toEqual(['other', 'known', 'other']);
});

test('the default account is read from the server, by its older route where it has no other', async () => {
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(new URL(url).pathname);
    return url.includes('/usage/')
      ? Response.json({ providerId: 'a/b', lines: [{ type: 'progress', used: 1, limit: 2 }] })
      : new Response('', { status: 404 });
  });
  expect(await new OpenUsageClient().readProviderUsage(['a/b'])).toMatchObject({ rateLimits: [{ usedPercent: 50 }] });
  // The slash in the id is encoded, or it would split the id into two path segments.
  expect(asked).toEqual(['/v1/limits/a%2Fb', '/v1/usage/a%2Fb']);
});
