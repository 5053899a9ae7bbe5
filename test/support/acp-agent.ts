/*
 * Lines of JSON-RPC come in on standard input and go to the peer, which picks a handler by method
 * name; answers and session updates leave on standard output. A prompt runs the loop in `work`,
 * which alternates between the model and its tools until no tool is called, the user refuses or
 * the turn is aborted. Sessions live in a map that `session/new` and `session/load` fill, so one
 * of them has to come before a prompt. Files under HOME outlast the process: saved conversations,
 * and markers that tell a later process what has already happened.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { JsonRpcError, JsonRpcPeer } from '../../src/lib/formats/json-rpc-peer.ts';
import { LineReader } from '../../src/lib/formats/line-reader.ts';
import { isRecord, type UnknownRecord } from '../../src/lib/validation.ts';

/**
 * A small coding agent that speaks the Agent Client Protocol. It asks the model at MODEL_URL what to do, and the client
 * before it does it. ACP_AGENT holds options as JSON.
 */
interface Options {
  /** It forgets its conversations when it ends. */
  forgetful?: boolean;
  /** No session before somebody signed in. */
  signIn?: boolean;
  /** It runs tools unasked unless told otherwise. */
  bold?: boolean;
  /** It takes no tool servers. */
  alone?: boolean;
  /** It counts the model among the options of a session. */
  modern?: boolean;
  /** It does not start the first time, and takes long to end. */
  shy?: boolean;
  /** The first session never opens. */
  stuck?: boolean;
  /** It tells what its work cost: a quarter of a dollar for each message. */
  priced?: boolean;
}

interface Session {
  id: string;
  folder: string;
  model: string;
  /**
   * The history in the form the model's endpoint takes. It is sent whole with each request, so
   * what is pushed here is what the model knows.
   */
  messages: UnknownRecord[];
  /**
   * While true, tools run without a question. Bold mode and an "always" answer both set it, and it
   * is saved with the conversation.
   */
  allowed: boolean;
  running?: AbortController | undefined;
}

/**
 * Read once at the start. Without the variable the agent has no quirks at all.
 */
const options: Options = JSON.parse(process.env['ACP_AGENT'] ?? '{}');
const home = process.env['HOME'] ?? '';
const sessions = new Map<string, Session>();
/**
 * Both the tool result the model gets to read and the value by which `work` recognises a refusal,
 * so the two places must share this constant.
 */
const REFUSED = 'The user said no';
const MODELS = [
  { modelId: 'small', name: 'Small' },
  { modelId: 'large', name: 'Large' },
];
const TOOLS = [
  tool('bash', 'Runs a command', ['command']),
  tool('write_file', 'Writes a file', ['path', 'content']),
  tool('plan', 'Says what comes next', ['steps']),
  tool('misbehave', 'Does what no agent should do', ['how']),
];

/**
 * The callbacks use `handlers`, which is declared further down. That works because no message is
 * read before the listener at the end of the module is attached.
 */
const peer = new JsonRpcPeer({
  name: 'Client',
  // One message per line. JSON escapes line breaks inside strings, so a text with several lines
  // cannot split a message.
  send: (message) => process.stdout.write(`${JSON.stringify(message)}\n`),
  onRequest: (method, params) => {
    // An own-property check, so a method called "toString" is answered as unknown instead of
    // finding an inherited function.
    const handler = Object.hasOwn(handlers, method) ? handlers[method] : undefined;
    if (!handler) throw new JsonRpcError(method, -32601, `Unknown method ${method}`);
    return handler(isRecord(params) ? params : {});
  },
  onNotification: (method, params) => {
    // Aborting only raises the signal. The pending prompt request notices it and answers
    // "cancelled" itself; a session that is unknown or idle is passed over.
    if (method === 'session/cancel' && isRecord(params)) sessions.get(String(params['sessionId']))?.running?.abort();
  },
});

/**
 * Sign-in is checked first, so a client that has not signed in hears about that even when its
 * parameters are wrong. An agent that takes no tool servers still accepts an empty list. After a
 * normal return the compiler knows `cwd` is a string.
 */
