/** Printed before each answer: a login shell may greet first, or say what it misses. */
const MARK = 'reroruv-answers:';

/** For a POSIX shell. */
export function marked(command: string): string {
  return `echo ${MARK}; ${command}`;
}

/** What the command itself printed. */
export function withoutGreeting(output: string): string {
  const [greeting = '', ...answer] = output.split(`${MARK}\n`);
  return answer.length === 0 ? greeting : answer.join(`${MARK}\n`);
}

/** Tells the lines of a marked command from those before them. */
export class Greeting {
  #isOver = false;

  covers(line: string): boolean {
    if (this.#isOver) return false;
    this.#isOver = line.trimEnd().endsWith(MARK);
    return true;
  }
}
