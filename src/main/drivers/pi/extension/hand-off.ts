import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type * as Pi from '@earendil-works/pi-coding-agent';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import type { UtilityGatewayEndpoint } from '../../../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, numberOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { HAND_OFF_FILES, type HandOffFile, type PiExtensionOptions } from '../pi-markers.ts';

/** What every part of the extension is given. */
export interface Kit {
  /** The Pi that loaded the extension. */
  library: typeof Pi;
  options: PiExtensionOptions;
  files: HandOff;
}

/** The session's folder as the extension sees it. The driver changes it between turns, so nothing is kept. */
export class HandOff {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  text(file: HandOffFile): string {
    return readText(this.#path(file));
  }

  record(file: HandOffFile): UnknownRecord {
    const value = parseJson(this.text(file));
    return isRecord(value) ? value : {};
  }

  write(file: HandOffFile, value: unknown): void {
    const path = this.#path(file);
    try {
      writeFileSync(`${path}.next`, JSON.stringify(value), { mode: 0o600 });
      renameSync(`${path}.next`, path);
    } catch {
      // The session was deleted, and nobody is left to read it.
    }
  }

  remove(file: HandOffFile): void {
    rmSync(this.#path(file), { force: true });
  }

  /** Undefined between turns. */
  endpoint(): UtilityGatewayEndpoint | undefined {
    const record = this.record('gateway');
    const [url, token, names] = [textOf(record, 'url'), textOf(record, 'token'), listOf(record, 'toolNames')];
    if (!url || !token) return undefined;
    return { url, token, toolNames: names && textsIn(names), timeoutMs: numberOf(record, 'timeoutMs') };
  }

  /** Empty when every tool is allowed. */
  allowedTools(): string[] {
    return textsIn(parseJson(this.text('allowedTools')));
  }

  #path(file: HandOffFile): string {
    return join(this.#folder, HAND_OFF_FILES[file]);
  }
}

/** Empty for a file that is not there. */
export function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (isRecord(error) && error['code'] === 'ENOENT') return '';
    throw error;
  }
}

export function textResult(text: string): Pi.AgentToolResult<undefined> {
  return { content: [{ type: 'text', text }], details: undefined };
}
