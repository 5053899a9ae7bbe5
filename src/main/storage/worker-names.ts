const MINIMUM_POOL = 10;

/** Written to `wrk-names.json` at the first start, where people may edit it. */
export const DEFAULT_WORKER_NAMES: readonly string[] = [
  'acorn',
  'alder',
  'amber',
  'anvil',
  'aspen',
  'badger',
  'basil',
  'beacon',
  'birch',
  'bramble',
  'brook',
  'cedar',
  'clover',
  'cobalt',
  'comet',
  'compass',
  'copper',
  'coral',
  'crane',
  'curlew',
  'dahlia',
  'delta',
  'dune',
  'ember',
  'falcon',
  'fern',
  'finch',
  'fjord',
  'flint',
  'foxglove',
  'garnet',
  'ginger',
  'granite',
  'harbor',
  'hazel',
  'heron',
  'indigo',
  'iris',
  'ivy',
  'jasper',
  'juniper',
  'kestrel',
  'lantern',
  'larch',
  'laurel',
  'linden',
  'lotus',
  'lynx',
  'magpie',
  'maple',
  'marlin',
  'meadow',
  'mint',
  'moss',
  'nettle',
  'nimbus',
  'oak',
  'ocean',
  'olive',
  'onyx',
  'orchid',
  'osprey',
  'otter',
  'pebble',
  'pepper',
  'pine',
  'plover',
  'poplar',
  'quartz',
  'quill',
  'raven',
  'reed',
  'robin',
  'rowan',
  'saffron',
  'sage',
  'sequoia',
  'slate',
  'sparrow',
  'spruce',
  'swift',
  'tansy',
  'thistle',
  'thyme',
  'topaz',
  'tulip',
  'umber',
  'violet',
  'walnut',
  'wren',
  'yarrow',
  'zephyr',
];

/** For a pool file that is missing, damaged or empty. */
export const FALLBACK_WORKER_NAMES: readonly string[] = [
  'apple',
  'bolt',
  'cherry',
  'dawn',
  'echo',
  'frost',
  'grove',
  'hill',
  'island',
  'jade',
  'kite',
  'lake',
  'mist',
  'north',
  'opal',
  'pearl',
  'river',
  'stone',
  'tide',
  'willow',
];

/** Lower-case handles of letters, digits and single hyphens; null for a value that is no list. */
export function normalizeWorkerNames(value: unknown): string[] | null {
  if (!Array.isArray(value)) return null;
  const names = value.filter((entry): entry is string => typeof entry === 'string').map(normalizeName);
  return [...new Set(names.filter((name) => name !== ''))];
}

/** The names in use: the user's own, filled up from the shipped ones while they are few. */
export function workerNamePool(
  shipped: readonly string[] | null,
  custom: readonly string[] | null,
  random: () => number = Math.random,
): string[] {
  const base = shipped !== null && shipped.length > 0 ? shipped : FALLBACK_WORKER_NAMES;
  if (custom === null) return [...base];
  const pool = [...custom];
  const candidates = [...new Set([...base, ...FALLBACK_WORKER_NAMES])].filter((name) => !pool.includes(name));
  while (pool.length < MINIMUM_POOL && candidates.length > 0) {
    pool.push(...candidates.splice(Math.floor(random() * candidates.length), 1));
  }
  return pool.length > 0 ? pool : [...FALLBACK_WORKER_NAMES];
}

function normalizeName(name: string): string {
  return name
    .normalize('NFC')
    .trim()
    .toLocaleLowerCase('en')
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{M}\p{N}-]/gu, '')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
}
