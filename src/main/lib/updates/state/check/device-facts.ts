import { readFile } from 'node:fs/promises';
import { cpus } from 'node:os';
import path from 'node:path';
import { parseEnv } from 'node:util';
import * as z from 'zod';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface WindowsHardwareInfo {
  cpuModel?: string;
  /** In gigabytes, as is `totalDisk`. */
  totalMemory?: number;
  totalDisk?: number;
}

interface Deps {
  environment: NodeJS.ProcessEnv;
  runProgram: RunProgram;
  readCpuModels: () => string[];
  readOsRelease: () => Promise<string>;
  log: CategoryLogger;
}

const LINUX_DISTRO_VARIABLE = 'NUVIKWORK_LINUX_DISTRO_ID';
const distributorKey = String.raw`HKLM\SOFTWARE\NuvikWork\Distributor`;
const distributorValue = 'computerDistributorProfileId';

const hardwareScript = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$memory = @(Get-CimInstance Win32_PhysicalMemory | Select-Object Capacity)
$disks = @(Get-CimInstance -Namespace root/Microsoft/Windows/Storage MSFT_PhysicalDisk | Select-Object BusType, Size)
ConvertTo-Json @{ memory = $memory; disks = $disks } -Depth 3 -Compress`;

const gigabyte = 1024 ** 3;
const internalBusTypes = new Set([3, 8, 10, 11, 17]);
const otherBusTypes = new Set([2, 4, 6, 7, 9, 12, 13, 15, 16]);

const byteCount = z.coerce.number().catch(0);
const hardwareSchema = z.object({
  memory: z.array(z.object({ Capacity: byteCount })).catch([]),
  disks: z.array(z.object({ BusType: z.number().catch(-1), Size: byteCount })).catch([]),
});

/** Reads the facts about the device by which an update service can hold back a release. A missing one is left out. */
export class DeviceFacts {
  readonly #deps: Deps;
  #hardware: Promise<WindowsHardwareInfo> | undefined;

  constructor({ log, ...deps }: Partial<Deps> & Pick<Deps, 'log'>) {
    this.#deps = {
      environment: process.env,
      runProgram,
      readCpuModels: () => cpus().map(({ model }) => model),
      readOsRelease: () => readFile('/etc/os-release', 'utf8'),
      ...deps,
      log,
    };
  }

  getWindowsHardwareInfo(): Promise<WindowsHardwareInfo> {
    this.#hardware ??= this.#readHardware();
    return this.#hardware;
  }

  /** Returns the id that the computer's manufacturer or dealer has stored, if any. */
  async getWindowsComputerDistributorProfileId(): Promise<string | undefined> {
    const { environment, log } = this.#deps;
    const root = environment.SystemRoot ?? environment.windir;
    if (!root) return undefined;
    const program = path.win32.join(root, 'System32', 'reg.exe');
    const args = ['query', distributorKey, '/v', distributorValue, '/reg:64'];
    try {
      const options = { timeout: 3000, maxOutput: 64 * 1024 };
      const { exitCode, stdout, stderr } = await this.#deps.runProgram(program, args, options);
      if (exitCode === 0) {
        const line = new RegExp(`^[ \\t]*${distributorValue}[ \\t]+REG_SZ[ \\t]+(.*)$`, 'im');
        return line.exec(stdout)?.[1]?.trim() || undefined;
      }
      log.debug('Computer distributor registry value unavailable', { error: stderr.trim() });
    } catch (error) {
      log.debug('Failed to query computer distributor registry value', {
        error: errorMessage(error),
      });
    }
    return undefined;
  }

  async readLinuxDistroId(): Promise<string | undefined> {
    const { environment, readOsRelease, log } = this.#deps;
    const override = environment[LINUX_DISTRO_VARIABLE]?.trim();
    if (override) {
      const data = { variable: LINUX_DISTRO_VARIABLE, value: override, source: 'environment' };
      log.info('[LinuxDistro] Using distro ID override from env', data);
      return override;
    }
    try {
      return parseEnv(await readOsRelease()).ID?.trim() || undefined;
    } catch (error) {
      log.info('[LinuxDistro] Failed to read os-release, falling back to bare arch', {
        error: errorMessage(error),
      });
      return undefined;
    }
  }

  async #readHardware(): Promise<WindowsHardwareInfo> {
    const { environment, log } = this.#deps;
    const info: WindowsHardwareInfo = {};
    try {
      const cpuModel = this.#deps
        .readCpuModels()
        .map((model) => model.trim())
        .find(Boolean);
      if (cpuModel) info.cpuModel = cpuModel;
    } catch (error) {
      log.warn('Failed to read CPU model', { error: errorMessage(error) });
    }
    if (!environment.SystemRoot && !environment.windir) return info;
    try {
      const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', hardwareScript];
      const result = await this.#deps.runProgram(resolvePowerShellExecutable(environment), args, {
        timeout: 6000,
        maxOutput: 256 * 1024,
      });
      if (result.exitCode === 0) return { ...info, ...this.#parseHardware(result.stdout) };
      log.warn('Failed to collect Windows hardware', { error: result.stderr.trim() });
    } catch (error) {
      log.warn('Failed to start Windows hardware query', { error: errorMessage(error) });
    }
    return info;
  }

  #parseHardware(output: string): Pick<WindowsHardwareInfo, 'totalMemory' | 'totalDisk'> {
    const { success, data } = hardwareSchema.safeParse(
      // PowerShell may begin with a byte-order mark.
      parseJson(output.slice(Math.max(0, output.indexOf('{')))),
    );
    if (!success) {
      this.#deps.log.warn('Invalid Windows hardware response');
      return {};
    }
    const capacities = data.memory.map(({ Capacity }) => Capacity);
    const totalMemory = capacities.every((size) => size > 0) ? toGigabytes(capacities) : 0;
    const isInternal = ({ BusType }: { BusType: number }) => internalBusTypes.has(BusType);
    const areDisksKnown = data.disks.every(
      (disk) => otherBusTypes.has(disk.BusType) || (isInternal(disk) && disk.Size > 0),
    );
    const sizes = data.disks.filter(isInternal).map(({ Size }) => Size);
    const totalDisk = areDisksKnown ? toGigabytes(sizes) : 0;
    return { ...(totalMemory && { totalMemory }), ...(totalDisk && { totalDisk }) };
  }
}

function toGigabytes(sizes: number[]): number {
  return Math.round(sizes.reduce((sum, size) => sum + size, 0) / gigabyte);
}
