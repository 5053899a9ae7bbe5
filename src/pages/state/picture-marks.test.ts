import { afterEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { withMarksBurned } from './picture-marks.ts';

afterEach(() => vi.unstubAllGlobals());

test('a message takes a copy of the picture with what was drawn on it, and other files as they are', async () => {
  const lines: string[] = [];
  class Path {
    text = '';
    moveTo = (x: number, y: number) => void (this.text += `M${x},${y}`);
    lineTo = (x: number, y: number) => void (this.text += ` L${x},${y}`);
  }
  class Canvas {
    readonly size: string;
    constructor(width: number, height: number) {
      this.size = `${width}x${height}`;
    }
    getContext = () => ({ drawImage() {}, stroke: (path: Path) => lines.push(path.text) });
    convertToBlob = async ({ type }: { type: string }) => new Blob([this.size], { type });
  }
  vi.stubGlobal('Path2D', Path);
  vi.stubGlobal('OffscreenCanvas', Canvas);
  vi.stubGlobal('createImageBitmap', async () => ({ width: 1_920, height: 1_080 }));
  const kept: string[] = [];
  const api = {
    readFile: async () => new Uint8Array(1),
    registerFileSelection: async (file: File) => {
      kept.push(await file.text());
      return `/kept/${file.name}`;
    },
  } as unknown as PageApi;

  const still = { path: '/shop/frame-500.png', name: 'frame-500.png', mime: 'image/png' };
  const notes = { path: '/shop/notes.md', name: 'notes.md', mime: 'text/markdown' };
  const files = [
    {
      ...still,
      marks: [
        [0.5, 0.5],
        [0, 0, 1, 1],
      ],
    },
    { ...still, marks: [] },
    notes,
  ];
  expect(await withMarksBurned(api, { id: 't', projectId: 'p' } as Thread, files)).toEqual([
    { ...still, path: '/kept/frame-500.png', size: 9 },
    still,
    notes,
  ]);
  expect(kept).toEqual(['1920x1080']);
  expect(new Set(lines)).toEqual(new Set(['M959.9,540 L960,540', 'M-0.1,0 L0,0 L1920,1080']));
});
