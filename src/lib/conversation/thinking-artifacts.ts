/** Some models print their thinking at the head of the answer. */
const LEADING_THINKING = /^\s*<(think|thinking)>[\s\S]*?<\/\1>\s*/i;
const STRAY_CLOSING = /^\s*<\/(?:think|thinking)>\s*/i;

/** An answer's text without thinking that leaked into its head; a text that only mentions such tags stays whole. */
export function stripThinkingArtifacts(text: string): string {
  return text.replace(LEADING_THINKING, '').replace(STRAY_CLOSING, '');
}
