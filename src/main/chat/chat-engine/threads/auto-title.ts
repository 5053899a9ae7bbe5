/** A first message of this length says in a glance what its thread is about. */
const SHORT_MESSAGE_MAX = 40;

export function shouldRequestModelTitle(message: string): boolean {
  const text = message.trim();
  return text.length > SHORT_MESSAGE_MAX || text.includes('\n');
}
