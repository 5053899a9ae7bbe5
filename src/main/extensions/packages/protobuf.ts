/**
 * Splits a protobuf message into its fields in their order, keeping the raw bytes of each. Nested
 * messages are not opened; a caller passes their bytes in again.
 */
const MAX_VARINT_BYTES = 10;

export interface ProtobufField {
  readonly number: number;
  /** Undefined for a varint. */
  readonly bytes?: Buffer;
}

const FIXED_SIZES: Readonly<Record<number, number>> = { 1: 8, 5: 4 };

/** The fields of a message, as far as a package's header uses the format. Throws a sentence for a damaged one. */
export function fieldsOf(message: Buffer): ProtobufField[] {
  const fields: ProtobufField[] = [];
  let offset = 0;
  const varint = (): bigint => {
    let value = 0n;
    for (let index = 0; index < MAX_VARINT_BYTES; index += 1) {
      const byte = message[offset];
      if (byte === undefined) throw new Error('CRX header varint runs past the header');
      offset += 1;
      // Seven bits a byte, lowest first: 82 f1 04 gives 80,002, which is field 10,000 with wire
      // type 2.
      value |= BigInt(byte & 0x7f) << BigInt(7 * index);
      if (byte < 0x80) return value;
    }
    throw new Error('CRX header varint is too long');
  };
  while (offset < message.length) {
    const key = varint();
    const number = Number(key >> 3n);
    const wireType = Number(key & 7n);
    if (wireType === 0) {
      // The value is dropped, but must be read to reach the next field.
      varint();
      fields.push({ number });
      continue;
    }
    const fixed = FIXED_SIZES[wireType];
    if (fixed === undefined && wireType !== 2)
      throw new Error(`CRX header uses an unsupported protobuf wire type (${wireType})`);
    const length = fixed ?? varint();
    // Compared as BigInt, before a huge length could be rounded as a number.
    if (BigInt(length) > BigInt(message.length - offset))
      throw new Error(
        fixed === undefined ? 'CRX header field runs past the header' : 'CRX header runs past the header',
      );
    const end = offset + Number(length);
    // A view on the message's memory, not a copy.
    fields.push({ number, bytes: message.subarray(offset, end) });
    offset = end;
  }
  return fields;
}

/**
 * Repeated fields yield the first, and varints are passed over.
 */
export const firstBytesOf = (fields: readonly ProtobufField[], number: number): Buffer | undefined =>
  fields.find((field) => field.number === number && field.bytes)?.bytes;
