/*
 * Rewrites a driver's result so that a look at a window carries its pictures as image parts and
 * its data as one JSON text. Pictures come from the content and from base64 fields of the
 * structured data, which then hold a short note instead. Results without structured data, a
 * snapshot id or an element list pass through unchanged.
 */
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { contentOf, structuredOf } from './snapshot-view.ts';

interface ImagePart {
  type: 'image';
  data: string;
  mimeType: string;
}

/** A look at a window as a model reads it: the elements once, in one text, and pictures as pictures. Others stay as they are. */
export function shapeCuaResult(result: unknown): unknown {
  const structured = structuredOf(result);
  if (!isRecord(result) || !structured) return result;
  if (typeof structured['snapshot_id'] !== 'string' && !Array.isArray(structured['elements'])) return result;
  const parts = contentOf(result);
  const images = parts.flatMap((part): ImagePart[] => {
    const data = part['type'] === 'image' ? textOf(part, 'data') : undefined;
    return data ? [{ type: 'image', data, mimeType: textOf(part, 'mimeType') ?? 'image/png' }] : [];
  });
  // These texts are used further down when the look has no element rows; with rows, the JSON
  // already lists the elements.
  const texts = parts.filter((part) => part['type'] === 'text' && Boolean(textOf(part, 'text')?.trim()));
  const { content: _, ...rest } = result;
  const shaped = shapeCuaStructured(structured, images);
  const payload = { ...rest, structuredContent: shaped };
  return {
    ...payload,
    content: [{ type: 'text', text: JSON.stringify(shaped) }, ...(hasRows(structured) ? [] : texts), ...images],
  };
}

/**
 * Adds to the caller's `images`, so it has to run before the content list is built from that
 * array.
 */
function shapeCuaStructured(structured: UnknownRecord, images: ImagePart[]): UnknownRecord {
  const mimeType = textOf(structured, 'screenshot_mime_type') ?? 'image/png';
  const kept = Object.entries(structured).filter(
    ([name]) => name !== '_note' && !(name === 'tree_markdown' && hasRows(structured)),
  );
  return Object.fromEntries(
    kept.map(([name, value]) => {
      if (!name.endsWith('_b64') || typeof value !== 'string' || value === '') return [name, value];
      // The driver may send one picture both as a part and as a field; comparing the data keeps it
      // from appearing twice.
      if (!images.some(({ data }) => data === value)) images.push({ type: 'image', data: value, mimeType });
      return [name, `[delivered as an image content part: ${mimeType}]`];
    }),
  );
}

function hasRows({ elements }: UnknownRecord): boolean {
  return Array.isArray(elements) && elements.length > 0;
}
