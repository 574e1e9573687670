import { constants } from 'node:fs';
import { access, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { getProxyEnvironment } from '#main/lib/network/proxy/proxy-environment.ts';
import { resolveTlsRuntimeEnvironment } from '#main/lib/network/tls-environment.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { type ConnectorProgram, findConnectorProgram } from '#shared/mcp/programs.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { FindUserPath } from '../../servers/program-transport.ts';
import { MarketError } from '../definitions/market-error.ts';

interface Deps {
  findUserPath: FindUserPath;
  /** Where programs are installed. */
  directory: string;
  run?: RunProgram;
}

const installTimeoutMs = 5 * 60_000;

/** The folder of the programs that the application has installed for connectors, below the agent home. */
export const connectorProgramFolder = 'connector-programs';

/** Finds the programs that connectors start with, and installs those that it can. */
export class ConnectorPrograms {
  readonly #deps: Deps;
  readonly #installations = new SingleFlight<string, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the program that this computer lacks, or null if the connector can start. */
  async findMissing({ command }: StoredServerConfig): Promise<ConnectorProgram | null> {
    // A template can leave the command to the user's values.
    if (command === undefined || command.includes('${')) return null;
    const isFound = await findProgram(command, await this.#readSearchPath());
    return isFound ? null : findConnectorProgram(command);
  }

  /** Installs uv, which then runs connectors written in Python. Throws `MCP_PROGRAM_INSTALL_FAILED`. */
  async installUv(): Promise<void> {
    return this.#installations.run('uv', () => this.#installUv());
  }

  async #installUv(): Promise<void> {
    const { directory, run = runProgram } = this.#deps;
    const searchPath = await this.#readSearchPath();
    const python =
      (await findProgram('python3', searchPath)) ?? (await findProgram('python', searchPath));
    if (!python) throw new MarketError('MCP_PROGRAM_INSTALL_FAILED', { message: 'No Python' });
    await mkdir(directory, { recursive: true });
    // Only a wheel is installed without running code of the package.
    const options = ['--only-binary=:all:', '--no-deps', '--no-input', '--upgrade'];
    const { exitCode, stderr } = await run(
      python,
      ['-m', 'pip', 'install', ...options, '--target', directory, 'uv'],
      {
        cwd: directory,
        env: resolveTlsRuntimeEnvironment({
          ...process.env,
          ...getProxyEnvironment(),
          PATH: searchPath,
        }),
        timeout: installTimeoutMs,
      },
    );
    if (exitCode === 0 && (await findProgram('uvx', path.join(directory, 'bin')))) return;
    throw new MarketError('MCP_PROGRAM_INSTALL_FAILED', { message: stderr.slice(-500) });
  }

  async #readSearchPath(): Promise<string> {
    const paths = [process.env.PATH, await this.#deps.findUserPath()];
    return paths.filter(Boolean).join(path.delimiter);
  }
}

async function findProgram(command: string, searchPath: string): Promise<string | undefined> {
  const suffixes =
    process.platform === 'win32' && !path.extname(command) ? ['.exe', '.cmd', '.bat'] : [''];
  const directories = path.isAbsolute(command) ? [''] : searchPath.split(path.delimiter);
  for (const directory of directories) {
    for (const suffix of suffixes) {
      const file = path.join(directory, command + suffix);
      if (path.isAbsolute(file) && (await isProgram(file))) return file;
    }
  }
  return undefined;
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile();
  } catch {
    return false;
  }
}
