import { isRecord } from '../../lib/validation.ts';
import { type Log, Logger } from '../base/logger.ts';

const MAX_SOURCE = 64;
const MAX_MESSAGE = 4_096;
const MAX_STACK = 16_384;

/** Browsers report these as errors, and nobody can do anything about them. */
const BENIGN = /^ResizeObserver loop (limit exceeded|completed with undelivered notifications)/;

/** Writes down what a page says about itself; what is not such an entry is dropped. */
export function logFromPage(entry: unknown, log: Log = Logger): void {
  if (!isRecord(entry)) return;
  const message = bounded(entry['message'], MAX_MESSAGE);
  if (message === undefined) return;
  const line = `[renderer:${bounded(entry['source'], MAX_SOURCE)?.replace(/[^\w.:-]/g, '_') ?? 'page'}]`;
  const stack = bounded(entry['stack'], MAX_STACK);
  if (BENIGN.test(message)) log.dev(line, message);
  else if (stack !== undefined) log.error(line, message, { stack });
  else if (entry['level'] === 'info') log.info(line, message);
  else if (entry['level'] === 'dev') log.dev(line, message);
  else log.error(line, message);
}

function bounded(value: unknown, length: number): string | undefined {
  return typeof value === 'string' && value !== '' ? value.slice(0, length) : undefined;
}
