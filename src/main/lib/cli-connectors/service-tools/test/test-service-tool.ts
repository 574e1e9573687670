import { copyFile } from 'node:fs/promises';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { CommandLineToolAction } from '#shared/cli-connectors/command-line-tool.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { CliInvocation } from '../../road/transports.ts';
import { PinnedProgram } from '../pinned-program.ts';
import { ServiceTool } from '../service-tool.ts';
import type { ToolService } from '../tool-service.ts';
import type { OpenTerminal } from '../terminal.ts';

/** Offers a program that lies on this computer as the tool of a service. */
export function createTestServiceTool(
  service: ToolService,
  program: string,
  env: Record<string, string>,
  openTerminal?: OpenTerminal,
) {
  openTestDatabase();
  let scope = testIdentityScope();
  onTestFinished(followTestIdentity(() => scope));
  const directory = temporaryDirectory();
  const skill = { isInstalled: false };
  const policy = { isAllowed: true };
  const tool = new ServiceTool({
    id: 'test:cli',
    command: 'tool',
    getTexts: () => ({ name: 'Tool' }),
    program: new PinnedProgram({
      name: 'tool-core',
      version: '1.0.0',
      artifacts: { linux_amd64: program, linux_arm64: program },
      getDirectory: () => path.join(directory, 'programs'),
      fetch: async (source, target) => {
        const copy = path.join(target, 'program');
        await copyFile(source, copy);
        return copy;
      },
      platform: 'linux',
      log,
    }),
    service,
    skill: {
      install: async () => void (skill.isInstalled = true),
      remove: async () => void (skill.isInstalled = false),
      listNames: async () => (skill.isInstalled ? ['tool'] : []),
    },
    getDirectory: (identityKey) => path.join(directory, sha256Hex(identityKey)),
    createEnvironment: async () => env,
    isAllowed: () => policy.isAllowed,
    onChanged: () => {},
    openTerminal,
    log,
  });
  onTestFinished(() => tool.stop());
  return {
    tool,
    skill,
    policy,
    directory,
    become: async (user: string): Promise<void> => {
      scope = testIdentityScope(user);
      await tool.stop();
    },
    runAsUser: <Result>(work: () => Result) => runWithChatIdentityScope(scope, work),
    read: () => runWithChatIdentityScope(scope, async () => (await tool.list())[0]),
    act: (action: CommandLineToolAction) =>
      runWithChatIdentityScope(scope, () => tool.run('test:cli', action)),
    /** Runs the tool as the agent's shell does. */
    execute: (args: string[]) =>
      runWithChatIdentityScope(scope, async () => {
        const signal = new AbortController().signal;
        const invocation = { command: 'tool', args, cwd: directory, env, signal };
        const run = await tool.execute(invocation as unknown as CliInvocation);
        return { ...run, stdout: run.stdout.toString(), stderr: run.stderr.toString() };
      }),
  };
}
