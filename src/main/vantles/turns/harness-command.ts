import { PROTECTED_READS, WITHOUT_PROJECT_FILES } from '../../drivers/claude-code/claude-control.ts';
import { isUnrestrictedLevel } from '../../../lib/permission-level.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { VantleRunStart } from '../../../lib/vantles/service-protocol.ts';

const PICTURE = /\.(?:png|jpe?g|webp|gif)$/i;

export interface HarnessTurn {
  harnessId: string;
  settings: ThreadSettings;
  /** The harness's own id of the conversation that it goes on with. */
  nativeSessionId: string | undefined;
  prompt: string;
  /** Attached files, as the Vantle names them. */
  paths: readonly string[];
  /** The checkout. */
  root: string;
  /** Whom the harness works as there. */
  isSuperuser: boolean;
  /** Whether the harness may start what the project's own files name. */
  loadsProject: boolean;
}

export type HarnessInvocation = Pick<VantleRunStart, 'command' | 'args' | 'environment' | 'input' | 'closeInput'>;

/** One turn as a single run of the harness's program. */
export function harnessCommand({
  harnessId,
  settings,
  nativeSessionId,
  prompt,
  paths,
  root,
  isSuperuser,
  loadsProject,
}: HarnessTurn): HarnessInvocation {
  const { providerId, thinkingLevel, permissionLevel = 'auto_review' } = settings;
  const modelId = settings.modelId === 'default' ? undefined : settings.modelId;
  const isFree = isUnrestrictedLevel(permissionLevel);
  const once = (command: string, args: string[]): HarnessInvocation => ({ command, args, closeInput: true });
  switch (harnessId) {
    case 'codex':
      return once('codex', [
        ...(isFree ? ['--dangerously-bypass-approvals-and-sandbox'] : []),
        'exec',
        ...(nativeSessionId ? ['resume', nativeSessionId] : []),
        '--json',
        // A folder of the Vantle need not be a repository.
        '--skip-git-repo-check',
        ...(isFree
          ? []
          : nativeSessionId
            ? ['-c', 'sandbox_mode="workspace-write"']
            : ['--sandbox', 'workspace-write']),
        ...option('--model', modelId),
        ...(thinkingLevel ? ['-c', `model_reasoning_effort=${JSON.stringify(effortOf(thinkingLevel))}`] : []),
        ...paths.filter((path) => PICTURE.test(path)).flatMap((path) => ['--image', path]),
        // Otherwise the prompt would be taken for a further picture.
        '--',
        prompt,
      ]);
    case 'claude-code': {
      const message = { type: 'user', message: { role: 'user', content: prompt }, parent_tool_use_id: null };
      return {
        command: 'claude',
        args: [
          '-p',
          // The project's instructions run nothing, and still count.
          ...(loadsProject ? [] : [...WITHOUT_PROJECT_FILES, '--add-dir', '.']),
          '--output-format',
          'stream-json',
          '--input-format',
          'stream-json',
          '--verbose',
          '--include-partial-messages',
          '--permission-prompt-tool',
          'stdio',
          ...option('--resume', nativeSessionId),
          ...option('--model', modelId),
          '--permission-mode',
          // It refuses this mode to the superuser; there each request is allowed as it comes.
          isFree && !isSuperuser ? 'bypassPermissions' : 'manual',
          ...(isFree ? [] : ['--settings', JSON.stringify({ permissions: { ask: PROTECTED_READS } })]),
        ],
        ...(!loadsProject && { environment: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' } }),
        // Answers to its requests follow.
        input: `${JSON.stringify(message)}\n`,
      };
    }
    case 'opencode': {
      const model = modelId && (modelId.includes('/') || !providerId ? modelId : `${providerId}/${modelId}`);
      return once('opencode', [
        'run',
        '--format',
        'json',
        ...option('--session', nativeSessionId),
        ...option('--model', model),
        ...paths.flatMap((path) => ['--file', path]),
        '--',
        prompt,
      ]);
    }
    case 'muse':
      return once('muse', [
        'exec',
        '--json',
        '--no-foreign-personal-context',
        ...(isFree ? ['--yolo'] : []),
        ...option('--model', modelId),
        ...option('--provider', providerId),
        prompt,
      ]);
    case 'cline':
      return once('cline', [
        '--json',
        ...option('-m', modelId),
        ...option('-P', providerId),
        '--auto-approve',
        String(isFree),
        '-c',
        root,
        // A single word is taken for a command.
        /\s/.test(prompt) ? prompt : `${prompt}\n`,
      ]);
    default:
      throw new Error(`The Vantle cannot run ${harnessId}. Choose an installed CLI harness.`);
  }
}

function option(name: string, value: string | undefined): string[] {
  return value ? [name, value] : [];
}

/** The highest that Codex knows. */
function effortOf(thinkingLevel: string): string {
  return thinkingLevel === 'max' || thinkingLevel === 'ultra' ? 'xhigh' : thinkingLevel;
}
