/*
 * Runs icon preparation, the PNG codec and icon discovery on small files made in a shared
 * temporary folder. Most pictures come from the project's own encoder; the indexed, interlaced one
 * is put together by hand because encodePng writes nothing but RGBA. Tests reuse file names in
 * that folder, so they rely on running one after the other.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { deflateSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { decodePng, encodePng } from './png-codec.ts';
import { prepareIcon, webpDimensions } from './prepare-icon.ts';
import { ProjectIconDiscovery } from './project-icon-discovery.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'icons-'));
});
afterAll(() => rm(folder, { recursive: true }));

async function file(name: string, bytes: Uint8Array | string): Promise<string> {
  const path = join(folder, name);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, bytes);
  return path;
}

/**
 * One opaque colour throughout, so that blending pixels while scaling cannot change the values
 * checked later.
 */
function picture(width: number, height: number): Buffer {
  const data = new Uint8Array(width * height * 4);
  for (let at = 0; at < data.length; at += 4) data.set([200, 100, 50, 255], at);
  return encodePng({ width, height, data });
}

// In the first row 150 × 256 / 300 gives 128. In the second the width would round to 0 and is
// raised to 1.
test.each([
  [300, 150, 256, 128],
  [1, 10_000, 1, 256],
  [100, 100, 100, 100],
])('a %i × %i PNG is stored as %i × %i', async (width, height, toWidth, toHeight) => {
  const icon = await prepareIcon(await file('a.png', picture(width, height)));
  const pixels = decodePng(icon.bytes);
  expect([icon.extension, pixels.width, pixels.height]).toEqual(['.png', toWidth, toHeight]);
  expect([...pixels.data.subarray(-4)]).toEqual([200, 100, 50, 255]);
});

test('pictures that are too large or of another kind are refused', async () => {
  const huge = picture(1, 1);
  // Only the header claims 5000 × 4000, which is 20,000,000 pixels against a limit of 16,777,216.
  // The refusal must therefore come before the pixel data is decoded.
  huge.writeUInt32BE(5000, 16);
  huge.writeUInt32BE(4000, 20);
  await expect(prepareIcon(await file('huge.png', huge))).rejects.toThrow('Project icon has too many pixels');
  await expect(prepareIcon(await file('big.svg', 'x'.repeat(70 * 1024)))).rejects.toThrow(
    'Project icon cannot be safely decoded',
  );
  // Holds valid PNG bytes, but the extension has to match as well.
  await expect(prepareIcon(await file('a.jpg', picture(1, 1)))).rejects.toThrow(
    'Project icon cannot be safely decoded',
  );
  // A folder is not a regular file and shares the message for size.
  await expect(prepareIcon(folder)).rejects.toThrow('Project icon is too large');
  expect((await prepareIcon(await file('ok.SVG', '<svg/>'))).extension).toBe('.svg');
});

test('the size of a WebP picture is read from each of its forms', () => {
  const webp = (form: string, ...patch: [number, number[]][]) => {
    const bytes = Buffer.alloc(30);
    bytes.write('RIFF', 0);
    bytes.write(`WEBP${form}`, 8);
    for (const [offset, values] of patch) bytes.set(values, offset);
    return webpDimensions(bytes);
  };
  expect(webp('VP8X', [24, [127, 0, 0, 63, 0, 0]])).toEqual({ width: 128, height: 64 });
  // The four bytes after the 0x2f marker read as 0xFC07F: the low 14 bits are 127 and the next 14
  // are 63, each one less than the size.
  expect(webp('VP8L', [20, [0x2f, 127, 0xc0, 15, 0]])).toEqual({ width: 128, height: 64 });
  expect(webp('VP8 ', [26, [128, 0, 64, 0]])).toEqual({ width: 128, height: 64 });
  // Without the marker byte there is no size to trust, and 29 bytes are one short of the minimum.
  expect(webp('VP8L')).toBeNull();
  expect(webpDimensions(Buffer.alloc(29))).toBeNull();
});

test('an indexed, interlaced PNG with transparent entries is decoded', () => {
  // Two by two pixels of two bits: 0 1 / 2 3, spread over the passes 1, 6 and 7.
  const rows = Buffer.from([0, 0b00_000000, 0, 0b01_000000, 0, 0b10_11_0000]);
  // The checksum stays zero, as readChunks steps over it without comparing.
  const chunk = (type: string, data: Buffer) => {
    const bytes = Buffer.alloc(data.length + 12);
    bytes.writeUInt32BE(data.length, 0);
    bytes.write(type, 4);
    bytes.set(data, 8);
    return bytes;
  };
  const png = Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', Buffer.from([0, 0, 0, 2, 0, 0, 0, 2, 2, 3, 0, 0, 1])),
    chunk('PLTE', Buffer.from([1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4])),
    chunk('tRNS', Buffer.from([0, 128])),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
  // tRNS covers entries 0 and 1 only, so the other two come out with alpha 255.
  expect([...decodePng(png).data]).toEqual([1, 1, 1, 0, 2, 2, 2, 128, 3, 3, 3, 255, 4, 4, 4, 255]);
});

test("a project's own artwork is preferred to its packages' and to built copies", async () => {
  const find = async () => (await new ProjectIconDiscovery().detectIcon(join(folder, 'app')))?.slice(folder.length);
  await mkdir(join(folder, 'app'));
  expect(await find()).toBeUndefined();
  // Each step adds a candidate that should beat those already present, so the order of these
  // writes matters.
  await file('app/node_modules/favicon.png', 'x');
  await file('app/dist/favicon.png', 'x');
  expect(await find()).toBe('/app/dist/favicon.png');
  await file('app/packages/web/public/favicon.png', 'x');
  expect(await find()).toBe('/app/packages/web/public/favicon.png');
  await file('app/src/assets/logo.svg', 'x');
  await file('app/src/assets/ICON.png', 'x');
  expect(await find()).toBe('/app/src/assets/ICON.png');
});
