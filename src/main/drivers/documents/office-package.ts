import { posix } from 'node:path';
import { escapeHtml } from '../../../lib/formats/html.ts';
import { childNamed, descendants, parseXml } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';
import type { ZipArchive } from '../../base/zip.ts';

/** What documents, workbooks and presentations in the Office Open XML form have in common. */

const SCHEMAS = 'http://schemas.openxmlformats.org';
/** Documents may be saved in a strict form, which has addresses of its own. */
const STRICT = 'http://purl.oclc.org/ooxml';
export const OFFICE_PREFIXES = {
  [`${SCHEMAS}/wordprocessingml/2006/main`]: 'w',
  [`${STRICT}/wordprocessingml/main`]: 'w',
  [`${SCHEMAS}/presentationml/2006/main`]: 'p',
  [`${STRICT}/presentationml/main`]: 'p',
  [`${SCHEMAS}/spreadsheetml/2006/main`]: '',
  [`${STRICT}/spreadsheetml/main`]: '',
  [`${SCHEMAS}/drawingml/2006/main`]: 'a',
  [`${STRICT}/drawingml/main`]: 'a',
  [`${SCHEMAS}/officeDocument/2006/relationships`]: 'r',
  [`${STRICT}/officeDocument/relationships`]: 'r',
  [`${SCHEMAS}/officeDocument/2006/math`]: 'm',
  [`${STRICT}/officeDocument/math`]: 'm',
  [`${SCHEMAS}/package/2006/relationships`]: '',
  [`${SCHEMAS}/markup-compatibility/2006`]: 'mc',
};
/** Repeats the element beside it for older readers. */
const REPEATED = new Set(['mc:Fallback']);

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
};
const MAX_IMAGE_BYTES = 512 * 1024;

export function readPart(archive: ZipArchive, name: string): XmlElement | undefined {
  const source = archive.readText(name);
  return source === undefined ? undefined : parseXml(source, OFFICE_PREFIXES, REPEATED);
}

/** The parts that a part refers to, by the id it uses for them. */
export function readRelationships(archive: ZipArchive, part: string): ReadonlyMap<string, string> {
  const relationships = readPart(archive, posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`));
  return new Map(
    [...(relationships ? descendants(relationships, 'Relationship') : [])].map(({ attributes }) =>
      // Seen from the archive's root, whose names begin without a slash.
      [attributes['Id'] ?? '', posix.resolve('/', posix.dirname(part), attributes['Target'] ?? '').slice(1)],
    ),
  );
}

/** The images that one document may still bring along in its preview. */
export class ImageBudget {
  #bytes = 1.5 * 1024 * 1024;
  #count = 20;

  /** As a `data:` URL; empty for one that is too large or that no page shows, and nothing for what is missing. */
  take(archive: ZipArchive, name: string | undefined): string | undefined {
    const size = (name !== undefined && archive.sizeOf(name)) || 0;
    if (name === undefined || size === 0) return undefined;
    const type = IMAGE_TYPES[name.split('.').at(-1)?.toLowerCase() ?? ''];
    const isShown = type !== undefined && this.#count > 0 && size <= Math.min(MAX_IMAGE_BYTES, this.#bytes);
    const content = isShown ? archive.read(name) : undefined;
    if (!content) return '';
    this.#bytes -= size;
    this.#count -= 1;
    return `data:${type};base64,${content.toString('base64')}`;
  }
}

/** Whoever reads the document must not take it for one without the picture. */
export const imageToHtml = (image: string): string =>
  image ? `<img src="${escapeHtml(image)}" alt="">` : '<i>[A picture that isn’t shown here]</i>';

/** Charts and diagrams lie in parts of their own. */
export function noteOfGraphic(graphic: XmlElement | undefined): string | undefined {
  const kind = /\/(chart|diagram)(?:ex)?$/.exec(graphic?.attributes['uri'] ?? '')?.[1];
  return kind && `[A ${kind} that isn’t shown here]`;
}

/** An attribute of a property that is on unless it says otherwise, such as `<w:b/>`. */
export function isSwitchedOn(properties: XmlElement | undefined, name: string): boolean {
  const property = childNamed(properties, name);
  return property !== undefined && !['0', 'false', 'off', 'none'].includes(property.attributes['w:val'] ?? '');
}
