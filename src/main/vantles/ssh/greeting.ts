/** Printed before each answer, to both outputs: a login shell may greet first, or say what it misses. */
const MARK = 'reroruv-answers:';

/** For a POSIX shell. */
export function marked(command: string): string {
  // Some shells mean a file by "&2".
  return `sh -c 'echo ${MARK} >&2'; echo ${MARK}; ${command}`;
}

/** What the command itself printed. */
export function withoutGreeting(output: string): string {
  const [greeting = '', ...answer] = output.split(`${MARK}\n`);
  return answer.length === 0 ? greeting : answer.join(`${MARK}\n`);
}

/** Tells what a marked command prints to one of its outputs from what comes before. */
export class Greeting {
  #isOver = false;
  #begun = '';

  /** What belongs to the command, of the next piece of the output. */
  after(piece: string): string {
    if (this.#isOver) return piece;
    this.#begun += piece;
    const [, ...answer] = this.#begun.split(`${MARK}\n`);
    this.#isOver = answer.length > 0;
    return answer.join(`${MARK}\n`);
  }

  covers(line: string): boolean {
    if (this.#isOver) return false;
    this.#isOver = line.trimEnd().endsWith(MARK);
    return true;
  }
}
