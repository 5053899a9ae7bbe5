/*
 * Describes how a Claude Code conversation is started, fed and read on another machine. `run`
 * builds the arguments and the first line of input. `records` then sets up one turn and one
 * background tracker for the session; each record goes through the turn and on to the tracker,
 * which answers whether the program may ask and whether only commands are still waited for. Usage
 * is requested over the same line-by-line JSON.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isOversizedRequestError } from '../../../lib/providers/provider-issue.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { type Elsewhere, filesIn, option } from '../elsewhere.ts';
import { DEFAULT_PROTECTED_PATTERNS } from '../permissions/protected-paths.ts';
import { ClaudeBackground } from './claude-background.ts';
import { ASK } from './claude-command-hook.ts';
import { ASKING_SETTINGS, controlAnswer, WITHOUT_PROJECT_FILES } from './claude-control.ts';
import { ClaudeTurn, mapClaudeCodeRecord } from './claude-stream.ts';
import { mapAccountUsage } from './claude-usage.ts';

/**
 * Reading commands pass there by themselves, unless one may be about a secret file. Nothing but the shell runs for it: an
 * answer of the app's takes a second. A space in a pattern would end it, and may stand escaped in the command.
 */
const SECRETS_HOOK = `IFS= read -r call; case "$call" in ${DEFAULT_PROTECTED_PATTERNS.map((pattern) => `*${pattern.replaceAll(/\*\*| /g, '*')}*`).join('|')}) printf %s '${JSON.stringify(ASK)}';; esac`;
/**
 * The other asking settings and permissions stay, but `deny` is replaced as a whole by the rules
 * passed in, and so is `hooks`.
 */
const settingsWith = (forbidden: readonly string[]) => ({
  ...ASKING_SETTINGS,
  permissions: { ...ASKING_SETTINGS.permissions, deny: forbidden },
  hooks: { PreToolUse: [{ matcher: 'Bash', hooks: [{ type: 'command', command: SECRETS_HOOK }] }] },
});

const BY_JSON = ['--output-format', 'stream-json', '--input-format', 'stream-json', '--verbose'];

export const elsewhere: Elsewhere = {
  account: (local, root) => ({
    files: filesIn(local['CLAUDE_CONFIG_DIR'] ?? join(homedir(), '.claude'), ['.credentials.json'], ['settings.json']),
    environment: { CLAUDE_CONFIG_DIR: root },
  }),
  // There are three cases: a free run gets `bypassPermissions` and no settings, a free run as
  // superuser gets `manual` and no settings, and any other run gets `manual` together with the
  // hook and the `forbidden` rules.
  run({ modelId, nativeSessionId, isFree, isSuperuser, loadsProject, forbidden, prompt }) {
    const message = { type: 'user', message: { role: 'user', content: prompt }, parent_tool_use_id: null };
    return {
      args: [
        '-p',
        // The project's instructions run nothing, and still count.
        ...(loadsProject ? [] : [...WITHOUT_PROJECT_FILES, '--add-dir', '.']),
        ...BY_JSON,
        '--include-partial-messages',
        '--permission-prompt-tool',
        'stdio',
        ...option('--resume', nativeSessionId),
        ...option('--model', modelId),
        '--permission-mode',
        // It refuses this mode to the superuser; there each request is allowed as it comes.
        isFree && !isSuperuser ? 'bypassPermissions' : 'manual',
        ...(isFree ? [] : ['--settings', JSON.stringify(settingsWith(forbidden))]),
      ],
      ...(!loadsProject && { environment: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' } }),
      // Answers to its requests follow.
      input: `${JSON.stringify(message)}\n`,
    };
  },
  // The turn must map a record before the tracker follows it, because the tracker also takes the
  // events that came of it. A record without a result is still followed, with an empty list.
  records: (session, { root, written }) => {
    const turn = new ClaudeTurn();
    if (written) turn.writtenAt = () => written().at;
    const context = { session, sessionId: session.id, projectPath: root, turn };
    const background = new ClaudeBackground();
    return {
      map(record) {
        const result = mapClaudeCodeRecord(record, context);
        if (isRecord(record)) background.follow(record, result?.events ?? []);
        return result;
      },
      mayAsk: () => background.mayAsk(),
      waitsForCommands: () => background.hasAnswered && background.runsOnlyCommands,
    };
  },
  endsConversation: (failure) =>
    failure.includes('No conversation found with session ID') || isOversizedRequestError(failure),
  takesAnswers: true,
  leavesOutPrograms: true,
  usage: {
    args: ['--print', ...BY_JSON],
    // Gives `undefined` unless the limits are expressly reported as available; a null from the
    // mapping becomes `undefined` too.
    async read(conversation) {
      const request = { subtype: 'get_usage' };
      await conversation.write({ type: 'control_request', request_id: 'usage', request });
      const rateLimits = await conversation.answer(usageAnswer);
      if (rateLimits?.['rate_limits_available'] !== true) return undefined;
      return mapAccountUsage({ rateLimits, context: null }, null) ?? undefined;
    },
  },
};

/**
 * `undefined` says that the line does not answer the request `usage`. An answer without content
 * gives `{}` instead, which keeps the two apart; `read` then ends at the missing
 * `rate_limits_available`.
 */
function usageAnswer(line: string): UnknownRecord | undefined {
  const found = controlAnswer(parseJson(line));
  return found?.requestId === 'usage' ? (found.answer ?? {}) : undefined;
}
