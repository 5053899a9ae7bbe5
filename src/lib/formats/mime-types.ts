/**
 * Translates between file names and media types in both directions from one table, so the two
 * lookups can't drift apart. Each key is a full content type, with its charset where it has one,
 * and each value lists extensions separated by single spaces. Their order matters: the first one
 * is the extension given back for the type.
 */
const EXTENSIONS: Record<string, string> = {
  'text/html; charset=utf-8': 'html htm',
  'application/xhtml+xml; charset=utf-8': 'xhtml',
  'text/css; charset=utf-8': 'css',
  'text/javascript; charset=utf-8': 'js mjs cjs jsx',
  'text/plain; charset=utf-8': 'ts mts cts mod dts txt log',
  'application/json; charset=utf-8': 'json map',
  'application/manifest+json; charset=utf-8': 'webmanifest',
  'application/xml; charset=utf-8': 'xml',
  'image/svg+xml': 'svg',
  'text/markdown; charset=utf-8': 'md',
  'text/csv; charset=utf-8': 'csv',
  'text/yaml; charset=utf-8': 'yaml yml',
  'application/wasm': 'wasm',
  'application/pdf': 'pdf',
  'image/png': 'png',
  'image/jpeg': 'jpg jpeg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
  'image/bmp': 'bmp',
  'image/x-icon': 'ico',
  'image/tiff': 'tif tiff',
  'font/woff': 'woff',
  'font/woff2': 'woff2',
  'font/ttf': 'ttf',
  'font/otf': 'otf',
  'application/vnd.ms-fontobject': 'eot',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'audio/wav': 'wav',
  'audio/ogg': 'oga ogg',
  'audio/opus': 'opus',
  'audio/flac': 'flac',
  'audio/aac': 'aac',
  'audio/webm': 'weba',
  'video/mp4': 'mp4',
  'video/x-m4v': 'm4v',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'video/mpeg': 'mpeg mpg',
  'video/ogg': 'ogv',
};

/**
 * Turned around for lookup by extension: 'jpg jpeg' becomes two entries, both for image/jpeg. An
 * extension listed under two types would keep the later one.
 */
const MIME_TYPES = new Map(
  Object.entries(EXTENSIONS).flatMap(([type, extensions]) =>
    extensions.split(' ').map((extension) => [extension, type]),
  ),
);

export const DEFAULT_MIME_TYPE = 'application/octet-stream';

/** The media type that a file's name stands for. */
export function mimeTypeForPath(path: string): string {
  // Takes what follows the last dot of the last path segment, so `a.b/readme` has no extension and
  // `x.tar.PNG` has `png`.
  const extension = /\.([^./\\]+)$/.exec(path)?.[1]?.toLowerCase();
  return (extension !== undefined && MIME_TYPES.get(extension)) || DEFAULT_MIME_TYPE;
}

/** With its dot; nothing for a type that no file's name stands for. */
export function extensionForMimeType(type: string): string | undefined {
  // Parameters are cut from the table's side only: `text/html` is found, `text/html;
  // charset=utf-8` is not.
  const extensions = Object.entries(EXTENSIONS).find(([known]) => known.split(';', 1)[0] === type)?.[1];
  return extensions && `.${extensions.split(' ', 1)[0]}`;
}
