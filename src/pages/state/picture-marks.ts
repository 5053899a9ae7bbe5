import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { scopeOf } from '../composer/attachments.ts';
import type { DraftFile } from './drafts.ts';

/** A line drawn over a picture: across and down by turns, as shares of its width and height. */
export type PictureMark = readonly number[];

type Drawing = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** Seen on pictures of every colour. */
const EDGE = '#ffffff';
const LINE = '#e5252a';

export const isPictureMark = (value: unknown): value is PictureMark =>
  Array.isArray(value) && value.length >= 2 && value.length % 2 === 0 && value.every(Number.isFinite);

export async function readPicture(api: PageApi, path: string): Promise<ImageBitmap> {
  return createImageBitmap(new Blob([new Uint8Array(await api.readFile(path))]));
}

export function drawMarked(drawing: Drawing, picture: ImageBitmap, marks: readonly PictureMark[]): void {
  const { width, height } = picture;
  const thickness = Math.max(2, Math.max(width, height) / 240);
  drawing.drawImage(picture, 0, 0);
  drawing.lineCap = 'round';
  drawing.lineJoin = 'round';
  for (const mark of marks) {
    const [left = 0, top = 0] = mark;
    const line = new Path2D();
    // A line without any length would not be drawn, and a click makes a dot.
    line.moveTo(left * width - 0.1, top * height);
    for (let at = 0; at < mark.length; at += 2) line.lineTo((mark[at] ?? 0) * width, (mark[at + 1] ?? 0) * height);
    drawing.strokeStyle = EDGE;
    drawing.lineWidth = 2 * thickness;
    drawing.stroke(line);
    drawing.strokeStyle = LINE;
    drawing.lineWidth = thickness;
    drawing.stroke(line);
  }
}

/** As an agent gets them: what was drawn on a picture is part of it, in a copy. */
export async function withMarksBurned(
  api: PageApi,
  thread: Thread,
  files: readonly DraftFile[],
): Promise<readonly DraftFile[]> {
  return Promise.all(
    files.map(async ({ marks, ...file }) => {
      if (!marks?.length) return file;
      const picture = await readPicture(api, file.path);
      const canvas = new OffscreenCanvas(picture.width, picture.height);
      const drawing = canvas.getContext('2d');
      if (!drawing) throw new Error(`The marks on ${file.name} could not be drawn.`);
      drawMarked(drawing, picture, marks);
      const marked = await canvas.convertToBlob({ type: 'image/png' });
      const path = await api.registerFileSelection(new File([marked], file.name), scopeOf(thread));
      return { ...file, path, mime: marked.type, size: marked.size };
    }),
  );
}
