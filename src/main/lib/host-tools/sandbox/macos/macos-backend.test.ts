import { readFileSync, symlinkSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeFiles } from '../test/files.ts';
import { createTestHome } from '../test/sandbox-request.ts';
import { VzxMacosBackend } from './macos-backend.ts';
import { collectProtectedDirectoryAnchors } from './protected-paths.ts';
import { bindVzxSeatbeltWorkspace, normalizeVzxSeatbeltWritableRoot } from './seatbelt-paths.ts';
import { buildVzxSeatbeltProfile } from './seatbelt-profile.ts';

/** Records how it was started, rejects one optional rule like an older macOS, and runs the command. */
const standIn = `#!/bin/bash
case "$2" in *system-fsctl*) echo 'unbound variable' >&2; exit 65 ;; esac
printf '%s\\n' "$@" > "$0.arguments"; env > "$0.environment"
while [ "$1" != -- ]; do shift; done; shift; exec "$@"`;

function setUp(program = standIn) {
  const context = createTestHome('darwin');
  const sandboxProgram = writeFiles(temporaryDirectory(), { sandbox: program })('sandbox');
  const data = context.inHome('.app');
  const backend = new VzxMacosBackend({
    sandboxProgram,
    hostEnv: {},
    getDirectories: () => ({ data, device: data }),
  });
  return {
    ...context,
    backend,
    read: (name: string) => readFileSync(`${sandboxProgram}.${name}`, 'utf8'),
  };
}

test('a command runs under a profile that opens its folder inside the hidden application data', async () => {
  const { backend, createRequest, inHome, workspace, read, readOutput } = setUp();
  const env = { GREETING: 'two\nlines', TMPDIR: inHome('Documents'), PAGER: 'less' };
  const request = createRequest('echo "$GREETING $PAGER $https_proxy"; pwd; exit 3', {
    env,
    managedNetwork: { port: 4000, password: 'pass' },
  });
  request.policy.readwritePaths.push(inHome('.app/bin'));

  expect(await backend.runBash(request)).toEqual({ exitCode: 3 });
  expect(readOutput()).toContain(
    `two\nlines cat http://sandbox:pass@127.0.0.1:4000\n${workspace}\n`,
  );
  const started = read('arguments');
  const root = new RegExp(`-D(VZX_DENIED_ROOT_\\d+)=${inHome('.app')}\n`).exec(started)?.[1];
  expect(started).toContain(
    `(deny file-read* file-test-existence file-write* (require-all (subpath (param "${root}")) (require-not`,
  );
  expect(started).toContain(`-D${root}_EXCEPT_0=${workspace}\n`);
  expect(started).toMatch(new RegExp(`-DVZX_DENIED_ROOT_\\d+=${inHome('.ssh')}\n`));
  expect(started).toContain(`-DVZX_PROTECTED_ANCHOR_0=${workspace}/.git\n`);
  expect(started).toContain('(allow network-outbound (remote ip "localhost:4000"))');
  expect(started).toContain('system-mac-syscall');
  expect(started).toContain(
    '/shell-state-") (require-not (subpath (param "VZX_STATE_DIRECTORY")))',
  );
  for (const absent of ['"*:*"', inHome('Documents'), `=${inHome('.app/bin')}\n`]) {
    expect(started.replaceAll(/^-DVZX_(?:\w+_)?ANCESTOR.*$/gm, '')).not.toContain(absent);
  }
  expect(started + read('environment')).not.toContain('two\nlines');
});

test.each([
  ['#!/bin/sh\necho broken >&2; exit 65', 'macOS rejects the sandbox profile: broken'],
  ['#!/bin/sh\nkill -9 $$', 'The test of the sandbox could not run'],
])('nothing runs after a failed probe', async (program, reason) => {
  const { backend, createRequest } = setUp(program);
  expect(await backend.getHostPreparationStatus()).toMatchObject({
    ready: false,
    reason: expect.stringContaining(reason),
  });
  await expect(backend.runBash(createRequest('true'))).rejects.toThrow(reason);
});

test("a folder's name cannot add rules, and a file may be written but not removed", () => {
  const { source, parameters } = buildVzxSeatbeltProfile({
    strictReadControl: false,
    readRoots: ['/unused'],
    writeRoots: [
      { path: '/a")) (allow default', match: 'subpath', protectedMetadataNames: ['.git'] },
      { path: '/b.txt', match: 'literal', protectedMetadataNames: [] },
    ],
    protectedDirectoryAnchors: [],
    deniedRoots: [],
    allowOutboundNetwork: true,
  });
  expect(source).toContain(
    String.raw`(regex #"^/a.\)\) \(allow default/(.*/)?\.[Gg][Ii][Tt](/.*)?$")`,
  );
  expect(source).toContain('(deny file-write-unlink (literal (param "VZX_WRITE_ROOT_1")))');
  expect(source).toContain('(deny network-outbound (remote ip "localhost:*"))');
  expect(parameters).toEqual([
    '-DVZX_WRITE_ROOT_0=/a")) (allow default',
    '-DVZX_WRITE_ROOT_1=/b.txt',
  ]);
});

test('writable roots refuse links and the home directory, and a linked workspace is bound to its target', () => {
  const { home, inHome, workspace } = createTestHome('darwin');
  symlinkSync(inHome('.app'), inHome('link'));
  const normalize = (root: string) => () => normalizeVzxSeatbeltWritableRoot(root, home);
  expect(normalize('/')).toThrow('cannot be a filesystem root');
  expect(normalize(inHome('..'))).toThrow('cannot contain the user home directory');
  expect(normalize(inHome('link/task'))).toThrow(`symbolic link component: ${inHome('link')}`);
  expect(normalize(inHome('Documents/report.txt'))().match).toBe('literal');
  expect(normalize(inHome('Documents/new'))().match).toBe('subpath');
  expect(bindVzxSeatbeltWorkspace(inHome('link/task'), home).alias).toEqual({
    path: inHome('link/task'),
    target: workspace,
  });
  expect(() => bindVzxSeatbeltWorkspace(inHome('link'), home)).toThrow('symbolic link component');
});

test('the way to a git directory that a pointer file names is anchored, unless it is granted', () => {
  const root = temporaryDirectory();
  const at = writeFiles(root, { '.git': 'gitdir: store/main\n', 'store/main/HEAD': '' });
  const roots = [{ path: root, match: 'subpath' as const, protectedMetadataNames: ['.git'] }];
  expect(collectProtectedDirectoryAnchors(roots, [])).toEqual([
    root,
    at('store/main'),
    at('store'),
  ]);
  expect(collectProtectedDirectoryAnchors(roots, [at('.git')])).toEqual([]);
});
