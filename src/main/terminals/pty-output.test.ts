/*
 * Checks both ways of pacing terminal output against a fake process and a fake page, with fake
 * timers in place of real waiting. Text goes in through push, reaches the page when timers run,
 * and is released by acknowledge or forgive. The tests compare what the page received with the
 * recorded pause and resume calls.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  CHUNK_SIZE,
  HIGH_WATER,
  PTY_OUTPUT_CHUNK_CHARS,
  PTY_OUTPUT_TICK_MS,
  PtyOutputBuffer,
  PtyOutputCoalescer,
  WINDOW_SIZE,
} from './pty-output.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The fake page refuses text while isThere is false and records nothing then, so sent holds just
 * what was taken.
 */
function terminal() {
  const sent: string[] = [];
  const flow: string[] = [];
  const page = { isThere: true };
  return {
    sent,
    flow,
    page,
    text: () => sent.join(''),
    process: { pause: () => flow.push('pause'), resume: () => flow.push('resume') },
    send: (text: string) => page.isThere && sent.push(text) > 0,
  };
}

describe('a shell', () => {
  it('sends what came in one moment as one message, and no half characters', () => {
    const { sent, process, send, text } = terminal();
    const output = new PtyOutputCoalescer(process, send);
    // The emoji is two UTF-16 units, so a full chunk would end between them. The first chunk stops
    // one unit short at 32,767, and the emoji follows as a message of 2.
    const long = `${'x'.repeat(PTY_OUTPUT_CHUNK_CHARS - 1)}😀`;
    output.push('a');
    output.push('b');
    expect(sent).toEqual([]);
    vi.advanceTimersByTime(PTY_OUTPUT_TICK_MS);
    expect(sent).toEqual(['ab']);
    output.push(long);
    vi.runAllTimers();
    expect(sent.map(({ length }) => length)).toEqual([2, PTY_OUTPUT_CHUNK_CHARS - 1, 2]);
    expect(text()).toBe(`ab${long}`);
  });

  it('waits when too much is printed, and goes on when the page has most of it', () => {
    const { process, send, flow, text } = terminal();
    const output = new PtyOutputCoalescer(process, send);
    // 600,000 is above the pause mark of 524,288. Four ticks of two 32,768 chunks then fill the
    // window of 262,144, and sending stops until something is acknowledged.
    output.push('y'.repeat(600_000));
    vi.runAllTimers();
    expect([text().length, flow]).toEqual([WINDOW_SIZE, ['pause']]);
    // 337,856 characters still wait here. The seventh chunk of this round leaves 108,480, below
    // the resume mark of 131,072, so the process goes on before the window is full again.
    output.acknowledge(WINDOW_SIZE);
    vi.runAllTimers();
    expect([text().length, flow]).toEqual([2 * WINDOW_SIZE, ['pause', 'resume']]);
    output.forgive();
    vi.runAllTimers();
    output.push('end');
    output.flush();
    expect(text()).toHaveLength(600_003);
    // Pauses once more, so that dispose has a paused process to let go.
    output.push('z'.repeat(HIGH_WATER));
    output.dispose();
    expect(flow).toEqual(['pause', 'resume', 'pause', 'resume']);
  });

  it('shows a new page what was printed before, but asks the terminal nothing twice', () => {
    const { process, send, sent, page } = terminal();
    const output = new PtyOutputCoalescer(process, send);
    // Holds a cursor position query, a background colour query and a colour change. A replay drops
    // the two queries and keeps the colour.
    output.push('prompt \u001B[6n\u001B]11;?\u0007\u001B[31mred\u001B[0m');
    vi.runAllTimers();
    page.isThere = false;
    // Taken from the buffer though no page receives it, and still remembered, which is why the
    // replay can show it.
    output.push(' unseen');
    vi.runAllTimers();
    page.isThere = true;
    output.replay();
    vi.runAllTimers();
    expect(sent.at(-1)).toBe('prompt \u001B[31mred\u001B[0m unseen');
  });
});

describe('a command', () => {
  it('has only so much output on its way, and ends when the last of it was acknowledged', () => {
    const { process, send, flow, text, sent } = terminal();
    const output = new PtyOutputBuffer(process, send);
    const finished = vi.fn();
    output.push('x'.repeat(HIGH_WATER));
    vi.runAllTimers();
    expect(flow).toEqual(['pause']);
    expect(text()).toHaveLength(WINDOW_SIZE);
    // None of these may change the count: zero, negative, fractional, more than is outstanding,
    // and not a number.
    for (const length of [0, -1, 1.5, WINDOW_SIZE + 1, Number.NaN]) output.acknowledge(length);
    vi.runAllTimers();
    expect(text()).toHaveLength(WINDOW_SIZE);
    // Makes room for exactly one more chunk. With 458,752 characters still held the process stays
    // paused.
    output.acknowledge(CHUNK_SIZE);
    vi.runAllTimers();
    expect(text()).toHaveLength(WINDOW_SIZE + CHUNK_SIZE);
    output.end(finished);
    // Three chunks wait and four are unacknowledged, so the callback comes with the seventh
    // acknowledgement.
    while (!finished.mock.calls.length) {
      const before = sent.length;
      output.acknowledge(CHUNK_SIZE);
      vi.runAllTimers();
      expect(sent.length + finished.mock.calls.length).toBeGreaterThanOrEqual(before);
    }
    expect(text()).toHaveLength(HIGH_WATER);
  });

  it('goes on when its page is gone', () => {
    const { process, send, flow, page } = terminal();
    const output = new PtyOutputBuffer(process, send);
    const finished = vi.fn();
    output.push('x'.repeat(HIGH_WATER));
    vi.runAllTimers();
    page.isThere = false;
    // Exactly 262,144 characters still wait, which is not yet below the window, so the resume
    // comes after the next chunk has been taken.
    output.forgive();
    vi.runAllTimers();
    expect(flow).toEqual(['pause', 'resume']);
    // With the page still away nothing becomes outstanding, so the buffer drains and finishes
    // without an acknowledgement.
    output.push('x'.repeat(HIGH_WATER));
    output.end(finished);
    vi.runAllTimers();
    expect(finished).toHaveBeenCalledOnce();
  });
});
