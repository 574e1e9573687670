import { randomUUID } from 'node:crypto';
import { homedir, userInfo } from 'node:os';
import { stripSensitiveKeys } from '#main/lib/host-tools/shell/shell-environment.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { definedVariables, type Environment } from './variables.ts';

interface Deps {
  platform: string;
  getProcessEnvironment: () => NodeJS.ProcessEnv;
  runProgram: RunProgram;
  log: CategoryLogger;
}

const shellTimeoutMs = 10_000;
const maxRetries = 3;
/** These describe the probing shell itself. */
const shellOwnVariables = ['_', 'PWD', 'OLDPWD', 'SHLVL'];

/** Reads the environment of the user's login shell once. A desktop launcher passes on much less of it. */
export class LoginShell {
  readonly #deps: Deps;
  #cached: Environment | undefined;
  #loading: Promise<Environment> | undefined;
  #retrying: Promise<void> | undefined;
  #retries = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get defaultShell(): string {
    const { platform, getProcessEnvironment } = this.#deps;
    if (platform === 'win32') return getProcessEnvironment().ComSpec ?? 'cmd.exe';
    return platform === 'darwin' ? '/bin/zsh' : '/bin/sh';
  }

  /** Returns the process's environment, with at least `HOME`, `USER` and `PATH`. */
  buildPlatformEnvironment(): Environment {
    const own = definedVariables(this.#deps.getProcessEnvironment());
    return {
      ...own,
      HOME: own.HOME ?? homedir(),
      USER: own.USER ?? own.USERNAME ?? readUserName(),
      PATH: own.PATH ?? own.Path ?? '/usr/local/bin:/usr/bin:/bin',
    };
  }

  /** Returns the shell's environment if it has been loaded, and never starts a shell. */
  peek(): Environment | undefined {
    return this.#cached && { ...this.#cached };
  }

  /** Returns at once. Until the shell has answered, the result is the process's own environment. */
  getCliShellEnvironment(): Environment {
    const { platform, log } = this.#deps;
    if (this.#cached) return { ...this.#cached };
    const fallback = stripSensitiveKeys(this.buildPlatformEnvironment());
    if (platform === 'win32') {
      log.info('Windows detected, deriving PATH without shell invocation');
      this.#cached = { ...fallback };
      return fallback;
    }
    log.info('Returning platform fallback, loading shell env in background');
    this.getCliShellEnvironmentAsync().catch((error: unknown) => {
      log.warn('Background shell env load failed', { error: errorMessage(error) });
    });
    return fallback;
  }

  /**
   * Rejects if the shell cannot be read. The failure is kept, so that a hanging shell delays only one turn, until an
   * attempt in the background succeeds.
   */
  async getCliShellEnvironmentAsync(): Promise<Environment> {
    if (this.#deps.platform === 'win32') return this.getCliShellEnvironment();
    this.#loading ??= this.#load();
    try {
      this.#cached = await this.#loading;
    } catch (error) {
      this.#retryInBackground();
      throw error;
    }
    return { ...this.#cached };
  }

  preWarmDovriAgentSdkShellEnvironment(reason = 'manual'): void {
    const { log } = this.#deps;
    const startedAt = Date.now();
    const facts = () => ({ reason, durationMs: Date.now() - startedAt });
    this.getCliShellEnvironmentAsync().then(
      (env) => {
        const found = { variableCount: Object.keys(env).length, hasPath: Boolean(env.PATH) };
        log.info('Dovri Agent SDK shell environment pre-warmed', { ...facts(), ...found });
      },
      (error: unknown) => {
        const failure = { ...facts(), error: errorMessage(error) };
        log.warn('Dovri Agent SDK shell environment pre-warm failed', failure);
      },
    );
  }

  /** Just after the computer has started, a shell can take longer than it may. */
  #retryInBackground(): void {
    if (this.#retrying || this.#retries === maxRetries) return;
    this.#retries += 1;
    const loading = this.#load();
    this.#retrying = loading
      .then(
        (environment) => {
          this.#loading = loading;
          this.#cached = environment;
        },
        () => {},
      )
      .finally(() => (this.#retrying = undefined));
  }

  async #load(): Promise<Environment> {
    const env = this.buildPlatformEnvironment();
    // Start-up files may print anything, so markers frame the variables.
    const marker = randomUUID();
    const command = `printf ${marker}; /usr/bin/env -0; printf ${marker}`;
    const shell = env.SHELL ?? this.defaultShell;
    const options = { env, timeout: shellTimeoutMs };
    const { stdout } = await this.#deps.runProgram(shell, ['-i', '-l', '-c', command], options);
    const [, listing = '', rest] = stdout.split(marker);
    const variables: Environment = {};
    for (const entry of listing.split('\0')) {
      const [, name, value = ''] = /^([^=]+)=(.*)$/s.exec(entry) ?? [];
      if (name && !shellOwnVariables.includes(name)) variables[name] = value;
    }
    if (rest === undefined || !variables.PATH) throw new Error(`${shell} gave no environment`);
    return variables;
  }
}

function readUserName(): string {
  try {
    return userInfo().username;
  } catch {
    // A container may run under an id that has no account.
    return 'user';
  }
}

let loginShell: LoginShell | undefined;

export function getLoginShell(): LoginShell {
  loginShell ??= new LoginShell({
    platform: process.platform,
    getProcessEnvironment: () => process.env,
    runProgram,
    log: createCategoryLogger('AgentEnvironment'),
  });
  return loginShell;
}
