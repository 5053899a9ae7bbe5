/** The container of documents from before the Office Open XML form: a small file system of streams in sectors. */

const MAGIC = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const HEADER_BYTES = 512;
const ENTRY_BYTES = 128;
const STREAM = 2;
const ROOT = 5;
const HEADER_FAT_SECTORS = 109;
/** Sector numbers from here on are marks, such as the end of a chain. */
const FIRST_MARK = 0xfffffffa;

interface DirectoryEntry {
  name: string;
  type: number;
  left: number;
  right: number;
  child: number;
  start: number;
  size: number;
}

export function isCompoundFile(bytes: Buffer): boolean {
  return bytes.length >= HEADER_BYTES && bytes.subarray(0, MAGIC.length).equals(MAGIC);
}

/** The streams at the top of the file; those of embedded documents lie deeper. No chain is followed for longer than the file has sectors. */
export class CompoundFile {
  readonly #bytes: Buffer;
  readonly #sectorBytes: number;
  readonly #miniSectorBytes: number;
  readonly #miniStreamLimit: number;
  readonly #table: number[];
  readonly #miniTable: number[];
  readonly #miniStream: Buffer;
  readonly #streams: ReadonlyMap<string, DirectoryEntry>;

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
    this.#sectorBytes = bytes.readUInt16LE(30) === 12 ? 4_096 : 512;
    this.#miniSectorBytes = 64;
    this.#miniStreamLimit = bytes.readUInt32LE(56);
    this.#table = this.#tableSectors().flatMap((sector) => numbersOf(this.#sector(sector)));
    const entries = entriesOf(this.#chain(bytes.readUInt32LE(48)));
    const root = entries.find(({ type }) => type === ROOT);
    this.#miniStream = root ? this.#chain(root.start) : Buffer.alloc(0);
    this.#miniTable = numbersOf(this.#chain(bytes.readUInt32LE(60)));
    this.#streams = new Map(childrenOf(entries, root).map((entry) => [entry.name, entry]));
  }

  /** Nothing for a name that isn't there. */
  read(name: string): Buffer | undefined {
    const entry = this.#streams.get(name);
    if (!entry) return undefined;
    const content = entry.size < this.#miniStreamLimit ? this.#miniChain(entry.start) : this.#chain(entry.start);
    return content.subarray(0, entry.size);
  }

  #sector(number: number): Buffer {
    const start = (number + 1) * this.#sectorBytes;
    return this.#bytes.subarray(start, start + this.#sectorBytes);
  }

  /** The header names the first ones; a long file lists the rest in sectors of their own. */
  #tableSectors(): number[] {
    const sectors = numbersOf(this.#bytes.subarray(76, 76 + HEADER_FAT_SECTORS * 4));
    const most = this.#bytes.length / this.#sectorBytes;
    for (let next = this.#bytes.readUInt32LE(68); next < FIRST_MARK && sectors.length < most + HEADER_FAT_SECTORS;) {
      const listed = numbersOf(this.#sector(next));
      if (listed.length === 0) break;
      next = listed.pop() ?? FIRST_MARK;
      sectors.push(...listed);
    }
    return sectors.filter((sector) => sector < most);
  }

  #chain(start: number): Buffer {
    return Buffer.concat(followChain(start, this.#table).map((sector) => this.#sector(sector)));
  }

  #miniChain(start: number): Buffer {
    const size = this.#miniSectorBytes;
    return Buffer.concat(
      followChain(start, this.#miniTable).map((sector) =>
        this.#miniStream.subarray(sector * size, (sector + 1) * size),
      ),
    );
  }
}

/** Stops where a chain comes back to itself. */
function followChain(start: number, table: readonly number[]): number[] {
  const chain = new Set<number>();
  for (let sector = start; sector < table.length && !chain.has(sector); sector = table[sector] ?? FIRST_MARK)
    chain.add(sector);
  return [...chain];
}

function numbersOf(bytes: Buffer): number[] {
  return Array.from({ length: Math.floor(bytes.length / 4) }, (_, index) => bytes.readUInt32LE(index * 4));
}

function entriesOf(directory: Buffer): DirectoryEntry[] {
  return Array.from({ length: Math.floor(directory.length / ENTRY_BYTES) }, (_, index) => {
    const entry = directory.subarray(index * ENTRY_BYTES, (index + 1) * ENTRY_BYTES);
    return {
      name: entry.toString('utf16le', 0, Math.min(64, Math.max(0, entry.readUInt16LE(64) - 2))),
      type: entry.readUInt8(66),
      left: entry.readUInt32LE(68),
      right: entry.readUInt32LE(72),
      child: entry.readUInt32LE(76),
      start: entry.readUInt32LE(116),
      size: entry.readUInt32LE(120),
    };
  });
}

/** The entries of a folder form a tree. */
function childrenOf(entries: readonly DirectoryEntry[], folder: DirectoryEntry | undefined): DirectoryEntry[] {
  const found = new Set<DirectoryEntry>();
  const open = [folder?.child ?? FIRST_MARK];
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    const entry = entries[next];
    if (!entry || found.has(entry)) continue;
    found.add(entry);
    open.push(entry.left, entry.right);
  }
  return [...found].filter(({ type }) => type === STREAM);
}
