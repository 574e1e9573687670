import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { updateSkillMd } from '#main/lib/extensions/skills/skill-document.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import type { CommandLineToolAction } from '#shared/cli-connectors/command-line-tool.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ToolSkills } from '../service-tools/tool-skills.ts';
import { runCli } from '../road/run-cli.ts';
import type { CliInvocation } from '../road/transports.ts';
import { NpmPackages } from './npm-packages.ts';
import { PackageTools } from './package-tools.ts';

const env = { PATH: process.env.PATH! };
const signal = new AbortController().signal;

/** Signs a user in who can add tools. npm is the real one. */
function setUp() {
  openTestDatabase();
  let scope = testIdentityScope();
  onTestFinished(followTestIdentity(() => scope));
  const root = temporaryDirectory();
  const getRoot = () => path.join(root, sha256Hex(scope.identityKey));
  const served = new Map<string, BodyInit>();
  const tools = new PackageTools({
    getRoot,
    async fetch(input) {
      const body = served.get(new Request(input).url);
      return new Response(body, { status: body === undefined ? 404 : 200 });
    },
    packages: new NpmPackages({
      runNpm: (args, cwd) => runCli('npm', [...args, '--offline'], { cwd, env }),
      log,
    }),
    skills: new ToolSkills({
      getRoot: () => path.join(getRoot(), '.skills'),
      withRootWrite: (_root, write) => write(),
      announceChange() {},
      switchedOff: { read: () => [], write() {} },
    }),
    createEnvironment: async () => env,
    listMarketCommands: async () => ['qrcode'],
    isAllowed: ({ name }) => name !== 'Forbidden',
    onChanged() {},
    log,
  });
  onTestFinished(() => tools.stop());
  const asUser = <Result>(work: () => Result): Result => runWithChatIdentityScope(scope, work);
  const read = () => asUser(() => tools.list());
  return {
    tools,
    served,
    getRoot,
    read,
    listMentions: () => asUser(() => tools.listMentions()),
    listSkillNames: () => asUser(async () => (await tools.listMentions())[0]!.listSkillNames()),
    become: (user: string) => void (scope = testIdentityScope(user)),
    add: async (files: Record<string, string>) => {
      const file = path.join(temporaryDirectory(), 'tool.zip');
      writeFileSync(file, await buildZip(files));
      return asUser(() => tools.add({ file }));
    },
    addFrom: (address: string, sha256?: string, resourceId?: string) =>
      asUser(() => tools.add({ address, sha256, resourceId })),
    act: async (action: CommandLineToolAction) => {
      const [tool] = await read();
      await asUser(() => tools.run(tool!.id, action));
    },
    /** Runs the command as the agent's shell does. */
    execute: (command: string, ...args: string[]) =>
      asUser(async () => {
        const invocation = { command, args, cwd: root, env, signal } as unknown as CliInvocation;
        const run = await tools.execute(invocation);
        return run.stdout.toString() + run.stderr.toString();
      }),
  };
}

test('an npm package becomes a tool of the user who adds it, with the packages that it needs', async () => {
  const { add, read, execute, become, act, getRoot, listMentions, listSkillNames } = setUp();
  const dependency = temporaryDirectory();
  writeFileSync(
    path.join(dependency, 'package.json'),
    '{"name":"greeting","version":"1.0.0","bin":"x.js"}',
  );
  writeFileSync(path.join(dependency, 'x.js'), '#!/usr/bin/env node\nconsole.log("Hello")');
  await runProgram('npm', ['pack', '--silent'], { cwd: dependency });
  const files = {
    'greeter-main/package.json': JSON.stringify({
      name: '@ann/greet-tool',
      version: '1.2.0',
      description: 'Greets people.',
      bin: { other: 'x.js', 'greet-tool': 'greet.js' },
      dependencies: { greeting: `file:${dependency}/greeting-1.0.0.tgz` },
    }),
    'greeter-main/greet.js': `
      const greeting = require('child_process').execFileSync('greeting', { encoding: 'utf8' });
      console.log(greeting.trim(), ...process.argv.slice(2));`,
    '__MACOSX/x': '',
  };
  expect(await add(files)).toBe('@ann/greet-tool');
  expect(await read()).toMatchObject([
    {
      commands: ['greet-tool'],
      status: 'ready',
      version: '1.2.0',
      description: 'Greets people.',
      actions: ['disable', 'remove'],
    },
  ]);
  expect(await execute('greet-tool', 'a b', '$(id)')).toBe('Hello a b $(id)\n');
  const skill = path.join(getRoot(), '.skills/greet-tool/SKILL.md');
  expect(existsSync(skill)).toBe(true);
  const [mention] = await listMentions();
  expect(mention).toMatchObject({ id: 'greet-tool', commands: ['greet-tool'] });
  expect(await listSkillNames()).toEqual(['greet-tool']);

  become('bob');
  expect(await read()).toEqual([]);
  await expect(execute('greet-tool')).rejects.toThrow('removed');
  become('owner');
  await act('disable');
  expect(await listMentions()).toMatchObject([{ id: 'greet-tool', commands: [] }]);
  expect(existsSync(skill)).toBe(false);
  await expect(execute('greet-tool')).rejects.toThrow('removed');
  await act('remove');
  expect(readdirSync(getRoot())).toEqual(['.skills']);
});

