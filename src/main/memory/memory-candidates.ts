/*
 * Decides with regular expressions alone whether a user message holds something to remember, and
 * turns it into at most one candidate. Trivial turns and plain work orders are sorted out first,
 * then a lasting signal, or frustration together with a rule, is required. What remains is reduced
 * to the telling sentences, compared with known entries, and given a title, category, priority and
 * scope. The turn checks and text splitters are exported as well, so a change to a pattern also
 * shifts what their callers see.
 */
import { memoryAudienceForContainer } from '../../lib/memory/memory-scopes.ts';
import { memoryTitleFrom } from '../../lib/memory/memory-title.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { MemoryCategory, MemoryEntry, MemoryPriority, MemoryScope } from '../../lib/types/memory.ts';
import { normalizeText } from './memory-text.ts';

/** Finds what a message says for good, without a model. Most messages say nothing of the kind and cost nothing then. */

/** As long as an entry may be. */
export const MAX_USER_CANDIDATE_CHARACTERS = 4_000;
/**
 * "always do it" has 12 characters and is dropped in spite of its "always"; only a sign of
 * frustration lets a shorter message through.
 */
const MIN_TELLING_LENGTH = 15;
const MATCHED_PHRASE_LENGTH = 80;

const STANDING_PREFERENCE_PATTERN =
  /\b(?:always|never|from now on|going forward|in (?:the )?future|by default|every ?time|each time|whenever|remember|make sure|i(?: strongly| really)? prefer|i like|i (?:don['’]?t|do not) (?:like|want)|my name is|i work as|i(?: am|['’]m) an? (?!bit|little|lot))/i;
