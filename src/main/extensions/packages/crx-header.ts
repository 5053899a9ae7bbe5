import { open } from 'node:fs/promises';
import { deriveExtensionId } from './extension-key.ts';
import { fieldsOf, firstBytesOf } from './protobuf.ts';

const PREFIX_BYTES = 12;
const MAGIC = 'Cr24';
const VERSION = 3;
const MAX_HEADER_BYTES = 1 << 20;
/** Top-level fields that hold a publisher's key with its signature, by the kind of signature. */
export const RSA_PROOFS = 2;
export const ECDSA_PROOFS = 3;
/** In a proof. */
const PUBLIC_KEY = 1;

export interface CrxHeader {
  version: number;
  headerLength: number;
  /** Where the archive begins. */
  payloadOffset: number;
  publicKey: Buffer | null;
  /** Drawn from that key. */
  id: string | null;
  /** Keys that the header holds. */
  proofCount: number;
}

export interface CrxFileHeader extends CrxHeader {
  header: Buffer;
}

/** The header alone: nothing is proven by it. Throws a sentence for a file that is no package. */
export function parseCrxHeader(prefix: Buffer, header: Buffer, expectedId: string | null): CrxHeader {
  if (prefix.length < PREFIX_BYTES) throw new Error('the file is too short to be a CRX');
  if (prefix.toString('latin1', 0, 4) !== MAGIC) throw new Error('the file is not a CRX (its magic bytes are missing)');
  const version = prefix.readUInt32LE(4);
  if (version !== VERSION) throw new Error(`CRX version ${version} is not supported, only version 3 is`);
  const headerLength = checkedHeaderLength(prefix);
  if (header.length < headerLength) throw new Error('the CRX header is shorter than the length it declares');
  const keys = fieldsOf(header.subarray(0, headerLength))
    .filter(({ number, bytes }) => bytes && (number === RSA_PROOFS || number === ECDSA_PROOFS))
    .map(({ bytes }) => firstBytesOf(fieldsOf(bytes ?? Buffer.alloc(0)), PUBLIC_KEY))
    .filter((key) => key !== undefined && key.length > 0);
  const publicKey = keys.find((key) => key && deriveExtensionId(key) === expectedId) ?? keys[0] ?? null;
  return {
    version,
    headerLength,
    payloadOffset: PREFIX_BYTES + headerLength,
    publicKey,
    id: publicKey && deriveExtensionId(publicKey),
    proofCount: keys.length,
  };
}

/** Reads no more of the file than its header. */
export async function readCrxHeader(filePath: string, expectedId: string | null): Promise<CrxFileHeader> {
  await using file = await open(filePath);
  const read = async (length: number, position: number): Promise<Buffer> => {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position);
    return buffer.subarray(0, bytesRead);
  };
  const prefix = await read(PREFIX_BYTES, 0);
  if (prefix.length < PREFIX_BYTES) throw new Error('the file is too short to be a CRX');
  const header = await read(checkedHeaderLength(prefix), PREFIX_BYTES);
  return { ...parseCrxHeader(prefix, header, expectedId), header };
}

function checkedHeaderLength(prefix: Buffer): number {
  const length = prefix.readUInt32LE(8);
  if (length === 0 || length > MAX_HEADER_BYTES) throw new Error(`the CRX header length (${length}) is not credible`);
  return length;
}
