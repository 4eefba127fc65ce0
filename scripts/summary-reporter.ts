import type { Reporter, TestModule } from 'vitest/node';
import { closingLine } from './closing-line.mjs';

/**
 * Counts a run over all projects. `npm test` takes the numbers, with the test files to run once more, and adds its own
 * checks; else they are printed.
 */
export class SummaryReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const count = { passed: 0, failed: errors.length, skipped: 0, pending: 0 };
    const again: { project: string; file: string }[] = [];
    for (const module of modules) {
      if (process.env.RUNS_AGAIN && module.state() === 'failed') {
        again.push({ project: module.project.name, file: module.relativeModuleId });
        continue;
      }
      const tests = [...module.children.allTests()];
      for (const test of tests) count[test.result().state]++;
      // A file that breaks before its first test has no failed test to count.
      if (module.state() === 'failed' && !tests.some((test) => test.result().state === 'failed'))
        count.failed++;
    }
    const { passed, failed, skipped, pending } = count;
    const total = { passed, failed, skipped: skipped + pending };
    if (process.send) process.send({ total, again });
    else console.log(closingLine(total));
  }
}
