import type { ToolPart } from '../types/agent-message.ts';
import { appRefusalIn } from './app-refusals.ts';

// Agents report a call that was never made as one that failed.

type Ended = Pick<ToolPart['state'], 'error' | 'metadata'>;

/** The user or the app said no. */
export const wasRefused = ({ error, metadata }: Ended): boolean =>
  metadata?.['refused'] === true ||
  appRefusalIn(error) !== undefined ||
  /^(The user (rejected (this action\.|permission to use this specific tool call)|declined this tool call$|doesn't want to proceed with this tool use\.)|Codex \w+ was declined$)/.test(
    error ?? '',
  );

/** Claude Code leaves out what it had not begun when the turn ended, as after a call that was rejected. */
export const wasSkipped = ({ error }: Ended): boolean => error?.startsWith('[Tool call skipped: ') ?? false;