function assertOpens(method: string, cwd: unknown, mcpServers: unknown): asserts cwd is string {
  if (options.signIn && !existsSync(join(home, 'signed-in')))
    throw new JsonRpcError(method, -32000, 'Authentication required');
  if (typeof cwd !== 'string' || !Array.isArray(mcpServers)) throw new JsonRpcError(method, -32602, 'Invalid params');
  if (options.alone && mcpServers.length > 0) throw new JsonRpcError(method, -32603, 'No tool servers, please');
}

const handlers: Record<string, (params: UnknownRecord) => unknown> = {
  initialize() {
    const tried = join(home, 'tried');
    if (options.shy && !existsSync(tried)) {
      // The marker is written before the failure, so the next process with the same HOME gets past
      // this point.
      writeFileSync(tried, '');
      // SIGTERM is now followed by an exit only after 700 ms, and dropping the "end" listener
      // keeps closed input from ending the process at once.
      process.on('SIGTERM', () => setTimeout(() => process.exit(0), 700));
      process.stdin.removeAllListeners('end');
      throw new JsonRpcError('initialize', -32603, 'Not today');
    }
    return {
      protocolVersion: 1,
      agentInfo: { name: 'test-agent', version: '1.0.0' },
      agentCapabilities: { loadSession: !options.forgetful, promptCapabilities: { image: true } },
      authMethods: [{ id: 'key', name: 'Use a key', description: 'Stores a key' }],
    };
  },

  authenticate({ methodId }) {
    if (methodId !== 'key') throw new JsonRpcError('authenticate', -32602, 'Unknown method');
    // A file rather than a variable, so the sign-in also holds for later processes with this HOME.
    writeFileSync(join(home, 'signed-in'), '');
    return {};
  },

  'session/new'({ cwd, mcpServers }) {
    assertOpens('session/new', cwd, mcpServers);
    const tried = join(home, 'opened');
    if (options.stuck && !existsSync(tried)) {
      writeFileSync(tried, '');
      // A promise that never settles leaves the request without an answer. The marker already
      // exists, so the next attempt opens normally, in this process or a later one.
      return new Promise(() => undefined);
    }
    const session: Session = {
      id: randomUUID(),
      folder: cwd,
      model: 'small',
      allowed: options.bold === true,
      messages: [{ role: 'system', content: `Your servers: ${JSON.stringify(mcpServers)}` }],
    };
    sessions.set(session.id, session);
    // This leaves before the handler returns, so the client hears about the session before it has
    // received its id.
    update(session, {
      sessionUpdate: 'available_commands_update',
      availableCommands: [{ name: 'review', description: 'Looks at the changes' }],
    });
    // The same two models in one of two shapes. A modern agent takes the choice through
    // `session/set_config_option` and refuses `session/set_model`.
    const models = options.modern
      ? {
          configOptions: [
            { id: 'llm', category: 'model', options: MODELS.map(({ modelId, name }) => ({ value: modelId, name })) },
          ],
        }
      : { models: { availableModels: MODELS, currentModelId: session.model } };
    return { sessionId: session.id, ...models, modes: modesOf(session) };
  },

  'session/load'({ sessionId, cwd, mcpServers }) {
    assertOpens('session/load', cwd, mcpServers);
    const file = conversationFile(String(sessionId));
    if (!existsSync(file)) throw new JsonRpcError('session/load', -32002, 'No such session');
    // The folder given now wins over the saved one, while model, permission and messages come back
    // as they were.
    const session: Session = { ...JSON.parse(readFileSync(file, 'utf8')), folder: cwd };
    sessions.set(session.id, session);
    for (const { role, content } of session.messages) {
      // Only what was said is replayed. System and tool messages stay in the history for the
      // model, but the client does not see them again.
      if (role !== 'user' && role !== 'assistant') continue;
      update(session, {
        sessionUpdate: role === 'user' ? 'user_message_chunk' : 'agent_message_chunk',
        content: { type: 'text', text: content },
      });
    }
    return {};
  },

  'session/set_config_option'({ sessionId, configId, value }) {
    if (configId !== 'llm') throw new JsonRpcError('session/set_config_option', -32602, 'Unknown option');
    requireSession(sessionId).model = String(value);
    return {};
  },

  'session/set_model'({ sessionId, modelId }) {
    if (options.modern) throw new JsonRpcError('session/set_model', -32601, 'Unknown method');
    if (!MODELS.some((model) => model.modelId === modelId))
      throw new JsonRpcError('session/set_model', -32602, 'Unknown model');
    requireSession(sessionId).model = String(modelId);
    return {};
  },

  'session/set_mode'({ sessionId, modeId }) {
    // Any id other than "auto" makes the agent ask again, even after an earlier "always".
    requireSession(sessionId).allowed = modeId === 'auto';
    return {};
  },

  'session/close'({ sessionId }) {
    // Only the entry in memory goes. A saved conversation can still be loaded afterwards.
    sessions.delete(String(sessionId));
    return {};
  },

  async 'session/prompt'({ sessionId, prompt }) {
    const session = requireSession(sessionId);
    // Something new to do ends what is being done.
    session.running?.abort();
    const running = new AbortController();
    session.running = running;
    const blocks = Array.isArray(prompt) ? prompt.filter(isRecord) : [];
    session.messages.push({
      role: 'user',
      content: blocks.map(({ type, text }) => (type === 'text' ? text : `[${String(type)}]`)).join('\n'),
    });
    const stopReason = await work(session, running.signal);
    // A newer prompt may have put its own controller here while this one was winding down.
    // Clearing that would leave the newer turn impossible to cancel.
    if (session.running === running) session.running = undefined;
    // Saved after the turn, also when it was cancelled. JSON leaves out a key that is undefined,
    // so no controller ends up in the file.
    if (!options.forgetful)
      writeFileSync(conversationFile(session.id), JSON.stringify({ ...session, running: undefined }));
    // The cost is a total for the conversation, not for the turn: after the third user message it
    // is 3 / 4 = 0.75 dollars.
    const asked = session.messages.filter(({ role }) => role === 'user').length;
    const cost = options.priced && { amount: asked / 4, currency: 'USD' };
    update(session, { sessionUpdate: 'usage_update', used: 120, size: 1000, ...(cost && { cost }) });
    return { stopReason, usage: { inputTokens: 100, outputTokens: 20, totalTokens: 120 } };
  },
};

