import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildSandboxPolicy } from '../build-policy.ts';
import type { SandboxRequest } from '../../shell/sandbox-backend.ts';
import { writeFiles } from './files.ts';

/** Returns a home directory whose task folder lies in the application's data, and requests for that task. */
export function createTestHome(platform: NodeJS.Platform) {
  const home = temporaryDirectory();
  const inHome = writeFiles(home, {
    '.app/database': 'private',
    '.app/task/.git/HEAD': 'main',
    '.ssh/id': 'key',
    'Documents/report.txt': 'report',
  });
  const workspace = inHome('.app/task');
  const output: string[] = [];
  const createRequest = (command: string, overrides?: Partial<SandboxRequest>): SandboxRequest => {
    const stateDirectory = path.join(temporaryDirectory(), 'state');
    mkdirSync(stateDirectory);
    const folders = {
      writableRoots: [workspace],
      readableRoots: [],
      applicationData: [inHome('.app')],
    };
    return {
      subChatId: 'conversation',
      executionId: 'run:1',
      environment: 'vzx',
      command,
      agentCommand: command,
      cwd: workspace,
      workspace,
      stateDirectory,
      policy: buildSandboxPolicy({
        ...folders,
        platform,
        homeDirectory: home,
        strictReadControl: true,
        grants: [],
      }),
      signal: new AbortController().signal,
      onOutput: (text) => output.push(text),
      ...overrides,
    };
  };
  return { home, inHome, workspace, createRequest, readOutput: () => output.join('') };
}
