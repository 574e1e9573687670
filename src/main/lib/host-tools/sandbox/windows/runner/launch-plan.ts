import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { buildVzxBashPathPolicy } from '../../cli-relay/command-path.ts';
import {
  buildVzxTargetEnvironment,
  buildVzxWindowsRunnerEnvironment,
} from '../../environment/target-environment.ts';
import { withManagedProxyEnvironment } from '#platform/sandbox-network/proxy-environment.ts';
import { definePowerShellAliases } from '../../../shell/powershell-calls.ts';
import type { SandboxRequest } from '../../../shell/sandbox-backend.ts';
import { getPathAccess } from '../../../shell/sandbox-policy.ts';
import { getVzxWindowsDataRoots } from '../data-roots.ts';
import { toExecutionPolicy } from '../execution-policy.ts';
import { isWithin } from '../files.ts';
import { resolveVzxPowerShellNativeCommandAliases } from '../images/native-commands.ts';
import type { ImageContext } from '../images/process-images.ts';
import {
  createVzxWindowsExecutionPathFilter,
  filterVzxBashPathEntries,
  getDefaultVzxDeniedPaths,
  getVzxSafeDeleteExemptPaths,
  listGitProgramDirectories,
  type PathCapability,
} from '../path-rules.ts';

/** Holds the facts about this computer that one attempt needs. */
export interface WindowsHost {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  bash: string;
  /** The agent's `bin` directory. */
  binRoot: string;
  runtimePaths: string[];
  usesNewHook: boolean;
  protectsDeletion: boolean;
}

/** Works out the policy, the variables and the files of one attempt, and creates its temporary directory. */
export function planLaunch(
  request: SandboxRequest,
  host: WindowsHost,
  capabilities: readonly PathCapability[],
) {
  const {
    stateDirectory,
    managedNetwork,
    policy: { homeDirectory: home },
  } = request;
  const gitRoot = path.dirname(host.bash).replace(/(?:[\\/]usr)?[\\/]bin$/i, '');
  const temporary = path.join(stateDirectory, 'tmp');
  mkdirSync(temporary, { recursive: true });
  const readable = [gitRoot, host.env.SystemRoot ?? '', ...host.runtimePaths];
  const credentialPaths = getDefaultVzxDeniedPaths(home, host.env);
  const dataRoots = getVzxWindowsDataRoots(buildVzxWindowsRunnerEnvironment({}, host.env));
  const policy = toExecutionPolicy(request.policy, {
    capabilities: [
      { path: stateDirectory, access: 'readwrite', source: 'shell-state' },
      ...readable.map((root) => ({ path: root, access: 'readonly' as const, source: 'runtime' })),
      ...capabilities,
    ],
    credentialPaths: [...credentialPaths, ...(dataRoots?.protectedPaths ?? [])],
    isNetworkManaged: managedNetwork !== undefined,
  });
  const searchPath = buildVzxBashPathPolicy({
    platform: process.platform,
    preferredPaths: listGitProgramDirectories(gitRoot),
    configEnv: host.env,
    requestPath: request.env?.PATH,
    runtimePaths: host.runtimePaths,
    basePath: host.env.PATH,
    executionPathFilter: createVzxWindowsExecutionPathFilter(
      host.binRoot,
      gitRoot,
      host.runtimePaths,
      home,
    ),
  });
  const env = buildCommandEnvironment(request, host, temporary, searchPath.nativePathEntries);
  const tracePath = path.join(stateDirectory, 'initialization.jsonl');
  const runnerEnv = buildVzxWindowsRunnerEnvironment(
    {
      VZX_HOOK_INJECTION_STRATEGY: host.usesNewHook ? 'new' : 'classic',
      VZX_FILE_DELETE_PROTECTION: host.protectsDeletion ? '1' : '0',
      VZX_SAFE_DELETE_EXEMPT_PATHS: JSON.stringify(
        getVzxSafeDeleteExemptPaths({ shellTempRoot: stateDirectory, env }, home),
      ),
      VZX_LOOPBACK_PORTS: [managedNetwork?.port, request.hostProgramRelayPort]
        .filter(Boolean)
        .join(','),
      VZX_INITIALIZATION_TRACE_PATH: tracePath,
    },
    host.env,
  );
  const startsInView = isWithin([...policy.readwritePaths, ...policy.readonlyPaths], request.cwd);
  return {
    policy,
    env,
    runnerEnv,
    tracePath,
    cwd: startsInView || !policy.strictReadControl ? request.cwd : request.workspace,
    script: `${searchPath.exportCommand ?? ''}\n${withPowerShellAliases(request, searchPath.nativePathEntries, host)}\n`,
    context: buildImageContext(request, host, credentialPaths),
  };
}

function buildCommandEnvironment(
  request: SandboxRequest,
  host: WindowsHost,
  temporary: string,
  pathEntries: string[],
) {
  const { managedNetwork } = request;
  const env = buildVzxTargetEnvironment({
    platform: 'win32',
    hostEnv: host.env,
    requestEnv: request.env,
    trustedEnv: {
      PATH: pathEntries.join(path.delimiter),
      TEMP: temporary,
      TMP: temporary,
      TMPDIR: temporary,
    },
  });
  const { port, password } = managedNetwork ?? {};
  return port === undefined ? env : withManagedProxyEnvironment(env, { port, password });
}

function withPowerShellAliases(
  { command, agentCommand }: SandboxRequest,
  pathEntries: readonly string[],
  { env }: WindowsHost,
): string {
  if (!/\b(?:pwsh|powershell)\b/i.test(agentCommand)) return command;
  return definePowerShellAliases(
    command,
    resolveVzxPowerShellNativeCommandAliases(agentCommand, pathEntries, env.PATHEXT),
  );
}

/** Only the host's own `PATH` opens programs, because a command can export any other. */
function buildImageContext(
  { policy }: SandboxRequest,
  { platform, env }: WindowsHost,
  credentialPaths: string[],
): ImageContext {
  return {
    platform,
    deniedPaths: [...policy.deniedPaths, ...credentialPaths],
    hostPathEntries: filterVzxBashPathEntries(
      env.PATH?.split(path.delimiter) ?? [],
      policy.homeDirectory,
    ),
    isPolicyReadable: (file) => ['readonly', 'readwrite'].includes(getPathAccess(policy, file)),
    userProfile: env.USERPROFILE,
    programFiles: env.ProgramFiles,
    localAppData: env.LOCALAPPDATA,
    windowsAppsRoot: env.ProgramFiles && path.join(env.ProgramFiles, 'WindowsApps'),
  };
}
