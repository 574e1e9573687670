import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createTestSandbox } from '#main/lib/host-tools/sandbox/test/test-sandbox.ts';
import { median, report } from './figures.ts';

// Measures what the sandbox adds to a command: its policy, mounts, proxy and network bridge.

const runs = 40;
/** Each hidden entry of the home directory costs a mount. */
const hiddenEntries = 30;

const root = mkdtempSync(path.join(realpathSync(tmpdir()), 'nuvikwork-bench-'));
try {
  const { run, home } = createTestSandbox(root);
  for (let index = 0; index < hiddenEntries; index++)
    mkdirSync(path.join(home, `.program-${index}`));
  const times = { local: [] as number[], vzx: [] as number[] };
  for (let count = 0; count < runs; count++) {
    for (const environment of ['local', 'vzx'] as const) {
      const start = performance.now();
      const { exitCode, output } = await run('true', { environment });
      if (exitCode !== 0) throw new Error(output);
      times[environment].push(performance.now() - start);
    }
  }
  report({
    name: 'sandbox: added to one command',
    value: median(times.vzx) - median(times.local),
    unit: 'ms',
    aim: 40,
    baseline: { name: 'the same command without the sandbox', value: median(times.local) },
  });
} finally {
  rmSync(root, { recursive: true, force: true });
}
