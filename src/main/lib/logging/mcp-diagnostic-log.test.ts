import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { getMcpDiagnosticLogPath } from './mcp-diagnostic-log.ts';

it.each([
  [['main.log', 'main/mcp-github-1.log'], 'main.log'],
  [
    ['main/mcp-github-2.log', 'main/mcp-github-10.log', 'main/mcp-z-1.log'],
    'main/mcp-github-2.log',
  ],
  [['main/mcp-other-1.log', 'main/mcp-github-1.txt'], 'main/mcp-other-1.log'],
  [[], ''],
])('chooses among %j', async (files, expected) => {
  const directory = temporaryDirectory();
  for (const file of files) {
    mkdirSync(path.join(directory, 'main'), { recursive: true });
    writeFileSync(path.join(directory, file), '');
  }
  const logger = {
    init: async () => {},
    getSessionDirectory: () => directory,
    getLogsDirectory: () => '/logs',
  };
  expect(await getMcpDiagnosticLogPath('GitHub', logger)).toBe(path.join(directory, expected));
});
