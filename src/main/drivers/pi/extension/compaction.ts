import type {
  CompactionResult,
  ExtensionAPI,
  ExtensionContext,
  SessionBeforeCompactEvent,
  SessionEntry,
} from '@earendil-works/pi-coding-agent';
import { errorText } from '../../../../lib/error-text.ts';
import { classifyProviderIssue, isOversizedRequestError } from '../../../../lib/providers/provider-issue.ts';
import { cutText } from '../../../../lib/text-bounds.ts';
import { textOf } from '../../../../lib/wire-readers.ts';
import { COMPACTION_PROGRESS, EMERGENCY_CHECKPOINT, PAGE_CHECKPOINT, PI_COMPACTION_KEY } from '../pi-markers.ts';
import type { Kit } from './hand-off.ts';

const CHECKPOINT_PERCENT = 85;
/** The rest of the window holds the summary so far and the next one. */
const PAGE_SHARE = 0.5;
const MAX_TRACE_LENGTH = 2_000;
const MAX_RECOVERY_TEXT_LENGTH = 8_000;
const TRACE_HEADING = '## Last working trace';

type Message = SessionBeforeCompactEvent['preparation']['messagesToSummarize'][number];

/** Summarises a conversation page by page, so that one which has outgrown the model's window can still be compacted. */
export function piCompactionExtension(pi: ExtensionAPI, kit: Kit, hasRunningWorkers: () => boolean): void {
  // Asked once: a conversation that cannot be made smaller would be stopped at every step.
  let hasAsked = false;

  pi.on('turn_end', ({ toolResults, outcome }, ctx) => {
    const isFull = (ctx.getContextUsage()?.percent ?? 0) >= CHECKPOINT_PERCENT;
    hasAsked &&= isFull;
    if (!isFull || hasAsked || outcome !== 'completed' || hasRunningWorkers() || kit.options.oneShot) return;
    // Pi does it by itself between two steps, if somewhat later. The app may not hear of it, and the run would stay stopped.
    if (kit.options.worksAlone && pi.getSettings().compaction?.enabled !== false) return;
    hasAsked = true;
    const resume = toolResults.length > 0;
    ctx.ui.setStatus(PI_COMPACTION_KEY, JSON.stringify({ type: 'threshold', resume }));
    if (resume) ctx.abort();
  });
  pi.on('session_compact', () => {
    hasAsked = false;
  });

  pi.on('session_before_compact', async (event, ctx) => {
    try {
      return { compaction: checkpoint(event, PAGE_CHECKPOINT, await summarizePages(event, ctx, kit)) };
    } catch (error) {
      const reason = errorText(error);
      // A summary can be had once the provider answers again, or has a key or money. Until then the conversation stays whole.
      const isCurable = event.signal.aborted || classifyProviderIssue(reason) !== 'unknown';
      const summary = isCurable ? undefined : rebuiltSummary(event, kit, reason);
      // Without one Pi tries by itself, and says what is wrong.
      return summary ? { compaction: checkpoint(event, EMERGENCY_CHECKPOINT, { summary }) } : undefined;
    }
  });

  pi.on('context', ({ messages }) => {
    if (kit.files.record('oversized')['armed'] === true) return { messages: messages.map(lightened) };
    showPicturesOnce(messages);
    return undefined;
  });
}

async function summarizePages(
  { preparation, customInstructions, signal }: SessionBeforeCompactEvent,
  { model, modelRegistry, ui }: ExtensionContext,
  { library }: Kit,
): Promise<Pick<CompactionResult, 'summary' | 'usage'>> {
  if (!model) throw new Error('No model is selected');
  const messages = [...preparation.messagesToSummarize, ...preparation.turnPrefixMessages];
  let summary = withoutTrace(preparation.previousSummary);
  let usage: CompactionResult['usage'];
  for (const page of pagesOf(messages, model.contextWindow * PAGE_SHARE, library.estimateTokens)) {
    ui.setStatus(PI_COMPACTION_KEY, COMPACTION_PROGRESS);
    const written = await library.generateSummaryWithUsage(
      page,
      model,
      preparation.settings.reserveTokens,
      undefined,
      undefined,
      signal,
      customInstructions,
      summary,
      undefined,
      (...request) => modelRegistry.streamSimple(...request),
    );
    summary = written.text;
    usage = usage ? sumOf(usage, written.usage) : written.usage;
  }
  return { summary: summary ?? '', usage };
}

