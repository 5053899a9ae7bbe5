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
