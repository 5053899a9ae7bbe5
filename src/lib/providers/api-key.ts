/** Providers whose keys are known by how they begin. */
const KEY_FORMS: Readonly<Record<string, readonly [name: string, form: RegExp]>> = {
  anthropic: ['Anthropic', /^sk-ant-/],
  google: ['Google', /^AIza/],
  groq: ['Groq', /^gsk_/],
  openai: ['OpenAI', /^sk-proj-/],
  openrouter: ['OpenRouter', /^sk-or-/],
  xai: ['xAI', /^xai-/],
};

/** A pasted key without what surrounds or hides in it. What has more inside was copied with something else. */
export function readApiKey(pasted: string, providerId = ''): string {
  // Chats and documents put characters into a text that nobody sees.
  const key = pasted.replace(/\p{Cf}/gu, '').trim();
  if (/^https?:\/\//i.test(key))
    throw new Error('This is an address. The key is another text, which the provider made for you.');
  if (/^["'`]|["'`]$|^(?:export\s+)?[A-Z]\w*=[^=]/.test(key))
    throw new Error('This is more than the key. Copy the key alone, without quotes and without the name before it.');
  if (/\s/.test(key)) throw new Error('This key has a blank or a line break inside. Copy the key alone.');
  const strange = /[^!-~]/u.exec(key)?.[0];
  if (strange) throw new Error(`No key has a “${strange}”. Copy the whole key from where it was made.`);
  // One provider must not get to see another's key. A gateway may well take it.
  const [owner] = Object.entries(KEY_FORMS).find(([, [, form]]) => form.test(key)) ?? [];
  if (owner && owner !== providerId && Object.hasOwn(KEY_FORMS, providerId))
    throw new Error(`This is a key for ${KEY_FORMS[owner]?.[0]}. Connect that provider instead.`);
  return key;
}
