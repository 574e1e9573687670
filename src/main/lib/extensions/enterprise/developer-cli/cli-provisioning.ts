import { access, chmod, mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackTar, unpackZip } from '#main/lib/system/unpack.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { installDirectory } from '../../skills/skill-directories.ts';
import type { CliPlatformConfig, CliToolMap } from '../../organization/marketplace-settings.ts';
import {
  downloadPackageZip,
  type DownloadedPackage,
  type PackageRequest,
} from '../install/package-download.ts';
import { normalizePackageHash } from '../../skill-market/install/download.ts';
import { readText } from '../market/records.ts';
import { selectPackageUrl } from './package-url.ts';

export type ManagedTool = 'xepo' | 'zrv';

interface Deps {
  /** Returns the directory of one tool. It holds nothing else. */
  installDirectory: (tool: ManagedTool) => string;
  fetch: typeof globalThis.fetch;
  /** Called after a tool was installed, for example to put it on the PATH. */
  onInstalled: (tool: ManagedTool, config: CliPlatformConfig) => Promise<void>;
  platform: NodeJS.Platform;
  arch: string;
  log: CategoryLogger;
}

const maxPackageBytes = 256 * 1024 * 1024;
const unpackLimits = { maxEntries: 20_000, maxBytes: 1024 ** 3 };

/** Installs the command-line tools that an organisation configures. */
export class CliProvisioning {
  readonly #deps: Deps;
  readonly #installs = new SingleFlight<ManagedTool, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isInstalling(tool: ManagedTool): boolean {
    return this.#installs.isRunning(tool);
  }

  async isInstalled(tool: ManagedTool): Promise<boolean> {
    const binary = path.join(this.#deps.installDirectory(tool), this.#binaryOf(tool));
    return access(binary).then(
      () => true,
      () => false,
    );
  }

  /** Returns the tool's configuration for this platform, if it names a package and its digest. */
  findPlatformConfig(tools: CliToolMap, tool: ManagedTool): CliPlatformConfig | undefined {
    const { platform, arch } = this.#deps;
    return tools[tool]?.[`${platform}-${arch}`];
  }

  canInstall(tools: CliToolMap, tool: ManagedTool): boolean {
    const config = this.findPlatformConfig(tools, tool);
    return config !== undefined && readPackage(config) !== undefined;
  }

  /** Downloads and installs a tool. A failure leaves the old version, or none. */
  install(tools: CliToolMap, tool: ManagedTool): Promise<void> {
    const config = this.findPlatformConfig(tools, tool);
    const source = config && readPackage(config);
    if (!source) throw new CodedError('ENTERPRISE_CLI_PACKAGE_INVALID');
    return this.#installs.run(tool, () => this.#install(tool, config, source));
  }

  async #install(
    tool: ManagedTool,
    config: CliPlatformConfig,
    { spec, sha256 }: { spec: string; sha256: string },
  ): Promise<void> {
    const { fetch, arch, log, onInstalled } = this.#deps;
    const downloadUrl = selectPackageUrl(spec, { arch, log });
    if (!downloadUrl) throw new CodedError('ENTERPRISE_CLI_PACKAGE_INVALID');
    await withTemporaryDirectory('cli-package-', async (tempDir) => {
      const request: PackageRequest = {
        downloadUrl,
        expectedFileSize: null,
        expectedFileHash: sha256,
        maxFileSize: maxPackageBytes,
        tempDir,
        fileName: path.posix.basename(new URL(downloadUrl).pathname) || 'package',
      };
      await this.#place(tool, await downloadPackageZip(request, { fetch, log }));
    });
    log.info('Installed a command-line tool', { tool });
    await onInstalled(tool, config);
  }

  async #place(tool: ManagedTool, { file }: DownloadedPackage): Promise<void> {
    const directory = this.#deps.installDirectory(tool);
    await mkdir(path.dirname(directory), { recursive: true, mode: 0o700 });
    await installDirectory(directory, async (staged) => {
      await mkdir(staged, { mode: 0o700 });
      if (file.endsWith('.zip')) await unpackZip(file, staged, unpackLimits);
      else await unpackTar(file, staged, unpackLimits);
      const binary = this.#binaryOf(tool);
      if (!(await readdir(staged)).includes(binary))
        throw new CodedError('ENTERPRISE_CLI_PACKAGE_INVALID');
      await chmod(path.join(staged, binary), 0o700);
    });
  }

  #binaryOf(tool: ManagedTool): string {
    return this.#deps.platform === 'win32' ? `${tool}.exe` : tool;
  }
}

/** A program is only run if the organisation has named its digest. */
function readPackage(config: CliPlatformConfig): { spec: string; sha256: string } | undefined {
  const spec = readText(config.package_url) ?? readText(config.packageUrl);
  const sha256 = normalizePackageHash(readText(config.sha256));
  return spec && sha256 ? { spec, sha256 } : undefined;
}
