import { crc32, deflateRawSync, inflateRawSync } from 'node:zlib';

const LOCAL_HEADER = 0x04034b50;
const DIRECTORY_HEADER = 0x02014b50;
const END_RECORD = 0x06054b50;
const LOCAL_HEADER_BYTES = 30;
const DIRECTORY_HEADER_BYTES = 46;
const END_RECORD_BYTES = 22;
const MAX_COMMENT_BYTES = 65_535;
const STORED = 0;
const DEFLATED = 8;
const ENCRYPTED_FLAG = 1;
const UTF8_FLAG = 0x800;
/** The first day that the format can name. */
const DOS_EPOCH_DATE = 0x21;

export interface ZipLimits {
  /** The most one entry may hold. */
  maxEntryBytes: number;
  /** The most all entries may hold together. */
  maxBytes: number;
  maxEntries?: number;
}

/** The archive is damaged, larger than its limits or of a kind that isn't read. */
export class ZipError extends Error {
  override readonly name = 'ZipError';
}

interface ZipEntry {
  method: number;
  checksum: number;
  compressedSize: number;
  size: number;
  headerOffset: number;
  isLink: boolean;
}

/**
 * An archive whose directory has been checked. Entries are inflated as they are read, never beyond the size they claim, and
 * all reads together never beyond what the archive may hold: a document can refer to one large entry many times.
 */
export class ZipArchive {
  readonly names: readonly string[];
  readonly #bytes: Buffer;
  readonly #entries: ReadonlyMap<string, ZipEntry>;
  #bytesLeft: number;

  constructor(bytes: Buffer, entries: ReadonlyMap<string, ZipEntry>, maxBytes: number) {
    this.names = [...entries.keys()];
    this.#bytes = bytes;
    this.#entries = entries;
    this.#bytesLeft = maxBytes;
  }

  /** In bytes, unpacked; nothing for a name the archive doesn't hold. */
  sizeOf(name: string): number | undefined {
    return this.#entries.get(name)?.size;
  }

  /** Whether unpacking it would make a symbolic link. */
  isLink(name: string): boolean {
    return this.#entries.get(name)?.isLink === true;
  }

