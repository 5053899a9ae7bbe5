/*
 * Turns thread records into a compact binary file and back, and cuts and ranks them in pages. The
 * encoder writes the current version only, while the decoder also accepts two older ones and fills
 * the fields they lack with 0. Reader and writer must name the fields in the same order, and
 * encodedLength has to count the same bytes. Ranking is independent of the file format and works
 * on decoded records.
 */
import { endianness } from 'node:os';
import type { IntentMatch, ThreadIndexRecord, ThreadIndexWindow } from '../../../lib/types/thread-index.ts';

/** "TDLS" */
const INDEX_MAGIC = 0x54_44_4c_53;
const INDEX_VERSION = 5;
/** Without the length that the windows were spread over. */
const UNPLANNED_INDEX_VERSION = 4;
/** One vector for a whole thread. */
const HEAD_ONLY_INDEX_VERSION = 3;
/**
 * Magic number, version and record count, with 4 bytes each.
 */
const HEADER_BYTES = 12;

export const MAX_INDEX_BYTES = 64 * 1024 * 1024;
const MAX_PAGE_RECORDS = 64;
/**
 * Room for 64 vectors of 1024 dimensions, at 4 bytes a number.
 */
const MAX_PAGE_VECTOR_BYTES = 256 * 1024;
const MIN_SCORE = 0.2;
/**
 * The file is big-endian, but a Float32Array uses the byte order of the machine, so little-endian
 * machines have to swap.
 */
const SWAP = endianness() === 'LE';

/** Null for bytes that are no index, or a damaged one. */
export function decodeThreadIndex(bytes: Buffer): ThreadIndexRecord[] | null {
  const reader = new IndexReader(bytes);
  try {
    if (reader.uint32() !== INDEX_MAGIC) return null;
    const version = reader.uint32();
    const count = reader.uint32();
    if (version !== INDEX_VERSION && version !== UNPLANNED_INDEX_VERSION && version !== HEAD_ONLY_INDEX_VERSION)
      return null;
    const records: ThreadIndexRecord[] = [];
    // The count comes from the file. If it is too high, the reader runs out of bytes and the
    // result is null; bytes after the last record are ignored.
    while (records.length < count)
      records.push(version === HEAD_ONLY_INDEX_VERSION ? readHeadOnlyRecord(reader) : readRecord(reader, version));
    return records;
  } catch (error) {
    // The reader reports damage this way; any other error is passed on.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** Big-endian numbers, and texts behind their length. Throws a `RangeError` where the bytes end too early. */
class IndexReader {
  readonly #bytes: Buffer;
  #offset = 0;

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
  }

  uint32(): number {
    return this.#take(4).readUInt32BE();
  }

  double(): number {
    return this.#take(8).readDoubleBE();
  }

  text(): string {
    // The length is read first, which moves the offset to the start of the text.
    return this.#take(this.uint32()).toString('utf8');
  }

  /** In a buffer of its own, so that it can move between threads alone. */
  vector(dimensions: number): Float32Array<ArrayBuffer> {
    if (dimensions === 0) throw new RangeError('A vector has no dimensions');
    // Checks that the bytes are there before the array is allocated, so a damaged, huge dimension
    // count fails early.
    const source = this.#take(dimensions * 4);
    const vector = new Float32Array(dimensions);
    // Shares memory with the vector, so copying and swapping here fills the vector itself.
    const target = Buffer.from(vector.buffer);
    source.copy(target);
    if (SWAP) target.swap32();
    return vector;
  }

  #take(length: number): Buffer {
    const end = this.#offset + length;
    if (end > this.#bytes.length) throw new RangeError('The index ends early');
    // A view of the file's bytes, not a copy; what has to outlive them must be copied out.
    const taken = this.#bytes.subarray(this.#offset, end);
    this.#offset = end;
    return taken;
  }
}

function readRecord(reader: IndexReader, version: number): ThreadIndexRecord {
  const threadId = reader.text();
  const planned = reader.uint32();
  const width = reader.uint32();
  const updatedAt = reader.double();
  // A 0 for the older version makes threadWindowPlan lay the windows out afresh.
  const plannedTotal = version === INDEX_VERSION ? reader.uint32() : 0;
  const count = reader.uint32();
  const windows: ThreadIndexWindow[] = [];
  while (windows.length < count) {
    const contentHash = reader.text();
    windows.push({ contentHash, vector: reader.vector(reader.uint32()) });
  }
  const dimensions = windows.at(-1)?.vector.length ?? 0;
  return { threadId, dimensions, updatedAt, windows, planned, plannedTotal, width };
}

function readHeadOnlyRecord(reader: IndexReader): ThreadIndexRecord {
  const threadId = reader.text();
  const contentHash = reader.text();
  const dimensions = reader.uint32();
  const updatedAt = reader.double();
  const windows = [{ contentHash, vector: reader.vector(dimensions) }];
  // With 0 planned windows the record can be searched, yet counts as stale, so its thread is
  // embedded again.
  return { threadId, dimensions, updatedAt, windows, planned: 0, plannedTotal: 0, width: 0 };
}

export function encodeThreadIndex(records: readonly ThreadIndexRecord[]): Buffer {
  return Buffer.concat([encodeIndexHeader(records.length), encodeIndexPage(records)]);
}

/**
 * The count must equal the number of records in the pages that follow, or the decoder stops early
 * or finds too few bytes.
 */
export function encodeIndexHeader(count: number): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt32BE(INDEX_MAGIC, 0);
  header.writeUInt32BE(INDEX_VERSION, 4);
  header.writeUInt32BE(count, 8);
  return header;
}

