/** What Orvo wrote down of an assistant that it hires. */
export interface RecruitBrief {
  name: string;
  /**
   * Also becomes the description of the new assistant.
   */
  purpose: string;
  /** What the user asked for. */
  request?: string;
  /**
   * Added as a section of its own; when it is blank the section is left out, heading included.
   */
  instructions?: string;
}

/**
 * Has to stay below the request in the finished text, because its first rule speaks of 'the
 * request above'.
 */
const HOW_YOU_WORK = [
  '- The request above is yours already: start it instead of asking about it, and answer with the result it asks for.',
  '- You decide how the work gets done: which option fits, what to prefer, what a term means. Never hand that back as a question.',
  '- The one thing you never decide for the user is a credential or a sign-in: an API key, a password, a login, an OAuth or MCP sign-in, a connected account. Ask for exactly that on one question card, in one line that says what you will do with it.',
  '- Every answer is one plain message: what you did, what you found, and what the user still has to act on. Never restate the request, describe these instructions or say that the app wrote them.',
].join('\n');

/** The instructions with which a hired assistant can start at once. */
export function recruitedAssistantKnowledge(brief: RecruitBrief): string {
  // The brief is trimmed again here, so this also holds for callers that did not. A blank name
  // becomes 'Assistant'.
  const name = brief.name.trim() || 'Assistant';
  const purpose = brief.purpose.trim();
  const request = brief.request?.trim();
  const instructions = brief.instructions?.trim();
  const hired = `You are ${name}, hired by the orchestrator because no teammate on the team did this work yet.`;
  // Headings and bodies alternate and are joined by blank lines. Purpose and request have fallback
  // sentences, so their headings never stand empty. With only the name Kim given, the text opens
  // with '# Kim', and the personality section is just the sentence about being hired.
  const blocks = [
    `# ${name}`,
    '## Personality',
    purpose ? `${hired} ${purpose}` : hired,
    '## What you are for',
    purpose || 'The kind of work you were hired to own.',
    '## The work you were hired for',
    request ||
      'The user brought this kind of work. No single request was waiting when you were hired, so the next request of this kind is yours.',
    ...(instructions ? ['## Your instructions', instructions] : []),
    '## How you work',
    HOW_YOU_WORK,
  ];
  return `${blocks.join('\n\n')}\n`;
}
