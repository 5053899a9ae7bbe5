import type { HarnessCommand } from '../../../lib/types/driver.ts';

/** The composer asks for the commands at every key. */
const SKILLS_KEPT_MS = 30_000;
const CLAUDE_COMMANDS_REQUIRING_ARGUMENTS: ReadonlySet<string> = new Set(['config', 'settings']);
const COMMANDS: readonly HarnessCommand[] = [
  { name: 'config', description: 'Change a setting of Claude Code: name=value' },
  { name: 'settings', description: 'Change a setting of Claude Code: name=value' },
  { name: 'usage-credits', description: 'Manage usage beyond the plan' },
];

/** What can be run by a slash and its name: some of the program's own commands, and the skills that were added to it. */
export class ClaudeCommands {
  readonly #discoverSkills: (projectPath: string) => Promise<HarnessCommand[]>;
  readonly #skills = new Map<string, Promise<HarnessCommand[]>>();

  constructor(discoverSkills: (projectPath: string) => Promise<HarnessCommand[]>) {
    this.#discoverSkills = discoverSkills;
  }

  async list(projectPath: string): Promise<HarnessCommand[]> {
    let skills = this.#skills.get(projectPath);
    if (!skills) {
      skills = this.#discoverSkills(projectPath);
      this.#skills.set(projectPath, skills);
      setTimeout(() => this.#skills.delete(projectPath), SKILLS_KEPT_MS).unref();
    }
    return [...COMMANDS, ...(await skills)];
  }
}

/** The prompt that runs a command. */
export function commandPrompt({ name, source }: HarnessCommand, args: string, harnessName: string): string {
  const given = args.trim();
  if (source !== 'skill' && given === '' && CLAUDE_COMMANDS_REQUIRING_ARGUMENTS.has(name)) {
    throw new Error(`/${name} requires arguments in ${harnessName}`);
  }
  return given === '' ? `/${name}` : `/${name} ${given}`;
}
