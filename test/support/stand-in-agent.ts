import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { LineReader } from '../../src/lib/formats/line-reader.ts';
import type { UnknownRecord } from '../../src/lib/validation.ts';

// What the programs share that stand in for agents which can't be had. They ask the model at MODEL_URL what to do.

export interface Call {
  id: string;
  name: string;
  input: Record<string, string>;
}

export interface Answer {
  content: string;
  thinking: string;
  calls: Call[];
  /** As the model's interface tells it. */
  usage: UnknownRecord;
}

export const args = process.argv.slice(2);

export function option(name: string): string | undefined {
  return args.includes(name) ? args[args.indexOf(name) + 1] : undefined;
}

export function print(record: unknown): void {
  process.stdout.write(`${JSON.stringify(record)}\n`);
}

export function append(path: string, record: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  appendFileSync(path, `${JSON.stringify(record)}\n`);
}

/** Like the real ones, they do nothing while their input is open. */
export async function begin(): Promise<void> {
  await text(process.stdin);
}

/** Adds the answer to the messages. An overloaded service is asked again. */
export async function askModel(
  messages: UnknownRecord[],
  tools: readonly string[],
  onText: (piece: string) => void,
): Promise<Answer> {
  const offered = tools.map((name) => ({ type: 'function', function: { name } }));
  const response = await fetch(`${process.env['MODEL_URL']}/v1/chat/completions`, {
    method: 'POST',
    body: JSON.stringify({ model: option('--model'), stream: true, tools: offered, messages }),
  });
  if (response.status === 529) return askModel(messages, tools, onText);
  if (response.status === 401) throw new Error('Authentication failed. Please sign in again.');
  if (!response.ok || !response.body) throw new Error(JSON.parse(await response.text()).error.message);
  const answer: Answer = { content: '', thinking: '', calls: [], usage: {} };
  const lines = new LineReader();
  for await (const chunk of response.body) {
    for (const line of lines.push(chunk).filter((each) => each.startsWith('data: {'))) {
      const { choices, usage } = JSON.parse(line.slice(6));
      if (usage) answer.usage = usage;
      const { content, reasoning_content = '', tool_calls = [] } = choices[0]?.delta ?? {};
      if (content) onText(content);
      answer.content += content ?? '';
      answer.thinking += reasoning_content;
      for (const { id, function: call } of tool_calls)
        answer.calls.push({ id, name: call.name, input: JSON.parse(call.arguments) });
    }
  }
  messages.push({ role: 'assistant', content: answer.content, calls: answer.calls });
  return answer;
}

/** The command ends with the program. */
export async function runCommand(command: string): Promise<{ output: string; code: number }> {
  const stop = () => process.kill(0, 'SIGKILL');
  // A stop may come as soon as the command runs.
  process.once('SIGTERM', stop);
  const child = spawn('sh', ['-c', `exec 2>&1; ${command}`], { stdio: ['ignore', 'pipe', 'ignore'] });
  const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'exit')]);
  process.off('SIGTERM', stop);
  return { output, code };
}
