import { existsSync, readdirSync } from 'node:fs';
import { killProcessTree, taskkillArguments } from '#platform/system/process-tree.ts';
import { readProgramOutput } from '../program-output.ts';
import { findWorkspaceGitBashPath } from './git-bash.ts';
import { scanHarmonyHnpBin } from './harmony-packages.ts';
import { type HostSystem, thisHost } from './host-system.ts';
import {
  readDarwinProxySettings,
  readLinuxProxySettings,
  readWindowsProxySettings,
  type SystemProxySettings,
} from './system-proxy-settings.ts';

interface ShellConfig {
  executable: string;
  loginArgs: string[];
  execArgs: (command: string) => string[];
}

const harmonyPackageRoot = '/data/service/hnp';

/** Answers questions about the operating system. The defaults are those of a POSIX system. */
export abstract class PlatformProvider {
  protected readonly host: HostSystem;

  constructor(host = thisHost) {
    this.host = host;
  }

  abstract getSystemProxySettings(): Promise<SystemProxySettings>;

  async getSystemProxyBypass(): Promise<string[]> {
    return (await this.getSystemProxySettings()).bypass;
  }

  /** Returns a new environment for a child process, with at least `HOME`, `USER` and `PATH`. */
  buildEnvironment(): NodeJS.ProcessEnv {
    const { environment, getUser } = this.host;
    return {
      ...environment,
      HOME: environment.HOME || getUser().homedir,
      USER: environment.USER || getUser().username,
      PATH: environment.PATH || this.getDefaultPath(),
    };
  }

  getWorkspaceShellExecutable(): string {
    return '/bin/bash';
  }

  /** Describes the user's own shell. */
  getShellConfig(): ShellConfig {
    return {
      executable: this.host.environment.SHELL || this.getWorkspaceShellExecutable(),
      loginArgs: ['-l'],
      execArgs: (command) => ['-c', command],
    };
  }

  /** Ends a workspace shell and its descendants. Throws if that fails. */
  async terminateWorkspaceShell(pid: number, _timeoutMs: number): Promise<void> {
    killProcessTree(pid);
  }

  protected getDefaultPath(): string {
    return '/usr/local/bin:/usr/bin:/bin';
  }
}

export class LinuxPlatformProvider extends PlatformProvider {
  getSystemProxySettings(): Promise<SystemProxySettings> {
    return readLinuxProxySettings(this.host.runProgram);
  }
}

export class DarwinPlatformProvider extends PlatformProvider {
  getSystemProxySettings(): Promise<SystemProxySettings> {
    return readDarwinProxySettings(this.host.runProgram);
  }
}

export class HarmonyPlatformProvider extends PlatformProvider {
  /** The system tells applications about its proxy only through the environment. */
  async getSystemProxySettings(): Promise<SystemProxySettings> {
    return { bypass: [] };
  }

  override getWorkspaceShellExecutable(): string {
    return scanHarmonyHnpBin({ readdirSync, existsSync }, harmonyPackageRoot, 'bash') ?? '/bin/sh';
  }
}

export class WindowsPlatformProvider extends PlatformProvider {
  getSystemProxySettings(): Promise<SystemProxySettings> {
    return readWindowsProxySettings(this.host.runProgram);
  }

  override buildEnvironment(): NodeJS.ProcessEnv {
    // A copy is case-sensitive, and would otherwise hold both "Path" and "PATH".
    const { Path: path, ...environment } = super.buildEnvironment();
    return { ...environment, PATH: path ?? environment.PATH };
  }

  override getWorkspaceShellExecutable(): string {
    const bash = findWorkspaceGitBashPath(this.host);
    if (!bash) throw new Error('Git Bash is not installed');
    return bash;
  }

  override getShellConfig(): ShellConfig {
    return {
      executable: 'powershell.exe',
      loginArgs: [],
      execArgs: (command) => ['-NoProfile', '-NonInteractive', '-Command', command],
    };
  }

  override async terminateWorkspaceShell(pid: number, timeout: number): Promise<void> {
    await readProgramOutput(this.host.runProgram, 'taskkill', taskkillArguments(pid), { timeout });
  }

  protected override getDefaultPath(): string {
    return String.raw`C:\Windows\System32;C:\Windows`;
  }
}

const providerClasses = new Map<string, new () => PlatformProvider>([
  ['win32', WindowsPlatformProvider],
  ['darwin', DarwinPlatformProvider],
  ['linux', LinuxPlatformProvider],
  ['openharmony', HarmonyPlatformProvider],
]);
const providers = new Map<string, PlatformProvider>();

/** Returns the one provider of a platform, by default of this process's. Throws for an unsupported one. */
export function getPlatformProvider(platform: string = process.platform): PlatformProvider {
  const Provider = providerClasses.get(platform);
  if (!Provider) throw new Error(`Unsupported platform: ${platform}`);
  const provider = providers.get(platform) ?? new Provider();
  providers.set(platform, provider);
  return provider;
}
