/** Providers whose keys are known by how they begin, and the domain of each. */
const KEY_FORMS: Readonly<Record<string, readonly [name: string, form: RegExp, domain: string]>> = {
  anthropic: ['Anthropic', /^sk-ant-/, 'anthropic.com'],
  google: ['Google', /^AIza/, 'googleapis.com'],
  groq: ['Groq', /^gsk_/, 'groq.com'],
  openai: ['OpenAI', /^sk-proj-/, 'openai.com'],
  openrouter: ['OpenRouter', /^sk-or-/, 'openrouter.ai'],
  xai: ['xAI', /^xai-/, 'x.ai'],
};

/** The one of them that answers at an address. */
export function providerAt(address: string): string | undefined {
  const host = URL.parse(address)?.hostname ?? '';
  return Object.keys(KEY_FORMS).find((id) => `.${host}`.endsWith(`.${KEY_FORMS[id]?.[2]}`));
}

/** A pasted key without what surrounds or hides in it. What has more inside was copied with something else. */
export function readApiKey(pasted: string, providerId = ''): string {
  // Chats and documents put characters into a text that nobody sees.
  const key = pasted.replace(/\p{Cf}/gu, '').trim();
  if (/^https?:\/\//i.test(key))
    throw new Error('This is an address. The key is another text, which the provider made for you.');
  if (/^["'`]|["'`]$|^(?:export\s+)?[A-Z]\w*=[^=]/.test(key))
    throw new Error('This is more than the key. Copy the key alone, without quotes and without the name before it.');
  if (/\s/.test(key)) throw new Error('This key has a blank or a line break inside. Copy the key alone.');
  // Lists of keys show them with their middle left out.
  const strange = /[^!-~]|\.{3}/u.exec(key)?.[0];
  if (strange) throw new Error(`No key has a “${strange}”. Copy the whole key from where it was made.`);
  // One provider must not get to see another's key. A gateway may well take it.
  const [owner] = Object.entries(KEY_FORMS).find(([, [, form]]) => form.test(key)) ?? [];
  if (owner && owner !== providerId && Object.hasOwn(KEY_FORMS, providerId))
    throw new Error(`This is a key for ${KEY_FORMS[owner]?.[0]}. Connect that provider instead.`);
  return key;
}
