import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir, userInfo } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createDeleteSecurityEvent } from '#main/lib/security/deletes/delete-events.ts';
import type { HookFactoryContext } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import {
  createTestPermissions,
  createTestTurn,
} from '#main/lib/permissions/test/test-permissions.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { builtinToolPrefix, safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { ApprovedDeletions } from './approved-deletions.ts';
import { deletesFiles } from '../shell/delete-commands.ts';
import { createHostSafeDeleteHookFactory } from './safe-delete-hook.ts';
import { authorizeBulkDelete, type BulkDeletion } from './authorize-deletion.ts';
import { createSafeDeleteTool } from './safe-delete-tool.ts';
import { createFreedesktopTrash } from './freedesktop-trash.ts';
import { createMacTrash, createRecycleBin } from './trash.ts';

function createDeletion(confirm: (deletion: BulkDeletion) => boolean = () => false) {
  const folder = temporaryDirectory();
  const trash = path.join(folder, 'data/Trash');
  const asked: BulkDeletion[] = [];
  const tool = createSafeDeleteTool({
    moveToTrash: createFreedesktopTrash(path.join(folder, 'data')),
    async authorize(paths, call) {
      const targets = paths.map((file) => ({ path: file, recursive: true }));
      const securityEvent = await createDeleteSecurityEvent(paths, true, 'conversation');
      const answer = await authorizeBulkDelete(
        { call, targets, securityEvent },
        {
          getBulkThreshold: () => 3,
          async confirmBulkDeletion(deletion) {
            asked.push(deletion);
            return confirm(deletion);
          },
        },
      );
      return { isAllowed: answer !== 'declined' };
    },
  });
  const { signal } = new AbortController();
  const remove = async (...paths: string[]) => {
    const result = await callTool(tool, { paths }, { signal } as HostToolCall);
    const [content] = result.content;
    return { isError: result.isError, text: content?.type === 'text' ? content.text : '' };
  };
  const write = (...names: string[]): void => {
    for (const name of names) {
      mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
      writeFileSync(path.join(folder, name), name);
    }
  };
  return { folder, trash, asked, remove, write };
}

test('deleted files move to the trash with their original path recorded', async () => {
  const { folder, trash, remove, write, asked } = createDeletion();
  write('a b.txt', 'kept/inside.txt');
  symlinkSync(path.join(folder, 'kept'), path.join(folder, 'link'));
  const file = path.join(folder, 'a b.txt');
  expect(await remove(file, file, path.join(folder, 'link'))).toEqual({
    isError: false,
    text: `Moved to the trash:\n${file}\n${path.join(folder, 'link')}`,
  });
  expect(readFileSync(path.join(trash, 'info/a b.txt.trashinfo'), 'utf8')).toMatch(
    /^\[Trash Info\]\nPath=\/.*\/a%20b\.txt\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/,
  );
  expect(readdirSync(path.join(folder, 'kept'))).toEqual(['inside.txt']);

  // Another program has moved this one there, without its path.
  writeFileSync(path.join(trash, 'files/a b.txt.2'), 'Older');
  write('a b.txt');
  await remove(file);
  expect(readdirSync(path.join(trash, 'files')).toSorted()).toEqual([
    'a b.txt',
    'a b.txt.2',
    'a b.txt.3',
    'link',
  ]);
  expect(readFileSync(path.join(trash, 'files/a b.txt.2'), 'utf8')).toBe('Older');
  expect(asked).toEqual([]);
});

test('files with the longest names that a file system allows can be deleted', async () => {
  const { folder, trash, remove, write } = createDeletion();
  const names = ['1.txt', '2.txt'].map((end) => '长'.repeat(83) + end);
  write(...names);
  expect(await remove(...names.map((name) => path.join(folder, name)))).toMatchObject({
    isError: false,
  });
  const notes = readdirSync(path.join(trash, 'info')).map((name) =>
    decodeURIComponent(readFileSync(path.join(trash, 'info', name), 'utf8')),
  );
  expect(notes.toSorted()).toEqual(names.map((name) => expect.stringContaining(`/${name}\n`)));
  expect(readdirSync(path.join(trash, 'files'))).toHaveLength(2);
});

