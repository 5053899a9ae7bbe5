import type { HarnessCommand } from '../../../lib/types/driver.ts';
import { isRecord } from '../../../lib/validation.ts';
import { textField } from './claude-messages.ts';
import type { ClaudeQuestions } from './claude-questions.ts';

const TIMEOUT_MS = 10_000;
/** Where a version names no source, the description ends with it. */
const OWN_ENDING = / \((?:project|user)\)$/;

/** The skills and commands that were added to Claude Code, which runs them all as skills. */
export async function discoverClaudeSkills(
  projectPath: string,
  loadsProject: boolean,
  questions: ClaudeQuestions,
): Promise<HarnessCommand[]> {
  const answer = await questions.ask(
    projectPath,
    { requestId: 'commands', request: { subtype: 'initialize' }, timeoutMs: TIMEOUT_MS },
    loadsProject,
  );
  const entries = Array.isArray(answer?.['commands']) ? answer['commands'].filter(isRecord) : [];
  return entries.flatMap((entry) => {
    const name = textField(entry, 'name');
    const description = textField(entry, 'description') ?? '';
    const isAdded = entry['builtin'] !== true && (entry['source'] !== undefined || OWN_ENDING.test(description));
    return name && isAdded ? [{ name, description, source: 'skill' }] : [];
  });
}
