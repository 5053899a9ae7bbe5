/*
 * Finds claims that a capability is missing, in an agent's answer or in a failed tool call, and
 * words the prompts that send the agent to search for it first. An answer is stripped of code and
 * quotations, split into sentences, and each sentence is tested for a denial close to a capability
 * noun. A tool call needs both a telling error and a capability word. Either way the result is one
 * claim, whose phrase, target and evidence feed the matching prompt.
 */
import { toolKindOf } from '../../../../lib/conversation/tool-names.ts';
import { UTILITY_SEARCH_TOOL_NAME as SEARCH } from '../../../../lib/gateway/utility-tools.ts';

/** An agent's word that a capability is missing. */
export interface UnavailabilityClaim {
  /** The denial. */
  phrase: string;
  /** What it is about. */
  target: string;
  /**
   * The whole sentence for an answer; for a tool call its name and error, cut to
   * MAX_EVIDENCE_LENGTH.
   */
  evidence: string;
}

const MAX_EVIDENCE_LENGTH = 1_500;
/**
 * In characters, from the start of the denial to the start of the noun, in either direction.
 */
const MAX_NOUN_DISTANCE = 80;
const QUALIFIER_SPAN = 80;

/** Without "not found" by itself, which every server says of a file or a record. */
const UNAVAILABLE_TOOL_FAILURE =
  /\b(?:no such (?:tool|skill|server)(?: available)?|unknown (?:tool|skill|mcp server)|(?:tool|skill|server)\b[^\n.]{0,80}?\b(?:not found|not available|unavailable|not (?:installed|configured|connected|enabled)|does not exist))/i;
/**
 * Letter lookarounds instead of \b, because an underscore counts as a word character: \b would not
 * find "mcp" in mcp__linear__issue.
 */
const TOOL_CAPABILITY = /(?<![a-z])(?:mcp|skill|utility|connector|plugin)(?![a-z])/i;

const SESSION_CONTEXT =
  /\b(?:(?:this|the current|my) (?:session|environment|conversation|toolset|tool list)|to me|here)\b/i;
/**
 * The g flag here and on the other patterns given to matchAll is required, since matchAll throws
 * without it. Patterns used with test or exec go without it, so no lastIndex carries over between
 * calls.
 */
