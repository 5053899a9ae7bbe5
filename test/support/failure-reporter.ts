import type { Reporter, TestCase } from 'vitest/node';

declare module 'vitest' {
  interface TaskMeta {
    /** What each app of a failed test showed and logged last. */
    lastSeen?: string[];
  }
}

/** Tells why a test failed, also one that passed when it was tried again: it found something, too. */
export default class FailureReporter implements Reporter {
  onTestCaseResult(test: TestCase): void {
    const { state, errors = [] } = test.result();
    const { lastSeen = [] } = test.meta();
    if (state === 'passed' && errors.length > 0) {
      console.error(`\nNeeded another try: ${test.module.relativeModuleId} > ${test.fullName}`);
      for (const { stack, message, diff = '' } of errors) console.error(`${stack ?? message}\n${diff}`);
    }
    for (const seen of lastSeen) console.error(`\nLast seen in ${test.name}:\n${seen}`);
  }
}