/** The records without the file's header. */
export function encodeIndexPage(records: readonly ThreadIndexRecord[]): Uint8Array<ArrayBuffer> {
  // Any change in the order or size of these fields needs the same change in readRecord and
  // encodedLength, and a new version number.
  const pieces = records.flatMap((record) => [
    ...text(record.threadId),
    uint32(record.planned),
    uint32(record.width),
    double(record.updatedAt),
    uint32(record.plannedTotal),
    uint32(record.windows.length),
    ...record.windows.flatMap(({ contentHash, vector }) => [
      ...text(contentHash),
      uint32(vector.length),
      bigEndian(vector),
    ]),
  ]);
  const page = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let offset = 0;
  for (const piece of pieces) {
    page.set(piece, offset);
    offset += piece.length;
  }
  return page;
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

function double(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeDoubleBE(value);
  return bytes;
}

function text(value: string): [length: Buffer, bytes: Buffer] {
  const bytes = Buffer.from(value, 'utf8');
  return [uint32(bytes.length), bytes];
}

function bigEndian(vector: Float32Array): Buffer {
  // swap32 works in place, so it needs a copy; otherwise it would scramble the vector still in
  // use. The slice also leaves out the rest of a larger shared buffer.
  const bytes = Buffer.from(vector.slice().buffer);
  return SWAP ? bytes.swap32() : bytes;
}

/** Those of the newest threads, as many as one file holds. */
export function recordsThatFit(records: readonly ThreadIndexRecord[], limit = MAX_INDEX_BYTES): ThreadIndexRecord[] {
  let size = HEADER_BYTES;
  const newest = records.toSorted((one, other) => other.updatedAt - one.updatedAt);
  // Adds up the sizes while it searches and stops at the first record that doesn't fit. Older ones
  // after it are dropped too, even if they are small enough.
  const tooMany = newest.findIndex((record) => (size += encodedLength(record)) > limit);
  return tooMany === -1 ? newest : newest.slice(0, tooMany);
}

function encodedLength({ threadId, windows }: ThreadIndexRecord): number {
  // The 8 bytes are the length of the hash and the dimension count.
  const ofWindows = windows.map(({ contentHash, vector }) => 8 + Buffer.byteLength(contentHash) + vector.byteLength);
  // The 28 bytes are the id's length, the planned count, the width, the planned total and the
  // window count at 4 each, and the time at 8.
  return ofWindows.reduce((sum, length) => sum + length, 28 + Buffer.byteLength(threadId));
}

/** Splits the records, so that neither a message between threads nor a buffer grows large. */
export function* embeddingBatches(records: Iterable<ThreadIndexRecord>): Generator<ThreadIndexRecord[]> {
  let page: ThreadIndexRecord[] = [];
  let pageBytes = 0;
  for (const record of records) {
    const bytes = record.windows.reduce((sum, { vector }) => sum + vector.byteLength, 0);
    // The check for an empty page lets a record above the byte limit through on its own, and no
    // empty page is yielded.
    if (page.length > 0 && (page.length >= MAX_PAGE_RECORDS || pageBytes + bytes > MAX_PAGE_VECTOR_BYTES)) {
      yield page;
      page = [];
      pageBytes = 0;
    }
    page.push(record);
    pageBytes += bytes;
  }
  if (page.length > 0) yield page;
}

/** Each thread by the window that is closest to the query; those that have little to do with it are left out. */
export function rankIndexPage(
  records: readonly ThreadIndexRecord[],
  query: Float32Array,
  limit: number,
): IntentMatch[] {
  // The best score starts at 0, so windows pointing away from the query never make it negative.
  // Records of another dimension are dropped before any comparison.
  return records
    .filter(({ dimensions }) => dimensions === query.length)
    .map(({ threadId, windows }) => ({
      threadId,
      score: windows.reduce((best, { vector }) => Math.max(best, cosineSimilarity(query, vector)), 0),
    }))
    .filter(({ score }) => score >= MIN_SCORE)
    .toSorted((a, b) => b.score - a.score)
    .slice(0, limit);
}

/** 0 for vectors of different lengths and for one without a direction. */
export function cosineSimilarity(a: Float32Array, b: Float32Array): number {
  if (a.length !== b.length) return 0;
  let product = 0;
  let normA = 0;
  let normB = 0;
  for (let index = 0; index < a.length; index += 1) {
    const x = a[index] ?? 0;
    const y = b[index] ?? 0;
    product += x * y;
    normA += x * x;
    normB += y * y;
  }
  // Divides by both lengths, so the vectors needn't be normalized: [1, 0] and [0.8, 0.6] give 0.8.
  return normA === 0 || normB === 0 ? 0 : product / Math.sqrt(normA * normB);
}

/** Scales it to length 1. */
export function normalizeInPlace(vector: Float32Array): void {
  const norm = Math.hypot(...vector);
  // A zero vector has no direction and stays as it is; dividing would fill it with NaN.
  if (norm === 0) return;
  // The length was taken before the first change, so every value is divided by the same number:
  // [3, 4] becomes [0.6, 0.8].
  for (const [index, value] of vector.entries()) vector[index] = value / norm;
}
