import type { Reporter, TestModule } from 'vitest/node';

/**
 * Closes a run with one plain line over all projects: "42 passed, 0 failed". What failed before the tests,
 * such as lint, stands in FAILED_CHECKS and counts too.
 */
export class SummaryReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const checks = (process.env.FAILED_CHECKS ?? '').split(' ').filter(Boolean);
    const count = { passed: 0, failed: errors.length + checks.length, skipped: 0, pending: 0 };
    for (const module of modules) {
      const tests = [...module.children.allTests()];
      for (const test of tests) count[test.result().state]++;
      // A file that breaks before its first test has no failed test to count.
      if (module.state() === 'failed' && !tests.some((test) => test.result().state === 'failed'))
        count.failed++;
    }
    if (checks.length) console.log(`\nFailed before the tests: ${checks.join(', ')}`);
    const skipped = count.skipped + count.pending;
    console.log(`\n${count.passed} passed, ${count.failed} failed${skipped ? `, ${skipped} skipped` : ''}`);
  }
}
