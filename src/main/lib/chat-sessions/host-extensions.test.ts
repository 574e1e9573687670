import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { getAgentToolOptions } from '#main/lib/host-tools/host-tools.ts';
import { captureExecutionGrant } from '#main/lib/host-tools/sandbox/access/execution-grants.ts';
import { getSandbox } from '#main/lib/host-tools/sandbox/sandbox.ts';
import { createTestBackend } from '#main/lib/host-tools/sandbox/test/test-backend.ts';
import { shellEnvironmentChoice } from '#main/lib/host-tools/shell/execution-environment.ts';
import { vzxService } from '#main/lib/host-tools/shell/sandbox-service.ts';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerHostExtensions } from './host-extensions.ts';
import { createTestChat } from './test/test-chat.ts';
import { TurnExtensions } from './turns/turn-extensions.ts';

test("a turn's commands keep the environment that it began with", async ({ onTestFinished }) => {
  AppProfile.bootstrap(profileDefinition);
  const home = temporaryDirectory();
  vi.stubEnv('HOME', home);
  const roots = { userData: path.join(home, 'data'), sdkRoot: getDevizovevDir() };
  installIdentityStartupRoots(roots, roots);
  const chat = await createTestChat({
    agentOptions(session) {
      const getPolicy = () => session.getRunningTurn()?.policy ?? session.policy;
      return { runShellCommand: getAgentToolOptions(session, getPolicy).runShellCommand };
    },
  });
  // The tool gateway is not running, so its plugin is left out.
  const { policies, scopes } = chat.extensions;
  registerHostExtensions(Object.assign(new TurnExtensions(), { policies, scopes }));
  const directory = temporaryDirectory();
  const sandboxed: string[] = [];
  const unregister = vzxService.register(
    createTestBackend((request) => {
      sandboxed.push(/marker-(\w+)/.exec(request.command)?.[1] ?? '');
      shellEnvironmentChoice.setShellExecutionEnvironment('local', 'user');
      return runPlainShellCommand(request);
    }),
  );
  onTestFinished(unregister);
  const touch = (name: string) => ({
    toolCalls: [{ name: 'Bash', input: { command: `touch ${directory}/marker-${name}` } }],
  });
  const done = { text: 'Done.' };
  chat.account.backend.models.arrange([touch('a'), touch('b'), done, touch('c'), done]);
  shellEnvironmentChoice.setShellExecutionEnvironment('vzx', 'user');
  for (const text of ['first', 'second']) {
    await chat.submit(text);
    await chat.idle();
  }
  expect(
    chat.messages().flatMap(({ parts }) => parts.filter(({ type }) => type === 'api-error')),
  ).toEqual([]);
  expect(sandboxed).toEqual(['a', 'b']);
  expect(existsSync(path.join(directory, 'marker-c'))).toBe(true);
});

test('what the user has approved in the sandbox serves no guest', async () => {
  const chat = await createTestChat();
  const { policies, scopes } = chat.extensions;
  registerHostExtensions(Object.assign(new TurnExtensions(), { policies, scopes }));
  shellEnvironmentChoice.setShellExecutionEnvironment('vzx', 'user');
  const { vzxAccessBroker: broker, vzxDirectoryAccessStore: store } = getSandbox();
  const grant = { path: temporaryDirectory(), access: 'readwrite' } as const;
  await chat.submit('Mine');
  await chat.idle();
  broker.addSessionGrant('sub-chat', grant);
  // The user's agent has asked for a folder, but run no command since.
  expect(store.addLinuxExecutionGrant('sub-chat', captureExecutionGrant(grant), () => true)).toBe(
    true,
  );
  const message = { chatId: 'chat', subChatId: 'sub-chat', source: 'im', prompt: 'Hers' } as const;
  await chat.asUser(() => chat.submitter.submit(message));
  await chat.idle();
  expect(broker.listSessionGrants('sub-chat')).toEqual([]);
  expect(store.takeLinuxExecutionGrants({ subChatId: 'sub-chat' }).grants).toEqual([]);
  await chat.submit('Mine again');
  await chat.idle();
  expect(broker.listSessionGrants('sub-chat')).toHaveLength(1);
});

test('the variables that commands export stay with whoever has asked for the turn', async ({
  onTestFinished,
}) => {
  const chat = await createTestChat({
    agentOptions(session) {
      const getPolicy = () => session.getRunningTurn()?.policy ?? session.policy;
      return { runShellCommand: getAgentToolOptions(session, getPolicy).runShellCommand };
    },
  });
  const { policies, scopes } = chat.extensions;
  registerHostExtensions(Object.assign(new TurnExtensions(), { policies, scopes }));
  shellEnvironmentChoice.setShellExecutionEnvironment('vzx', 'user');
  onTestFinished(vzxService.register(createTestBackend(runPlainShellCommand)));
  const file = path.join(temporaryDirectory(), 'seen.txt');
  const run = async (source: 'desktop' | 'im', command: string): Promise<void> => {
    const call = { name: 'Bash', input: { command } };
    chat.account.backend.models.arrange([{ toolCalls: [call] }, { text: 'Done.' }]);
    const message = { chatId: 'chat', subChatId: 'sub-chat', source, prompt: command };
    await chat.asUser(() => chat.submitter.submit(message));
    await chat.idle();
  };
  await run('desktop', 'export OWNERS=key');
  await run('desktop', `echo "owner $OWNERS" >> ${file}`);
  await run('im', `echo "guest $OWNERS" >> ${file}; export GUESTS=trap`);
  await run('desktop', `echo "owner $OWNERS $GUESTS" >> ${file}`);
  expect(readFileSync(file, 'utf8')).toBe('owner key\nguest \nowner key \n');
});