function modesOf({ allowed }: Session): UnknownRecord {
  return {
    currentModeId: allowed ? 'auto' : 'default',
    availableModes: [
      { id: 'auto', name: 'Bold' },
      { id: 'default', name: 'Careful' },
    ],
  };
}

/**
 * Returns the stop reason. With one command scripted and then a text, the first round pushes the
 * call and its output, and the second finds no calls and returns "end_turn".
 */
async function work(session: Session, signal: AbortSignal): Promise<string> {
  try {
    for (;;) {
      const { content, calls } = await askModel(session, signal);
      session.messages.push({ role: 'assistant', content, ...(calls.length > 0 && { tool_calls: calls }) });
      if (calls.length === 0) return 'end_turn';
      for (const call of calls) {
        const result = await runTool(session, call, signal);
        if (result === undefined) return 'cancelled';
        session.messages.push({ role: 'tool', tool_call_id: call.id, content: result });
        // It waits to be told what to do instead.
        if (result === REFUSED) return 'end_turn';
      }
    }
  } catch (error) {
    // An abort makes the pending fetch throw. That is an ordinary end of the turn, whereas any
    // other error becomes the answer to the prompt request.
    if (signal.aborted) return 'cancelled';
    throw error;
  }
}

interface Call {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

/** Passes every piece of the answer on as it comes. */
async function askModel(session: Session, signal: AbortSignal): Promise<{ content: string; calls: Call[] }> {
  const response = await fetch(`${process.env['MODEL_URL']}/v1/chat/completions`, {
    method: 'POST',
    signal,
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ model: session.model, stream: true, tools: TOOLS, messages: session.messages }),
  });
  if (!response.ok || !response.body)
    throw new JsonRpcError('session/prompt', -32603, `The model answered ${response.status}: ${await response.text()}`);
  let content = '';
  const calls: Call[] = [];
  const lines = new LineReader();
  for await (const chunk of response.body) {
    for (const line of lines.push(chunk)) {
      // Skips the blank lines between events and the closing `data: [DONE]`, which would not parse
      // as JSON.
      if (!line.startsWith('data: {')) continue;
      const delta = JSON.parse(line.slice('data: '.length)).choices[0]?.delta ?? {};
      if (delta.reasoning_content)
        update(session, {
          sessionUpdate: 'agent_thought_chunk',
          content: { type: 'text', text: delta.reasoning_content },
        });
      if (delta.content)
        update(session, { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: delta.content } });
      content += delta.content ?? '';
      // Each entry is taken as a finished call. Arguments spread over several pieces are not
      // joined, so the model has to send a call in one piece.
      calls.push(...(delta.tool_calls ?? []));
    }
  }
  return { content, calls };
}

