import { AGENTS } from '../agents.ts';

export { SHARED_GLOBAL_SKILL_PATH } from '../agents.ts';

/** Relative to a project's folder. */
export const SHARED_PROJECT_SKILL_PATH = '.agents/skills';

/** `~/` stands for the home folder. */
export const HARNESS_GLOBAL_SKILL_PATHS: ReadonlyMap<string, string> = new Map(
  AGENTS.flatMap(({ id, skills }) => (skills ? [[id, skills]] : [])),
);

export function harnessGlobalSkillPath(harnessId: string): string | undefined {
  return HARNESS_GLOBAL_SKILL_PATHS.get(harnessId);
}
