const MAX_ARGUMENTS = 16;
const MAX_VALUES = 256;
const MAX_DEPTH = 4;
const MAX_ENTRIES = 32;
const MAX_KEY_LENGTH = 256;
const MAX_STRING_LENGTH = 8_192;
const MAX_CALL_LENGTH = 65_536;

/** The text of one log call, whose cost stays bounded whatever the caller passes. */
export function formatLogArguments(args: readonly unknown[]): string {
  const reducer = new ArgumentReducer();
  return args
    .slice(0, MAX_ARGUMENTS)
    .map((argument) => {
      const reduced = reducer.reduce(argument, 0);
      return typeof reduced === 'string' ? reduced : (JSON.stringify(reduced) ?? '');
    })
    .join(' ')
    .slice(0, MAX_CALL_LENGTH);
}

class ArgumentReducer {
  private values = 0;
  private characters = MAX_CALL_LENGTH;
  private readonly seen = new Set<object>();

  reduce(value: unknown, depth: number): unknown {
    this.values += 1;
    if (this.values > MAX_VALUES || depth > MAX_DEPTH) return '[truncated]';
    if (typeof value === 'string') return this.cut(value);
    if (typeof value === 'bigint') return value.toString();
    if (typeof value !== 'object' || value === null) return value;
    try {
      return this.reduceObject(value, depth);
    } catch {
      return '[unavailable]';
    }
  }

  private cut(text: string): string {
    const kept = text.slice(0, Math.min(MAX_STRING_LENGTH, this.characters));
    this.characters -= kept.length;
    return kept;
  }

  private reduceObject(value: object, depth: number): unknown {
    if (value instanceof Date) return Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString();
    if (value instanceof Error) return this.reduce(String(value.stack || value.message), depth + 1);
    if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer)
      return `[${value.constructor.name}: ${value.byteLength} bytes]`;
    if (this.seen.has(value)) return '[circular]';
    this.seen.add(value);
    if (Array.isArray(value)) return value.slice(0, MAX_ENTRIES).map((item) => this.reduce(item, depth + 1));
    return this.reduceRecord(value, depth);
  }

  private reduceRecord(value: object, depth: number): object {
    // Without a prototype, a key named "__proto__" is a key like any other.
    const record: Record<string, unknown> = Object.create(null);
    for (const key of Object.keys(value).slice(0, MAX_ENTRIES)) {
      if (this.values >= MAX_VALUES) break;
      const item = this.read(value, key);
      // JSON leaves functions out, except that it would call one named "toJSON".
      if (typeof item !== 'function') record[key.slice(0, MAX_KEY_LENGTH)] = this.reduce(item, depth + 1);
    }
    return record;
  }

  private read(value: object, key: string): unknown {
    try {
      return Reflect.get(value, key);
    } catch {
      return '[unavailable]';
    }
  }
}