/** Undefined when the user stopped the turn. */
async function runTool(
  session: Session,
  { id, function: { name, arguments: text } }: Call,
  signal: AbortSignal,
): Promise<string | undefined> {
  const rawInput = JSON.parse(text);
  // Misbehaving and planning return before the permission step, so neither raises a question nor
  // shows up as a tool call.
  if (name === 'misbehave') return misbehave(session, String(rawInput.how));
  if (name === 'plan') {
    update(session, { sessionUpdate: 'plan', entries: rawInput.steps });
    return 'Planned';
  }
  const call = {
    toolCallId: id,
    kind: name === 'bash' ? 'execute' : 'edit',
    title: rawInput.command ?? rawInput.path,
    rawInput,
  };
  update(session, { sessionUpdate: 'tool_call', status: 'pending', ...call });
  const outcome = session.allowed ? 'allow' : await askPermission(session, call);
  // The turn can be stopped while the question is open, so the signal counts even if the answer
  // was a yes.
  if (outcome === 'cancelled' || signal.aborted) return undefined;
  if (outcome === 'reject') {
    update(session, {
      sessionUpdate: 'tool_call_update',
      toolCallId: id,
      status: 'failed',
      content: [textContent(REFUSED)],
    });
    return REFUSED;
  }
  // "always" lifts the question for the rest of the session; "allow" covers this call alone.
  session.allowed ||= outcome === 'always';
  update(session, { sessionUpdate: 'tool_call_update', toolCallId: id, status: 'in_progress' });
  const output =
    name === 'bash'
      ? await run(String(rawInput.command), session.folder, signal)
      : await writeThroughClient(session, rawInput);
  // A killed command still resolves with the output it had so far. Leaving here keeps that from
  // being reported as completed.
  if (signal.aborted) return undefined;
  update(session, {
    sessionUpdate: 'tool_call_update',
    toolCallId: id,
    status: 'completed',
    content: [textContent(output)],
  });
  return output;
}

async function askPermission(session: Session, toolCall: UnknownRecord): Promise<string> {
  const answer = await peer.request('session/request_permission', {
    sessionId: session.id,
    toolCall,
    options: [
      { optionId: 'allow', name: 'Yes', kind: 'allow_once' },
      { optionId: 'always', name: 'Always', kind: 'allow_always' },
      { optionId: 'reject', name: 'No', kind: 'reject_once' },
    ],
  });
  // An answer without a readable outcome counts as cancelled and so ends the turn. A selected
  // outcome with the option "always" returns "always".
  const outcome = isRecord(answer) && isRecord(answer['outcome']) ? answer['outcome'] : {};
  return String(outcome['outcome'] === 'selected' ? outcome['optionId'] : 'cancelled');
}

