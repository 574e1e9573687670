import { spawn } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { expect, it, type TestContext } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { requireTestProgram } from '#test/programs.ts';
import { createTestServiceTool } from '../service-tools/test/test-service-tool.ts';
import { startStandInWecom } from './test/stand-in-wecom.ts';
import { type OpenTerminal, wrapInTerminal } from '../service-tools/terminal.ts';
import { signInAsBot, wecomService } from './wecom-service.ts';

/** Offers WeCom's own program, which reaches a service on this computer. */
async function setUp(context: TestContext, openTerminal?: OpenTerminal) {
  const program = requireTestProgram('@wecom/cli-linux-x64/bin/wecom-cli', context);
  const { service, proxyUrl, certificate } = await startStandInWecom();
  const env = { HTTPS_PROXY: proxyUrl, SSL_CERT_FILE: certificate, WECOM_CLI_CONFIG_DIR: '/other' };
  return { service, ...createTestServiceTool(wecomService, program, env, openTerminal) };
}

it('signs in with a QR code, and lets the agent use what the account may do', async (context) => {
  const { service, act, read, execute, become, skill, directory } = await setUp(context);
  expect(await read()).toMatchObject({ status: 'not-installed', actions: ['install'] });
  await act('install');
  expect(await read()).toMatchObject({ status: 'signed-out', version: '1.0.0' });
  expect(skill.isInstalled).toBe(true);
  await expect(execute(['auth', 'init'])).rejects.toThrow('sign in first');

  await act('sign-in');
  const waiting = await read();
  expect(waiting?.status).toBe('signing-in');
  expect(waiting?.signIn?.qrCode).toMatch(/^data:image\/png;base64,iVBOR/);
  await act('sign-in');
  expect((await read())?.signIn).toEqual(waiting?.signIn);
  service.isScanned = true;
  await eventually(read).toMatchObject({ status: 'ready', account: 'ann-bot' });
  expect((await execute(['--help'])).stdout).toContain('Dates and meetings');

  await become('bob');
  expect(await read()).toMatchObject({ status: 'not-installed' });
  await become('owner');
  await act('sign-out');
  expect(await read()).toMatchObject({ status: 'signed-out' });
  expect((await execute(['auth', 'show', '--status'])).stdout).toBe('unauthorized\n');
  await act('remove');
  expect(readdirSync(directory)).toEqual(['programs']);
  expect(skill.isInstalled).toBe(false);
});

it('says why a sign-in fails, and ends it when it is cancelled', async (context) => {
  const { service, act, read } = await setUp(context);
  await act('install');
  service.isReachable = false;
  await expect(act('sign-in')).rejects.toThrow('获取二维码失败');
  expect(await read()).toMatchObject({
    status: 'signed-out',
    problem: expect.stringContaining('获取二维码失败'),
  });
  service.isReachable = true;
  await act('sign-in');
  await act('cancel-sign-in');
  service.isScanned = true;
  expect(await read()).toMatchObject({ status: 'signed-out', problem: undefined });
});

/** Has the interface of the package that opens terminals on Windows. */
const openTerminal: OpenTerminal = (file, args, options) => {
  const child = spawn(...wrapInTerminal(file, args, 'linux'), options);
  return {
    write: (text) => void child.stdin.write(text),
    kill: () => void child.kill(),
    onData: (listener) => child.stdout.on('data', (chunk) => listener(String(chunk))),
    onExit: (listener) => child.on('close', (exitCode) => listener({ exitCode: exitCode ?? 1 })),
  };
};

it.for([
  ['the system', undefined],
  ['a package', openTerminal],
] as const)(
  'signs in as an existing bot in a terminal of %s, without showing its secret',
  async ([, terminal], context) => {
    const { service, tool, runAsUser, act, read } = await setUp(context, terminal);
    await act('install');
    await act('sign-in');
    service.isReachable = false;
    const signIn = () => runAsUser(() => tool.signInWith(signInAsBot('my bot', 'hush $(id)')));
    await expect(signIn()).rejects.toThrow(/^((?!hush).)*503((?!hush).)*$/);
    service.isReachable = true;
    await signIn();
    expect(await read()).toMatchObject({ status: 'ready', account: 'my bot' });
  },
);
