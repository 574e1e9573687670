import path from 'node:path';
import { ROZEDEV_SERVER_ENDPOINT_ENV_KEY } from '#main/lib/config/device-environment/model-gateway.ts';
import { stripSensitiveKeys } from '#main/lib/host-tools/shell/shell-environment.ts';
import { resolveTlsRuntimeEnvironment } from '#main/lib/network/tls-environment.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { LoginShell } from './login-shell.ts';
import { definedVariables, type Environment } from './variables.ts';

export interface EnvironmentComposerDeps {
  platform: string;
  shell: Pick<
    LoginShell,
    'getCliShellEnvironmentAsync' | 'buildPlatformEnvironment' | 'defaultShell'
  >;
  /** Returns this process's environment with certificate verification on. */
  getProcessEnvironment: () => NodeJS.ProcessEnv;
  loadDotEnv: () => Readonly<Environment>;
  /** Returns the variables that the sign-in has established for child processes. */
  getPostLoginProcessEnvironment: () => Environment;
  buildDevizOvevIntegrationEnv: (merged: Readonly<Environment>) => Environment;
  /** Returns the product's directory on this device, which holds "bin" and "tmp". */
  getProductDirectory: () => string;
  /** Returns that directory's name in the user's home. */
  getDeviceDirectoryName: () => string;
  log: CategoryLogger;
}

const connectTimeoutKey = 'DOVRI_OPENAPI_CONNECT_TIMEOUT_MS';
const defaultConnectTimeoutMs = '30000';
const harmonyHnpBinDirs = ['/data/app/bin', '/data/service/hnp/bin'];

/** Builds the environments of engines and managed programs. Every result is a new record. */
export class EnvironmentComposer {
  readonly #deps: EnvironmentComposerDeps;

  constructor(deps: EnvironmentComposerDeps) {
    this.#deps = deps;
  }

  /** Returns the login shell's environment under the process's own, but with the shell's `PATH`. */
  async buildSdkBaseEnvAsync(): Promise<Environment> {
    const { shell, getProcessEnvironment, log } = this.#deps;
    const login = await shell.getCliShellEnvironmentAsync().catch((error: unknown): Environment => {
      const details = { error: errorMessage(error) };
      log.warn('Failed to load the shell environment; using the process environment', details);
      return {};
    });
    const own = definedVariables(getProcessEnvironment());
    return { ...this.#defaults(), ...login, ...own, ...(login.PATH && { PATH: login.PATH }) };
  }

  buildSdkBaseEnvFromProcess(): Environment {
    const { shell, getProcessEnvironment } = this.#deps;
    const { PATH = '' } = shell.buildPlatformEnvironment();
    return stripSensitiveKeys({
      ...this.#defaults(),
      PATH,
      ...definedVariables(getProcessEnvironment()),
    });
  }

  /** Lays the sources over each other. `gatewayInputs` says what each source named as the model gateway. */
  composeDovriAgentSdkRuntimeEnv(
    base: Readonly<Environment> = {},
    { additionalEnv = {}, forVm }: { additionalEnv?: Readonly<Environment>; forVm?: boolean } = {},
    overlay: Readonly<Environment> = {},
  ) {
    const deps = this.#deps;
    const userDotEnv = deps.loadDotEnv();
    const postLogin = deps.getPostLoginProcessEnvironment();
    const merged = { ...base, ...userDotEnv, ...overlay, ...additionalEnv, ...postLogin };
    const layered: Environment = {
      ...merged,
      ...deps.buildDevizOvevIntegrationEnv(merged),
      [connectTimeoutKey]: merged[connectTimeoutKey]?.trim() || defaultConnectTimeoutMs,
      DOVRI_SITE: 'cn',
    };
    // No layer may pass on the personal access token or turn certificate checks off.
    const entries = Object.entries(layered).filter(([name]) => name.toUpperCase() !== 'DOVRI_PAT');
    const safe = definedVariables(resolveTlsRuntimeEnvironment(Object.fromEntries(entries)));
    const key = ROZEDEV_SERVER_ENDPOINT_ENV_KEY;
    return {
      env: this.applyDevizOvevPathEnv(safe, { forVm }),
      gatewayInputs: {
        process: deps.getProcessEnvironment()[key],
        base: base[key],
        userDotEnv: userDotEnv[key],
        additional: additionalEnv[key],
        postLogin: postLogin[key],
      },
    };
  }

  /** Puts the product's own programs first on `PATH`. */
  applyDevizOvevPathEnv(
    env: Readonly<Environment>,
    { forVm = false }: { forVm?: boolean },
  ): Environment {
    const { platform, getProductDirectory, getDeviceDirectoryName, getProcessEnvironment } =
      this.#deps;
    const paths = platform === 'win32' ? path.win32 : path.posix;
    const { delimiter } = paths;
    const isHarmony = platform === 'openharmony';
    const own = forVm
      ? path.posix.join('/root', getDeviceDirectoryName(), 'bin', 'linux')
      : paths.join(getProductDirectory(), 'bin');
    // Windows spells the name "Path", and a child process would get only one of the two spellings.
    const { Path, ...others } = env;
    const old = env.PATH ?? Path ?? getProcessEnvironment().PATH ?? '';
    const native = isHarmony
      ? harmonyHnpBinDirs.filter((entry) => !old.split(delimiter).includes(entry))
      : [];
    return {
      ...others,
      PATH: [own, ...native, old].filter(Boolean).join(delimiter),
      ...(isHarmony && !forVm && { TMPDIR: paths.join(getProductDirectory(), 'tmp') }),
    };
  }

  #defaults(): Environment {
    const { shell, platform } = this.#deps;
    const { HOME = '', USER = '' } = shell.buildPlatformEnvironment();
    const windows = platform === 'win32' && { USERPROFILE: HOME };
    return { HOME, USER, TERM: 'xterm-256color', SHELL: shell.defaultShell, ...windows };
  }
}
