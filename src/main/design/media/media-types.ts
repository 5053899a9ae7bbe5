import type { MediaCraft } from '../../../lib/design/crafts.ts';
import { mimeTypeForPath } from '../../../lib/formats/mime-types.ts';

const MB = 1024 * 1024;

/** What a design's media folder takes in. */
export interface DesignMediaType {
  kind: MediaCraft;
  /** Without the dot. */
  extension: string;
  mime: string;
  maxBytes: number;
}

const MAX_BYTES: Record<MediaCraft, number> = { image: 25 * MB, audio: 100 * MB, video: 500 * MB };

/** The first extension of a type is the one that its files get. */
const EXTENSIONS: Record<MediaCraft, string> = {
  image: 'png jpg jpeg webp gif avif svg bmp',
  audio: 'mp3 wav ogg oga m4a flac aac weba opus',
  video: 'mp4 m4v webm mov ogv',
};

/** Other names by which servers call them. */
const ALIASES: Readonly<Record<string, string>> = {
  'image/jpg': 'image/jpeg',
  'audio/mp3': 'audio/mpeg',
  'audio/x-wav': 'audio/wav',
  'audio/wave': 'audio/wav',
  'audio/vnd.wave': 'audio/wav',
  'audio/x-flac': 'audio/flac',
  'audio/x-m4a': 'audio/mp4',
};

/** They name bytes of no particular kind. */
const GENERIC_BINARY_MIMES = new Set([
  'application/octet-stream',
  'binary/octet-stream',
  'application/binary',
  'application/x-binary',
]);

const TYPES = (['image', 'audio', 'video'] as const).flatMap((kind) =>
  EXTENSIONS[kind].split(' ').map((extension): DesignMediaType => {
    const mime = mimeTypeForPath(`x.${extension}`);
    return { kind, extension, mime, maxBytes: MAX_BYTES[kind] };
  }),
);

export type ResolvedMediaType = { ok: true; type: DesignMediaType } | { ok: false; reason: string };

/** What the server declares decides; the link's ending counts only where the server says nothing of use. */
export function resolveRemoteMediaType(contentType: string | null, source: string): ResolvedMediaType {
  const declared = (contentType ?? '').replace(/;.*/s, '').trim().toLowerCase();
  const known = TYPES.find(({ mime }) => mime === (ALIASES[declared] ?? declared));
  if (known) return { ok: true, type: known };
  if (declared !== '' && !GENERIC_BINARY_MIMES.has(declared))
    return { ok: false, reason: `the server served "${declared}"` };
  const ending = /\.([a-z\d]+)$/i.exec(URL.parse(source)?.pathname ?? '')?.[1]?.toLowerCase();
  const type = TYPES.find(({ extension }) => extension === ending);
  return type
    ? { ok: true, type }
    : { ok: false, reason: 'nothing in the response or the link says what kind of file it is' };
}
