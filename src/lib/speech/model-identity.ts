/*
 * Reads a model's family, variant, size, version and quantization out of its file or folder name
 * alone; nothing is opened on disk. The last path segment loses a known extension and is split
 * into tokens, and each property is then looked up among them independently. What was found sets
 * the display name, the confidence and the labelled details.
 */
import type { ParsedModelIdentity } from '../types/speech.ts';

const MODEL_EXTENSION = /\.(?:onnx|gguf|mlx|mlmodelc|mlpackage|safetensors|bin|pt)$/i;
const SAYS_NOTHING = new Set(['models', 'model', 'encoder', 'decoder', 'weights', 'preprocessor']);
/**
 * The order matters: the first four entries also form ANYWHERE, so a new family placed among them
 * changes which ones match beyond the front.
 */
const FAMILIES = ['parakeet', 'whisper', 'kokoro', 'qwen', 'sherpa', 'nemo', 'fluidaudio'];
const FAMILY_ALIASES: Readonly<Record<string, string>> = { nemo: 'NeMo', fluidaudio: 'FluidAudio' };
/** These name a model wherever they stand, the others only at the front. */
const ANYWHERE = FAMILIES.slice(0, 4);
const VARIANTS = new Set(['tiny', 'base', 'small', 'medium', 'large', 'turbo']);
const PARAKEET_LANGUAGES: Readonly<Record<string, string>> = { v2: 'English', v3: 'Multilingual' };
const SIZE = /^\d+(?:\.\d+)?[bmk]$/i;

/** What the name of a model's file or folder says; undefined when it says nothing. */
export function parseModelIdentityFromPath(path: string, runtimeHint?: string): ParsedModelIdentity | undefined {
  // Dropping empty segments makes a trailing slash harmless: models/whisper-tiny/ gives
  // whisper-tiny.
  const rawBasename = path.trim().split(/[/\\]/).filter(Boolean).at(-1) ?? '';
  const baseWithoutExtension = rawBasename.replace(MODEL_EXTENSION, '');
  const tokens = tokensOf(baseWithoutExtension);
  // The whole name is compared, not its tokens: encoder says nothing, but whisper-encoder is
  // parsed.
  if (tokens.length === 0 || SAYS_NOTHING.has(baseWithoutExtension.toLowerCase())) return undefined;
  const lower = tokens.map((token) => token.toLowerCase());
  const family = familyOf(lower);
  // TDT takes precedence over the listed variants, wherever it stands in the name.
  const variant = lower.includes('tdt') ? 'TDT' : lower.find((token) => VARIANTS.has(token));
  const size = tokens.find((token) => SIZE.test(token))?.toUpperCase();
  const version = lower.find((token) => /^v\d+$/.test(token));
  const quantization = lower.flatMap((token) => quantizationOf(token) ?? [])[0];
  const language = family === 'Parakeet' && version !== undefined ? PARAKEET_LANGUAGES[version] : undefined;
  const details: [string, string | undefined][] = [
    ['Family', family],
    ['Variant', variant && capitalized(variant)],
    ['Size', size],
    ['Version', version],
    ['Quantization', quantization],
    ['Best for', language],
    ['Runtime', runtimeHint],
  ];
  // For parakeet-tdt-0.6b-v3.onnx this gives the display name Parakeet TDT 0.6B v3, the hint
  // Multilingual and high confidence. A variant alone, as in tiny, stays low. Properties not found
  // are left out instead of being set to undefined.
  return {
    rawBasename,
    baseWithoutExtension,
    displayName: [family, variant, size, version].filter(Boolean).join(' ') || baseWithoutExtension,
    ...(family && { family }),
    ...(variant && { variant }),
    ...(size && { size }),
    ...(version && { version }),
    ...(quantization && { quantization }),
    ...(language && { languageHint: language }),
    ...(runtimeHint && { runtimeHint }),
    confidence: family && (variant || size || version) ? 'high' : family || size || version ? 'medium' : 'low',
    tokens,
    details: details.flatMap(([label, value]) => (value ? [{ label, value }] : [])),
  };
}

/**
 * A dot splits a piece unless the whole piece is a number with an optional size letter: 0.6b stays
 * one token, while v3.en becomes v3 and en.
 */
function tokensOf(name: string): string[] {
  return name
    .split(/[-_\s]+/)
    .flatMap((piece) => (/^\d+(?:\.\d+)?[bmk]?$/i.test(piece) ? [piece] : piece.split('.')))
    .filter(Boolean);
}

/**
 * A family at the front beats one further back, and prefixes count, so qwen2 matches qwen.
 */
function familyOf(tokens: readonly string[]): string | undefined {
  const family =
    FAMILIES.find((each) => tokens[0]?.startsWith(each)) ??
    ANYWHERE.find((each) => tokens.some((token) => token.startsWith(each)));
  return family && (FAMILY_ALIASES[family] ?? capitalized(family));
}

/**
 * Expects a lower-cased token. 4bit becomes 4-bit, and Q4_K_M, already split at its underscores,
 * yields only q4.
 */
function quantizationOf(token: string): string | undefined {
  const bits = /^(\d+)bit$/.exec(token)?.[1];
  if (bits !== undefined) return `${bits}-bit`;
  if (token === 'bf16' || token === 'fp16') return token.toUpperCase();
  return /^(?:int8|int4|q\d.*)$/.test(token) ? token : undefined;
}

function capitalized(word: string): string {
  return word.charAt(0).toUpperCase() + word.slice(1);
}
