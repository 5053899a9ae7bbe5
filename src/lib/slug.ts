import { cutText } from './text-bounds.ts';

const MAX_SLUG_LENGTH = 128;
/** Git keeps a branch in a file of its name, which may have 255 bytes. */
const MAX_OWN_LETTERS = 60;
/** How letters that are none of ours with a mark are written with ours. */
const LATIN = new Map(
  (
    'ß=ss æ=ae œ=oe ø=o ł=l đ=d ð=d þ=th ı=i ' +
    'а=a б=b в=v г=g ґ=g д=d е=e є=ye ж=zh з=z и=i і=i к=k л=l м=m н=n о=o п=p р=r с=s т=t у=u ф=f х=kh ц=ts ч=ch ш=sh щ=shch ъ= ы=y ь= э=e ю=yu я=ya'
  )
    .split(' ')
    .map((letter) => [letter.charAt(0), letter.slice(2)]),
);

const inLatin = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .toLowerCase()
    .replace(/[^\0-\x7F]/g, (letter) => LATIN.get(letter) ?? letter);

/** A name for folders and addresses: a-z, 0-9 and single hyphens inside. Empty when the text has nothing to offer. */
export function slugOf(text: string): string {
  return inLatin(text)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/-$/, '');
}

/** The slug, or the text's own letters where some have no Latin ones, such as Japanese, Arabic or Greek. */
export function branchNameOf(text: string): string {
  if (!/(?![a-z])[\p{Lo}\p{Ll}]/u.test(inLatin(text))) return slugOf(text);
  const words =
    text
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return cutText(words.join('-'), MAX_OWN_LETTERS).replace(/-$/, '');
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