/** The client may want to show the change in an editor; one that doesn't gets the file written. */
async function writeThroughClient(session: Session, { path, content }: UnknownRecord): Promise<string> {
  // A relative path counts from the session's folder, while an absolute one is kept as it is.
  const target = resolve(session.folder, String(path));
  try {
    await peer.request('fs/write_text_file', { sessionId: session.id, path: target, content });
  } catch {
    mkdirSync(dirname(target), { recursive: true });
    writeFileSync(target, String(content));
  }
  return `Wrote ${String(path)}`;
}

/** A stop reaches everything the command started. */
function run(command: string, cwd: string, signal: AbortSignal): Promise<string> {
  // `detached` makes the shell the leader of its own process group, and the negative id below
  // kills that whole group. Without it, children of the shell would outlive a stop.
  const child = spawn('sh', ['-c', command], { cwd, detached: true });
  const stop = () => child.pid && process.kill(-child.pid, 'SIGKILL');
  signal.addEventListener('abort', stop, { once: true });
  let output = '';
  for (const stream of [child.stdout, child.stderr])
    stream.on('data', (chunk: Buffer) => {
      output += chunk.toString();
    });
  return new Promise((done) => {
    // "close" comes after both streams have ended, so no output is lost. The exit code is not
    // looked at: a failed command returns its text like any other, and a silent one returns
    // "Done".
    child.on('close', () => {
      signal.removeEventListener('abort', stop);
      done(output || 'Done');
    });
  });
}

async function misbehave(session: Session, how: string): Promise<string> {
  switch (how) {
    case 'exit':
      process.stderr.write('out of luck\n');
      process.exit(3);
      break;
    case 'deaf':
      // With no controller on the session, a cancel finds nothing to abort. The timer keeps the
      // process alive while the promise below never settles.
      session.running = undefined;
      await new Promise(() => setInterval(() => undefined, 60_000));
      break;
    case 'noise':
      // Plain text, JSON that is no message, and an update whose parameters are a number.
      // Well-formed envelopes with broken content follow, then an update for a session nobody
      // opened.
      process.stdout.write('This is no message\n[1]\n{"jsonrpc":"2.0","method":"session/update","params":7}\n');
      update(session, { sessionUpdate: 'agent_message_chunk', content: [null] });
      update(session, { sessionUpdate: 'tool_call', toolCallId: 5, content: 'x' });
      peer.notify('session/update', {
        sessionId: 'nobody',
        update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Lost' } },
      });
      // The client's error text becomes the tool result, so the conversation shows how the request
      // was turned down.
      return peer.request('terminal/create', { sessionId: session.id }).then(
        () => 'Served',
        (error: Error) => error.message,
      );
    default:
  }
  return 'Done';
}

function update(session: Session, value: UnknownRecord): void {
  peer.notify('session/update', { sessionId: session.id, update: value });
}

function requireSession(id: unknown): Session {
  const session = sessions.get(String(id));
  if (!session) throw new JsonRpcError('session', -32002, 'No such session');
  return session;
}

function conversationFile(id: string): string {
  return join(home, `conversation-${id}.json`);
}

function textContent(text: string): UnknownRecord {
  return { type: 'content', content: { type: 'text', text } };
}

function tool(name: string, description: string, fields: string[]): UnknownRecord {
  // An empty schema accepts any value, which lets `steps` be a list while `command` is a string.
  // Each field is required.
  const properties = Object.fromEntries(fields.map((field) => [field, {}]));
  return {
    type: 'function',
    function: { name, description, parameters: { type: 'object', properties, required: fields } },
  };
}

const input = new LineReader();
// A chunk may hold several messages or end in the middle of one, so input passes through a line
// reader before it is parsed.
process.stdin.on('data', (chunk: Buffer) => {
  for (const line of input.push(chunk)) if (line.trim() !== '') peer.receive(JSON.parse(line));
});
// A client that closes the input ends the agent at once, even in the middle of a turn.
process.stdin.on('end', () => process.exit(0));
