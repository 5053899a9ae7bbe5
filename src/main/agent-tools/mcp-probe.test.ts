/*
 * Runs the probe against a real child process to check how each configuration format fills in
 * environment variables. The small server reports its `KEY` variable as its own name, so the
 * probe's `serverName` reveals what the process was given.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import type { McpFileFormat } from '../../lib/types/tools/capability.ts';
import { type McpProbeDependencies, probeMcpServer } from './mcp-probe.ts';

/**
 * Home and configuration lookups land in an empty directory, which keeps the files of the
 * machine's user out of the test.
 */
const scratch = mkdtempSync(join(tmpdir(), 'probe-'));
vi.stubEnv('XDG_CONFIG_HOME', scratch).stubEnv('HOME', scratch).stubEnv('TRACKER_KEY', 'sesame');
afterAll(() => rmSync(scratch, { recursive: true, force: true }));

/** Answers its key for its name. */
const SERVER = `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id } = JSON.parse(line);
  const result = { serverInfo: { name: process.env.KEY }, tools: [] };
  if (id) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
})`;

// The rows cover a variable that is set, a missing one with a fallback, the `{env:…}` spelling,
// and a format without substitution, whose text must arrive untouched.
test.for<[McpFileFormat, key: string, known: string]>([
  ['claude', '${TRACKER_KEY}', 'sesame'],
  ['claude', '${NO_SUCH_KEY:-open}', 'open'],
  ['opencode', '{env:TRACKER_KEY}', 'sesame'],
  ['cline', '${TRACKER_KEY}', '${TRACKER_KEY}'],
])('a server of %s is tested with the key that its harness would give it: %s', async ([format, KEY, known]) => {
  const deps: McpProbeDependencies = {
    registry: { get: async () => undefined },
    vault: { resolve: async () => '' },
    oauth: { accessToken: async () => null, noteChallenge: async () => {} },
    readNativeServer: async ({ serverName: name, configPath }) => ({
      name,
      configPath,
      enabled: true,
      transport: 'stdio',
      command: process.execPath,
      args: ['-e', SERVER],
      environment: { KEY },
    }),
  };
  const source = { kind: 'mcp', configPath: '', format, serverName: 'Tracker' } as const;
  expect(await probeMcpServer(deps, { kind: 'native', source })).toMatchObject({ ok: true, serverName: known });
});