  /** Nothing for a name the archive doesn't hold. */
  read(name: string): Buffer | undefined {
    const entry = this.#entries.get(name);
    if (!entry) return undefined;
    const { headerOffset, compressedSize, size, method } = entry;
    this.#bytesLeft -= size;
    if (this.#bytesLeft < 0) throw new ZipError('The archive unpacks to more than may be read.');
    if (
      headerOffset + LOCAL_HEADER_BYTES > this.#bytes.length ||
      this.#bytes.readUInt32LE(headerOffset) !== LOCAL_HEADER
    )
      throw new ZipError(`The archive's entry ${name} is damaged.`);
    const start =
      headerOffset +
      LOCAL_HEADER_BYTES +
      this.#bytes.readUInt16LE(headerOffset + 26) +
      this.#bytes.readUInt16LE(headerOffset + 28);
    const packed = this.#bytes.subarray(start, start + compressedSize);
    const content = method === STORED ? packed : inflate(name, packed, size);
    if (content.length !== size || crc32(content) !== entry.checksum)
      throw new ZipError(`The archive's entry ${name} is damaged.`);
    return content;
  }

  /** As UTF-8, without a byte order mark. */
  readText(name: string): string | undefined {
    const content = this.read(name);
    return content && new TextDecoder().decode(content);
  }
}

export function isZip(bytes: Buffer): boolean {
  return bytes.length >= 4 && bytes.readUInt32LE(0) === LOCAL_HEADER;
}

/** Reads the directory alone. Throws a `ZipError` for an archive outside its limits. */
export function readZip(bytes: Buffer, { maxEntryBytes, maxBytes, maxEntries = 4_096 }: ZipLimits): ZipArchive {
  const end = findEndRecord(bytes);
  const [disk, directoryDisk, count] = [
    bytes.readUInt16LE(end + 4),
    bytes.readUInt16LE(end + 6),
    bytes.readUInt16LE(end + 10),
  ];
  const directorySize = bytes.readUInt32LE(end + 12);
  let offset = bytes.readUInt32LE(end + 16);
  const directoryEnd = offset + directorySize;
  if (disk !== 0 || directoryDisk !== 0) throw new ZipError("An archive of several parts can't be read.");
  if (count > maxEntries)
    throw new ZipError(`The archive holds more than ${maxEntries.toLocaleString('en-US')} files.`);
  if (directoryEnd > end) throw new ZipError('The archive is damaged.');

  const entries = new Map<string, ZipEntry>();
  let total = 0;
  for (let index = 0; index < count; index += 1) {
    if (offset + DIRECTORY_HEADER_BYTES > directoryEnd || bytes.readUInt32LE(offset) !== DIRECTORY_HEADER)
      throw new ZipError('The archive is damaged.');
    const [flags, method] = [bytes.readUInt16LE(offset + 8), bytes.readUInt16LE(offset + 10)];
    const size = bytes.readUInt32LE(offset + 24);
    total += size;
    if (size > maxEntryBytes || total > maxBytes) throw new ZipError('The archive unpacks to more than may be read.');
    if ((flags & ENCRYPTED_FLAG) !== 0 || (method !== STORED && method !== DEFLATED))
      throw new ZipError("The archive is encrypted or packed in a way that isn't read.");
    const nameEnd = offset + DIRECTORY_HEADER_BYTES + bytes.readUInt16LE(offset + 28);
    const next = nameEnd + bytes.readUInt16LE(offset + 30) + bytes.readUInt16LE(offset + 32);
    if (next > directoryEnd) throw new ZipError('The archive is damaged.');
    const name = bytes.toString('utf8', offset + DIRECTORY_HEADER_BYTES, nameEnd);
    entries.set(name, {
      method,
      size,
      checksum: bytes.readUInt32LE(offset + 16),
      compressedSize: bytes.readUInt32LE(offset + 20),
      headerOffset: bytes.readUInt32LE(offset + 42),
      // The upper half holds the file mode of a Unix system.
      isLink: (bytes.readUInt16LE(offset + 40) & 0o170000) === 0o120000,
    });
    offset = next;
  }
  if (offset !== directoryEnd) throw new ZipError('The archive is damaged.');
  return new ZipArchive(bytes, entries, maxBytes);
}

/** Entries keep their order; the same entries always give the same bytes. A lower `level`, from 1 to 9, is faster. */
export function writeZip(entries: Iterable<readonly [name: string, content: string | Uint8Array]>, level = 6): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, text] of entries) {
    const content = Buffer.from(text);
    const deflated = deflateRawSync(content, { level });
    const isSmaller = deflated.length < content.length;
    const packed = isSmaller ? deflated : content;
    const encodedName = Buffer.from(name);
    // What both headers share.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt16LE(UTF8_FLAG, 2);
    common.writeUInt16LE(isSmaller ? DEFLATED : STORED, 4);
    common.writeUInt16LE(DOS_EPOCH_DATE, 8);
    common.writeUInt32LE(crc32(content), 10);
    common.writeUInt32LE(packed.length, 14);
    common.writeUInt32LE(content.length, 18);
    common.writeUInt16LE(encodedName.length, 22);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(offset, 10);
    files.push(uint32(LOCAL_HEADER), common, encodedName, packed);
    directory.push(uint32(DIRECTORY_HEADER), uint16(20), common, place, encodedName);
    offset += LOCAL_HEADER_BYTES + encodedName.length + packed.length;
  }
  const listing = Buffer.concat(directory);
  const count = uint16(directory.length / 5);
  return Buffer.concat([
    ...files,
    listing,
    uint32(END_RECORD),
    Buffer.alloc(4),
    count,
    count,
    uint32(listing.length),
    uint32(offset),
    uint16(0),
  ]);
}

function inflate(name: string, packed: Buffer, size: number): Buffer {
  try {
    return inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
  } catch (cause) {
    throw new ZipError(`The archive's entry ${name} is damaged.`, { cause });
  }
}

/** It ends the file, but for a comment whose length it names. */
function findEndRecord(bytes: Buffer): number {
  const last = bytes.length - END_RECORD_BYTES;
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_BYTES); offset -= 1) {
    if (
      bytes.readUInt32LE(offset) === END_RECORD &&
      offset + END_RECORD_BYTES + bytes.readUInt16LE(offset + 20) === bytes.length
    )
      return offset;
  }
  throw new ZipError('The archive is damaged.');
}

function uint16(value: number): Buffer {
  const bytes = Buffer.alloc(2);
  bytes.writeUInt16LE(value);
  return bytes;
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