const DURABLE_RULE_PATTERN =
  /\b(?:golden rule|standing rule|as a rule|the rule is|our convention|i(?:['’]ve| have) told you|why do you always|must be|should be)\b/i;
const UNIVERSAL_QUANTIFIER_PATTERN =
  /\b(?:all|any|each|every|everything|everywhere|no|none|nobody|only|whatever|wherever)\b/i;
/**
 * Counts only together with a quantifier in the same sentence, since "you should deploy" alone
 * binds nobody for good.
 */
const DEONTIC_MODAL_PATTERN =
  /\b(?:must|must ?n['’]t|shall|should|should ?n['’]t|has to|have to|needs? to|ought to|may not|cannot|can['’]t be)\b/i;
const CLAUSE_END = ',;:—';
/**
 * Anchored at both ends, so the whole message must consist of such phrases: "Thanks, looks good,
 * go on please" matches, and one further word outside the list breaks the match.
 */
const TRIVIAL_CONTINUATION_PATTERN =
  /^(?:(?:ok(?:ay)?|yes|yep|yeah|no|nope|sure|thanks?|thank you|great|good|perfect|nice|cool|fine|right|go (?:on|ahead)|continue|proceed|carry on|keep going|do (?:it|that|this|so)|sounds good|looks good|lgtm|that works|next|please|now|then|and|with (?:it|that)|the rest|so much|very much|work|job)[\s,.!…]*)+$/i;

/** Speaks of what is to hold later, not of what is to be done now. */
const LASTING_PATTERN =
  /\b(?:from now on|going forward|in (?:the )?future|by default|every ?time|each time|whenever|remember (?:that|to|this)|(?:golden|standing) rule|as a rule|the rule is|our convention|i(?:['’]ve| have) told you before|why do you always|at all times)\b/i;
/**
 * Tested on one clause at a time and anchored at its start: "and never commit" matches, "the test
 * that always fails" does not.
 */
const LASTING_CLAUSE_PATTERN =
  /^(?:(?:and|but|also|so|then|please|you should|you must|we) )*(?:always|never|i prefer)\b/i;
/**
 * "make sure" is excluded here, because it opens a standing instruction rather than a task.
 */
const WORK_VERB_PATTERN =
  /^(?:(?:please|now|then|next|ok|okay|also|and|let['’]?s|can you|could you|would you|will you|i want you to|i need you to|help me)[\s,]+)*(?:add|adjust|analy[sz]e|build|change|check|clean|commit|convert|create|debug|delete|deploy|describe|draft|explain|extend|find|fix|generate|give|implement|improve|inspect|install|investigate|list|look|make(?! sure)|merge|migrate|move|open|optimi[sz]e|port|push|read|refactor|remove|rename|replace|review|rewrite|run|search|set up|show|split|summari[sz]e|tell|test|translate|try|update|write)\b/i;
/**
 * Narrower than the work verbs: it lists those that make something new, so "fix" or "rename" is
 * not a feature request.
 */
const FEATURE_VERB_PATTERN =
  /^(?:(?:please|now|can you|could you|i want you to|i need you to)[\s,]+)*(?:add|build|create|generate|implement|make(?! sure)|write)\b/i;
const FRUSTRATION_PATTERN =
  /\b(?:why do you (?:always|keep)|you (?:always|keep) \w+ing|i(?:['’]ve| have)? (?:already )?(?:told|asked|said)(?: you)? (?:this |that )?(?:before|already|again|twice|many times)|i (?:already )?told you|how (?:many times|often do i)|again and again|for the (?:second|third|last|\d+th) time|stop (?:doing|adding|using|changing|asking)|annoy(?:ing|ed)|frustrat(?:ing|ed))\b/i;
const RULE_LIKE_PATTERN =
  /\b(?:always|never|don['’]?t|do not|must|should|only|prefer|avoid|instead|stop \w+ing|no more|without asking)\b/i;

export interface MemoryCandidate {
  label: string;
  content: string;
  category: MemoryCategory;
  priority: MemoryPriority;
  scopes: MemoryScope[];
}

interface CandidateInput {
  userMessage: string;
  /** What the turn knows already. */
  existingEntries: readonly MemoryEntry[];
  projectId?: string | undefined;
}

/** None or one. */
export function detectMemoryCandidates({ userMessage, existingEntries, projectId }: CandidateInput): MemoryCandidate[] {
  const message = userMessage.trim();
  if (isTrivialUserTurn(message) || isWorkDirectiveRequest(message)) return [];
  const isDurable = hasDurableSignal(message);
  // Frustration alone is not enough; it must come with wording that reads like a rule.
  if (!isDurable && !(hasFrustrationSignal(message) && hasRuleLikeContent(message))) return [];
  const content = cutText(extractDurableContent(message), MAX_USER_CANDIDATE_CHARACTERS);
  if (content === '') return [];
  // Compared in normalized form. A disabled entry with the same text does not count as known, so
  // the candidate is offered again.
  const known = existingEntries.some(
    (entry) => entry.enabled && normalizeText(entry.content) === normalizeText(content),
  );
  if (known) return [];
  // This phrase steers the category. "Every migration must be reversible" yields "must be" from
  // the second pattern; without a match the first 80 characters stand in.
  const matched =
    (STANDING_PREFERENCE_PATTERN.exec(content) ?? DURABLE_RULE_PATTERN.exec(content))?.[0] ??
    content.slice(0, MATCHED_PHRASE_LENGTH);
  // Without a project the candidate is meant for every project. Chat and browser are narrowed to
  // the thread below, while the other audiences serve as the scope themselves.
  const audience = projectId === undefined ? 'projects' : memoryAudienceForContainer(projectId);
  return [
    {
      label: memoryTitleFrom(content),
      content,
      category: categoryForCandidate(content, matched),
      priority: priorityForCandidate(content),
      scopes: [audience === 'chat' || audience === 'browser' ? 'thread' : audience],
    },
  ];
}

/** Too thin to ask a model about. */
export function isTrivialUserTurn(userMessage: string): boolean {
  const message = userMessage.trim();
  if (message === '') return true;
  // Comes before the length and question checks, so that a short or questioning complaint still
  // counts.
  if (hasFrustrationSignal(message)) return false;
  if (message.length < MIN_TELLING_LENGTH) return true;
  // A question is let through when it carries a lasting signal, as in "Can you always use pnpm?".
  if (message.endsWith('?') && !hasDurableSignal(message)) return true;
  return TRIVIAL_CONTINUATION_PATTERN.test(message);
}

/** Only asks for something to be built. */
export function isBareFeatureRequest(message: string): boolean {
  return FEATURE_VERB_PATTERN.test(message.trim()) && !hasDurableSignal(message) && !hasFrustrationSignal(message);
}

/** What of the message is meant to last, in the user's own words. */
export function extractDurableContent(message: string): string {
  // "Add a test. From now on, always add one." keeps its second sentence alone.
  const sentences = sentencesOf(message);
  const lasting = sentences.filter(
    (sentence) =>
      STANDING_PREFERENCE_PATTERN.test(sentence) || DURABLE_RULE_PATTERN.test(sentence) || obliges(sentence),
  );
  if (lasting.length > 0) return lasting.join(' ');
  // Reached when the signal is one the sentence filter does not know, such as "Keep logs short at
  // all times."; the message is then kept whole.
  if (hasDurableSignal(message)) return message;
  if (!hasFrustrationSignal(message)) return '';
  // From "You keep adding semicolons. Avoid semicolons." only the second sentence stays, as the
  // first holds no rule word.
  const rules = sentences.filter(hasRuleLikeContent);
  return rules.length > 0 ? rules.join(' ') : message;
}

/**
 * The first match wins, so the order decides: "never" makes a rule behavioral even when the text
 * also mentions a codebase.
 */
export function categoryForCandidate(content: string, matched: string): MemoryCategory {
  if (/(?:i am|my name|i work as|i['’]?m a)\b/i.test(matched)) return 'identity';
  if (/\bnever\b|\bdo not\b|\bdon['’]?t\b|make sure\b/i.test(matched)) return 'behavioral';
  if (/\bprefer\b|i like\b|i don['’]?t (?:like|want)\b/i.test(matched)) return 'preference';
  // Looks at the whole content, unlike the other cases, since the subject seldom stands in the
  // matched phrase.
  if (/\bproject|repository|codebase|stack|download|install|track|tooling\b|progress\b/i.test(content))
    return 'project-rule';
  return /golden rule|standing rule|must be|should be/i.test(matched) ? 'project-rule' : 'preference';
}

/** Each with the character that ends it. */
export function clausesOf(sentence: string): string[] {
  // The last element is the clause being filled. "Fix it, and never push" becomes "Fix it," and
  // "and never push".
  const clauses = [''];
  for (const character of sentence) {
    clauses[clauses.length - 1] += character;
    if (CLAUSE_END.includes(character)) clauses.push('');
  }
  return clauses.map((clause) => clause.trim()).filter(Boolean);
}

export function sentencesOf(message: string): string[] {
  // The lookbehind leaves the end mark on its sentence. A full stop without white space after it,
  // as in a file name, does not split.
  return message
    .split(/(?<=[.!?])\s+/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
}

/** A rule names whom it binds and that it binds. */
function obliges(text: string): boolean {
  return UNIVERSAL_QUANTIFIER_PATTERN.test(text) && DEONTIC_MODAL_PATTERN.test(text);
}

function hasDurableSignal(message: string): boolean {
  // Obligation is checked sentence by sentence: in "All tests pass. You should deploy." the
  // quantifier and the modal do not belong together.
  return (
    STANDING_PREFERENCE_PATTERN.test(message) || LASTING_PATTERN.test(message) || sentencesOf(message).some(obliges)
  );
}

const hasFrustrationSignal = (message: string): boolean => FRUSTRATION_PATTERN.test(message);
const hasRuleLikeContent = (message: string): boolean => RULE_LIKE_PATTERN.test(message);

/** "Fix the test that always fails" is work for now; "fix it, and always run the tests first" is more. */
function isWorkDirectiveRequest(message: string): boolean {
  return (
    WORK_VERB_PATTERN.test(message) &&
    !LASTING_PATTERN.test(message) &&
    !sentencesOf(message).some((sentence) => clausesOf(sentence).some((clause) => LASTING_CLAUSE_PATTERN.test(clause)))
  );
}

function priorityForCandidate(content: string): MemoryPriority {
  if (/\b(?:under no circumstances|golden rule|critical|most important|absolutely never)\b/i.test(content))
    return 'critical';
  if (/\b(?:always|never|must|do not|don['’]?t|make sure)\b/i.test(content)) return 'high';
  return /\b(?:i like|ideally|if possible|nice to have)\b/i.test(content) ? 'low' : 'medium';
}
