import { win32 } from 'node:path';
import { PRODUCT } from '#shared/profile/product-identity.ts';

type Variables = Readonly<NodeJS.ProcessEnv>;

const coreVariables = {
  posix: ['HOME', 'USER', 'LOGNAME', 'SHELL', 'PATH', 'TMPDIR', 'TZ'],
  windows: [
    'SystemRoot',
    'SystemDrive',
    'WINDIR',
    'ComSpec',
    'PATHEXT',
    'USERNAME',
    'USERPROFILE',
    'APPDATA',
    'LOCALAPPDATA',
    'ProgramData',
    'ALLUSERSPROFILE',
    'ProgramFiles',
    'ProgramFiles(x86)',
    'ProgramW6432',
    'TEMP',
    'TMP',
    'PROCESSOR_ARCHITECTURE',
    'PROCESSOR_ARCHITEW6432',
  ],
};
/** A command must not choose how it is hooked, nor switch delete protection off. */
const hookVariables = ['VZX_HOOK_INJECTION_STRATEGY', 'VZX_FILE_DELETE_PROTECTION'];
const runnerControlVariables = [
  ...hookVariables,
  'VZX_SAFE_DELETE_EXEMPT_PATHS',
  'VZX_LOOPBACK_PORTS',
  'VZX_INITIALIZATION_TRACE_PATH',
];

interface TargetOptions {
  platform: NodeJS.Platform;
  hostEnv?: Variables;
  /** What the command asked for. Earlier commands control it. */
  requestEnv?: Variables;
  trustedEnv?: Variables;
}

/** Returns the variables of a sandboxed command. */
export function buildVzxTargetEnvironment(options: TargetOptions): Record<string, string> {
  const { platform, hostEnv = process.env, requestEnv = {}, trustedEnv } = options;
  const isWindows = platform === 'win32';
  const requested = pick(
    requestEnv,
    (name, value) =>
      /^[^=\0]+$/.test(name) &&
      !value.includes('\0') &&
      !(isWindows && hookVariables.includes(name.toUpperCase())),
  );
  const inherit = (name: string, fallback: string) => ({
    [name]: requested[name] || hostEnv[name] || fallback,
  });
  const locale = isWindows ? 'C.UTF-8' : 'en_US.UTF-8';
  const variables = Object.entries({
    ...getVzxCoreHostEnvironment(platform, hostEnv),
    ...requested,
    ...inherit('LANG', locale),
    ...inherit('LC_ALL', locale),
    ...inherit('TERM', 'xterm-256color'),
    // Nobody could answer a pager or an editor.
    PAGER: 'cat',
    GIT_PAGER: 'cat',
    GIT_EDITOR: 'true',
    ...trustedEnv,
  });
  // Windows ignores the case of names, so a later spelling must replace an earlier one.
  const unique = new Map(
    variables.map((entry) => [isWindows ? entry[0].toUpperCase() : entry[0], entry]),
  );
  return pick(Object.fromEntries(unique.values()));
}

/** Returns the variables of the Windows sandbox's own programs, which run unconfined. */
export function buildVzxWindowsRunnerEnvironment(
  controlEnv: Variables,
  hostEnv: Variables = process.env,
): Record<string, string> {
  const windows = hostEnv.SystemRoot || hostEnv.WINDIR || String.raw`C:\Windows`;
  return {
    ...getVzxCoreHostEnvironment('win32', hostEnv),
    PATH: `${win32.join(windows, 'System32')};${windows}`,
    DEVIZOVEV_VZX_PRODUCT: PRODUCT,
    ...pick(controlEnv, (name) => runnerControlVariables.includes(name)),
  };
}

function getVzxCoreHostEnvironment(
  platform: NodeJS.Platform,
  hostEnv: Variables,
): Record<string, string> {
  const names = platform === 'win32' ? coreVariables.windows : coreVariables.posix;
  return pick(Object.fromEntries(names.map((name) => [name, hostEnv[name]])));
}

function pick(
  variables: Variables,
  isKept = (_name: string, _value: string) => true,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(variables).flatMap(([name, value]) =>
      value !== undefined && isKept(name, value) ? [[name, value]] : [],
    ),
  );
}
