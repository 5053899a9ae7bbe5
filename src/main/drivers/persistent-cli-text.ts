import { redact } from '../../lib/secrets/redaction.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { isRecord } from '../../lib/validation.ts';
import { INSTALL_ADVICE } from './harness-process.ts';
import { describeHarnessExit } from './harness-runtime.ts';
import type { CliTurnProcess, TurnProcessExit } from './persistent-cli-process.ts';

/** How programs refuse an argument that only their later releases know. */
const UNKNOWN_ARGUMENT = /\b(?:unknown|unrecogni[sz]ed|unexpected) (?:option|argument|subcommand|command)\b/i;

export interface OutboundMessage {
  text: string;
  attachments: PromptAttachment[];
}

/** What a harness without a memory is told when its turn starts again with a new instruction. */
export function restartedPrompt(previous: OutboundMessage, steer: OutboundMessage): OutboundMessage {
  return {
    text: [
      'Continue the active task using the steering update below. Reroruv restarted this stateless harness turn to deliver it.',
      `Active user request:\n${previous.text}`,
      `User steering update:\n${steer.text}`,
    ].join('\n\n'),
    attachments: [...previous.attachments, ...steer.attachments],
  };
}

/** Why a turn whose process ended by itself has failed; nothing when it has not. */
export function describeTurnFailure(
  harnessName: string,
  { code, signal }: TurnProcessExit,
  { producedOutput, isUnderstood, lastErrorLine }: CliTurnProcess,
): string | undefined {
  if (code === 0)
    return isUnderstood ? undefined : `${harnessName} ended without an answer that could be read. ${INSTALL_ADVICE}`;
  const exit = describeHarnessExit('Harness process', code, signal);
  const description =
    signal === null || producedOutput
      ? exit
      : `${exit} before it produced any output, so ${harnessName} could not start on this machine. Its install is the likeliest cause: ` +
        'uninstall it under Settings, Harnesses, then install it again — or pick a different harness and retry.';
  if (lastErrorLine === undefined)
    return producedOutput ? `${description}. Try again, or pick a different agent.` : description;
  return `${description}: ${redact(lastErrorLine)}${UNKNOWN_ARGUMENT.test(lastErrorLine) ? `. This release of ${harnessName} may be too old. ${INSTALL_ADVICE}` : ''}`;
}

/** A harness's tool result as text; nothing for what has none. */
export function serializeContent(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(serializeContent).filter(Boolean).join('\n');
  if (!isRecord(value)) return undefined;
  if (typeof value['text'] === 'string') return value['text'];
  return typeof value['content'] === 'string' ? value['content'] : JSON.stringify(value);
}
