/** Where skills lie that agents read by themselves. `~/` stands for the home folder. */

/** Every agent but Claude Code reads it. */
export const SHARED_GLOBAL_SKILL_PATH = '~/.agents/skills';

/** Relative to a project's folder. */
export const SHARED_PROJECT_SKILL_PATH = '.agents/skills';

export const HARNESS_GLOBAL_SKILL_PATHS: ReadonlyMap<string, string> = new Map([
  ['opencode', '~/.config/opencode/skills'],
  ['codex', '~/.codex/skills'],
  ['claude-code', '~/.claude/skills'],
  ['pi', '~/.pi/agent/skills'],
  ['cline', SHARED_GLOBAL_SKILL_PATH],
  ['antigravity', '~/.gemini/antigravity/skills'],
]);

export function harnessGlobalSkillPath(harnessId: string): string | undefined {
  return HARNESS_GLOBAL_SKILL_PATHS.get(harnessId);
}
