/** What a turn's agent has to know. */
export interface PromptPieces {
  /** The rules, which are the same in all threads of a project as a rule. */
  standing: string;
  memory: string;
  /** Where this thread's agent puts what it makes. */
  place: string;
}

/** What the agent of a session knows of it. */
export interface ToldPrompt extends PromptPieces {
  systemPrompt: string;
}

export interface TurnPrompt {
  systemPrompt: string;
  /** Goes with the message. */
  news?: string;
  knows?: ToldPrompt;
}

/**
 * Providers keep what they have read from the first word to the first one that differs, and a system prompt stands in front
 * of the whole conversation. So a session keeps the one that it began with for as long as its rules hold, and what else has
 * changed is told with the message.
 */
export function promptOfSession(before: ToldPrompt | undefined, now: PromptPieces): TurnPrompt {
  const { standing, memory, place } = now;
  const goesOn = before?.standing === standing;
  const news = [place !== before?.place && place, goesOn && memory !== before.memory && memoryInWords(memory)];
  const systemPrompt = goesOn ? before.systemPrompt : joined(standing, memory);
  return { systemPrompt, news: joined(...news), knows: { ...now, systemPrompt } };
}

/** For an agent that is told everything with each turn. */
export const wholePrompt = ({ standing, memory, place }: PromptPieces): string => joined(standing, place, memory);

const memoryInWords = (memory: string): string =>
  memory
    ? `What is remembered has changed. It is now, in place of all that you were told of it before:\n${memory}`
    : 'What you were told before as remembered was taken back.';

function joined(...pieces: (string | false | undefined)[]): string {
  return pieces.filter(Boolean).join('\n\n');
}
