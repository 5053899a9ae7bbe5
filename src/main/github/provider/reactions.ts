/*
 * Reads and changes the reactions on whatever GitHub's GraphQL interface calls Reactable,
 * addressed by node ID. Reads are split into batches that run side by side and are merged into one
 * object keyed by subject. Reading and writing use the same selection, so one mapper serves both
 * answers.
 */
import {
  REACTION_CONTENTS,
  type ReactionContent,
  type ReactionGroup,
  type ReactionsBySubject,
} from '../../../lib/types/source-control/github.ts';
import type { GitHubProviderApiCore } from './api-core.ts';
import {
  mapUsable,
  oneOf,
  readBack,
  readFlag,
  readId,
  readList,
  readRecord,
  readString,
} from '../../../lib/formats/payload.ts';

const IDS_PER_REQUEST = 100;
const REACTION_GROUP_SELECTION = `... on Reactable { reactionGroups {
  content viewerHasReacted reactors(first: 10) { totalCount nodes { ... on Actor { login avatarUrl } } }
} }`;
const REACTION_GROUPS_QUERY = `query ReactionGroups($ids: [ID!]!) { nodes(ids: $ids) { id ${REACTION_GROUP_SELECTION} } }`;

export class GitHubProviderReactions {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async listReactions(subjectNodeIds: readonly (string | null)[]): Promise<ReactionsBySubject> {
    // Null and empty IDs and duplicates go first, so each subject is asked for once.
    const ids = [...new Set(subjectNodeIds.filter(Boolean))];
    // With 250 IDs the indexes 0 to 99 fall into batch 0, 100 to 199 into batch 1 and the last 50
    // into batch 2. Without IDs there is no batch, so no request is made and the result is empty.
    const batches = Map.groupBy(ids, (_, index) => Math.floor(index / IDS_PER_REQUEST));
    // One failed batch rejects the whole call; no partial result is given.
    const answers = await Promise.all(
      [...batches.values()].map((batch) => this.#api.runGraphql(REACTION_GROUPS_QUERY, { ids: batch })),
    );
    const subjects = answers.flatMap((answer) => readList(answer, 'nodes'));
    return Object.fromEntries(
      mapUsable(subjects, (subject) => {
        const id = readString(subject, 'id');
        const groups = toReactionGroups(subject);
        // A subject without reactions has no key in the result, so callers must expect undefined
        // and not an empty list.
        return id && groups.length > 0 ? ([id, groups] as const) : null;
      }),
    );
  }

  /** Answers the subject's reactions after the change. */
  async setReaction(nodeId: string, content: ReactionContent, add: boolean): Promise<ReactionGroup[]> {
    // This is both the mutation's name and the key under which its answer is found, so the query
    // and the read below must use the same value.
    const field = add ? 'addReaction' : 'removeReaction';
    const data = await this.#api.runGraphql(
      `mutation SetReaction($subjectId: ID!, $content: ReactionContent!) {
        ${field}(input: { subjectId: $subjectId, content: $content }) { subject { ${REACTION_GROUP_SELECTION} } }
      }`,
      { subjectId: nodeId, content },
    );
    return toReactionGroups(
      readBack(readRecord(data, field, 'subject'), 'The provider did not answer with the subject that was reacted to'),
    );
  }
}

/** GitHub lists a group for every content, used or not. */
function toReactionGroups(subject: unknown): ReactionGroup[] {
  return mapUsable(readList(subject, 'reactionGroups'), (group) => {
    const content = oneOf(REACTION_CONTENTS, readString(group, 'content'));
    const count = readId(group, 'reactors', 'totalCount');
    // Drops contents that nobody used and those that REACTION_CONTENTS doesn't list.
    if (!content || !count) return null;
    const actors = mapUsable(readList(group, 'reactors', 'nodes'), (actor) => {
      const login = readString(actor, 'login');
      return login ? { login, avatarUrl: readString(actor, 'avatarUrl') } : null;
    });
    // `count` covers everyone, while `actors` holds no more than the ten that the selection asks
    // for: 25 reactors give a count of 25 and at most 10 names.
    return { content, viewerHasReacted: readFlag(group, 'viewerHasReacted'), count, actors };
  });
}
