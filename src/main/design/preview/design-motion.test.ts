import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { DirectoryPreviewService } from '../directory-preview-service.ts';
import { DesignMotionService } from './design-motion-service.ts';

test('a motion is written into the screen that was read, once, and between two checkpoints', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'motion-'));
  const previews = new DirectoryPreviewService();
  onTestFinished(async () => {
    await previews.dispose();
    rmSync(folder, { recursive: true });
  });
  const labels: string[] = [];
  const service = new DesignMotionService({
    previews,
    // Reading and applying need no browser. Without one, only what runs in a page must fail.
    browser: async () => null,
    places: {
      find: async () => ({
        root: { path: folder, appOwned: false, gitMode: false, assistantId: null },
        absolute: folder,
        relative: '',
        display: 'shop',
      }),
    },
    defaultRoot: () => '',
    checkpoint: async (_context, { label }) => labels.push(label),
  });
  const context = { projectId: 'p', threadId: 't' };
  const target = { directory: 'shop', entry: 'index.html', targetId: 'hero' };
  const path = join(folder, 'index.html');
  // The é takes two bytes but is one character, so the exact match below also shows that the text
  // survives decoding, slicing and writing.
  writeFileSync(path, '<head><title>é</title></head><h1 id="hero">Hi</h1>');
  const motion = {
    purpose: 'continuity',
    trigger: 'enter',
    frequency: 'occasional',
    duration: 'reveal',
    easing: 'ease-out',
    from: { opacity: 0 },
    to: {},
  };
  const read = async () => (await service.read(target, context)) as { revision: string; style: string | null };
  const first = await read();
  expect(first.style).toBeNull();
  await service.apply({ ...target, revision: first.revision, motion }, context);
  // The first apply has changed the hash. This one is refused before its first checkpoint, which
  // is why the labels below number four and not five or six.
  await expect(service.apply({ ...target, revision: first.revision, motion }, context)).rejects.toThrow(
    'The screen has changed since it was read.',
  );
  const second = await read();
  expect(second.style).toContain('@keyframes tdl-motion-hero');
  await service.apply({ ...target, revision: second.revision, motion: { ...motion, duration: 'control' } }, context);
  // Anchored at both ends, the pattern leaves room for a single style block, so the second motion
  // must have replaced the first.
  expect(readFileSync(path, 'utf8')).toMatch(
    /^<head><title>é<\/title><style data-tdl-motion="hero">[^<]*160ms[^<]*<\/style>\n<\/head><h1 id="hero">Hi<\/h1>$/,
  );
  expect(labels).toEqual([
    'Before the motion of hero',
    'Motion of hero',
    'Before the motion of hero',
    'Motion of hero',
  ]);
  // The default sample time passes the range check, so the refusal comes from the missing browser.
  await expect(service.inspect(target, context)).rejects.toThrow('There is no window');
});
