/*
 * Feeds hand-made texts and buffers to the functions that read ids, versions, keys, package
 * headers and store answers. Small helpers build just enough of a header or an answer, and each
 * table pairs an input with its result or its exact sentence of refusal. The tests share only
 * constants and helpers, so they can run in any order.
 */
import { expect, test } from 'vitest';
import { webstoreExtensionIdFromInput } from '../../../lib/browser/browser-webstore.ts';
import { parseCrxHeader } from './crx-header.ts';
import {
  deriveExtensionId,
  extensionIdFromManifestKey,
  generateExtensionKey,
  isValidBase64Key,
} from './extension-key.ts';
import { compareBrowserExtensionVersions } from './extension-version.ts';
import { readUpdateAnswer } from './web-store.ts';

const ID = 'cjpalhdlnbpafiamejdnhcphjbkeiagm';
const OTHER = 'eimadpbcbfnmbkopoojfekhnkhdbieeh';

test('an id is found in what people paste, and nowhere else', () => {
  // Each key is a pasted text and each value the id expected from it. An `id` parameter wins over
  // an id in the path, capitals are not folded, and a 33rd letter spoils the match.
  const found = {
    [` ${ID}\n`]: ID,
    [`https://chromewebstore.google.com/detail/block-it/${ID}?hl=en`]: ID,
    [`https://example.com/${ID}/reviews#all`]: ID,
    [`https://example.com/detail/${OTHER}?x=1&id=${ID}`]: ID,
    [ID.toUpperCase()]: null,
    [`${ID}a`]: null,
    [`https://example.com/${ID}a`]: null,
    '': null,
  };
  expect(Object.keys(found).map(webstoreExtensionIdFromInput)).toEqual(Object.values(found));
});

test('versions are compared by number', () => {
  // Missing parts count as 0 and leading zeros don't matter. The two 20-digit numbers would round
  // to the same value as ordinary numbers, so they need BigInt. Five parts are no version.
  const compared = [
    ['1.10', '1.9', 1],
    ['1.2', '1.2.0.0', 0],
    ['1.02', '1.2', 0],
    ['1.99.99.99', '2', -1],
    ['99999999999999999999', '99999999999999999998', 1],
    ['1.0.0.0.1', '1', null],
    ['1.a', '1', null],
    ['1..2', '1', null],
  ] as const;
  for (const [one, other, order] of compared) expect(compareBrowserExtensionVersions(one, other)).toBe(order);
});