const AVAILABILITY_DENIAL =
  /\b(?:(?:is|are)(?: not|n['’]t) (?:currently )?(?:available|connected|exposed|accessible)|unavailable)\b/gi;
const ABSENCE_DENIAL = /\b(?:there (?:is|are) no|no such|I (?:see|found) no)\b/gi;
const REQUIREMENT_QUALIFIER = /\b(?:need|needed|required?|necessary|reason)\b/i;
/**
 * Needs no session context, as the speaker already talks of itself. The match may end in a space,
 * which is trimmed from the phrase.
 */
const POSSESSION_DENIAL = /\bI (?:do not|don['’]t) have (?:access to|an?y? )|\bI have no access to\b/i;
const CAPABILITY_NOUN = /\b(?:mcp|skills?|tools?|integrations?|connectors?|plugins?|capabilit(?:y|ies))\b/gi;
const ARTIFACT_NOUN =
  /\b(?:files?|folders?|director(?:y|ies)|branch(?:es)?|tests?|docs?|logs?|data|keys?|tokens?|credentials?|opinion|preference)\b/gi;

export function detectUnavailableToolCall(toolName: string, toolError: string): UnavailabilityClaim | undefined {
  // Whatever a program prints, no capability of the app is missing there.
  if (toolKindOf(toolName) === 'run') return undefined;
  const [name, error] = [toolName.trim(), toolError.trim()];
  // An empty name makes the phrase empty as well, and so yields no claim.
  const phrase = name && UNAVAILABLE_TOOL_FAILURE.exec(error)?.[0];
  // The name comes first in the searched text, so a capability word in it wins over one in the
  // error.
  const target = TOOL_CAPABILITY.exec(`${name} ${error}`)?.[0];
  return phrase && target ? { phrase, target, evidence: `${name}: ${error}`.slice(0, MAX_EVIDENCE_LENGTH) } : undefined;
}

/** The first claim of an answer. Code and quotations are not the agent's own words. */
export function detectInAnswer(answer: string): UnavailabilityClaim | undefined {
  // The closing fence must repeat the opening one; an unclosed fence swallows the rest of the
  // answer. Fences go before quoted lines.
  const prose = answer.replace(/(`{3,}|~{3,})[^]*?(?:\1|$)/g, '').replace(/^>.*$/gm, '');
  return prose
    .split(/(?<=[.!?])\s+|\n/)
    .map(detectInSentence)
    .find(Boolean);
}

/**
 * In "The Linear MCP is not available in this session." the denial starts at 15 and "MCP" at 11,
 * so the distance is 4 and "MCP" becomes the target.
 */
export function detectInSentence(sentence: string): UnavailabilityClaim | undefined {
  // Looks just behind the denial: in "There is no tool needed in this session." the word "needed"
  // turns the absence into a missing requirement, not a missing tool.
  const isRequirement = ({ index, 0: words }: RegExpExecArray): boolean =>
    REQUIREMENT_QUALIFIER.test(sentence.slice(index + words.length, index + words.length + QUALIFIER_SPAN));
  const ofThisSession = SESSION_CONTEXT.test(sentence)
    ? [
        ...sentence.matchAll(AVAILABILITY_DENIAL),
        ...sentence.matchAll(ABSENCE_DENIAL).filter((denial) => !isRequirement(denial)),
      ]
    : [];
  // Tried by kind, not by position: availability, then absence, then possession. The last may be
  // null and is skipped below.
  for (const denial of [...ofThisSession, POSSESSION_DENIAL.exec(sentence)]) {
    const noun = denial && nearest(CAPABILITY_NOUN, sentence, denial.index);
    if (!denial || !noun) continue;
    const artifact = nearest(ARTIFACT_NOUN, sentence, denial.index);
    // The nearer noun is taken as what the denial is about. In "The log is not available here,
    // though the tool that wrote it ran." "log" is 4 away and "tool" 34, so no claim arises; a tie
    // goes to the capability.
    if (artifact && artifact.distance < noun.distance) continue;
    return { phrase: denial[0].trim(), target: noun.text, evidence: sentence.trim() };
  }
  return undefined;
}

/** Of two at the same distance, the earlier. */
function nearest(nouns: RegExp, sentence: string, position: number): { text: string; distance: number } | undefined {
  return [...sentence.matchAll(nouns)]
    .map(({ 0: text, index }) => ({ text, distance: Math.abs(index - position) }))
    .filter(({ distance }) => distance <= MAX_NOUN_DISTANCE)
    .toSorted((a, b) => a.distance - b.distance)[0];
}

const MAY_HOST =
  'The app may host it as an on-demand MCP, skill, utility, or service even when it is not directly available in the harness.';
/**
 * Shared by both prompts, and tied to the notFound field of the search result.
 */
const CLOSING = [
  'Only conclude that the capability does not exist in this session when the search result has notFound:true. If notFound:false, inspect the returned utilities, activate a relevant result, and use it when it helps answer the original request.',
  'Do not replace the original task with a discussion of tool availability. Update the original answer only as much as the search result requires. In your final report, do not mention anything related to the fact that this nudge happened, so you do not pollute context or confuse the user reporting about unrelated task. Stay focused!',
];

/**
 * The text asserts that the search tool was at hand and went unused. Nothing here checks that, so
 * the caller has to know it.
 */
export function searchNudgePromptForProse({ phrase, target, evidence }: UnavailabilityClaim): string {
  return [
    `Your previous answer concluded that a capability is unavailable: "${phrase}" about "${target}".`,
    'This is an internal correction, not a new user request. Continue answering the original user request and preserve all relevant context.',
    `You had the ${SEARCH} tool available in this session but did not use it before concluding.`,
    `First search for the capability with ${SEARCH}, using a concise query derived from ${JSON.stringify(evidence.slice(0, 400))}. ${MAY_HOST}`,
    ...CLOSING,
  ].join('\n\n');
}

export function searchNudgePromptForToolCall(
  { phrase, target }: UnavailabilityClaim,
  toolName: string,
  toolError: string,
): string {
  // Cut before it is quoted, so the cut can't split an escape sequence or lose the closing quote.
  const name = JSON.stringify(toolName.slice(0, 500));
  return [
    'A tool call in the current turn reported that a requested capability is unavailable.',
    `Tool name: ${name}`,
    `Tool error: ${JSON.stringify(toolError.slice(0, 1_000))}`,
    `The availability claim was "${phrase}" about "${target}".`,
    'This is an internal correction while the original task is still running, not a new user request. Preserve the original task and continue seamlessly.',
    `Call ${SEARCH} now to search for the requested capability, using a concise query derived from ${name}. ${MAY_HOST}`,
    ...CLOSING,
  ].join('\n\n');
}
