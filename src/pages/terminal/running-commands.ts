import { theyRun } from '../../lib/workspace/work-words.ts';
import type { Workspace } from '../state/workspace.ts';
import { terminalsOf } from './terminals.ts';

/** At the person's wish, which one click may not have meant while something runs there. */
export async function endTerminal(workspace: Workspace, id: string): Promise<void> {
  const end = () => terminalsOf(workspace).close(id);
  const commands = await workspace.api.invoke('pty:running', id).catch(() => []);
  if (commands.length === 0) return end();
  workspace.asked.set({
    title: 'End this terminal?',
    text: `${theyRun(commands)} in it. Ending it stops that, and what is not saved there is lost.`,
    confirm: 'End it',
    run: end,
  });
}
