import { beforeAll, expect, it } from 'vitest';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { acceptsDiagnosticArgs, assertKpwReceiptCommandSafe } from './command-guard.ts';
import {
  findForeignSegment,
  parseHostSafeKpwCommandSequence,
  splitShellCommandSegments,
  stripPipeSuffix,
  stripStderrRedirects,
} from './command-sequence.ts';
import { parseKpwLiteralCommand } from './literal-command.ts';

beforeAll(() => {
  const roots = { userData: '/users/ann/data', sdkRoot: '/users/ann/sdk' };
  installIdentityStartupRoots(roots, roots);
});

it.each<[string, string[] | undefined]>([
  ['kpw doc list -f json 2>/dev/null | jq .', ['kpw', 'doc', 'list', '-f', 'json']],
  [`kpw "a b" '$x' "" c\\ d "e\\f" "\\$"`, ['kpw', 'a b', '$x', '', 'c d', 'e\\f', '$']],
  ['kpw a 2>&1', ['kpw', 'a']],
  ['kpw a 2>/dev/null 2>&1', undefined],
  ['kpw a 2>log', undefined],
  ['kpw a 2>/dev/nullx', undefined],
  ['kpw "$x"', undefined],
  ['kpw ~/a', undefined],
  ['kpw *', undefined],
  ['kpw a || b', undefined],
  ['kpw a\nb', undefined],
  ['kpw "a', undefined],
  ['kpw a\\', undefined],
  ['"" a', undefined],
])('reads %j as one command', (text, words) => {
  expect(parseKpwLiteralCommand(text)).toEqual(words);
});

it('reads commands of up to 64 KB', () => {
  const longest = 'a'.repeat(64 * 1024);
  expect(parseKpwLiteralCommand(longest)).toHaveLength(1);
  expect(parseKpwLiteralCommand(`${longest.slice(2)}文`)).toBeUndefined();
});

it.each<[string, string[][] | undefined, string[]?]>([
  [`kpw a "x && y" && kpw b; kpw c`, [['a', 'x && y'], ['b'], ['c']], ['&&', ';']],
  [`bash -c 'kpw a || kpw b' && env KPW.exe c`, [['a'], ['b'], ['c']], ['||', '&&']],
  ['pwsh -NoProfile -Command "kpw a"', [['a']], []],
  ['/root/sdk/../kpw a', undefined],
  ['kpw a && rm b', undefined],
  ['kpw a && env X=1 kpw b', undefined],
  ['kpw a & kpw b', undefined],
  ['kpw a $(id)', undefined],
  ['bash -c "kpw a" b', undefined],
  ['', undefined],
])('accepts of %j only kpw commands', (text, commands, operators) => {
  expect(parseHostSafeKpwCommandSequence(text)).toEqual(commands && { commands, operators });
});

it('recognises the application’s own dispatcher, and an empty input', () => {
  const dispatcher = getDevizovevPath('bin', 'commands', 'kpw');
  expect(parseHostSafeKpwCommandSequence(`${dispatcher} a "b  c" < /dev/null`)).toEqual({
    commands: [['a', 'b  c']],
    operators: [],
    finiteStdin: true,
  });
  expect(parseHostSafeKpwCommandSequence('/tmp/kpw a')).toBeUndefined();
  expect(findForeignSegment('kpw a; cat b | sort')).toBe('cat b');
  expect(findForeignSegment(`kpw a; /bin/bash -x -c 'kpw a && cat b'`)).toBe('cat b');
  expect(findForeignSegment('cmd.exe /d /c kpw a & del b')).toBe('cmd.exe /d /c kpw a');
});

it('separates a command from what only a shell cares about', () => {
  expect(stripStderrRedirects(`a 2> "x y"  b '2>c'&>>d 2>&1`)).toEqual({
    cleaned: `a b '2>c'`,
    stripped: ['2> "x y"', '&>>d', '2>&1'],
  });
  expect(stripPipeSuffix(`a '|' || b  | c | d`)).toEqual({
    cleaned: `a '|' || b`,
    stripped: '| c | d',
  });
  expect(splitShellCommandSegments(`a &> b & c 2>&1 && "d;e" | f;`)).toEqual([
    'a &> b',
    'c 2>&1',
    '"d;e"',
    'f',
  ]);
});

it('guards the application’s own account', () => {
  expect(() => assertKpwReceiptCommandSafe(['--format', 'json', 'doc', 'list'])).not.toThrow();
});

it.each([
  [['--profile', 'x', 'doc'], 'KPW_IDENTITY_COMMAND_UNSUPPORTED'],
  [['-y', 'AUTH', 'status'], 'manages the account'],
  [['doc', 'list', '--profile=x'], 'manages the account'],
  [['-v'], 'manages the account'],
])('guards the application’s own account from %j', (args, message) => {
  expect(() => assertKpwReceiptCommandSafe(args)).toThrow(message);
});

it.each<[string[], string, boolean]>([
  [['auth', 'status', '-f', 'json'], 'auth', true],
  [['-v', 'profile', 'ls', '--format=json'], 'profile', true],
  [['config', 'ls'], 'config', false],
  [['auth', 'status', '--format', 'yaml'], 'auth', false],
  [['auth', 'status', 'x'], 'auth', false],
])('knows whether %j only shows the state of %s', (args, group, isDiagnostic) => {
  expect(acceptsDiagnosticArgs(args, group, true)).toBe(isDiagnostic);
});
