import { LineReader, type LineReaderOptions } from './line-reader.ts';

export interface ServerSentEvent {
  event?: string;
  id?: string;
  /** The event's `data` lines, joined by line feeds. */
  data: string;
}

/** Splits one stream of bytes into server-sent events. Comments and events without data are dropped. */
export class SseReader {
  readonly #lines: LineReader;
  #fields: Omit<ServerSentEvent, 'data'> = {};
  #data: string[] = [];

  constructor(options?: LineReaderOptions) {
    this.#lines = new LineReader(options);
  }

  /** The events this chunk completes. */
  push(chunk: Uint8Array): ServerSentEvent[] {
    const events: ServerSentEvent[] = [];
    for (const line of this.#lines.push(chunk)) {
      if (line === '') {
        if (this.#data.length > 0) events.push({ ...this.#fields, data: this.#data.join('\n') });
        this.#fields = {};
        this.#data = [];
        continue;
      }
      const colon = line.includes(':') ? line.indexOf(':') : line.length;
      const name = line.slice(0, colon);
      const value = line.slice(line[colon + 1] === ' ' ? colon + 2 : colon + 1);
      if (name === 'data') this.#data.push(value);
      else if (name === 'event' || name === 'id') this.#fields[name] = value;
    }
    return events;
  }
}
