/*
 * Runs `inlineArtifactMessage` on real files in a temporary folder, whose subfolder `work` is the
 * workspace. The cases share these files and depend on their order.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { inlineArtifactMessage } from './inline-artifact.ts';

test('only a file of the workspace that a page can show becomes a message', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'artifact-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const root = join(folder, 'work');
  mkdirSync(root);
  // Without `content` nothing is written, for a path that exists already.
  const render = async (path: string, content?: string) => {
    if (content !== undefined) writeFileSync(join(root, path), content);
    return (await inlineArtifactMessage({ path }, { root, projectId: 'ledger', threadId: 'one' })).parts;
  };
  // A run of four tildes in the page needs a fence of five.
  expect(await render('page.html', '~~~~')).toMatchObject([{ text: '~~~~~artifact-html\n~~~~\n~~~~~' }]);
  expect(await render('a b.mp3', 'sound')).toMatchObject([
    { mime: 'audio/mpeg', url: expect.stringMatching(/^appfile:\/\/thread\/ledger\/one\/a%20b\.mp3\?v=\d+$/) },
  ]);
  await expect(render('../outside.svg', '<svg/>')).rejects.toThrow('inside this thread workspace');
  // The link lies inside the workspace, but its target is the file that the case before wrote
  // outside.
  symlinkSync(join(folder, 'outside.svg'), join(root, 'link.svg'));
  await expect(render('link.svg')).rejects.toThrow('inside this thread workspace');
  await expect(render('paper.pdf', 'text')).rejects.toThrow('Unsupported artifact format');
  await expect(render('empty.png', '')).rejects.toThrow('nonempty file');
  // Exactly 64,000 bytes is already too large.
  await expect(render('large.html', 'x'.repeat(64_000))).rejects.toThrow('smaller than 64000 bytes');
});
