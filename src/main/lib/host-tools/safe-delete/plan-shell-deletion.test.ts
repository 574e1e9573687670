import { expect, test } from 'vitest';
import { classifyManagedCliCommands } from '#main/lib/security/deletes/managed-cli.ts';
import { createSecurityEvent } from '#main/lib/security/records/security-events.ts';
import { authorizeVzxSafeDelete, type Deletion } from './authorize-deletion.ts';
import { planShellDeletion } from './plan-shell-deletion.ts';

const encoded = Buffer.from('Remove-Item -Recurse a', 'utf16le').toString('base64');

test.for([
  ['rm -- -x - ', '/work/-x /work/-'],
  ['rm a >log b', '/work/a /work/b'],
  ["bash <<'EOF'\nrm a\nEOF", '/work/a'],
  ['echo "Summary << notes"\nrm a', '/work/a'],
  ['(cd sub && rm a); rm b', '/work/sub/a /work/b'],
  // The "cd" may fail.
  ['(cd sub; rm a); rm b', '/work/sub/a /work/a? /work/b'],
  ['cd /tmp/x\nmake\nbash -c "rm -r a"', '/tmp/x/a** /work/a**?'],
  ['cd sub || rm a', '/work/sub/a /work/a?'],
  [`A=1 sudo -u me rm -Rf 'a;b' ~/c`, '/work/a;b** /home/me/c**'],
  ['cd sub && shred -n 3 a', '/work/sub/a'],
  [`bash -lc 'echo; rm a'`, '/work/a'],
  ['cmd /c rd /s /q dir', '/work/dir**'],
  [`pwsh -enc ${encoded}`, '/work/a**'],
  ['(rm -r old) 2>log', '/work/old**'],
  ['pwsh -c Remove-Item -Force -Path a', '/work/a'],
  ['pwsh -c ri a -Include b', '删除目标不明确：ri 命令没有提供具体删除路径。'],
  ['echo rm a; git rm b', ''],
  ['cmd /c del /S a', '删除目标不明确：del /S 会按文件名递归筛选目标，请先列出具体路径后重试。'],
  ['rm "$x"', '删除目标不明确：路径“"$x"”包含变量或命令替换，请先列出具体路径后重试。'],
  [`rm ''`, '删除目标不明确：删除路径不能为空。'],
  ['cd $x; rm a', '删除目标不明确：无法基于当前工作目录解析路径“a”。'],
  ['ls | xargs rm', '删除目标不明确：xargs 命令没有提供具体删除路径。'],
] as const)('the targets of %s', ([command, expected]) => {
  const plan = planShellDeletion(command, '/work', {
    homeDirectory: '/home/me',
    platform: 'linux',
  });
  const found =
    plan.kind === 'unresolved'
      ? plan.reason
      : plan.targets
          .map(
            ({ path, recursive, isUnexpected }) =>
              path + (recursive ? '**' : '') + (isUnexpected ? '?' : ''),
          )
          .join(' ');
  expect(found).toBe(expected);
});

test.for([
  ['FOO=1 sudo -E kpw login', ['kpw']],
  [`bash -lc 'lark-cli a && KPW.EXE b'`, ['lark', 'kpw']],
  ['env -i PATH=/x wecom-cli', ['wecom']],
  [String.raw`pwsh -Command "C:\bin\zrv.cmd a"`, ['zrv']],
  ['echo kpw', []],
] as const)('the managed tools in %s', ([command, kinds]) => {
  expect(classifyManagedCliCommands(command)).toEqual(kinds);
});

test.for([[[]], [['/b']]])('the sandbox asks about the protected targets %j', async ([exact]) => {
  const asked: string[][] = [];
  const deletion = {
    call: { subChatId: 'chat', signal: new AbortController().signal } as Deletion['call'],
    targets: ['/a', '/b'].map((path) => ({ path, recursive: true })),
    securityEvent: createSecurityEvent(
      { operation: 'delete', targets: [], scopeKnown: true },
      { subChatId: 'chat' },
    ),
  };
  const isAllowed = await authorizeVzxSafeDelete(deletion, exact!, {
    getBulkThreshold: () => undefined,
    confirmBulkDeletion: async () => true,
    authorizeExactTargets: async (paths) => asked.push(paths) < 0,
  });
  const isAsked = exact!.length > 0;
  expect({ isAllowed, asked }).toEqual({ isAllowed: !isAsked, asked: isAsked ? [exact] : [] });
});
