import { stopProcessGroup } from '../../base/process-group-stop.ts';
import { type HarnessProcess, startHarnessProcess } from '../harness-process.ts';
import { prepareHarnessInvocation } from '../harness-runtime.ts';
import type { ClaudeSignInGate } from './claude-auth.ts';
import { askProcess, type ControlAnswer, type ControlQuestion, questionArguments } from './claude-control.ts';
import { buildClaudeEnvironment } from './claude-environment.ts';

export interface ClaudeQuestionsOptions {
  gate: ClaudeSignInGate;
  environment: Readonly<Record<string, string>>;
  /** Told of each process that is started for questions. */
  onStart(child: HarnessProcess, projectPath: string): void;
}

type Asked = ControlQuestion & PromiseWithResolvers<ControlAnswer>;

/**
 * Asks short-lived processes beside the turns. To start one takes a second of work, so questions that wait for the same
 * start share it. One that runs takes no more: it may not know what changed since, such as a new sign-in.
 */
export class ClaudeQuestions {
  readonly #options: ClaudeQuestionsOptions;
  readonly #waiting = new Map<string, Asked[]>();

  constructor(options: ClaudeQuestionsOptions) {
    this.#options = options;
  }

  /** With `loadsProject` the project's hooks and servers start, even without a turn. */
  ask(projectPath: string, question: ControlQuestion, loadsProject = false): Promise<ControlAnswer> {
    const key = `${loadsProject}:${projectPath}`;
    const asked = { ...question, ...Promise.withResolvers<ControlAnswer>() };
    const waiting = this.#waiting.get(key);
    if (waiting) {
      waiting.push(asked);
      return asked.promise;
    }
    const questions = [asked];
    this.#waiting.set(key, questions);
    this.#options.gate
      .runAuthSerialized(() => {
        this.#waiting.delete(key);
        return this.#askAll(projectPath, questions, loadsProject);
      })
      .catch((error: unknown) => {
        for (const { reject } of questions) reject(error);
      });
    return asked.promise;
  }

  async #askAll(projectPath: string, questions: readonly Asked[], loadsProject: boolean): Promise<void> {
    const env = await buildClaudeEnvironment(this.#options.environment);
    const args = questionArguments(loadsProject);
    const child = await startHarnessProcess(
      await prepareHarnessInvocation('claude', args, { cwd: projectPath, env }),
      'Claude Code',
    );
    this.#options.onStart(child, projectPath);
    await Promise.all(questions.map(async (question) => question.resolve(await askProcess(child, question))));
    if (child.pid !== undefined) stopProcessGroup(child.pid, 'SIGTERM');
  }
}