test.runIf(process.platform === 'linux')(
  'what was approved is deleted, and nothing where a link in its path leads since',
  async () => {
    const folder = temporaryDirectory();
    const at = (name: string): string => path.join(folder, name);
    for (const name of ['task', 'home']) {
      mkdirSync(at(name));
      writeFileSync(at(`${name}/plan.txt`), name);
    }
    const trash = createFreedesktopTrash(at('data'));
    const tool = createSafeDeleteTool({
      authorize: async () => ({ isAllowed: true }),
      async moveToTrash(...paths) {
        renameSync(at('task'), at('moved'));
        symlinkSync(at('home'), at('task'));
        await trash(...paths);
      },
    });
    const { signal } = new AbortController();
    await callTool(tool, { paths: [at('task/plan.txt')] }, { signal } as HostToolCall);
    expect(readFileSync(at('data/Trash/files/plan.txt'), 'utf8')).toBe('task');
    expect(readdirSync(at('home'))).toEqual(['plan.txt']);
  },
);

test("a bulk deletion needs the user's confirmation", async () => {
  let answer = false;
  const { folder, remove, write, asked } = createDeletion(() => answer);
  write('many/1', 'many/2', 'many/deep/3');
  const many = path.join(folder, 'many');
  expect(await remove(many)).toMatchObject({ isError: true });
  expect(readdirSync(many)).toHaveLength(3);
  expect(asked).toMatchObject([{ paths: [many], count: 5 }]);
  answer = true;
  expect(await remove(path.join(many, '1'), many)).toMatchObject({ isError: false });
  expect(existsSync(many)).toBe(false);
});

test('the approval of a deletion says how many files it takes, and is not asked for again', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { folder, write } = createDeletion();
    write('many/1', 'many/2');
    const { permissions, interactions, answer } = createTestPermissions();
    const approved = new ApprovedDeletions();
    approved.follow(interactions);
    const paths = [path.join(folder, 'many')];
    const decision = permissions.decide({
      turn: createTestTurn(),
      cwd: folder,
      directory: folder,
      toolName: builtinToolPrefix + safeDeleteToolName,
      input: { paths },
      toolUseId: 'call',
      parentToolUseId: null,
      signal: new AbortController().signal,
    });
    const { surfaceDetails } = await answer();
    expect(surfaceDetails?.title).toBe('Move 3 files and folders to the trash');
    expect(await decision).toEqual({ behavior: 'allow', updatedInput: { paths } });
    expect(approved.take('sub-chat', paths)).toBe(true);
    expect(approved.take('sub-chat', paths)).toBe(false);
  }));

test('a sandboxed command may delete its own temporary files, which no tool can reach', async () => {
  const { folder, write } = createDeletion();
  write('results/a');
  const policy = { homeDirectory: '/home', sensitivePaths: [], deniedPaths: [], readonlyPaths: [] };
  const factory = createHostSafeDeleteHookFactory(
    () => true,
    () => ({ ...policy, readwritePaths: [folder, '/tmp/shared'], strictReadControl: false }),
  );
  const context = { cwd: folder, executionEnv: 'vzx', subChatId: 'a' } as HookFactoryContext;
  const [hook] = factory(context).PreToolUse![0]!.hooks;
  const isAllowed = async (command: string): Promise<boolean> => {
    const input = { tool_input: { command } } as unknown as Parameters<HookCallback>[0];
    const answer = await hook!(input, undefined, { signal: new AbortController().signal });
    return !('decision' in answer);
  };
  expect(await isAllowed('rm -r /tmp/scratch')).toBe(process.platform === 'linux');
  for (const file of ['a.txt', '/tmp', '/tmp/shared/a', '/tmp/../etc', '/tmp/a b.txt'])
    expect(await isAllowed(`rm -r ${file}`)).toBe(false);
  // Without that folder, the first of these would delete the user's.
  expect(await isAllowed('cd /tmp/scratch; rm -r results')).toBe(false);
  expect(await isAllowed('cd /tmp/scratch; rm -r other')).toBe(process.platform === 'linux');
  expect(await isAllowed('cd /tmp/scratch && rm -r results')).toBe(process.platform === 'linux');
});

test('one refused target cancels the whole deletion', async () => {
  const replaced = createDeletion(() => {
    replaced.write('many/1/new');
    return true;
  });
  const { folder, remove, write } = replaced;
  write('file', 'many/2', 'many/3', 'many/4');
  const file = path.join(folder, 'file');
  for (const [target, reason] of [
    ['/', 'filesystem root'],
    [homedir(), 'user-profile root'],
    [path.dirname(homedir()), /root/],
    [path.join(folder, 'missing'), 'does not exist'],
    ['relative', 'absolute path'],
    [path.join(folder, 'many'), 'identity changed'],
  ] as const) {
    const result = await remove(file, target);
    expect(result).toEqual({ isError: true, text: expect.stringMatching(reason) });
    expect(existsSync(file)).toBe(true);
  }
});

