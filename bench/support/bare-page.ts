/*
 * Speaks the DevTools protocol to one page over a plain WebSocket. The test client is used once
 * more to learn which page it is, then closed, and the page is dialled directly. From then on each
 * call gets the next number and waits under it in a map until the answer with that number arrives.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { WebSocket } from 'ws';
import type { RunningApp, TestHome } from '../../test/running-app.ts';

interface Answer {
  result?: { result?: { value?: unknown }; exceptionDetails?: unknown };
  error?: { message: string };
}

/** The app's window without the test client, which has every message of a socket reported and would cost each picture a third more. */
export class BarePage {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, (answer: Answer) => void>();
  #lastId = 0;

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.on('error', () => {});
    socket.on('message', (data: Buffer) => {
      const answer = JSON.parse(data.toString()) as Answer & { id: number };
      // Events carry no id and find nobody waiting, so they are dropped.
      this.#waiting.get(answer.id)?.(answer);
    });
  }

  static async takeOver({ page }: RunningApp, home: TestHome): Promise<BarePage> {
    // The target id is part of the address below, and must be asked while the client is still
    // connected.
    const { targetInfo } = await (await page.context().newCDPSession(page)).send('Target.getTargetInfo');
    await page.context().browser()?.close();
    const [port] = readFileSync(join(home.profile, 'DevToolsActivePort'), 'utf8').split('\n');
    const socket = new WebSocket(`ws://127.0.0.1:${port}/devtools/page/${targetInfo.targetId}`);
    await once(socket, 'open');
    return new BarePage(socket);
  }

  async send(method: string, params: object): Promise<Answer['result']> {
    const id = ++this.#lastId;
    this.#socket.send(JSON.stringify({ id, method, params }));
    const { result, error } = await new Promise<Answer>((resolve) => this.#waiting.set(id, resolve));
    // The first is a refusal by the protocol, the second an exception in the evaluated code.
    if (error || result?.exceptionDetails) throw new Error(error?.message ?? JSON.stringify(result?.exceptionDetails));
    return result;
  }

  async evaluate<Args extends unknown[], Value>(run: (...args: Args) => Value, ...args: Args): Promise<Awaited<Value>> {
    // The function travels as source text, so it can't use variables around it, and its arguments
    // must survive JSON: 1 and 2 are passed as (...[1,2]).
    const expression = `(${run.toString()})(...${JSON.stringify(args)})`;
    const answer = await this.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    return answer?.result?.value as Awaited<Value>;
  }
}
