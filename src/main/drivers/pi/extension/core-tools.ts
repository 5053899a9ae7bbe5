/*
 * Installs the tool gate and then adds what belongs to one conversation with the user. When input
 * arrives, a recap from the hand-off folder may be put into the transcript, and before an agent
 * starts its system prompt is read from the same folder. The question tool sends its input through
 * a dialog and turns the reply into text for the model. The task list tool only acknowledges its
 * call.
 */
import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';
import { normalizeAgentQuestions } from '../../../../lib/conversation/agent-questions.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { choiceSchema, objectSchema, textSchema } from '../../../../lib/gateway/tool-definition.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { textsIn } from '../../../../lib/wire-readers.ts';
import { questionDecisionText, questionTool } from '../../question-tool.ts';
import { QUESTION_MARKER, TODO_TOOL } from '../pi-markers.ts';
import { type Kit, textResult } from './hand-off.ts';
import { installToolGate } from './tool-gate.ts';

const TODO = objectSchema(
  {
    content: textSchema('The task in a few words.'),
    status: choiceSchema(['pending', 'in_progress', 'completed'], 'How far it has come.'),
  },
  ['content', 'status'],
);

/** What the primary agent has and its workers have not: the turn's instructions, the user's ear and the task list. */
export function piCoreToolsExtension(pi: ExtensionAPI, kit: Kit): void {
  const { files, options } = kit;
  installToolGate(pi, kit);

  // The recap stands before the prompt and stays in the transcript, so it is given once.
  pi.on('input', (_event, ctx) => {
    // While the agent is busy the file is left alone, so the recap waits for an input that comes
    // when it is idle.
    const recap = ctx.isIdle() ? files.text('historyRecap') : '';
    if (recap === '') return;
    files.remove('historyRecap');
    pi.sendMessage({ customType: 'tdl-history-recap', content: recap, display: false }, { triggerTurn: false });
  });
  pi.on('before_agent_start', ({ systemPromptOptions }) => {
    // Read before each start, since the driver changes the folder between turns.
    systemPromptOptions.sections['reroruv'] = files.text('systemPrompt');
  });

  const { name, description, inputSchema } = questionTool(options.questionCap);
  pi.registerTool({
    name,
    label: 'Ask the user',
    description,
    parameters: inputSchema,
    async execute(callId, input, signal, _onUpdate, ctx) {
      // callId comes last, so a field of that name in the model's input cannot replace the real
      // one.
      const envelope = { ...(isRecord(input) && input), callId };
      const value = await ctx.ui.input(QUESTION_MARKER + JSON.stringify(envelope), undefined, { signal });
      // A dialog that ends without a value counts as ''. Only a JSON array gives answers, one list
      // of texts per entry: [["A"],["B","C"]] holds two. Otherwise chosen stays undefined.
      const answers = parseJson(value ?? '');
      const chosen = Array.isArray(answers) ? answers.map(textsIn) : undefined;
      return textResult(questionDecisionText(normalizeAgentQuestions(input), chosen));
    },
  });

  // The window reads the list from the call itself.
  pi.registerTool({
    name: TODO_TOOL,
    label: 'Task list',
    description: 'Show the user your task list for work of several steps. Send the whole list each time it changes.',
    parameters: objectSchema({ todos: { type: 'array', items: TODO } }, ['todos']),
    execute: async () => textResult('The task list is updated.'),
  });
}
