/*
 * Builds the question that asks the user to sign in to an MCP server, from the target alone and
 * without side effects.
 */
import type { AgentQuestion, McpSignInTarget } from '../../lib/types/agent-message.ts';

const DEFAULT_REASON = 'This MCP server refused the request and asked the app to authorize it first.';
/**
 * The Record type demands a sentence for each grant scope, so a new scope does not compile until
 * it has one.
 */
const GRANT_SENTENCES: Readonly<Record<McpSignInTarget['grantScope'], string>> = {
  global:
    'The grant is stored in your encrypted vault, so this server stays signed in on every thread and in every project.',
  project:
    'The grant is stored in your encrypted vault for this project only, because this server is installed for it.',
  thread: 'The grant is stored in your encrypted vault for this thread only, because this server is installed for it.',
};

export function mcpSignInGrantSentence({ grantScope }: McpSignInTarget): string {
  return GRANT_SENTENCES[grantScope];
}

/** Lists no answers: the card has its own ways to sign in and to refuse. */
export function mcpSignInQuestion(target: McpSignInTarget): AgentQuestion {
  // A blank endpoint leaves out the whole server section, heading included.
  const endpoint = target.endpoint.trim();
  // The parts are joined by line breaks, so an empty string becomes the blank line that separates
  // two paragraphs.
  return {
    prompt: `Sign in to ${target.name}`,
    header: 'MCP authorization',
    custom: false,
    mcpSignIn: target,
    description: [
      target.reason?.trim() || DEFAULT_REASON,
      '',
      'Signing in opens the authorization page in your browser and keeps the result only on this device.',
      mcpSignInGrantSentence(target),
      ...(endpoint ? ['', '**Server**', `\`${endpoint}\``] : []),
    ].join('\n'),
  };
}
