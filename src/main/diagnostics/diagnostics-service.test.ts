/*
 * Checks the report file as a reader would get it, then the rules for where it may be written. A
 * fixture gives each test its own database and config folder, and removes both when the test's
 * scope ends. The first test plants secrets, paths and private words in the database and the logs
 * and makes sure that none of them reach the file. The second covers missing logs and refused
 * destinations.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { testDatabase } from '../database/test-database.ts';
import { DiagnosticsService } from './diagnostics-service.ts';
import { logDayName } from '../base/log-paths.ts';

const METADATA = { appName: 'App', appVersion: '1.0.0', platform: 'linux', platformRelease: '6', architecture: 'x64' };

async function fixture() {
  const configRoot = mkdtempSync(join(tmpdir(), 'reroruv-diagnostics-'));
  const database = await testDatabase();
  return {
    configRoot,
    database,
    service: new DiagnosticsService(database, { configRoot }),
    // Runs by itself at the end of a scope that declared the fixture with using, even when an
    // expectation fails.
    [Symbol.dispose]: () => {
      database[Symbol.dispose]();
      rmSync(configRoot, { recursive: true });
    },
  };
}

it('tells what happened without credentials, paths, titles or words', async () => {
  using test = await fixture();
  test.database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('p', 'Garden', '/srv/secret-garden', 9, 1, 2)",
  );
  test.database.run(
    "INSERT INTO threads (id, project_id, provider_id, title, status, session_id, settings, created_at, updated_at, last_activity) VALUES ('t', 'p', 'x', 'My roses', 'completed', 's', '{\"permissionLevel\":\"auto_review\"}', 1, 2, 3)",
  );
  const day = join(test.configRoot, 'logs', logDayName());
  mkdirSync(day, { recursive: true });
  // Each message hides something different: a bearer token, basic credentials, a JSON password, a
  // token in a URL, an environment variable, and a project path next to the home folder.
  const messages = [
    'Authorization: Bearer abc.def',
    'sent Authorization: Basic dXNlcjpwYXNz',
    '{"password":"rose bush"}',
    'GET https://x.test/?access_token=abc&page=2',
    'GITHUB_TOKEN=ghp_1',
    `opened /srv/secret-garden/beds and ${homedir()}/notes`,
  ];
  // Eight lines go in and six entries come out: the first is no JSON, and the last has no message.
  writeFileSync(
    join(day, 'main.jsonl'),
    [
      'not json',
      ...messages.map((message) => JSON.stringify({ timestamp: 'now', level: 'warn', message })),
      '{"level":"info"}',
    ].join('\n'),
  );
  // Lies outside the day folder, so it is found just through the fallback to the flat file. The
  // empty risk, the patterns and the reason must not show up.
  writeFileSync(
    join(test.configRoot, 'logs/permission-events.jsonl'),
    JSON.stringify({ timestamp: 5, threadId: 't', reply: 'once', risk: '', patterns: ['rm roses'], reason: 'x' }),
  );
  const path = await test.service.writeReport(join(test.configRoot, 'report.json'), METADATA);
  const text = readFileSync(path, 'utf8');
  // The project name Garden may stay, but its path may not. The word rose covers the thread title,
  // the password and the command pattern at once.
  expect(text).not.toMatch(/abc|dXNl|rose|ghp_1|secret-garden|session_id/);
  expect(text).not.toContain(homedir());
  const report = JSON.parse(text);
  // Compares an array, so the order of the top-level keys is checked too.
  expect(Object.keys(report)).toEqual([
    'schemaVersion',
    'generatedAt',
    'metadata',
    'logs',
    'permissionEvents',
    'projects',
    'auxiliaryUsage',
    'warnings',
  ]);
  expect(report).toMatchObject({
    warnings: [],
    permissionEvents: [{ timestamp: 5, threadId: 't', reply: 'once' }],
    projects: [
      {
        id: 'p',
        name: 'Garden',
        hidden: false,
        threads: [{ id: 't', permissionLevel: 'auto_review', hasSession: true }],
      },
    ],
  });
  expect(report.logs).toHaveLength(6);
  // The level warn is not among the levels the report passes on, so it turns into unknown. The
  // redaction also takes the rest of the query string.
  expect(report.logs[3]).toEqual({
    timestamp: 'now',
    level: 'unknown',
    message: 'GET https://x.test/?access_token=[REDACTED]',
  });
  // A limit of 1 keeps the newest entry, which is the last line of the file.
  expect((await test.service.createReport(METADATA, { logLimit: 1 })).logs).toMatchObject([
    { message: 'opened [PROJECT]/beds and ~/notes' },
  ]);
});

it('writes only a regular file in a folder that exists', async () => {
  using test = await fixture();
  expect(await test.service.createReport(METADATA)).toMatchObject({
    logs: [],
    warnings: ['Unable to read main logs', 'Unable to read permission events'],
  });
  // What the link points to does not matter, since the link itself is refused.
  symlinkSync('/etc/hostname', join(test.configRoot, 'link'));
  const write = (path: string) => test.service.writeReport(path, METADATA);
  await expect(write('report.json')).rejects.toThrow('must be an absolute path');
  // Built as plain text because join would resolve the two dots before the service sees them.
  await expect(write(`${test.configRoot}/a/../b.json`)).rejects.toThrow('cannot contain parent traversal');
  await expect(write(join(test.configRoot, 'missing/b.json'))).rejects.toThrow('ENOENT');
  await expect(write(join(test.configRoot, 'link'))).rejects.toThrow('must be a regular file');
  await expect(write(test.configRoot)).rejects.toThrow('must be a regular file');
});