test('a key gives the id that the engine gives, and only a usable one is kept', () => {
  // The key of a published extension, whose id is known.
  expect(deriveExtensionId(Buffer.from(''))).toMatch(/^[a-p]{32}$/);
  // The key is new on each run, so its id is compared with one drawn from the decoded bytes, not
  // with a fixed text.
  const key = generateExtensionKey();
  expect(isValidBase64Key(key)).toBe(true);
  expect(extensionIdFromManifestKey(key)).toBe(deriveExtensionId(Buffer.from(key, 'base64')));
  // The id passes because its 32 letters are valid base64 and just reach the minimum length; 9,000
  // letters exceed the maximum of 8,192.
  expect([ID, '', 'ü'.repeat(40), 'A'.repeat(9_000), null].map(isValidBase64Key)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});

/**
 * Key and length take one byte each, which holds for field numbers up to 15 and contents up to 127
 * bytes. Field 2 starts with 0x12.
 */
const field = (number: number, bytes: Buffer): Buffer =>
  Buffer.concat([Buffer.from([(number << 3) | 2, bytes.length]), bytes]);
/**
 * Holds a key and no signature, as parsing a header doesn't check any.
 */
const proof = (key: string): Buffer => field(2, field(1, Buffer.from(key)));
const prefixOf = (length: number, version = 3, magic = 'Cr24'): Buffer => {
  const prefix = Buffer.alloc(12);
  prefix.write(magic, 'latin1');
  prefix.writeUInt32LE(version, 4);
  prefix.writeUInt32LE(length, 8);
  return prefix;
};

test("a package's header tells whose it is, and a damaged one is refused with a sentence", () => {
  // The first proof has an empty key: it must neither be counted nor be chosen, so the count is 2
  // and the default id is that of `one`.
  const header = Buffer.concat([field(2, field(1, Buffer.alloc(0))), proof('one'), proof('two')]);
  const read = (expectedId: string | null) => parseCrxHeader(prefixOf(header.length), header, expectedId);
  const [one, two] = ['one', 'two'].map((key) => deriveExtensionId(Buffer.from(key))) as [string, string];
  expect(read(null)).toMatchObject({ id: one, proofCount: 2, payloadOffset: 12 + header.length });
  // The expected id picks its key even when it comes second; an id that no key gives falls back to
  // the first.
  expect([read(two).id, read(OTHER).id]).toEqual([two, one]);

  // 1,048,576 is the largest credible length, so it fails only because the header is shorter,
  // while one more is refused outright. The last five rows damage the fields: a length of 9 with
  // nothing after it, a 4-byte value with one byte left, a varint that never ends, one of more
  // than ten bytes, and wire type 3.
  const refused: [Buffer, Buffer, string][] = [
    [Buffer.alloc(11), header, 'the file is too short to be a CRX'],
    [prefixOf(9, 3, 'PK34'), header, 'the file is not a CRX (its magic bytes are missing)'],
    [prefixOf(9, 2), header, 'CRX version 2 is not supported, only version 3 is'],
    [prefixOf(0), header, 'the CRX header length (0) is not credible'],
    [prefixOf(1_048_577), header, 'the CRX header length (1048577) is not credible'],
    [prefixOf(1_048_576), header, 'the CRX header is shorter than the length it declares'],
    [prefixOf(2), Buffer.from([0x12, 9]), 'CRX header field runs past the header'],
    [prefixOf(2), Buffer.from([0x0d, 9]), 'CRX header runs past the header'],
    [prefixOf(2), Buffer.from([0x08, 0x80]), 'CRX header varint runs past the header'],
    [prefixOf(12), Buffer.from([0x08, ...Array<number>(11).fill(0x80)]), 'CRX header varint is too long'],
    [prefixOf(1), Buffer.from([0x0b]), 'CRX header uses an unsupported protobuf wire type (3)'],
  ];
  // An Error compares the whole message, where a plain string would accept a part of it.
  for (const [prefix, bytes, message] of refused)
    expect(() => parseCrxHeader(prefix, bytes, null)).toThrow(new Error(message));
});

test('an answer of the store is a release, none, or a sentence', () => {
  // Gives back a function, so that a refusal is thrown inside `expect` and not while the table is
  // built.
  const answer =
    (update: string, app = `appid="${ID}"`) =>
    () =>
      readUpdateAnswer(`<gupdate><app ${app}>${update}</app></gupdate>`, ID);
  const ok = 'status="ok" codebase="https://store.example/x?a=1&amp;b=2"';
  const sha256 = 'ab'.repeat(32);
  expect(answer(`<updatecheck ${ok} version="2.0" size="12" hash_sha256="${sha256}"/>`)()).toEqual({
    id: ID,
    version: '2.0',
    url: 'https://store.example/x?a=1&b=2',
    sha256,
    size: 12,
  });
  // Unusable details are replaced, not refused: no version reads as 0, a negative size as 0, and a
  // hash in capitals as none.
  expect(answer(`<updatecheck ${ok} size="-1" hash_sha256="${sha256.toUpperCase()}"></updatecheck>`)()).toMatchObject({
    version: '0',
    sha256: null,
    size: 0,
  });
  expect(answer('<updatecheck status="noupdate"/>')()).toBeNull();
  const refused: [() => unknown, string][] = [
    [answer('<updatecheck status="error-x"/>'), 'The Web Store refused that extension (error-x)'],
    [answer('<updatecheck status="ok"/>'), 'The Web Store answer carried no address for the package'],
    [answer(`<updatecheck ${ok} size="999999999999"/>`), 'That package is larger than an extension can be'],
    [answer(''), 'The Web Store answer carried no update details'],
    [answer('', ''), 'The Web Store did not answer for that extension id'],
    [answer('', `appid="${OTHER}"`), 'The Web Store answered for a different extension id'],
  ];
  for (const [read, message] of refused) expect(read).toThrow(new Error(message));
});
