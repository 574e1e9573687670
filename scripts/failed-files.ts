import { mkdirSync, writeFileSync } from 'node:fs';
import type { Reporter, TestModule } from 'vitest/node';

/** Lists the files with a failed test for `test.mjs`, which can run them again. */
export class FailedFiles implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const failed = modules.filter((module) => module.state() === 'failed');
    mkdirSync('dist', { recursive: true });
    writeFileSync(
      'dist/failed-files.json',
      JSON.stringify(failed.map((module) => module.relativeModuleId)),
    );
  }
}
