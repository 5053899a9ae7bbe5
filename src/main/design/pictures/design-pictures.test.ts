/*
 * Checks when DesignPictures photographs a page again and when it reuses the picture it has. Files
 * in a temporary folder get modification times set by hand, and a fake photographer counts its
 * calls, so each expected number is the running total of pictures taken so far.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AuthoredWorkPlacement } from '../roots/work-places.ts';
import { DesignPictures } from './design-pictures.ts';
import type { PagePhotographer } from './page-photographer.ts';

test('a picture is taken anew when what its page shares has changed, and never for a package', async () => {
  const absolute = mkdtempSync(join(tmpdir(), 'pictures-'));
  onTestFinished(() => rmSync(absolute, { recursive: true }));
  const write = (path: string, seconds: number): void => {
    const file = join(absolute, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
    // utimesSync takes seconds, so a time of 3 reaches the stamp as an mtimeMs of 3000.
    utimesSync(file, seconds, seconds);
  };
  write('index.html', 1);
  write('styles/site.css', 1);
  const take = vi.fn(async () => ({ dataUrl: 'data:,', width: 1, height: 1 }));
  const pictures = new DesignPictures({
    previews: { open: async () => ({ url: 'http://127.0.0.1:1/' }) as never },
    photographer: { take } as unknown as PagePhotographer,
    discovery: { ensureScreenStates: () => undefined },
  });
  const place = { absolute, display: 'home' } as AuthoredWorkPlacement;
  const takenAfter = async (path: string, seconds: number): Promise<number> => {
    write(path, seconds);
    await pictures.thumbnail(place, 'design', null);
    return take.mock.calls.length;
  };
  expect(await takenAfter('styles/site.css', 1)).toBe(1);
  // The time 5 is newer than all else here, but the walk leaves out node_modules, so the stamp
  // stays at 1000 and the known picture is used.
  expect(await takenAfter('node_modules/kit/kit.css', 5)).toBe(1);
  expect(await takenAfter('styles/site.css', 3)).toBe(2);
  expect(await takenAfter('records.json', 5)).toBe(2);
  // Among JSON files only the two of a film count towards the stamp. It rises from 3000 to 5000
  // here, while records.json with the same time left it alone.
  expect(await takenAfter('studio.json', 5)).toBe(3);
});
