import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { UtilityGatewayEndpoint } from '../../../lib/types/utility.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { PiRpcTransport } from './pi-rpc-client.ts';
import type { PiNativeTranscriptSource } from './transcripts/transcript-source.ts';

/** The folder through which the driver and a session's extension talk. */
export interface HandOffFolder {
  /** As Pi names it. */
  readonly path: string;
  /** Of a file in it. */
  pathOf(name: string): string;
  /** Whole, since Pi reads meanwhile, and for the user alone, since one holds a token. */
  write(name: string, text: string): Promise<void>;
  remove(name: string): Promise<void>;
  /** With all that is in it. */
  clear(): Promise<void>;
}

export interface PiElsewhereLaunch {
  sessionId: string;
  args: readonly string[];
  environment: Readonly<Record<string, string>>;
}

/** Another machine on which the sessions of a driver have their Pi. */
export interface PiElsewhere {
  /** Checkouts on different machines may have the same path. */
  transcriptsOf(sessionId: string): PiNativeTranscriptSource;
  handOff(sessionId: string): HandOffFolder;
  /** Where Pi keeps the transcripts of the session's checkout. */
  transcriptFolder(sessionId: string, projectPath: string): string;
  /** Puts the app's extension there; answers its file. */
  publishExtension(sessionId: string): Promise<string>;
  /** Starts Pi in RPC mode in the session's checkout. */
  launch(launch: PiElsewhereLaunch): Promise<PiRpcTransport>;
  /** Answers where the file lies there. */
  placeAttachment(sessionId: string, attachment: PromptAttachment): Promise<string>;
  /** The way to the app's tools from there. */
  gatewayEndpoint(sessionId: string, endpoint: UtilityGatewayEndpoint | null): Promise<UtilityGatewayEndpoint | null>;
}

export function localHandOffFolder(path: string): HandOffFolder {
  const pathOf = (name: string) => join(path, name);
  return {
    path,
    pathOf,
    async write(name, text) {
      await mkdir(path, { recursive: true, mode: 0o700 });
      await replaceFile(pathOf(name), text, { mode: 0o600 });
    },
    remove: (name) => rm(pathOf(name), { force: true }),
    clear: () => rm(path, { recursive: true, force: true }),
  };
}
