import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { silentLogger } from '#shared/logger.ts';
import type { Shell, ShellMode, ShellOptions } from './api.ts';
import { createShell } from './shell.ts';

export interface TestShell {
  shell: Shell;
  dataDirectory: string;
  stop(): Promise<void>;
}

/** Creates a shell with its own data directory and the given pages, without starting it. */
export function createTestShell(
  mode: ShellMode,
  pages: Record<string, string>,
  options: Partial<ShellOptions> = {},
): TestShell {
  const dataDirectory = options.dataDirectory ?? mkdtempSync(path.join(tmpdir(), 'shell-test-'));
  const pagesDirectory = path.join(dataDirectory, 'pages');
  for (const [name, text] of Object.entries(pages)) {
    const file = path.join(pagesDirectory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  const parts = { id: 'shell-test', dataDirectory, pagesDirectory, mode, log: silentLogger };
  const shell = createShell(
    { ...parts, language: () => 'en', ...options },
    { ...process.env, SHELL_TEST: '1' },
  );
  return {
    shell,
    dataDirectory,
    async stop() {
      await shell.app.quit();
      rmSync(dataDirectory, { recursive: true, force: true });
    },
  };
}
