import { expect, test } from 'vitest';
import {
  extractDeniedPath,
  inferCopyOperation,
  inferOperation,
  inferPythonOperation,
} from './denied-access.ts';
import { explainDenials } from './explain-denials.ts';

test.each([
  ['rm: /Users/u/x: Operation not permitted', 'delete', '/Users/u/x'],
  ['/bin/rm: /Users/u/../x: Operation not permitted', 'process', '/Users/x'],
  ['bash: line 3: /etc/x: Permission denied', 'write', '/etc/x'],
  ['bash: line 3: /etc/x: No such file or directory', 'process', undefined],
  ["  cat: 'x': Permission denied", 'read', undefined],
  ["PermissionError: [Errno 13] Permission denied: '/a/b'", 'process', '/a/b'],
  ["PermissionError: [Errno 2] Permission denied: '/a/b'", 'process', undefined],
])('%j reports %s of %s', (line, operation, file) => {
  expect([inferOperation(line), extractDeniedPath(line)]).toEqual([operation, file]);
});

test.each([
  ['cp -- a /usr', '/usr/a', 'write'],
  [String.raw`/bin/cp a 'my $'\ file`, '/work/my $ file', 'write'],
  ['cp /secret b', '/secret', 'read'],
  ['cp -r a b', '/work/b', 'process'],
  ['cp a $HOME/x', '/home/x', undefined],
  ['cp a "b', '/work/b', undefined],
])('%j that is refused %s attempted: %s', (command, deniedPath, expected) => {
  expect(inferCopyOperation({ command, cwd: '/work', deniedPath })).toBe(expected);
});

test.each([
  ['/lib/pathlib/_local.py', 'write'],
  ['/work/main.py', 'process'],
])('a traceback that ends in mkdir of %s means %s', (file, expected) => {
  const lines = [
    'Traceback (most recent call last):',
    `  File "${file}", line 7, in mkdir`,
    '    os.mkdir(self, mode)',
  ];
  expect(inferPythonOperation(lines, lines.length)).toBe(expected);
});

test.each(["touch: cannot touch '/home/ann/x'", 'touch: cannot touch "/home/o\'brien/x"'])(
  'explains %s',
  (refusal) => {
    const policy = {
      homeDirectory: '/home',
      sensitivePaths: [],
      deniedPaths: [],
      readonlyPaths: ['/home'],
      readwritePaths: [],
      strictReadControl: false,
    };
    const output = `${refusal}: Read-only file system`;
    const [explanation] = explainDenials({ command: 'touch x', cwd: '/work', output, policy });
    expect(explanation).toMatch(/^\[Sandbox\] \/home\/\S+\/x is read-only/);
  },
);
