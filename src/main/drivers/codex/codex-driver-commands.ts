/*
 * Runs slash commands for Codex in one of two ways. A skill is rewritten as a prompt and sent as
 * an ordinary turn. Anything else is read as configuration edits: they are checked, the command is
 * added to the transcript, and the change is made in the background through the app server. The
 * outcome reaches the user as events and, on success, as an assistant message in the session.
 */
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { messageId } from '../../../lib/ids.ts';
import type { AgentPart } from '../../../lib/types/agent-message.ts';
import type { HarnessCommand, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';

/**
 * Dotted segments of word characters, slashes and hyphens. `a.b-c` passes; `a..b`, `.a` and an
 * empty path do not.
 */
const KEY_PATH = /^[\w/-]+(?:\.[\w/-]+)*$/;

export interface CodexConfigEdit {
  keyPath: string;
  value: unknown;
  mergeStrategy: 'upsert';
}

export function parseCodexConfigEdits(args: string, commandName: string): CodexConfigEdit[] {
  // Splits at every space, quoted or not, so a value can't contain one: `x="a b"` falls into two
  // pieces, and the second is refused for having no key.
  const assignments = args.split(/\s+/).filter(Boolean);
  if (assignments.length === 0) throw new Error(`/${commandName} requires one or more key=value arguments in Codex`);
  return assignments.map((assignment) => {
    // The first equals sign divides: `a=b=c` sets `a` to `b=c`. With nothing after it, as in `a=`,
    // there is no match, the key stays empty and the check below throws.
    const [, keyPath = '', text = ''] = /^([^=]+)=(.+)$/.exec(assignment) ?? [];
    if (!KEY_PATH.test(keyPath)) throw new Error(`Invalid Codex config assignment: ${assignment}`);
    // JSON values keep their type, so `true` is a boolean and `5` a number, while other text stays
    // a string. `null` is tested separately because `??` can't tell a parsed null from no result.
    return { keyPath, value: parseJson(text) ?? (text === 'null' ? null : text), mergeStrategy: 'upsert' };
  });
}

/** What is called by a slash and its name. Codex knows skills by another sign, and changes settings in its terminal alone. */
export class CodexDriverCommands {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  list(): HarnessCommand[] {
    return [{ name: 'config', description: 'Change a setting of Codex: name=value' }];
  }

  async run(projectPath: string, { name, source }: HarnessCommand, options: TurnSendOptions): Promise<void> {
    const { text: args } = options;
    // The trim removes the space that is left when a skill is called without arguments.
    if (source === 'skill')
      return this.#driver.sendPrompt(projectPath, { ...options, text: `$${name} ${args}`.trim() });
    // Parsed before anything is recorded, so a mistyped command throws to the caller and leaves no
    // message behind.
    const edits = parseCodexConfigEdits(args, name);
    const session = await this.#base.requireSession(projectPath, options.sessionId);
    this.#base.appendUserMessage(session, { ...options, text: `/${name} ${args}` });
    // Not awaited: `run` returns once the message is appended. Failures of the request don't
    // reject here but arrive as a `session.error` event.
    void this.#configure(projectPath, session, edits);
  }

  /** A turn without a model. */
  async #configure(projectPath: string, session: CliSessionRecord, edits: readonly CodexConfigEdit[]): Promise<void> {
    const { runtime } = this.#driver.units;
    const sessionId = session.id;
    try {
      const host = await runtime.ensureAppServerHost(projectPath);
      await runtime.appServerRequest(host, 'config/batchWrite', { edits, reloadUserConfig: true });
      const id = messageId();
      const kept = edits.map(({ keyPath, value }) => `\`${keyPath} = ${JSON.stringify(value)}\``);
      const part: AgentPart = {
        id: `${id}:text`,
        messageID: id,
        type: 'text',
        text: `Codex keeps this in its settings: ${kept.join(', ')}`,
      };
      const now = Date.now();
      // Merged into the session before the events go out, so a listener that looks at the
      // transcript finds the message there. One timestamp marks both start and end, as nothing was
      // streamed.
      this.#base.mergeMessages(session, [{ id, role: 'assistant', parts: [part], createdAt: now, completedAt: now }]);
      this.#base.emit({ type: 'message.part.updated', sessionId, part });
      this.#base.emit({ type: 'message.completed', sessionId, messageId: id });
      await this.#base.persistSession(session);
    } catch (error) {
      this.#base.emit({ type: 'session.error', sessionId, error: errorText(error) });
    }
    this.#base.emit({ type: 'session.idle', sessionId });
  }
}
