/*
 * Plays one run of a command-line agent: it waits for its input to close, then prints a version, a
 * list of models or the events of one turn. A turn goes back and forth between the model and the
 * tools it calls, until an answer comes without calls. Messages are kept both in the array that
 * the model gets and in a file for each conversation, from which a later run with the same id goes
 * on.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { errorText } from '../../src/lib/error-text.ts';
import type { UnknownRecord } from '../../src/lib/validation.ts';
import { append, args, askModel, begin, type Call, option, print, runCommand } from './stand-in-agent.ts';

/** Stands in for Antigravity's `agy`. */

const MODELS = ['gemini-3.6-flash-low', 'gemini-3.6-flash-high', 'gpt-oss-120b', 'claude-sonnet-4-5-thinking'];
const TOOLS = ['bash', 'write_to_file', 'call_mcp_tool'];
const profile = join(homedir(), '.gemini/antigravity-cli');

// The functions below are hoisted, but the constants are not: whatever a turn reads from them must
// stand above these lines.
await begin();
if (args[0] === '--version') console.log('1.4.0');
else if (args[0] === 'models') console.log(`Available models:\n${MODELS.map((slug) => `${slug}\tA name`).join('\n')}`);
else await turn(option('-p') ?? '', option('--conversation') ?? randomUUID());

async function turn(prompt: string, conversation_id: string): Promise<void> {
  const store = join(profile, 'conversations', conversation_id);
  const trace = join(profile, 'brain', conversation_id, '.system_generated/logs/transcript.jsonl');
  // One message per line. Without a file the conversation is new and starts with no messages.
  const lines = existsSync(store) ? readFileSync(store, 'utf8').trim().split('\n') : [];
  const messages: UnknownRecord[] = lines.map((line) => JSON.parse(line));
  // `push` returns the new length, so the index is that of the message just added.
  const remember = (message: UnknownRecord) => append(store, messages[messages.push(message) - 1]);
  // A step's number is the place its message will have in the conversation, so it is set anew
  // before each message. In a new conversation with one call, the prompt is 0, the first answer 1,
  // the call 2 and the second answer 3.
  let step_index = messages.length;
  const step = (fields: UnknownRecord) =>
    print({ event: 'step_update', step_update: { conversation_id, step_index, state: 'ACTIVE', ...fields } });
  const result = (fields: UnknownRecord) => print({ event: 'result', result: { conversation_id, ...fields } });

  print({ event: 'init', conversation_id, init: { cwd: process.cwd() } });
  step({ step_type: 'user_input', state: 'DONE' });
  remember({ role: 'user', content: prompt });
  const tools = prompt === '/compact' || option('--mode') === 'plan' ? [] : TOOLS;
  try {
    for (;;) {
      step_index = messages.length;
      const { content, thinking, calls, usage } = await askModel(messages, tools, (text_delta) =>
        step({ step_type: 'agent_response', text_delta }),
      );
      // `askModel` has already put the answer into the array, so it is only written to the file
      // here; `remember` would add it twice.
      append(store, messages.at(-1));
      append(trace, { step_index, type: 'PLANNER_RESPONSE', thinking });
      step({ step_type: 'agent_response', state: 'DONE', usage: accountingOf(usage) });
      if (calls.length === 0) return result({ status: 'SUCCESS', response: content });
      for (const call of calls) {
        step_index = messages.length;
        const tool = { step_type: 'tool', tool_name: call.name };
        step({ ...tool, tool_info: { parameters: call.input } });
        // A tool that fails becomes an outcome for the model to read, and the turn goes on. Only
        // errors outside the tools, such as a refused request to the model, reach the `catch`
        // below.
        const outcome = await use(call).then(
          (output) => ({ output }),
          (error: unknown) => ({ error: { message: errorText(error) } }),
        );
        remember({ role: 'tool', content: JSON.stringify(outcome) });
        step({ ...tool, state: 'DONE', tool_info: outcome });
      }
    }
  } catch (error) {
    result({ status: 'ERROR', error: errorText(error) });
    process.exitCode = 1;
  }
}

function accountingOf(usage: UnknownRecord): UnknownRecord {
  // `Object(undefined)` is an empty object, so missing details give undefined fields, which JSON
  // leaves out, rather than an error.
  return {
    input_tokens: usage['prompt_tokens'],
    cache_read_tokens: Object(usage['prompt_tokens_details']).cached_tokens,
    output_tokens: usage['completion_tokens'],
    thinking_tokens: Object(usage['completion_tokens_details']).reasoning_tokens,
    total_tokens: usage['total_tokens'],
  };
}

async function use({ name, input }: Call): Promise<string> {
  const { command = '', TargetFile = '', CodeContent = '', ServerName = '', ToolName = '', Arguments } = input;
  if (name === 'call_mcp_tool') return callServer(ServerName, ToolName, Arguments);
  // Words that begin with a slash count as paths, in the command as well as the target. With
  // `--sandbox` they are compared with the `--add-dir` folder before anything runs or is written;
  // calls to a server have returned by then.
  const paths = `${command} ${TargetFile}`.split(' ').filter((word) => word.startsWith('/'));
  if (args.includes('--sandbox') && paths.some((path) => !path.startsWith(option('--add-dir') ?? '')))
    throw new Error('The sandbox does not permit this');
  if (name === 'bash') return (await runCommand(command)).output;
  writeFileSync(TargetFile, CodeContent);
  return 'Written';
}

async function callServer(server: string, name: string, input: unknown): Promise<string> {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js');
  const { mcpServers } = JSON.parse(readFileSync(join(homedir(), '.gemini/config/mcp_config.json'), 'utf8'));
  const client = new Client({ name: 'agy', version: '1' });
  // Each call starts the server named in the settings anew, and the `finally` closes it also when
  // the tool fails.
  await client.connect(new StdioClientTransport(mcpServers[server]));
  try {
    return JSON.stringify((await client.callTool({ name, arguments: Object(input) })).content);
  } finally {
    await client.close();
  }
}
