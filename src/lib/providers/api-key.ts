/** Providers whose keys are known by how they begin, and the domain of each. */
const KEY_FORMS: Readonly<Record<string, readonly [name: string, start: string, domain: string]>> = {
  anthropic: ['Anthropic', 'sk-ant-', 'anthropic.com'],
  google: ['Google', 'AIza', 'googleapis.com'],
  groq: ['Groq', 'gsk_', 'groq.com'],
  openai: ['OpenAI', 'sk-proj-', 'openai.com'],
  openrouter: ['OpenRouter', 'sk-or-', 'openrouter.ai'],
  xai: ['xAI', 'xai-', 'x.ai'],
};

/** Also among other words, as in the letter that a key came with. */
const KNOWN_KEY = new RegExp(
  `(?<![^\\s"'“„«(])(?:${Object.values(KEY_FORMS)
    .map(([, start]) => start)
    .join('|')})[\\w-]*`,
  'g',
);
/** The end of a sentence or a quote. After a blank or at the end of a line, the rest of the key may follow. */
const AFTER_WHOLE_KEY = /^(?:$|(?!\.\.)["'”“»).,;:!?]{1,2}(?:\s|$))/;

/** The one of them that answers at an address. */
export function providerAt(address: string): string | undefined {
  const host = URL.parse(address)?.hostname ?? '';
  return Object.keys(KEY_FORMS).find((id) => `.${host}`.endsWith(`.${KEY_FORMS[id]?.[2]}`));
}

/** Anthropic takes a key in a header of its own, and calls one in the usual place an invalid token. */
export const takesOwnKeyHeader = (address: string): boolean => providerAt(address) === 'anthropic';

/** Chats and documents put characters into a text that nobody sees. */
const seenIn = (pasted: string): string => pasted.replace(/\p{Cf}/gu, '').trim();

const ownerOf = (key: string): string | undefined =>
  Object.keys(KEY_FORMS).find((id) => key.startsWith(KEY_FORMS[id]?.[1] ?? ' '));

/** Whose key stands in what was pasted. */
export const providerOfKeyIn = (pasted: string): string | undefined =>
  ownerOf(seenIn(pasted).match(KNOWN_KEY)?.[0] ?? '');

/** A pasted key without what surrounds or hides in it. What has more inside was copied with something else. */
export function readApiKey(pasted: string, providerId = ''): string {
  const text = seenIn(pasted);
  const [known, another] = text.match(KNOWN_KEY) ?? [];
  const isWhole = known && !another && AFTER_WHOLE_KEY.test(text.slice(text.indexOf(known) + known.length));
  // In a field that shows only dots, nobody sees that it was pasted twice.
  const key = (isWhole ? known : text).replace(/^(.{20,})\s*\1$/, '$1');
  if (/^https?:\/\//i.test(key))
    throw new Error('This is an address. The key is another text, which the provider made for you.');
  if (/^["'`]|["'`]$|^(?:export\s+)?[A-Z]\w*=[^=]/.test(key))
    throw new Error('This is more than the key. Copy the key alone, without quotes and without the name before it.');
  if (/\s/.test(key)) throw new Error('This key has a blank or a line break inside. Copy the key alone.');
  // Lists of keys show them with their middle left out.
  const strange = /[^!-~]|\.{3}|\*{3}/u.exec(key)?.[0];
  if (strange) throw new Error(`No key has a “${strange}”. Copy the whole key from where it was made.`);
  // One provider must not get to see another's key. A gateway may well take it.
  const owner = ownerOf(key);
  if (owner && owner !== providerId && Object.hasOwn(KEY_FORMS, providerId))
    throw new Error(`This is a key for ${KEY_FORMS[owner]?.[0]}. Connect that provider instead.`);
  return key;
}
