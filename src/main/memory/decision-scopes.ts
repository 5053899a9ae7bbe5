/*
 * Ties the scope that a memory decision may name to the scope its entry is stored under,
 * separately for each audience that a container id resolves to. Callers first get the choices,
 * their meanings and the default for a container, and later pass the chosen scope back to learn
 * where it is stored. Both directions read the same table, so they cannot drift apart. The order
 * of its rows matters, because the first row of an audience is its default.
 */
import { memoryAudienceForContainer, type MemoryContextAudience } from '../../lib/memory/memory-scopes.ts';
import type { MemoryDecisionScope } from '../../lib/memory/memory-decision.ts';
import type { MemoryScope } from '../../lib/types/memory.ts';

/** What a decision may choose, and what is stored then: the narrowest first. */
const DECISION_SCOPES: Readonly<
  Record<MemoryContextAudience, readonly { scope: MemoryDecisionScope; stored: MemoryScope; meaning: string }[]>
> = {
  projects: [
    { scope: 'project', stored: 'project', meaning: 'This project and its codebase, in every conversation about it.' },
    { scope: 'thread', stored: 'thread', meaning: 'Only the rest of this one conversation.' },
    { scope: 'projects', stored: 'projects', meaning: 'Every project, since the user’s own words say so.' },
  ],
  chat: [
    { scope: 'chat', stored: 'chat', meaning: 'Every chat outside projects.' },
    { scope: 'thread', stored: 'thread', meaning: 'Only the rest of this one chat.' },
  ],
  assistant: [
    { scope: 'thread', stored: 'task', meaning: 'Every further run of this task.' },
    { scope: 'project', stored: 'assistant', meaning: 'All tasks of all assistants.' },
  ],
  browser: [{ scope: 'thread', stored: 'thread', meaning: 'Only the rest of this one chat.' }],
};

export interface DecisionPlaces {
  /** By scope: what it means here. */
  meanings: Readonly<Partial<Record<MemoryDecisionScope, string>>>;
  allowed: readonly MemoryDecisionScope[];
  /** Where the wording leaves it open. */
  usual: MemoryDecisionScope;
}

export function decisionPlaces(projectId: string): DecisionPlaces {
  // The object spread over the result is keyed by scope, so a scope may appear once per audience;
  // a second row would replace the first one's meaning.
  const choices = DECISION_SCOPES[memoryAudienceForContainer(projectId)];
  const allowed = choices.map(({ scope }) => scope);
  return {
    meanings: Object.fromEntries(choices.map(({ scope, meaning }) => [scope, meaning])),
    allowed,
    usual: memoryDecisionDefaultScope(projectId),
  };
}

function memoryDecisionDefaultScope(projectId: string): MemoryDecisionScope {
  return DECISION_SCOPES[memoryAudienceForContainer(projectId)][0]?.scope ?? 'projects';
}

/** The scope under which a decision is stored. */
export function narrowMemoryDecisionScope(scope: MemoryDecisionScope, projectId: string): MemoryScope {
  const choices = DECISION_SCOPES[memoryAudienceForContainer(projectId)];
  // A scope this audience does not offer falls back to its first row: "projects" decided in a chat
  // is stored as "chat". For the assistant audience the name changes too, as "thread" is stored as
  // "task".
  return (choices.find((choice) => choice.scope === scope) ?? choices[0])?.stored ?? 'thread';
}
