import type { Reporter, TestModule } from 'vitest/node';

/** Names the tests that passed only on a retry. Each of them points to a race in the test or in the product. */
export class RetryReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const flaky = modules
      .flatMap((module) => [...module.children.allTests('passed')])
      .filter((test) => test.diagnostic()?.flaky);
    if (flaky.length === 0) return;
    console.log(`\nFlaky tests, which passed only on a retry: ${flaky.length}`);
    for (const test of flaky) {
      const [firstError] = test.result().errors ?? [];
      console.log(`  ${test.module.relativeModuleId} > ${test.fullName}`);
      if (firstError) console.log(`    ${firstError.message.split('\n')[0]}`);
    }
  }
}
