/** One of the texts that an agent is told before a conversation. */
export interface PromptLayer {
  title: string;
  /** May be a placeholder, which is shown and never sent. */
  content: string;
  editable: boolean;
  defaultOpen: boolean;
  skipInPrompt?: boolean;
  /** Tells texts apart without showing them; white space does not count. */
  devHash: string;
  characters: number;
  estimatedTokens: number;
}

/** A placeholder only tells the reader that there is nothing. */
export function isPromptPlaceholder(content: string): boolean {
  const text = content.trim();
  return text.startsWith('No ') && text.endsWith(' configured.');
}
