/*
 * Fills an app's database with made-up conversations, so that a benchmark can start with a large
 * history without running any agent. For each wanted conversation it writes one thread row and
 * then its messages, through the same encoders that the app's own database code provides. The
 * words come from one generator that all messages share, so the texts depend on the order in which
 * they are drawn. The database and a project must exist before, which takes an earlier run of the
 * app.
 */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { AgentMessage, AgentPart } from '../../src/lib/types/agent-message.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { encodeAgentMessage, encodeWriteStatement } from '../../src/main/database/agent-message-row.ts';
import { THREAD_UPSERT_SQL, threadUpsertParams } from '../../src/main/database/thread-row.ts';
import type { TestHome } from '../../test/running-app.ts';

const HOUR = 3_600_000;
const COMMON =
  'the a of to and in is it that file test error change code line function when value name path read write call list type'.split(
    ' ',
  );
/**
 * Upper bound for the numbers that `nameOf` turns into rare words.
 */
const RARE_WORDS = 8_000;

export interface StoredThread {
  title: string;
  messages: number;
  /** One question, then what the agent did and said. */
  messagesPerTurn?: number;
  /** How much each command of the agent printed. */
  outputCharacters?: number;
}

/** Writes conversations into the database of an app that has run once, with a project in it, and does not run now. */
export function storeThreads(home: TestHome, wanted: readonly StoredThread[]): void {
  const database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  // Threads need a project to belong to and a folder to work in, so a project without a path does
  // not do.
  const project = database.prepare(`SELECT id, path FROM projects WHERE path <> '' LIMIT 1`).get();
  if (!project) throw new Error('The app has no project yet.');
  const words = makeWords();
  const writeThread = database.prepare(THREAD_UPSERT_SQL);
  // An empty message serves only to get the SQL. The statement is prepared once and later gets
  // just the parameters of each message, which holds as long as the encoder gives the same SQL for
  // all of them.
  const { sql } = encodeWriteStatement(encodeAgentMessage({ id: '', role: 'user', parts: [], createdAt: 0 }, ''));
  const writeMessage = database.prepare(sql);
  const now = Date.now();
  for (const [index, { title, messages, messagesPerTurn = 4, outputCharacters = 600 }] of wanted.entries()) {
    // The first wanted conversation is the newest, and each further one is an hour older.
    const thread = makeThread(String(project.id), String(project.path), `stored-${index}`, title, now - index * HOUR);
    // One transaction for a whole thread spares a commit for every message, which would take long
    // with 10,000 of them.
    database.exec('BEGIN');
    writeThread.run(...threadUpsertParams(thread));
    for (let at = 0; at < messages; at += 1) {
      // Messages lie a second apart and end a second before the thread's last activity: of 80, the
      // first is 80 seconds before it. An agent's message takes 900 ms, so it is complete before
      // the next one begins.
      const message = makeMessage(thread, at, thread.lastActivity - (messages - at) * 1_000, words, {
        messagesPerTurn,
        outputCharacters,
      });
      writeMessage.run(...(encodeWriteStatement(encodeAgentMessage(message, thread.id)).params ?? []));
    }
    database.exec('COMMIT');
  }
  database.close();
}

function makeThread(projectId: string, workingDirectory: string, id: string, title: string, at: number): Thread {
  return {
    id,
    projectId,
    workingDirectory,
    title,
    titleSource: 'manual',
    providerId: 'anthropic',
    status: 'completed',
    pinned: false,
    bookmarked: false,
    archived: false,
    read: true,
    settings: {
      harnessId: 'claude-code',
      providerId: 'anthropic',
      modelId: 'default',
      thinkingLevel: 'medium',
      permissionLevel: 'auto_review',
    },
    userInputLocked: false,
    engineering: false,
    independentAudit: false,
    independentAuditInitialized: false,
    createdAt: at - HOUR,
    updatedAt: at,
    lastActivity: at,
    statusAt: at,
  };
}

function makeMessage(
  thread: Thread,
  index: number,
  createdAt: number,
  words: (count: number) => string,
  { messagesPerTurn, outputCharacters }: Required<Pick<StoredThread, 'messagesPerTurn' | 'outputCharacters'>>,
): AgentMessage {
  const id = `${thread.id}-${index}`;
  const text = (part: string, content: string): AgentPart => ({
    type: 'text',
    id: `${id}-${part}`,
    messageID: id,
    text: content,
  });
  // With four messages to a turn, 0 is the question, 1 and 2 are a short text with a command, and
  // 3 is the long answer, also with a command. Then 4 asks again.
  if (index % messagesPerTurn === 0)
    return { id, role: 'user', origin: 'user', createdAt, parts: [text('ask', `Question ${index}: ${words(20)}?`)] };
  // Drawn before the answer below, though it stands after it in the message; changing that order
  // would change all later words. The output reckons six characters to a word with its space, so
  // 600 characters become 100 words, and the real length only comes near.
  const command: AgentPart = {
    type: 'tool',
    id: `${id}-tool`,
    messageID: id,
    callID: `${id}-call`,
    tool: 'Bash',
    state: {
      status: 'completed',
      input: { command: `npm test -- ${words(2)}`, description: words(5) },
      output: words(Math.ceil(outputCharacters / 6)),
      time: { start: createdAt, end: createdAt + 900 },
    },
  };
  const answer =
    index % messagesPerTurn === messagesPerTurn - 1
      ? `Answer ${index}. ${words(60)}.\n\n- \`${words(1)}\` ${words(8)}\n- **${words(2)}** ${words(9)}\n\n\`\`\`ts\nexport function ${words(1)}(value: string): number {\n  return value.length; // ${words(4)}\n}\n\`\`\`\n\n${words(40)}.`
      : words(25);
  return { id, role: 'assistant', createdAt, completedAt: createdAt + 900, parts: [text('said', answer), command] };
}

/** The same words in the same order at every run; a few are in most messages, most are in few. */
function makeWords(): (count: number) => string {
  // The product stays far below 2^53, so the arithmetic is exact, and the seed never becomes 0.
  // The first two draws are about 0.00002 and 0.085: the first picks the common words, the second
  // the entry at 2 of 25, "of".
  let seed = 1;
  const next = (): number => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;
  const word = (): string => {
    const drawn = next();
    // Raising to a drawn power favours small numbers: a draw of 0.5 gives 89, so half of the rare
    // words come from the numbers up to 89 and the rest spread up to 7,999.
    return drawn < 0.5 ? (COMMON[Math.floor(next() * COMMON.length)] ?? '') : nameOf(Math.floor(RARE_WORDS ** next()));
  };
  return (count) => Array.from({ length: count }, word).join(' ');
}

const SYLLABLES = ['ba', 'ko', 'ri', 'tu', 'men', 'sal', 'dor', 'vin', 'pe', 'lag'];
/**
 * One syllable for each digit: 89 becomes "pelag".
 */
const nameOf = (number: number): string => Array.from(String(number), (digit) => SYLLABLES[Number(digit)]).join('');
