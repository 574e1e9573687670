import path from 'node:path';
import {
  getPlatformProvider,
  type PlatformProvider,
} from '#main/lib/system/platform/platform-provider.ts';
import { isExecutable } from '#platform/system/is-executable.ts';

interface HookShell {
  executable: string;
  loginArgs: [];
  execArgs: (command: string) => string[];
}

interface Host {
  platform: string;
  provider: Pick<PlatformProvider, 'getShellConfig' | 'getWorkspaceShellExecutable'>;
}

/** PowerShell would otherwise report every failure as exit code 1, or none at all. */
const exitStatusLines = [
  '$nuvikworkHookSucceeded = $?',
  'if ($null -ne $LASTEXITCODE -and $LASTEXITCODE -ne 0) { exit $LASTEXITCODE }',
  'if (-not $nuvikworkHookSucceeded) { exit 1 }',
];

export function resolveUserHookShell(
  shellKind: string | undefined,
  environment: NodeJS.ProcessEnv,
  { platform, provider }: Host = { platform: process.platform, provider: getPlatformProvider() },
): HookShell {
  if (shellKind === undefined) return { ...provider.getShellConfig(), loginArgs: [] };
  if (shellKind === 'powershell') {
    return {
      executable: platform === 'win32' ? 'powershell.exe' : 'pwsh',
      loginArgs: [],
      execArgs: (command) => [
        '-NoProfile',
        '-NonInteractive',
        '-Command',
        [command, ...exitStatusLines].join('\n'),
      ],
    };
  }
  const hasOwnBash = platform === 'win32' || platform === 'openharmony';
  const executable = hasOwnBash
    ? provider.getWorkspaceShellExecutable()
    : resolvePosixUserHookShell(environment);
  return { executable, loginArgs: [], execArgs: (command) => ['-c', command] };
}

/** Returns the first bash on the PATH or in the root's "bin", or else that directory's sh. */
export function resolvePosixUserHookShell(
  { PATH = '' }: NodeJS.ProcessEnv,
  root = path.parse(process.execPath).root,
): string {
  const bin = path.join(root, 'bin');
  // A relative entry would be resolved in the task's folder, which the agent can write to.
  const directories = [
    ...PATH.split(path.delimiter).filter((entry) => path.isAbsolute(entry)),
    bin,
  ];
  return (
    directories.map((directory) => path.join(directory, 'bash')).find(isExecutable) ??
    path.join(bin, 'sh')
  );
}
