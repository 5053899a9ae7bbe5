import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { runProgram } from '../src/main/base/run-program.ts';

const here = import.meta.dirname;

/** The suite starts its client 26 times at once, which from source takes a minute of processor time. */
async function bundleClient(folder: string): Promise<string> {
  const outfile = join(folder, 'client.mjs');
  const entryPoints = [join(here, 'mcp-conformance-client.ts')];
  await build({ entryPoints, outfile, bundle: true, platform: 'node', format: 'esm' });
  copyFileSync(join(here, '../src/pages/styles/tokens.css'), join(folder, 'tokens.css'));
  return outfile;
}

/** The suite fails on a scenario that fails unlisted, and on a listed one that passes. */
test('the client scenarios of the MCP conformance suite pass, sign-in included', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'conformance-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const { code, stdout, stderr } = await runProgram(
    join(here, '../node_modules/.bin/conformance'),
    [
      'client',
      '--suite=all',
      '--timeout=70000',
      `--command="${process.execPath}" "${await bundleClient(folder)}"`,
      `--expected-failures=${join(here, 'mcp-conformance-outside.yml')}`,
    ],
    { cwd: folder, env: { ...process.env, TMPDIR: folder }, timeoutMs: 85_000, maxBytes: 10_000_000 },
  );
  const report = stripVTControlCharacters(stdout.toString() + stderr.toString());
  expect(code, report).toBe(0);
  expect(report.match(/^✓ /gm)?.length, report).toBeGreaterThanOrEqual(19);
});
