import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  antigravityAutoUpdateStampPath,
  antigravityModelSlugs,
  holdAntigravitySelfUpdate,
} from './antigravity-update-hold.ts';

test('models are told from notices', () => {
  expect(
    antigravityModelSlugs(
      'Available models\nerror\nError: x\r\ngemini-3-pro\tGemini 3 Pro\r\n\n  fast-1.5  \nsign in to view',
    ),
  ).toEqual(['gemini-3-pro', 'fast-1.5']);
});

test('an installed program finds that it has just looked for news', async () => {
  const HOME = mkdtempSync(join(tmpdir(), 'agy-'));
  const environment = { HOME, PATH: join(HOME, 'bin') };
  const stamp = antigravityAutoUpdateStampPath(environment);
  await holdAntigravitySelfUpdate(environment);
  expect(existsSync(join(HOME, '.gemini'))).toBe(false);
  mkdirSync(environment.PATH);
  writeFileSync(join(environment.PATH, 'agy'), '#!/bin/sh\n');
  chmodSync(join(environment.PATH, 'agy'), 0o755);
  await holdAntigravitySelfUpdate(environment);
  utimesSync(stamp, 1, 1);
  await holdAntigravitySelfUpdate(environment);
  expect(statSync(stamp)).toMatchObject({ size: 0 });
  expect(Date.now() - statSync(stamp).mtimeMs).toBeLessThan(10_000);
  rmSync(HOME, { recursive: true });
});
