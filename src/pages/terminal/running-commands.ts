import type { Workspace } from '../state/workspace.ts';
import { terminalsOf } from './terminals.ts';

const NAMED = 2;
const LONGEST = 60;

/** The commands as the beginning of a sentence: they run. */
export function theyRun(commands: readonly string[]): string {
  const named = commands
    .slice(0, NAMED)
    .map((command) => `“${command.length > LONGEST ? `${command.slice(0, LONGEST - 1)}…` : command}”`);
  const more = commands.length - named.length;
  return `${[...named, ...(more > 0 ? [`${more} more`] : [])].join(' and ')} still ${commands.length === 1 ? 'runs' : 'run'}`;
}

const runningIn = ({ api }: Workspace, id: string): Promise<string[]> => api.invoke('pty:running', id).catch(() => []);

/** In the terminals beside these threads, which go with them. */
export async function runningBeside(workspace: Workspace, threadIds: readonly string[]): Promise<string[]> {
  const tabs = terminalsOf(workspace)
    .tabs.get()
    .filter(({ threadId }) => threadIds.includes(threadId));
  return (await Promise.all(tabs.map(({ id }) => runningIn(workspace, id)))).flat();
}

/** At the person's wish, which one click may not have meant while something runs there. */
export async function endTerminal(workspace: Workspace, id: string): Promise<void> {
  const end = () => terminalsOf(workspace).close(id);
  const commands = await runningIn(workspace, id);
  if (commands.length === 0) return end();
  workspace.asked.set({
    title: 'End this terminal?',
    text: `${theyRun(commands)} in it. Ending it stops that, and what is not saved there is lost.`,
    confirm: 'End it',
    run: end,
  });
}
