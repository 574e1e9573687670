import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { scanSkillsRoot } from '#main/lib/extensions/skills/scan-skills-root.ts';
import { parseSkillMd, updateSkillMd } from '#main/lib/extensions/skills/skill-document.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createShippedSkill } from './create-service-tool.ts';
import { PinnedProgram } from './pinned-program.ts';
import type { ToolService } from './tool-service.ts';
import { createTestServiceTool } from './test/test-service-tool.ts';
import { describeToolFailure } from './tool-output.ts';

it('replaces a program that is outdated, and never runs a changed one', async () => {
  const directory = temporaryDirectory();
  let isOffline = false;
  const createRelease = (version: string) =>
    new PinnedProgram({
      name: 'tool',
      version,
      artifacts: { windows_amd64: 'content' },
      getDirectory: () => directory,
      async fetch(content, target) {
        if (isOffline) throw new Error('Offline');
        const file = path.join(target, 'download');
        writeFileSync(file, `${content} ${version}`);
        return file;
      },
      platform: 'win32',
      arch: 'x64',
      log,
    });
  // The application has ended during an installation.
  const abandoned = path.join(directory, '.tool-aB3dE6');
  mkdirSync(path.join(abandoned, 'download'), { recursive: true });
  utimesSync(abandoned, 0, 0);
  const first = createRelease('1');
  expect([first.isSupported, await first.find()]).toEqual([true, undefined]);
  const [installed, again] = await Promise.all([first.ensure(), first.install()]);
  expect(installed).toEqual(again);
  expect(installed).toEqual({ file: path.join(directory, 'tool-windows-amd64.exe'), version: '1' });

  const second = createRelease('2');
  isOffline = true;
  expect(await second.ensure()).toEqual(installed);
  await eventually(() => second.isInstalling).toBe(false);
  isOffline = false;
  expect(await second.ensure()).toEqual(installed);
  expect(second.isInstalling).toBe(false);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 });
  expect(await second.ensure()).toEqual(installed);
  vi.useRealTimers();
  await eventually(() => second.find()).toMatchObject({ version: '2' });

  appendFileSync(installed.file, 'changed');
  isOffline = true;
  expect(await second.find()).toBeUndefined();
  await expect(second.ensure()).rejects.toThrow('Offline');
  expect(readdirSync(directory)).toEqual(['tool-windows-amd64.exe', 'tool-windows-amd64.exe.json']);
});

/** Says with a file that it has begun, and still writes something after it was asked to end. */
const endlessScript = `
  trap 'sleep 0.2; mkdir -p "$TOOL_DIRECTORY/late"; exit' TERM
  touch started
  sleep 60 & wait`;

const endlessService: ToolService = {
  variablePrefix: 'TOOL_',
  getVariables: (directory) => ({ TOOL_DIRECTORY: directory }),
  readAccount: async () => ({}),
  signIn: async () => {},
  signOut: async () => {},
  execute: (run) => run(['-c', endlessScript]),
};

it('stops running commands when the tool is switched off or the user leaves', async () => {
  const env = { PATH: process.env.PATH! };
  const { act, execute, become, read, policy, skill, directory, runAsUser, tool } =
    createTestServiceTool(endlessService, '/bin/sh', env);
  const start = async () => {
    const marker = path.join(directory, 'started');
    rmSync(marker, { force: true });
    const running = execute([]);
    await eventually(() => existsSync(marker)).toBe(true);
    return { running };
  };
  await act('install');
  const first = await start();
  await act('disable');
  expect(await first.running).toMatchObject({ error: 'CLI_CANCELLED' });
  expect(await read()).toMatchObject({ status: 'disabled', actions: ['enable', 'remove'] });
  expect(skill.isInstalled).toBe(false);

  // The user changes their mind while the tool is being switched on.
  await Promise.all([act('enable'), act('disable')]);
  expect(await read()).toMatchObject({ status: 'disabled' });
  // The shell has asked for the tool before it was switched off.
  await expect(execute([])).rejects.toThrow('Switch the tool on');

  await act('enable');
  const second = await start();
  await become('bob');
  expect(await second.running).toMatchObject({ error: 'CLI_CANCELLED' });

  await become('owner');
  const third = await start();
  policy.isAllowed = false;
  // Nobody reports the change. The next command of the agent's shell notices it.
  expect(runAsUser(() => tool.listCommands())).toEqual([]);
  expect(await third.running).toMatchObject({ error: 'CLI_CANCELLED' });
  await eventually(() => skill.isInstalled).toBe(false);
  const problem = expect.stringContaining('organisation');
  expect(await read()).toMatchObject({ problem, actions: ['sign-out', 'remove'] });
  await expect(act('install')).rejects.toThrow('organisation');
  policy.isAllowed = true;
  expect(await read()).toMatchObject({ status: 'ready' });
  await eventually(() => skill.isInstalled).toBe(true);

  // What the tool writes while it ends is deleted too, and the program stays for the other identities.
  const last = await start();
  policy.isAllowed = false;
  await act('remove');
  expect(await last.running).toMatchObject({ error: 'CLI_CANCELLED' });
  expect(readdirSync(directory).toSorted()).toEqual(['programs', 'started']);
  expect(await read()).toBeUndefined();
});

it('gives only the identity that uses a tool its skill, and leaves one of the user alone', async () => {
  const home = temporaryDirectory();
  vi.stubEnv('HOME', home);
  const roots = { userData: home, sdkRoot: home };
  installIdentityStartupRoots(roots, roots);
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const directory = getPersonalSkillsDir();
    for (const [name, source] of [
      ['lark', 'lark'],
      ['wecom-unified', 'wecom'],
    ] as const) {
      const skill = createShippedSkill(name, `nuvikwork-${source}-cli-connector`);
      await skill.install();
      const folder = path.join(directory, name);
      const shipped = readFileSync(path.join(folder, 'SKILL.md'), 'utf8');
      // An earlier release has installed it, and the user has switched it off.
      const old = { description: 'Old', connector_skill_digest: 'old', disabled: true };
      await updateSkillMd(folder, old);
      await skill.install();
      const document = parseSkillMd(readFileSync(path.join(folder, 'SKILL.md'), 'utf8'));
      expect(document.header).toMatchObject({ disabled: true });
      expect(document.data.description).toBe(parseSkillMd(shipped).data.description);
      expect(
        (await scanSkillsRoot(directory, { log })).map(({ folderName }) => folderName),
      ).toEqual([name]);
      expect(await skill.listNames()).toEqual([]);
      await skill.remove();
      await skill.remove();
      expect(readdirSync(directory)).toEqual([]);
    }
    const own = path.join(directory, 'lark/SKILL.md');
    mkdirSync(path.dirname(own));
    writeFileSync(own, '---\nname: lark\n---\nMine');
    const skill = createShippedSkill('lark', 'nuvikwork-lark-cli-connector');
    await skill.install();
    await skill.remove();
    expect(readFileSync(own, 'utf8')).toContain('Mine');
  });
});

it.each([
  [
    '{"error":{"message":"Not allowed, token: abc","data":{"a":1}}}',
    'Not allowed, token: [REDACTED]',
  ],
  ['Calling…\n{"error":"Bad\\nrequest"}\n', 'Bad request'],
  ['Usage: tool\nunknown option --x\n', 'unknown option --x'],
  ['{'.repeat(100_000), '{'.repeat(500)],
  ['\n', 'The tool does not answer. Try again later.'],
])('explains a failure that the tool reports as %.60s', (output, message) => {
  expect(describeToolFailure(output)).toBe(message);
});
