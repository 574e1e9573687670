import { defineConfig } from 'vitest/config';

const shared = {
  isolate: false,
  setupFiles: ['src/test/setup.ts'],
  // Longer than `eventually` waits: a busy computer takes its time.
  testTimeout: 20_000,
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...shared,
          name: 'main',
          include: ['src/{main,shared,platform}/**/*.test.ts', 'services/**/*.test.ts'],
        },
      },
      {
        test: {
          ...shared,
          name: 'pages',
          include: ['src/{renderer,page-bridge}/**/*.test.{ts,tsx}'],
          environment: 'happy-dom',
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.e2e.ts'],
          testTimeout: 300_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
    ],
  },
});
