import { validateBoundedString } from '../validation.ts';

const MAX_NAME_LENGTH = 64;
const KEPT_OF_LONG_NAME = 45;
/** A piece becomes a folder's name and a program's argument, so it is neither a way up nor an option. */
const PIECE = /^(?!\.{1,2}$|-)[\w.-]+$/;

export interface SkillMarketIdentity {
  id: string;
  /** `owner/repo` or a domain. */
  source: string;
  skillId: string;
  segments: string[];
}

export function skillMarketIdentity(rawId: unknown): SkillMarketIdentity {
  const id = validateBoundedString(rawId, 'Skill market ID', 3, 500);
  const segments = id.split('/').filter(Boolean);
  const skillId = segments.at(-1);
  if (!skillId || segments.length < 2 || !segments.every((piece) => PIECE.test(piece)))
    throw new TypeError('Skill market ID is invalid');
  return { id, source: segments.slice(0, -1).join('/'), skillId, segments };
}

export function skillSourceType(source: string): 'github' | 'well-known' {
  return /^[\w.-]+\/[\w.-]+$/.test(source) ? 'github' : 'well-known';
}

export function sameSkillSource(left: string | undefined, right: string): boolean {
  return left?.toLowerCase() === right.toLowerCase();
}

/** The folder and name of every copy of a market skill; two publishers' skills of one id never share it. */
export function marketSkillName(source: string, skillId: string): string {
  const publisher = source.toLowerCase().replace(/[^a-z0-9]/gu, (other) => `-x${other.codePointAt(0)?.toString(16)}-`);
  const name = `${publisher}--${skillId}`;
  if (name.length <= MAX_NAME_LENGTH) return name;
  return `${name.slice(0, KEPT_OF_LONG_NAME).replace(/-+$/, '')}-${fnv1a(name).toString(16).padStart(16, '0')}`;
}

function fnv1a(text: string): bigint {
  let hash = 14_695_981_039_346_656_037n;
  for (const character of text)
    hash = BigInt.asUintN(64, (hash ^ BigInt(character.codePointAt(0) ?? 0)) * 1_099_511_628_211n);
  return hash;
}