function pagesOf(messages: Message[], budget: number, tokensOf: (message: Message) => number): Message[][] {
  const pages: Message[][] = [];
  let room = 0;
  for (const message of messages) {
    const tokens = tokensOf(message);
    if (pages.length === 0 || tokens > room) {
      pages.push([]);
      room = budget;
    }
    pages.at(-1)?.push(tokens > budget ? lightened(message) : message);
    room -= tokens;
  }
  return pages;
}

type Usage = NonNullable<CompactionResult['usage']>;

function sumOf(first: Usage, second: Usage): Usage {
  const sum = { ...first, cost: { ...first.cost }, totalTokens: first.totalTokens + second.totalTokens };
  for (const field of ['input', 'output', 'cacheRead', 'cacheWrite'] as const) {
    sum[field] += second[field];
    sum.cost[field] += second.cost[field];
  }
  sum.cost.total += second.cost.total;
  return sum;
}

/** From the thread's plan; without one only where no summary can ever be had, since much is lost by it. */
function rebuiltSummary({ preparation }: SessionBeforeCompactEvent, { files }: Kit, error: string): string | undefined {
  const context = files.record('compactionContext');
  const section = (title: string, field: string): string[] => {
    const text = textOf(context, field);
    return text ? [`## ${title} (${textOf(context, `${field}Path`) ?? field})\n${text}`] : [];
  };
  const known = [...section('Plan', 'plan'), ...section('Progress', 'progress')];
  if (known.length === 0 && !isOversizedRequestError(error)) return undefined;
  const requests = [...preparation.messagesToSummarize, ...preparation.turnPrefixMessages]
    .filter(({ role }) => role === 'user')
    .slice(-5)
    .map((message) => `- ${cutText(wordsOf(message), MAX_TRACE_LENGTH, '…')}`);
  return [
    'The earlier conversation could not be summarized. This is what is known of it.',
    withoutTrace(preparation.previousSummary),
    ...known,
    `## Latest requests\n${requests.join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

function checkpoint(
  { preparation: { firstKeptEntryId, tokensBefore }, branchEntries }: SessionBeforeCompactEvent,
  kind: string,
  { summary, usage }: Pick<CompactionResult, 'summary' | 'usage'>,
): CompactionResult {
  const messages = branchEntries.flatMap(messageOf);
  const trace = messages.findLast((message) => message.role === 'assistant' && wordsOf(message) !== '');
  const firstKeptCreatedAt = branchEntries.filter(({ id }) => id === firstKeptEntryId).flatMap(messageOf)[0]?.timestamp;
  return {
    summary: trace ? `${summary}\n\n${TRACE_HEADING}\n${cutText(wordsOf(trace), MAX_TRACE_LENGTH, '…')}` : summary,
    firstKeptEntryId,
    tokensBefore,
    usage,
    details: { kind, lastWorkingTrace: { firstKeptEntryId, firstKeptCreatedAt } },
  };
}

function withoutTrace(summary: string | undefined): string | undefined {
  return summary?.split(`\n\n${TRACE_HEADING}\n`)[0];
}

function messageOf(entry: SessionEntry): Message[] {
  return entry.type === 'message' ? [entry.message] : [];
}

function wordsOf(message: Message): string {
  if (message.role !== 'user' && message.role !== 'assistant') return '';
  if (typeof message.content === 'string') return message.content;
  return message.content
    .flatMap((block) => {
      if (block.type === 'toolCall') return `Called ${block.name} ${JSON.stringify(block.arguments)}`;
      return block.type === 'text' ? block.text : [];
    })
    .join('\n');
}

/** Without what makes a request large: pictures and long texts. */
function lightened(message: Message): Message {
  if ((message.role !== 'user' && message.role !== 'toolResult') || typeof message.content === 'string') return message;
  const content = message.content.map((block) => ({
    type: 'text' as const,
    text:
      block.type === 'text'
        ? cutText(block.text, MAX_RECOVERY_TEXT_LENGTH, '\n[Cut: the request was too large.]')
        : '[Image left out: the request was too large.]',
  }));
  return { ...message, content };
}

/** A message that failed stays in the conversation and is sent again: its pictures would go with each later request twice. */
function showPicturesOnce(messages: readonly Message[]): void {
  const shown = new Set<string>();
  for (const message of messages) {
    if (message.role !== 'user' || typeof message.content === 'string') continue;
    message.content = message.content.map((block) => {
      if (block.type !== 'image') return block;
      if (shown.has(block.data)) return { type: 'text', text: '[This picture stands in the conversation above.]' };
      shown.add(block.data);
      return block;
    });
  }
}
