/*
 * Answers a search over the utilities of one turn. The eligible ones are narrowed by kind, ranked
 * against the query and the project's technology terms, and shaped into an answer that says which
 * are active or banked. The turn's state carries what outlives the call: the project terms are
 * kept on it, and it is marked as searched before the audit event is written.
 */
import { GATEWAY_CAPABILITY_ID, GATEWAY_DISCOVERY_INSTRUCTION } from '../../../lib/gateway/gateway-tools.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { optionalKinds, optionalNumber, optionalString } from '../gateway-input.ts';
import { searchAnswer } from '../search-answer.ts';
import type { Audit } from './gateway-audit.ts';
import type { UtilityTurnState } from './turn-state.ts';
import { projectTechnologyTerms, type UtilityRanking } from './utility-ranking.ts';

const MAX_QUERY_LENGTH = 500;
const DEFAULT_LIMIT = 8;
const MAX_LIMIT = 20;
/**
 * Anchored at both ends, so the query has to be the bare name: `tdl_create_note` matches, while
 * `use tdl_create_note` goes on to the ranking.
 */
const NAMES_AN_APP_TOOL = /^(?:tdl:gateway|tdl_(?:app|orchestrate|create)_\w+)$/;
const FALLBACK_MESSAGE =
  'No direct lexical match was found. Review these project-aware candidates against the task intent, then activate a relevant result or refine the search. If none of them fits, research the official source online (your own web tools, or a web/search capability from this library) before concluding the capability cannot be supplied.';

const APP_TOOLS = {
  id: GATEWAY_CAPABILITY_ID,
  name: 'App tools',
  kind: 'skill',
  active: true,
  description: GATEWAY_DISCOVERY_INSTRUCTION,
};

/** Ranks the turn's eligible utilities. A query that matches nothing gets those that fit the project. */
export async function searchTurnUtilities(
  turn: UtilityTurnState,
  input: UnknownRecord,
  ranking: UtilityRanking,
  audit: Audit,
): Promise<UnknownRecord> {
  const query = optionalString(input['query'], MAX_QUERY_LENGTH);
  // This way out comes before the ranking, so it leaves `turn.searched` as it was and writes no
  // audit event.
  if (NAMES_AN_APP_TOOL.test(query)) return { notFound: false, utilities: [APP_TOOLS] };
  const kinds = optionalKinds(input['kinds']);
  // Without a number the limit is 8; 50 becomes 20 and 0 becomes 1.
  const limit = Math.min(MAX_LIMIT, Math.max(1, optionalNumber(input['limit']) ?? DEFAULT_LIMIT));
  // The result is stored before it is awaited, so a second search of the turn, even one that
  // starts meanwhile, shares the same lookup.
  const terms = await (turn.projectSearchTerms ??= projectTechnologyTerms(turn.request.projectPath));

  // Models fill an optional list with an empty one, and mean no filter by it.
  const wanted = [...turn.eligible.values()].filter(
    // The computer-use driver is a tool server, too.
    ({ utility, binding }) =>
      !kinds?.size || [...kinds].some((kind) => kind === utility.kind || kind === binding.nativeCapability),
  );
  const ranked = ranking.rank(wanted, query, terms);
  const answer = searchAnswer(ranked, {
    query,
    limit,
    stateOf: (id) => ({ active: turn.activated.has(id), banked: turn.bank.has(id) }),
    message: FALLBACK_MESSAGE,
  });

  // Set before the audit is awaited, so the turn counts as searched even if writing the event
  // fails.
  turn.searched = true;
  const { utilities, fallback, notFound, matchType } = answer;
  const resultIds = utilities.map(({ id }) => id);
  await audit(turn, 'utility.searched', { query, fallback, notFound, matchType, resultIds });
  return answer;
}
