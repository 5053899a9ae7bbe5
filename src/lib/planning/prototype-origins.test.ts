/*
 * Covers the rules for outside hosts and for the address that previews are served from. Typed
 * hosts are normalised first; the list built from them must then appear alike in the policy header
 * and in the agent's instruction. The last table walks the order in which the preview origin is
 * looked for.
 */
import { expect, test } from 'vitest';
import {
  APP_PROTOTYPE_CDN_ORIGINS,
  normalizePrototypeCdnOrigin,
  prototypeCdnInstruction,
  prototypeCdnOrigins,
  prototypeCdnPolicyFromConfig,
  prototypePreviewCsp,
  resolvePrototypePreviewOrigin,
  STRICT_PROTOTYPE_CDN_POLICY,
} from './prototype-origins.ts';

// Null marks a refusal. The last entry is 267 characters long, over the limit of 253, while the
// refused "localhost" fails for having a single label.
test.each([
  ['Fonts.Example.com', 'https://fonts.example.com'],
  [' https://a.example:443/ ', 'https://a.example'],
  ['a.example:8443', 'https://a.example:8443'],
  ['*.a.example', 'https://*.a.example'],
  ['10.0.0.1', 'https://10.0.0.1'],
  ['http://a.example', null],
  ['a.example/lib', null],
  ['a.example?x', null],
  ['user@a.example', null],
  ['localhost', null],
  ['a.*.example', null],
  ["a.example; script-src 'none'", null],
  ['[::1]', null],
  [`${'a.'.repeat(130)}example`, null],
])('a host typed as %s', (typed, origin) => expect(normalizePrototypeCdnOrigin(typed)).toBe(origin));

test('pages load from the approved hosts alone, the same that the agent is told of', () => {
  // Of these four entries only one adds a host: "bad host" is refused, the two spellings of
  // a.example become one origin, and the last is already among the app's own.
  const policy = prototypeCdnPolicyFromConfig({
    prototypeCdnAllowlist: ['a.example', 'bad host', 'https://a.example/', APP_PROTOTYPE_CDN_ORIGINS[0]],
  });
  const origins = [...APP_PROTOTYPE_CDN_ORIGINS, 'https://a.example'];
  expect(prototypeCdnOrigins(policy)).toEqual(origins);
  expect(prototypePreviewCsp(policy)).toContain(`; connect-src 'self' ${origins.join(' ')}; worker-src`);
  expect(prototypeCdnInstruction(policy)).toContain(`no other host will load: ${origins.join(', ')}. Use`);
  // With the app's 6 hosts this makes 66, which is cut to 50, so 44 of the user's remain.
  const many = Array.from({ length: 60 }, (_, index) => `host${index}.example`);
  expect(prototypeCdnOrigins({ allowExternalCdn: true, userOrigins: many })).toHaveLength(50);

  // The switch outweighs the list: named hosts count for nothing while it is off.
  expect(prototypeCdnOrigins({ allowExternalCdn: false, userOrigins: many })).toEqual([]);
  expect(prototypePreviewCsp(STRICT_PROTOTYPE_CDN_POLICY)).toBe(
    "default-src 'self'; script-src 'self' 'unsafe-inline' 'unsafe-eval'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; media-src 'self' data: blob:; connect-src 'self'; worker-src 'self' blob:; frame-src 'self'; object-src 'none'; frame-ancestors 'none'; base-uri 'none'; form-action 'self'",
  );
});

// A named origin that is refused does not fall back to the baked one, as the third row shows; a
// blank one does, as the sixth shows.
test.each([
  ['https://Previews.example/', 'https://baked.example', false, 'runtime', 'https://previews.example'],
  ['http://localhost:99', '', true, 'runtime', 'http://localhost:99'],
  ['http://localhost:99', 'https://baked.example', false, 'runtime', null],
  ['https://localhost', '', true, 'runtime', null],
  ['https://a.example/x', '', true, 'runtime', null],
  [' ', 'https://baked.example', false, 'build', 'https://baked.example'],
  ['', 'ftp://baked.example', false, 'build', null],
  ['', '', true, 'loopback', 'http://127.0.0.1:7'],
  ['', '', false, 'missing', null],
])('previews come from %j or %j, in development %s: %s', (named, bakedOrigin, development, source, origin) => {
  const env = { RERORUV_PUBLIC_PROTOTYPE_PREVIEW_ORIGIN: named };
  const resolved = resolvePrototypePreviewOrigin(env, { development, bakedOrigin, allocatedPort: 7 });
  // Readiness must agree with the origin in every row, whatever the source.
  expect(resolved).toMatchObject({ source, origin, ready: origin !== null });
});
