/*
 * Plays one run of a command-line agent whose prompt is its last argument: once the input is
 * closed, it prints a version, its help or the events of one turn. The turn asks the model and
 * runs the calls it wants until an answer has none. Messages live only in memory, so each run
 * begins a new conversation, while the events are appended to a session's log below the home
 * folder.
 */
import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { errorText } from '../../src/lib/error-text.ts';
import { localDay } from '../../src/lib/formats/local-day.ts';
import type { UnknownRecord } from '../../src/lib/validation.ts';
import { append, args, askModel, begin, type Call, option, print, runCommand } from './stand-in-agent.ts';

/** Stands in for Zado Code's `muse`. */

const HELP = `Usage: muse exec [OPTIONS] [PROMPT]
  --reasoning-effort <EFFORT>
      Meta reasoning effort: none | low | medium | high
  --image <PATH>
  --disable-shell
  --disable-write`;
/** From the announcement of a call to its start. */
const START_MS = 1_000;

await begin();
if (args[0] === '--version') console.log('Zado Code 1.2.0');
else if (args.includes('--help')) console.log(HELP);
else await turn(args.at(-1) ?? '');

function log(payload_type: string, payload: UnknownRecord): UnknownRecord {
  // The parts of the day between the hyphens become folders within each other.
  const folder = join(homedir(), '.local/share/muse/sessions', ...localDay(new Date()).split('-'));
  const record = { record_type: 'event', payload_type, payload };
  append(join(folder, option('--session-id') ?? '', 'session.jsonl'), record);
  return record;
}

/** All that is printed is in the log too. */
function report(type: string, payload: UnknownRecord): void {
  print(log(type, payload));
}

async function turn(prompt: string): Promise<void> {
  const messages: UnknownRecord[] = [{ role: 'user', content: prompt }];
  // `--disable-write` takes away all tools, the shell included.
  const tools = args.includes('--disable-write') ? [] : ['bash', 'write_file', 'request_user_input'];
  report('run.model.configured', { provider_id: 'meta', model_id: option('--model') ?? 'zado-large' });
  try {
    for (;;) {
      const { content, thinking, calls } = await askModel(messages, tools, (text) =>
        report('run.output.delta', { text }),
      );
      // Thoughts go to the log alone, in one piece after the answer is complete; they are not
      // printed.
      if (thinking) log('run.reasoning.delta', { text: thinking });
      if (calls.length === 0) return report('run.terminal.completed', { terminal: 'completed', text: content });
      const tool_calls = calls.map(({ id, name, input }) => ({ call_id: id, name, args: JSON.stringify(input) }));
      // Also in the log alone: all calls of an answer are listed here before the first of them
      // starts.
      log('runtime.session', { event: { kind: 'tool_calls_committed', tool_calls } });
      for (const call of calls) {
        const task_id = `task-${call.id}`;
        report('task.lifecycle.proposed', { event: { task_id, task_kind: `tool.${call.name}` } });
        // Leaves a time in which a call is announced but has had no effect yet, so that a run can
        // be stopped between the two.
        await pause(START_MS);
        report('task.lifecycle.side_effect_intent', { event: { task_id, call_id: call.id } });
        // An error thrown here, as when a file can't be written, ends the turn with "error". A
        // command that fails does not throw: its exit code is part of the text the model gets.
        const text = await use(call);
        report('tool.result', { call_id: call.id, text });
        messages.push({ role: 'tool', content: text });
        // Time for a steer that waited for the tool.
        await pause(START_MS / 2);
      }
    }
  } catch (error) {
    report('run.terminal.completed', { terminal: 'error', reason: errorText(error) });
    process.exitCode = 1;
  }
}

async function use({ name, input: { command = '', path = '', content = '' } }: Call): Promise<string> {
  if (name === 'request_user_input') return 'Nobody answered';
  if (name === 'write_file') {
    writeFileSync(path, content);
    return 'Written';
  }
  const { output, code } = await runCommand(command);
  return JSON.stringify({ command, output, exit_code: code });
}
