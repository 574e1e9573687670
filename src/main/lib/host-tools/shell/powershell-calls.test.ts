import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { definePowerShellAliases, quietPowerShellCalls } from './powershell-calls.ts';

const quiet = '-NoProfile -NonInteractive -OutputFormat Text';

/** Returns the arguments with which bash calls PowerShell. */
function readCalls(command: string): string[][] {
  const folder = temporaryDirectory();
  const log = path.join(folder, 'log');
  const program = `#!/bin/bash\nprintf '%s\\0' "$@" >> ${log}; printf '\\n\\0' >> ${log}\n`;
  writeFileSync(path.join(folder, 'powershell.exe'), program, { mode: 0o755 });
  const env = { PATH: `${folder}:${process.env.PATH}` };
  execFileSync('bash', ['--norc', '-c', command], { env });
  const calls = String(execFileSync('cat', [log]))
    .split('\n\0')
    .slice(0, -1);
  return calls.map((call) => call.split('\0').slice(0, -1));
}

test.each([
  [
    'powershell script.ps1 | pwsh -nop -NonI -o:xml x',
    `powershell ${quiet} script.ps1 | pwsh -nop -NonI -o:xml x`,
  ],
  [
    'cd a && PowerShell.exe -NoP -Of Text -c x',
    'cd a && PowerShell.exe -NonInteractive -NoP -Of Text -c x',
  ],
  ["echo 'a; powershell x'; ls powershell", "echo 'a; powershell x'; ls powershell"],
  ['powershell "', 'powershell "'],
])('%s becomes quiet', (command, expected) => {
  expect(quietPowerShellCalls(command)).toBe(expected);
});

test('an encoded script runs without progress records, also from a variable', () => {
  const command =
    'script=QQA=; powershell.exe -Enc "$script" -x; powershell.exe -EncodedCommand QgA=';
  const decode = (script: string) =>
    "$ProgressPreference = 'SilentlyContinue'; . ([ScriptBlock]::Create([Text.Encoding]::Unicode.GetString(" +
    `[Convert]::FromBase64String('${script}'))))`;
  expect(readCalls(quietPowerShellCalls(command))).toEqual([
    [...quiet.split(' '), '-Command', decode('QQA='), '-x'],
    [...quiet.split(' '), '-Command', decode('QgA=')],
  ]);
});

test('a script finds programs through aliases', () => {
  const aliases = [{ name: 'git', path: String.raw`C:\Ann's\git.exe` }];
  const [call] = readCalls(definePowerShellAliases('powershell.exe -c "git \\"$HOME\\""', aliases));
  expect(call).toEqual([
    '-c',
    "if (-not (Get-Command -Name 'git' -ErrorAction SilentlyContinue)) " +
      String.raw`{ Set-Alias -Scope Local -Name 'git' -Value 'C:\Ann''s\git.exe' }; git ""`,
  ]);
});
