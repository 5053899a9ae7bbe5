export type PreviewKind = 'image' | 'document' | 'audio' | 'video';

/** How one kind of file is shown. */
export interface PreviewType {
  /** With its dot, or `.media` for a type that somebody named. */
  extension: string;
  kind: PreviewKind;
  mime: string;
  maxBytes: number;
}

const MIB = 1024 * 1024;
/** Pictures and documents are shown whole; what plays is read piece by piece. */
const KIND_MAX_BYTES: Record<PreviewKind, number> = {
  image: 32 * MIB,
  document: 64 * MIB,
  audio: Number.MAX_SAFE_INTEGER,
  video: Number.MAX_SAFE_INTEGER,
};

const ROWS: readonly (readonly [extension: string, mime: string])[] = [
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.avif', 'image/avif'],
  ['.ico', 'image/x-icon'],
  ['.bmp', 'image/bmp'],
  ['.svg', 'image/svg+xml'],
  ['.pdf', 'application/pdf'],
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.ogg', 'audio/ogg'],
  ['.oga', 'audio/ogg'],
  ['.m4a', 'audio/mp4'],
  ['.flac', 'audio/flac'],
  ['.aac', 'audio/aac'],
  ['.opus', 'audio/opus'],
  ['.weba', 'audio/webm'],
  ['.mp4', 'video/mp4'],
  ['.mkv', 'video/x-matroska'],
  ['.avi', 'video/x-msvideo'],
  ['.m4v', 'video/x-m4v'],
  ['.webm', 'video/webm'],
  ['.mov', 'video/quicktime'],
  ['.mpeg', 'video/mpeg'],
  ['.mpg', 'video/mpeg'],
  ['.ogv', 'video/ogg'],
];

const PREVIEW_TYPES: ReadonlyMap<string, PreviewType> = new Map(
  ROWS.map(([extension, mime]) => [extension, previewType(extension, mime)]),
);

/** Null for what no preview shows. A media type given for sound or film counts more than the name. */
export function previewTypeForPath(path: string, mime?: string | null): PreviewType | null {
  const given = mime?.split(';')[0]?.trim().toLowerCase() ?? '';
  if (/^(?:audio|video)\/[a-z0-9!#$&^_.+-]+$/.test(given)) return previewType('.media', given);
  const extension = /\.[^./\\]+$/.exec(path)?.[0].toLowerCase();
  return (extension && PREVIEW_TYPES.get(extension)) || null;
}

/** For sentences: `PNG, JPG, …`. */
export function previewExtensionsForKind(kind: PreviewKind): string {
  return [...PREVIEW_TYPES.values()]
    .filter((type) => type.kind === kind)
    .map(({ extension }) => extension.slice(1).toUpperCase())
    .join(', ');
}

function previewType(extension: string, mime: string): PreviewType {
  const kind = kindOf(mime);
  return { extension, kind, mime, maxBytes: KIND_MAX_BYTES[kind] };
}

function kindOf(mime: string): PreviewKind {
  if (mime.startsWith('image/')) return 'image';
  if (mime.startsWith('audio/')) return 'audio';
  return mime.startsWith('video/') ? 'video' : 'document';
}