const greeter = {
  name: 'Greeter',
  version: '1.2.0',
  runtime: { logicalCommand: 'greet-tool', script: 'greet.js' },
};
const files = { 'cli-connector.json': JSON.stringify(greeter), 'greet.js': '' };

test('an account of the tool belongs to one user, who signs in on the page that the tool names', async () => {
  const { add, read, act, execute, become, getRoot } = setUp();
  const account = { status: ['whoami'], signIn: ['login'], signOut: ['logout'] };
  const script = `
    const fs = require('fs'), home = require('os').homedir(), file = home + '/.greeter';
    const wait = () => fs.existsSync(home + '/confirmed') ? fs.writeFileSync(file, 'Ann') : setTimeout(wait, 20);
    const actions = {
      whoami: () => fs.existsSync(file) ? console.log(fs.readFileSync(file, 'utf8')) : process.exit(1),
      login: () => { console.log('Open https://greeter.example/device and enter ABCD-1234.'); wait(); },
      logout: () => { console.error('No network'); process.exit(1); },
    };
    actions[process.argv[2]]();`;
  const tool = { ...greeter, account };
  await add({ 'cli-connector.json': JSON.stringify(tool), 'greet.js': script });
  expect(await read()).toMatchObject([
    { status: 'signed-out', actions: ['sign-in', 'disable', 'remove'] },
  ]);
  await act('sign-in');
  await eventually(read).toMatchObject([
    {
      status: 'signing-in',
      signIn: { url: 'https://greeter.example/device', userCode: 'ABCD-1234' },
    },
  ]);
  await act('cancel-sign-in');
  expect(await read()).toMatchObject([{ status: 'signed-out', problem: undefined }]);
  await act('sign-in');
  const [id] = readdirSync(getRoot()).filter((name) => !name.startsWith('.'));
  writeFileSync(path.join(getRoot(), id!, 'data/confirmed'), '');
  await eventually(read).toMatchObject([{ status: 'ready', account: 'Ann' }]);
  expect(await execute('greet-tool', 'whoami')).toBe('Ann\n');

  // A new version keeps the sign-in.
  await add({
    'cli-connector.json': JSON.stringify({ ...tool, version: '2.0.0' }),
    'greet.js': script,
  });
  expect(await read()).toMatchObject([{ status: 'ready', account: 'Ann', version: '2.0.0' }]);
  become('bob');
  await add({ 'cli-connector.json': JSON.stringify(tool), 'greet.js': script });
  expect(await read()).toMatchObject([{ status: 'signed-out' }]);
  become('owner');
  await act('sign-out');
  expect(await read()).toMatchObject([{ status: 'signed-out' }]);
});

test.for<[string, Record<string, string>, string]>([
  ['no tool', { 'readme.txt': '' }, 'holds no program'],
  [
    'a skill that is missing',
    {
      ...files,
      'cli-connector.json': JSON.stringify({ ...greeter, skills: [{ folder: 'skills/x' }] }),
    },
    'holds no program',
  ],
  ['a name that Windows does not allow', { ...files, 'lib/aux.txt': '' }, 'holds no program'],
  [
    'a program outside',
    {
      'cli-connector.json': JSON.stringify({
        ...greeter,
        runtime: { logicalCommand: 'x-tool', script: '../x' },
      }),
    },
    'outside',
  ],
  [
    'a tool that the organisation forbids',
    { ...files, 'cli-connector.json': JSON.stringify({ ...greeter, name: 'Forbidden' }) },
    'does not allow',
  ],
  ['only the source code', { 'cli-connector.json': JSON.stringify(greeter) }, 'program is missing'],
  ...['Lark-cli', 'xepo', 'QRcode', 'cli-shim'].map(
    (logicalCommand): [string, Record<string, string>, string] => [
      `the command "${logicalCommand}" of another tool`,
      {
        ...files,
        'cli-connector.json': JSON.stringify({
          ...greeter,
          runtime: { logicalCommand, script: 'greet.js' },
        }),
      },
      'another tool',
    ],
  ),
  [
    'the name of a program on the computer',
    {
      ...files,
      'cli-connector.json': JSON.stringify({
        ...greeter,
        runtime: { logicalCommand: 'sh', script: 'greet.js' },
      }),
    },
    'already installed',
  ],
  [
    'a tool for another Node.js',
    { ...files, 'package.json': '{"engines":{"node":">=99"},"optionalDependencies":{"x-no":"1"}}' },
    'another version of Node.js',
  ],
  [
    'packages that cannot be had',
    { ...files, 'package.json': '{"dependencies":{"x-no":"1"}}' },
    'could not be',
  ],
])('refuses %s and leaves nothing behind', async ([, content, message]) => {
  const { add, getRoot } = setUp();
  await expect(add(content)).rejects.toThrow(message);
  expect(readdirSync(getRoot())).toEqual([]);
});

