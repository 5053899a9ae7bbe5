import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { tomlValue } from '../../../lib/formats/toml-value.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf } from '../../../lib/wire-readers.ts';
import { type Elsewhere, filesIn, forSession, option } from '../elsewhere.ts';
import { codexEffort } from './codex-models.ts';
import { atTheirPlaces, parseCodexJsonLine } from './codex-stream-fold.ts';
import { isEmptyReading, mapCodexRateLimits } from './codex-usage.ts';

const PICTURE = /\.(?:png|jpe?g|webp|gif)$/i;

export const elsewhere: Elsewhere = {
  account: (local, root) => ({
    files: filesIn(local['CODEX_HOME'] ?? join(homedir(), '.codex'), ['auth.json'], ['config.toml']),
    environment: { CODEX_HOME: root },
  }),
  run: ({ modelId, thinkingLevel, nativeSessionId, isFree, root, loadsProject, paths, prompt }) => ({
    args: [
      ...(isFree ? ['--dangerously-bypass-approvals-and-sandbox'] : []),
      'exec',
      ...(nativeSessionId ? ['resume', nativeSessionId] : []),
      '--json',
      // A folder of the Vantle need not be a repository.
      '--skip-git-repo-check',
      ...(isFree ? [] : nativeSessionId ? ['-c', 'sandbox_mode="workspace-write"'] : ['--sandbox', 'workspace-write']),
      '-c',
      `projects=${tomlValue({ [root]: { trust_level: loadsProject ? 'trusted' : 'untrusted' } })}`,
      ...option('--model', modelId),
      ...(thinkingLevel ? ['-c', `model_reasoning_effort=${JSON.stringify(effortOf(thinkingLevel))}`] : []),
      ...paths.filter((path) => PICTURE.test(path)).flatMap((path) => ['--image', path]),
      // Otherwise the prompt would be taken for a further picture.
      '--',
      prompt,
    ],
  }),
  endsConversation: (failure) => failure.includes('no rollout found'),
  leavesOutPrograms: true,
  /** It counts its items anew in each run, and a thread has many. */
  records(session, run) {
    const context = { session, sessionId: `${session.id}:${run.id}`, ...(run.written && { written: run.written }) };
    const hooks = { refreshContextUsage: async () => {}, refreshRateLimits: async () => {} };
    const { usedSoFar: before = {} } = session;
    return {
      map: (record) => {
        const total = isRecord(record) && record['type'] === 'turn.completed' && recordOf(record, 'usage');
        if (total) session.usedSoFar = total;
        // Called a total, as the sum of several requests says nothing of how full the model's memory is.
        const own = total ? { ...record, usage: { total: usedSince(before, total) } } : record;
        const result = parseCodexJsonLine(own, context, hooks);
        if (!result) return undefined;
        return forSession({ ...result, messages: atTheirPlaces(session, result.messages ?? []) }, session.id);
      },
    };
  },
  usage: {
    args: ['app-server', '--listen', 'stdio://'],
    async read(conversation) {
      const replyTo = (id: number) =>
        conversation.answer((line) => {
          const reply = parseJson(line);
          return isRecord(reply) && reply['id'] === id ? reply : undefined;
        });
      const clientInfo = { name: 'reroruv', title: 'Reroruv', version: '1' };
      const params = { clientInfo, capabilities: { experimentalApi: true } };
      await conversation.write({ id: 1, method: 'initialize', params });
      if (!(await replyTo(1))) return undefined;
      await conversation.write({ method: 'initialized' });
      await conversation.write({ id: 2, method: 'account/rateLimits/read' });
      const reading = mapCodexRateLimits((await replyTo(2))?.['result']);
      return isEmptyReading(reading) ? undefined : reading;
    },
  },
};

/** What each model knows. Its own list can't be asked for there. */
function effortOf(thinkingLevel: string): string {
  return /^(?:max|ultra)$/.test(thinkingLevel) ? 'xhigh' : (codexEffort(thinkingLevel) ?? thinkingLevel);
}

function usedSince(before: UnknownRecord, total: UnknownRecord): UnknownRecord {
  return Object.fromEntries(
    Object.entries(total).map(([name, count]) => [
      name,
      typeof count === 'number' ? Math.max(0, count - (numberOf(before, name) ?? 0)) : count,
    ]),
  );
}
