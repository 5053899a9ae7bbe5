/*
 * Checks which addresses the inlining of pictures may fetch, how often, and that a large avatar
 * still passes. Name lookup and fetch are both replaced, so nothing leaves the machine. The fake
 * web records each address it is asked for, which lets the tests prove that a request was not sent
 * and not merely that no picture came back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ImageInlining } from './image-inlining.ts';

/**
 * Hoisted along with vi.mock, which vitest moves above the imports. The first address of
 * home.invalid is that of pictures.invalid, which may be fetched, so its second one alone has to
 * be enough for a refusal.
 */
const ADDRESSES = vi.hoisted<Record<string, string[]>>(() => ({
  'pictures.invalid': ['203.0.113.7'],
  'home.invalid': ['203.0.113.7', '192.168.0.4'],
  'mapped.invalid': ['::ffff:169.254.169.254'],
  'mesh.invalid': ['100.101.102.103'],
  'loop.invalid': ['0:0:0:0:0:0:0:1'],
  'link.invalid': ['fe80::1%eth0'],
}));
vi.mock('node:dns/promises', () => ({
  // A host that is not in the table resolves to itself, as a literal address does.
  lookup: async (host: string) => (ADDRESSES[host] ?? [host]).map((address) => ({ address })),
}));
afterEach(() => void vi.unstubAllGlobals());

const PICTURE = 'data:image/png;base64,YQ==';

/** Every address is a picture, or redirects to its query. Answers those that were asked. */
function serveTheWeb(): string[] {
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: URL) => {
    asked.push(url.href);
    const location = url.search.slice(1);
    return new Response('a', { status: location ? 302 : 200, headers: { location, 'content-type': 'image/png' } });
  });
  return asked;
}

test.each([
  'https://127.0.0.1/',
  'https://0x7f.1/',
  'https://0.0.0.1/',
  'https://[::ffff:10.0.0.1]/',
  'https://localhost./',
  'https://home.invalid/',
  'https://mapped.invalid/',
  'https://mesh.invalid/',
  'https://loop.invalid/',
  'https://link.invalid/',
  'http://pictures.invalid/',
  'http://localhost:9/',
])('a comment gets no request sent to %s, by a redirect either', async (address) => {
  const asked = serveTheWeb();
  const redirecting = `https://pictures.invalid/?${address}`;
  const inlined = await new ImageInlining('http://localhost:9').resolveImages([address, redirecting]);
  // Only the redirecting address was asked for, so the target of a redirect is checked before it
  // is requested.
  expect([Object.values(inlined), asked]).toEqual([[null, null], [redirecting]]);
});

test('pictures are fetched once and so many at most, and only the provider’s own avatars may be local', async () => {
  const asked = serveTheWeb();
  const pictures = new ImageInlining('http://localhost:9');
  // One more than the 20 that are fetched, so the last stays null. The second call names each
  // address twice, yet the answer has 21 entries and the count of requests stays at 20.
  const many = Array.from({ length: 21 }, (_, index) => `https://pictures.invalid/${index}`);
  await pictures.resolveImages(many);
  expect(Object.values(await pictures.resolveImages([...many, ...many]))).toEqual([...Array(20).fill(PICTURE), null]);
  // Taking the entries out empties the record, so the avatars below are counted from nothing.
  expect(asked.splice(0)).toHaveLength(20);

  // The login that comes twice must get its picture from the entry that has an address. The last
  // address differs from the provider's in its port, which is enough to refuse it.
  const accounts = [
    { login: 'ci[bot]', avatarUrl: null },
    { login: 'ci[bot]', avatarUrl: 'http://localhost:9/ci' },
    { login: 'eve', avatarUrl: 'http://localhost:10/admin' },
  ];
  expect([await pictures.resolveAvatars(accounts), asked]).toEqual([
    { 'ci[bot]': PICTURE, eve: null },
    ['http://localhost:9/ci'],
  ]);
});

test('an avatar may be larger than a site’s icon', async () => {
  vi.stubGlobal('fetch', async () => new Response(Buffer.alloc(400_000), { headers: { 'content-type': 'image/png' } }));
  expect(await new ImageInlining('').inlineAvatar('https://pictures.invalid/ada')).not.toBeNull();
});