test('shell commands that delete are recognised, and their look-alikes are not', () => {
  const deleting = [
    'rm a.txt',
    'cd x && /bin/rm -rf y',
    'FOO=1 sudo -n rm x',
    'if true; then rm x; fi',
    'find . -name "*.tmp" -delete',
    'find . -exec rm {} +',
    'ls | xargs -0 -n 1 rm',
    `bash -lc 'echo; rm x'`,
    'echo $(rm x)',
    "cat > a <<'EOF'\nhello\nEOF\nunlink a",
    'timeout 5s shred x',
    'case a in a) rm a;; esac',
    "bash <<'EOF'\nrm -rf Letters\nEOF",
    'echo "rm -rf Letters" | sh',
    'echo "Summary << notes"\nrm -rf Letters',
    'echo $((1<<n))\nrm -rf Letters',
    'bash -c "rm -rf $x"',
    '$SUDO rm a',
    'git -C shop clean -fdx',
    'rsync -a --delete a/ b',
  ];
  const harmless = [
    'echo "rm x"',
    'git rm x',
    'ls # rm x',
    'echo a#b',
    "cat > clean.sh <<'EOF'\nrm -rf build\nEOF",
    'grep -r "; rm" .',
    'rmdir empty',
    'docker run --rm image',
    'cat <<< rm',
    'git clean -n',
    'git commit -m clean',
    'rsync -a a/ b',
    "$EDITOR a; cat > b <<'EOF'\nrm a\nEOF",
  ];
  expect(deleting.filter((command) => !deletesFiles(command))).toEqual([]);
  expect(harmless.filter(deletesFiles)).toEqual([]);
});

test('files move to the macOS Trash and the Windows Recycle Bin', async () => {
  const { folder, write } = createDeletion();
  const trash = path.join(folder, '.Trash');
  for (let count = 0; count < 3; count++) {
    write('a b.txt');
    await createMacTrash(trash)(path.join(folder, 'a b.txt'));
  }
  expect(readdirSync(trash).toSorted()).toEqual(['a b 2.txt', 'a b 3.txt', 'a b.txt']);

  const target = 'C:\\a"; rm b';
  const runs: { args: string[]; env?: NodeJS.ProcessEnv }[] = [];
  const answer = { stdout: '', stderr: '', timedOut: false, truncated: false };
  const recycle = (exitCode: number) =>
    createRecycleBin(async (_file, args, { env } = {}) => {
      runs.push({ args, env });
      return { ...answer, exitCode };
    })(target);
  await recycle(0);
  expect(runs[0]!.env).toMatchObject({ DELETE_TARGET: target });
  const command = Buffer.from(runs[0]!.args.at(-1)!, 'base64').toString('utf16le');
  expect(command).toContain('SendToRecycleBin');
  expect(command).not.toContain('rm b');
  await expect(recycle(1)).rejects.toThrow('Failed to move the item');
  write('kept.txt');
  const pretend = createRecycleBin(async () => ({ ...answer, exitCode: 0 }));
  await expect(pretend(path.join(folder, 'kept.txt'))).rejects.toThrow('Failed to move the item');
});

test.skipIf(process.platform !== 'linux')('files of another drive stay on it', async () => {
  const drive = '/dev/shm';
  const target = mkdtempSync(path.join(drive, 'deleted-'));
  await createMacTrash(path.join(temporaryDirectory(), '.Trash'))(target);
  const trash = path.join(drive, '.Trashes', String(userInfo().uid));
  expect(readdirSync(trash)).toContain(path.basename(target));
  // Another run of the tests may use the same trash.
  rmSync(path.join(trash, path.basename(target)), { recursive: true });
});

test.skipIf(process.platform !== 'linux')(
  'files of a drive that takes no trash go to the one at home',
  async () => {
    const { folder, trash, write } = createDeletion();
    write('no folder');
    const target = mkdtempSync('/dev/shm/deleted-');
    onTestFinished(() => rmSync(target, { recursive: true, force: true }));
    writeFileSync(path.join(target, 'a'), 'text');
    const findRoot = async () => path.join(folder, 'no folder');
    await createFreedesktopTrash(path.join(folder, 'data'), findRoot)(target);
    expect(existsSync(target)).toBe(false);
    const { base } = path.parse(target);
    expect(readFileSync(path.join(trash, 'files', base, 'a'), 'utf8')).toBe('text');
    expect(readFileSync(path.join(trash, 'info', `${base}.trashinfo`), 'utf8')).toContain(target);
  },
);
