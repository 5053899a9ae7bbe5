const BASE62 = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz';
const RANDOM_CHARACTERS = 14;
const LOW_48_BITS = (1n << 48n) - 1n;

/**
 * Ids that ascend as the OpenCode harness orders its own message ids: it compares them to decide whether a prompt
 * comes after the answer before it.
 */
export class MessageIdSource {
  private lastReading = 0;
  private counter = 0;
  private readonly now: () => number;

  constructor(now = () => Date.now()) {
    this.now = now;
  }

  next(): string {
    const reading = Math.trunc(this.now());
    if (reading !== this.lastReading) {
      this.lastReading = reading;
      this.counter = 0;
    }
    this.counter += 1;
    const time = (BigInt(reading) * 4096n + BigInt(this.counter)) & LOW_48_BITS;
    const random = Array.from(randomBytes(RANDOM_CHARACTERS), (byte) => BASE62[byte % BASE62.length]).join('');
    return `msg_${time.toString(16).padStart(12, '0')}${random}`;
  }
}

/** When a message got its id; nothing for the id of another maker. Good for a year around now. */
export function timeOfMessageId(id: string): number | undefined {
  const [, time] = /^msg_([0-9a-f]{12})/.exec(id) ?? [];
  if (time === undefined) return undefined;
  const now = Date.now();
  const behind = ((BigInt(now) * 4096n - BigInt(`0x${time}`)) & LOW_48_BITS) / 4096n;
  // A clock may have been set back.
  return now - (behind > LOW_48_BITS / 8192n ? 0 : Number(behind));
}

/** One order for the whole process, whoever asks. */
const messageIds = new MessageIdSource();

export function messageId(): string {
  return messageIds.next();
}

/** A time-ordered UUID (RFC 9562, version 7). */
export function uuidv7(now: number = Date.now()): string {
  const bytes = randomBytes(16);
  const view = new DataView(bytes.buffer);
  const tail = view.getUint16(6);
  view.setBigUint64(0, (BigInt(Math.trunc(now)) & LOW_48_BITS) << 16n);
  view.setUint16(6, (tail & 0x0fff) | 0x7000);
  view.setUint8(8, (view.getUint8(8) & 0x3f) | 0x80);
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0'))
    .join('')
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** The id of a new row or temporary file. */
export const generateId = (): string => uuidv7();

function randomBytes(length: number): Uint8Array<ArrayBuffer> {
  return crypto.getRandomValues(new Uint8Array(length));
}
