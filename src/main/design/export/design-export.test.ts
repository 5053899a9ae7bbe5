/*
 * Exports a temporary folder of 26 small pages as Markdown and as an archive, then adds a file
 * that is too large.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { DesignExporter } from './design-export.ts';

test('an export tells how many pages did not fit, or which file is too large, and an archive holds all pages', async () => {
  const projectRoot = mkdtempSync(join(tmpdir(), 'export-'));
  onTestFinished(() => rmSync(projectRoot, { recursive: true }));
  for (let count = 0; count < 26; count += 1) writeFileSync(join(projectRoot, `page-${count}.html`), '<p>Hello</p>');
  // Stands in for previews and the browser, and throws if either is called, so the test also shows
  // that these two formats need neither.
  const unused = (): never => {
    throw new Error('Nothing is printed.');
  };
  const exporter = new DesignExporter({ previews: { open: unused }, web: unused });
  const design = { projectRoot, directory: '.', entry: null, defaultRoot: '' };
  // 24 of the 26 pages are taken in, which leaves 2.
  expect(await exporter.exportDesign({ ...design, format: 'markdown' })).toMatchObject({ leftOut: 2 });
  expect(await exporter.exportDesign({ ...design, format: 'zip' })).toMatchObject({ leftOut: 0 });
  writeFileSync(join(projectRoot, 'film.mp4'), '');
  // Grows the empty file to 17 MiB without writing its content, just above the limit for one file.
  truncateSync(join(projectRoot, 'film.mp4'), 17 * 1024 * 1024);
  await expect(exporter.exportDesign({ ...design, format: 'zip' })).rejects.toThrow('film.mp4 is larger than 16 MiB');
});
