import { access, constants, stat } from 'node:fs/promises';
import path from 'node:path';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { ENTERPRISE_CLI_EVENTS } from '#shared/tracking-events/enterprise-delivery.ts';
import type { CliPlatformConfig } from '../../organization/marketplace-settings.ts';
import {
  createExecError,
  extractExecError,
  SKILL_INSTALL_FAILED,
  SKILL_UNINSTALL_FAILED,
  XepoCliError,
} from './cli-errors.ts';
import { checkCliVersion } from './cli-version.ts';

export interface CliOutput {
  stdout: string;
  stderr: string;
}

interface Deps {
  /** Returns the directory in which the application installs the tool. */
  installDirectory: () => string;
  /** Returns the directory in which the user's skills are installed. */
  skillsLocation: () => string;
  /** Returns the tool's last known configuration for this platform. */
  platformConfig: () => CliPlatformConfig | undefined;
  run: RunProgram;
  tracking: Pick<TrackingService, 'trackImmediate'>;
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  log: CategoryLogger;
}

interface SkillCommand {
  operation: 'install' | 'uninstall';
  name: string;
  version?: string;
}

const commandTimeoutMs = 120_000;
const maxLoggedOutput = 2000;

/** Installs and removes skills with the development platform's command-line tool. */
export class XepoCli {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get binary(): string {
    const { installDirectory, platform } = this.#deps;
    return path.join(installDirectory(), platform === 'win32' ? 'xepo.exe' : 'xepo');
  }

  /** Returns whether the installed tool is there and recent enough. */
  async isXepoInstalled(): Promise<boolean> {
    const { platformConfig, platform, run, log } = this.#deps;
    const { binary } = this;
    const exists =
      platform === 'win32' ? stat(binary) : access(binary, constants.X_OK).then(() => true);
    if (!(await exists.catch(() => false))) {
      log.info(`Xepo CLI not ready (binary not found at ${binary})`);
      return false;
    }
    const { readyCheck, minVersion } = platformConfig() ?? {};
    const env = this.#extendedEnvironment();
    const check = { binary, readyCheck, minVersion, run, env };
    return (await checkCliVersion(check)).satisfied;
  }

  xepoSkillInstall(name: string, version?: string): Promise<CliOutput> {
    return this.#runSkillCommand({ operation: 'install', name, version });
  }

  xepoSkillUninstall(name: string): Promise<CliOutput> {
    return this.#runSkillCommand({ operation: 'uninstall', name });
  }

  /** Runs the tool that the application has installed, or else the one on the PATH. */
  async executeWithFallback(args: string[], label: string): Promise<CliOutput> {
    const { log } = this.#deps;
    let binary: string | undefined;
    try {
      binary = this.binary;
    } catch {
      log.warn(`${label}: fixed path not available, will use PATH fallback`);
    }
    if (binary) {
      try {
        return await this.#execute(binary, args);
      } catch (error) {
        const message = errorMessage(error);
        log.warn(`${label} failed with fixed path, trying PATH fallback: ${message}`);
      }
    }
    return this.#execute('xepo', args);
  }

  async #runSkillCommand(command: SkillCommand): Promise<CliOutput> {
    const { skillsLocation, log } = this.#deps;
    const { operation, name, version } = command;
    assertSkillName(name, version);
    const location = skillsLocation();
    const label = `xepo skill ${operation}`;
    const isInstall = operation === 'install';
    const [verb, preposition] = isInstall ? ['Installing', '->'] : ['Uninstalling', 'from'];
    log.info(`${verb} skill via xepo: ${name} ${preposition} ${location}`);
    const skill = version ? `${name}@${version}` : name;
    const args = ['skill', operation, skill, '--location', location];
    try {
      const output = await this.executeWithFallback(args, label);
      const stdout = output.stdout.trim().slice(0, maxLoggedOutput);
      const stderr = output.stderr.trim().slice(0, maxLoggedOutput);
      if (stdout) log.info(`${label} stdout: ${stdout}`);
      if (stderr) log.warn(`${label} stderr: ${stderr}`);
      return output;
    } catch (error) {
      const info = extractExecError(error);
      const [firstLine = ''] = info.stderr.trim().split('\n');
      const line = firstLine.trim() || `${label} failed`;
      const code = isInstall ? SKILL_INSTALL_FAILED : SKILL_UNINSTALL_FAILED;
      const { SKILL_INSTALL_ERROR, SKILL_UNINSTALL_ERROR } = ENTERPRISE_CLI_EVENTS;
      await this.#deps.tracking
        .trackImmediate({
          event_type: isInstall ? SKILL_INSTALL_ERROR : SKILL_UNINSTALL_ERROR,
          skill_name: name,
          kind: info.kind,
          exit_code: info.exitCode,
          stderr: info.stderr.slice(0, maxLoggedOutput),
          ...(isInstall && { version: version ?? '' }),
        })
        .catch(() => {});
      log.error(`${label} failed [${code}]: ${line}`);
      throw new XepoCliError(code, line, info);
    }
  }

  async #execute(binary: string, args: string[]): Promise<CliOutput> {
    const options = { timeout: commandTimeoutMs, env: this.#extendedEnvironment() };
    const result = await this.#deps.run(binary, args, options);
    if (result.exitCode !== 0) throw createExecError(path.basename(binary), result);
    const { stdout, stderr } = result;
    return { stdout, stderr };
  }

  /** The tool may call others that are installed beside it. */
  #extendedEnvironment(): NodeJS.ProcessEnv {
    const { installDirectory, environment, platform } = this.#deps;
    const name = Object.keys(environment).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH';
    const separator = platform === 'win32' ? ';' : ':';
    const paths = [installDirectory(), environment[name]].filter(Boolean);
    return { ...environment, [name]: paths.join(separator) };
  }
}

/** The name and version become arguments, so neither may look like an option or a path. */
function assertSkillName(name: string, version: string | undefined): void {
  const isValid = validateFolderName(name) && /^[\p{L}\p{Nd}_][\p{L}\p{Nd}._-]*$/u.test(name);
  if (!isValid) throw new Error('Invalid skill name');
  if (version !== undefined && !/^[\w][\w.+-]*$/.test(version)) {
    throw new Error('Invalid skill version');
  }
}