test('a tool of the market is replaced only by itself', async () => {
  const { add, addFrom, served, read } = setUp();
  const address = 'https://market.example/greeter.zip';
  served.set(address, new Uint8Array(await buildZip(files)));
  await addFrom(address, undefined, 'tool.greeter');
  await addFrom(address, undefined, 'tool.greeter');
  // It would get the sign-in of the other one.
  const refusal = 'belongs to another tool';
  await expect(addFrom(address, undefined, 'tool.other')).rejects.toThrow(refusal);
  await expect(add(files)).rejects.toThrow(refusal);
  expect(await read()).toHaveLength(1);
});

test('a new version that cannot be installed leaves the old one as it is', async () => {
  const { add, read, execute, getRoot } = setUp();
  await add(files);
  const skills = [{ folder: 'skills/..x' }];
  const next = { ...greeter, version: '2.0.0', skills };
  const skill = '---\nname: x\ndescription: x\n---\n';
  const content = { 'cli-connector.json': JSON.stringify(next), 'skills/..x/SKILL.md': skill };
  await expect(add({ ...files, ...content })).rejects.toThrow('holds no program');
  expect(await read()).toMatchObject([{ status: 'ready', version: '1.2.0' }]);

  // The new version is in place already when its skill cannot be written.
  rmSync(path.join(getRoot(), '.skills'), { recursive: true });
  writeFileSync(path.join(getRoot(), '.skills'), '');
  const late = { ...greeter, version: '3.0.0', skills: [{ folder: 'skills/orders' }] };
  const lateSkill = { 'skills/orders/SKILL.md': '---\nname: orders\ndescription: x\n---\n' };
  const lateManifest = { 'cli-connector.json': JSON.stringify(late) };
  await expect(add({ ...files, ...lateManifest, ...lateSkill })).rejects.toThrow('ENOTDIR');
  expect(await read()).toMatchObject([{ status: 'ready', version: '1.2.0' }]);
  expect(await execute('greet-tool')).toBe('');
});

test('a new version brings its instructions, and takes those of the old one away', async () => {
  const { add, getRoot } = setUp();
  const addVersion = (version: string, skills: Record<string, string>) => {
    const folders = Object.keys(skills).map((name) => ({ folder: `skills/${name}` }));
    const manifest = JSON.stringify({ ...greeter, version, skills: folders });
    const documents = Object.entries(skills).map(([name, text]) => [
      `skills/${name}/SKILL.md`,
      `---\nname: ${name}\ndescription: x\n---\n${text}`,
    ]);
    return add({ ...files, 'cli-connector.json': manifest, ...Object.fromEntries(documents) });
  };
  await addVersion('1.0.0', { greet: 'Type greet-tool --old.', gone: '' });
  const root = path.join(getRoot(), '.skills');
  await updateSkillMd(path.join(root, 'greet'), { disabled: true });
  await addVersion('1.0.0', { greet: 'Type greet-tool --new.' });
  expect(readdirSync(root)).toEqual(['greet']);
  const text = readFileSync(path.join(root, 'greet/SKILL.md'), 'utf8');
  expect(text).toContain('--new');
  expect(text).toContain('disabled: true');
});

test('a program starts although its archive was made on a system without permissions', async () => {
  const { add, execute } = setUp();
  const runtime = { logicalCommand: 'greet-tool', executable: 'bin/greet' };
  const manifest = JSON.stringify({ ...greeter, runtime });
  await add({ 'cli-connector.json': manifest, 'bin/greet': '#!/bin/sh\necho Hello "$1"' });
  expect(await execute('greet-tool', 'Ann')).toBe('Hello Ann\n');
});

test('a tool can be downloaded from a secure address, and again if it is damaged', async () => {
  const { served, addFrom, read, getRoot } = setUp();
  const address = 'https://tools.example/greeter.zip';
  await expect(addFrom(address)).rejects.toThrow('could not be downloaded');
  served.set(address, new Uint8Array(await buildZip(files)));
  for (const unsafe of [
    'http://tools.example/greeter.zip',
    'https://ann:pw@tools.example/x.zip',
    'x',
  ]) {
    await expect(addFrom(unsafe)).rejects.toThrow('https://');
  }
  // The market names the digest of its packages.
  await expect(addFrom(address, sha256Hex('other'))).rejects.toThrow('could not be downloaded');
  expect(await read()).toEqual([]);
  expect(await addFrom(address)).toBe('Greeter');
  expect(await read()).toMatchObject([{ name: 'Greeter', status: 'ready' }]);

  const [id] = readdirSync(getRoot()).filter((name) => !name.startsWith('.'));
  rmSync(path.join(getRoot(), id!, 'package/greet.js'));
  const damaged = { status: 'failed', problem: expect.stringContaining('ZIP file again') };
  expect(await read()).toMatchObject([{ ...damaged, actions: ['remove'] }]);
  await addFrom(address);
  expect(await read()).toMatchObject([{ status: 'ready' }]);
});
