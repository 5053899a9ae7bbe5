const MAX_SLUG_LENGTH = 128;
/** Letters that are none of ours with a mark. */
const LATIN: Readonly<Record<string, string>> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  ı: 'i',
};

/** A name for folders and addresses: a-z, 0-9 and single hyphens inside. Empty when the text has nothing to offer. */
export function slugOf(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .toLowerCase()
    .replace(/[ßæœøłđðþı]/g, (letter) => LATIN[letter] ?? '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/-$/, '');
}

/** The folder name of a feature's planning documents. A slug is valid when it maps to itself. */
export function featureSlugFromTitle(title: string): string {
  return slugOf(title) || 'feature';
}

/** The slug itself, or with -2, -3 and so on. */
export function freeSlug(wanted: string, isTaken: (slug: string) => boolean): string {
  let slug = wanted;
  for (let number = 2; isTaken(slug); number += 1)
    slug = `${wanted.slice(0, MAX_SLUG_LENGTH - 8).replace(/-$/, '')}-${number}`;
  return slug;
}

/** Relative to the project's folder. */
export function featureArtifactDirectory(slug: string): string {
  return `.tdl/specs/${slug}`;
}
