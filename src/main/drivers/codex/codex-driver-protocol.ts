import type { CodexServerRequest } from './codex-app-server.ts';

/** Answers to what the app servers ask. */
export class CodexDriverProtocol {
  /** Goes to the server that asked, under the id it gave. */
  writeServerResponse({ respond }: CodexServerRequest, result: unknown): void {
    respond?.(result);
  }
}
