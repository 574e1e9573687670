import { defineConfig } from 'vitest/config';
import { FailedFiles } from './scripts/failed-files.ts';
import { SlowestFirst } from './scripts/slowest-first.ts';

/** Most tests end before optimised code would pay off. From version 22 on, Node has no such option for scripts. */
const fewerOptimisations = process.versions.node.startsWith('20.')
  ? ['--interrupt-budget=1500000']
  : [];

const shared = {
  isolate: false,
  // All cores run tests, so further threads only divide the work.
  execArgv: ['--single-threaded-gc', '--liftoff-only', ...fewerOptimisations],
  setupFiles: ['src/test/setup.ts'],
  // Longer than the time-out of `eventually`, so that its more useful error comes first.
  testTimeout: 40_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 30_000 } },
};

export default defineConfig({
  test: {
    globalSetup: 'scripts/build-readers.ts',
    reporters: ['default', new FailedFiles()],
    // By default, one core stays free. More workers than cores only compete: journeys then take twice as long.
    maxWorkers: '100%',
    sequence: { sequencer: SlowestFirst },
    projects: [
      {
        test: {
          ...shared,
          name: 'main',
          include: [
            'src/{main,shared,platform,office}/**/*.test.ts',
            '{services,scripts}/**/*.test.ts',
          ],
        },
      },
      {
        test: {
          ...shared,
          name: 'pages',
          include: ['src/{renderer,page-bridge}/**/*.test.{ts,tsx}'],
          environment: 'happy-dom',
          // A click on a link must not take the window away from the tests that follow.
          environmentOptions: {
            happyDOM: { settings: { navigation: { disableMainFrameNavigation: true } } },
          },
          setupFiles: [...shared.setupFiles, 'src/renderer/test/setup.ts'],
        },
      },
      {
        test: {
          ...shared,
          name: 'e2e',
          include: ['e2e/**/*.e2e.ts'],
          testTimeout: 300_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 60_000 } },
        },
      },
    ],
  },
});
