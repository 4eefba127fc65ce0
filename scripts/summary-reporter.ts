import type { Reporter, TestModule } from 'vitest/node';
import { closingLine } from './closing-line.mjs';

/**
 * Counts the results over all projects, and prints them. Under `npm test` it sends them there instead, with the files to run
 * once more, as that adds checks of its own.
 */
export class SummaryReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const isToRunAgain = (module: TestModule) => !!process.env.RUNS_AGAIN && module.state() === 'failed';
    const again = modules.filter(isToRunAgain);
    // Errors outside of tests don't count yet if their file runs again.
    const isOfThem = (error: unknown) =>
      again.some(({ moduleId }) => moduleId === (error as { VITEST_TEST_PATH?: string }).VITEST_TEST_PATH);
    const count = {
      passed: 0,
      failed: errors.filter((error) => !isOfThem(error)).length,
      skipped: 0,
      pending: 0,
    };
    for (const module of modules) {
      if (again.includes(module)) continue;
      const tests = [...module.children.allTests()];
      for (const test of tests) count[test.result().state]++;
      // A file that breaks before its first test has no failed test to count.
      if (module.state() === 'failed' && !tests.some((test) => test.result().state === 'failed'))
        count.failed++;
    }
    const { passed, failed, skipped, pending } = count;
    const total = { passed, failed, skipped: skipped + pending };
    if (process.send)
      process.send({
        total,
        again: again.map((module) => ({ project: module.project.name, file: module.relativeModuleId })),
      });
    else console.log(closingLine(total));
  }
}
