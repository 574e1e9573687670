import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import path from 'node:path';
import { buildSandboxPolicy } from '#main/lib/host-tools/sandbox/build-policy.ts';
import type { SandboxBackend } from '#main/lib/host-tools/shell/sandbox-backend.ts';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { isPlainRecord, parseJson } from '#shared/json.ts';
import { AppBuildError } from './errors.ts';

const harmonyProbeTimeoutMs = 5000;
const harmonyProbeAnswer = { protocol: 1, filesystem: 'landlock', network: 'denied' };

/** Returns all variables of a build process. Nothing of the user's own environment is among them. */
export function createAppBuildEnvironment(
  platform: string,
  runtimeExecutable: string,
  privateDirectory: string,
  systemRoot?: string,
): Record<string, string> {
  if (platform !== 'win32') {
    return {
      PATH: [path.posix.dirname(runtimeExecutable), '/usr/bin', '/bin'].join(':'),
      HOME: privateDirectory,
      TMPDIR: privateDirectory,
      LANG: 'en_US.UTF-8',
    };
  }
  if (systemRoot === undefined || !/^[A-Za-z]:[\\/]/.test(systemRoot)) {
    throw new AppBuildError('APP_BUILD_UNAVAILABLE', 'Windows SystemRoot 不可用');
  }
  const directories = [
    path.win32.dirname(runtimeExecutable),
    path.win32.join(systemRoot, 'System32'),
  ];
  const own = ['HOME', 'USERPROFILE', 'TEMP', 'TMP'].map((name) => [name, privateDirectory]);
  return {
    SystemRoot: systemRoot,
    WINDIR: systemRoot,
    PATH: directories.join(';'),
    ...(Object.fromEntries(own) as Record<string, string>),
  };
}

interface ProbeDeps {
  readonly platform: string;
  readonly backend: Pick<
    SandboxBackend,
    'getHostPreparationStatus' | 'isAvailable' | 'getUnavailableReason' | 'prepareHost'
  >;
  readonly run: RunProgram;
  /** The program `app-build-sandbox` of a packaged application on HarmonyOS. */
  readonly harmonyProgram: string;
}

/** Throws unless builds can be confined on this computer. */
export async function probeAppBuildSandbox({
  platform,
  backend,
  run,
  harmonyProgram,
}: ProbeDeps): Promise<void> {
  if (platform === 'linux') await backend.prepareHost();
  if (platform === 'win32') {
    const { ready, reason } = await backend.getHostPreparationStatus();
    if (ready && backend.isAvailable()) return;
    const why = ready ? backend.getUnavailableReason() : (reason ?? backend.getUnavailableReason());
    const message = `Windows 构建沙箱尚未就绪，请在安全中心完成准备：${why}`;
    throw new AppBuildError('APP_BUILD_UNAVAILABLE', message);
  }
  if (platform !== 'openharmony') return;
  try {
    const { exitCode, stdout, stderr } = await run(harmonyProgram, ['--probe'], {
      cwd: path.dirname(harmonyProgram),
      env: {},
      timeout: harmonyProbeTimeoutMs,
    });
    if (exitCode !== 0) throw new Error(stderr.trim() || `exit code ${exitCode}`);
    if (!isProbeAnswer(parseJson(stdout))) throw new Error('沙箱隔离探测不匹配');
  } catch (error) {
    const message = `鸿蒙独立构建沙箱不可用，保持关闭：${errorMessage(error)}`;
    throw new AppBuildError('APP_BUILD_UNAVAILABLE', message, error);
  }
}

function isProbeAnswer(answer: unknown): boolean {
  const expected = Object.entries(harmonyProbeAnswer);
  return (
    isPlainRecord(answer) &&
    Object.keys(answer).length === expected.length &&
    expected.every(([key, value]) => answer[key] === value)
  );
}

/** Nothing listens there, so the sandboxes that share the host's network reach nobody either. */
const closedPort = 9;

interface BuildCommand {
  readonly backend: Pick<SandboxBackend, 'runBash'>;
  readonly platform: NodeJS.Platform;
  /** The program and its arguments. */
  readonly command: readonly string[];
  readonly environment: Readonly<Record<string, string>>;
  /** The only directory that the build can change. */
  readonly directory: string;
  readonly privateDirectory: string;
  /** These stay unchanged, also inside the directory. */
  readonly readablePaths: readonly string[];
  readonly signal: AbortSignal;
  readonly onOutput: (text: string) => void;
}

/** Runs a build without network, and returns its exit code. */
export async function runInBuildSandbox({
  backend,
  platform,
  command,
  environment,
  directory,
  privateDirectory,
  readablePaths,
  signal,
  onOutput,
}: BuildCommand): Promise<number | null> {
  const variables = Object.entries(environment).map(([name, value]) => `${name}=${value}`);
  // The sandbox has variables of its own, which a build must not depend on.
  const line = ['exec', 'env', '-i', ...[...variables, ...command].map(quoteForBash)].join(' ');
  const { exitCode } = await backend.runBash({
    subChatId: 'app-build',
    executionId: randomUUID(),
    environment: 'vzx',
    command: line,
    agentCommand: line,
    cwd: directory,
    workspace: directory,
    stateDirectory: privateDirectory,
    managedNetwork: { port: closedPort },
    policy: buildSandboxPolicy({
      platform,
      homeDirectory: homedir(),
      strictReadControl: true,
      writableRoots: [directory],
      readableRoots: readablePaths,
      applicationData: [],
      grants: [],
    }),
    signal,
    onOutput,
  });
  return exitCode;
}
