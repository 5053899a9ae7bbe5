import type { McpFileFormat } from '../../lib/types/tools/capability.ts';

/** Where a harness keeps its own servers and skills; `global…` is relative to the home folder, `project…` to a project. */
export interface HarnessCapabilitySpec {
  id: string;
  globalConfigPaths: readonly string[];
  projectConfigPaths: readonly string[];
  mcpFormat: McpFileFormat;
  globalSkillDirs: readonly string[];
  /** Two levels deep: the project is found by going up from a skill. */
  projectSkillDirs: readonly string[];
  /** It reads a shared skill only where one of its own folders links to it. */
  ignoresSharedLayer?: true;
}

export const DEFAULT_SPEC: HarnessCapabilitySpec = {
  id: '',
  globalConfigPaths: [],
  projectConfigPaths: [],
  mcpFormat: 'mcpServers',
  globalSkillDirs: [],
  projectSkillDirs: [],
};

/** No row lists the shared folder: its harness would claim every shared skill. */
export const HARNESS_SPECS: readonly HarnessCapabilitySpec[] = [
  {
    id: 'opencode',
    globalConfigPaths: ['.config/opencode/opencode.json', '.config/opencode/opencode.jsonc'],
    projectConfigPaths: ['opencode.json', 'opencode.jsonc'],
    mcpFormat: 'opencode',
    globalSkillDirs: ['.config/opencode/skills'],
    projectSkillDirs: ['.opencode/skills'],
  },
  {
    id: 'codex',
    globalConfigPaths: ['.codex/config.toml'],
    projectConfigPaths: ['.codex/config.toml'],
    mcpFormat: 'codex-toml',
    globalSkillDirs: ['.codex/skills'],
    projectSkillDirs: ['.codex/skills'],
  },
  {
    id: 'claude-code',
    globalConfigPaths: ['.claude.json'],
    projectConfigPaths: ['.mcp.json'],
    mcpFormat: 'mcpServers',
    globalSkillDirs: ['.claude/skills'],
    projectSkillDirs: ['.claude/skills'],
    ignoresSharedLayer: true,
  },
  { ...DEFAULT_SPEC, id: 'pi' },
  {
    ...DEFAULT_SPEC,
    id: 'cline',
    globalConfigPaths: ['.cline/data/settings/cline_mcp_settings.json'],
    projectSkillDirs: ['.cline/skills'],
  },
  {
    ...DEFAULT_SPEC,
    id: 'antigravity',
    globalConfigPaths: ['.gemini/config/mcp_config.json'],
    globalSkillDirs: ['.gemini/antigravity/skills'],
  },
  { ...DEFAULT_SPEC, id: 'muse' },
];

export function harnessSpec(harnessId: string): HarnessCapabilitySpec | undefined {
  return HARNESS_SPECS.find(({ id }) => id === harnessId);
}
