import * as z from 'zod';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { normalizeDeviceSerial } from './device-serial.ts';
import type {
  CollectionOptions,
  HardwareProbe,
  InterfaceTable,
  ProbeDeps,
} from './hardware-probe.ts';
import { selectMacAddress } from './mac-address.ts';

interface WindowsHardwareInfo {
  serialNumber: string;
  model: string;
  macAddress: string;
}

interface CollectionPorts {
  runPowerShell: (timeoutMs: number) => Promise<{ stdout: string; stderr: string }>;
  getNetworkInterfaces: () => InterfaceTable;
  now: () => number;
  log: CategoryLogger;
}

const emptyInfo: WindowsHardwareInfo = { serialNumber: '', model: '', macAddress: '' };
/** The first query after a boot can be slow, so the second attempt waits longer. */
const attemptTimeoutsMs = [8000, 20_000];
const failureCacheMs = 5 * 60_000;

const hardwareScript = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$ErrorActionPreference = 'Stop'
$info = @{}
try { $info.serialNumber = (Get-CimInstance Win32_BIOS).SerialNumber } catch { $info.serialFailed = $true }
try { $info.model = (Get-CimInstance Win32_ComputerSystem).Model } catch { $info.modelFailed = $true }
try {
  $info.adapters = @(Get-NetAdapter -Physical | ForEach-Object {
    @{ name = $_.Name; description = $_.InterfaceDescription; permanentAddress = $_.PermanentAddress }
  })
} catch { $info.adaptersFailed = $true }
ConvertTo-Json $info -Depth 3 -Compress`;

const text = z.string().trim().catch('');
const flag = z.boolean().catch(false);
const outputSchema = z.object({
  serialNumber: text,
  model: text,
  adapters: z.array(z.object({ name: text, description: text, permanentAddress: text })).catch([]),
  serialFailed: flag,
  modelFailed: flag,
  adaptersFailed: flag,
});
type ScriptOutput = z.infer<typeof outputSchema>;

/** Reads all identifiers with one PowerShell run and remembers the result. */
export class WindowsHardwareProbe implements HardwareProbe {
  readonly #ports: CollectionPorts;
  readonly #collections = new SingleFlight<'hardware', WindowsHardwareInfo>();
  #last: { info: WindowsHardwareInfo; at: number } | undefined;

  constructor({ runProgram, ...deps }: ProbeDeps, now = Date.now) {
    const runPowerShell = async (timeout: number) => {
      const args = ['-NoProfile', '-NonInteractive', '-Command', hardwareScript];
      const result = await runProgram('powershell.exe', args, { timeout });
      if (result.exitCode === 0) return result;
      throw new Error(`PowerShell ${result.timedOut ? 'timed out' : `failed: ${result.stderr}`}`);
    };
    this.#ports = { ...deps, runPowerShell, now };
  }

  async readSerialNumber(options: CollectionOptions): Promise<string> {
    return (await this.#collect(options)).serialNumber;
  }

  async readModel(options: CollectionOptions): Promise<string> {
    return (await this.#collect(options)).model;
  }

  async readMacAddress(options: CollectionOptions): Promise<string> {
    return (await this.#collect(options)).macAddress;
  }

  async #collect({ forceFreshHardwareSnapshot: ignoreFailureCache }: CollectionOptions) {
    const last = this.#last;
    if (last && identifiesDevice(last.info)) return last.info;
    const hasJustFailed = last && this.#ports.now() - last.at < failureCacheMs;
    if (hasJustFailed && !ignoreFailureCache) return last.info;
    return this.#collections.run('hardware', async () => {
      let info = emptyInfo;
      for (const [index, timeoutMs] of attemptTimeoutsMs.entries()) {
        ({ info } = await collectWindowsHardwareInfoOnce(this.#ports, index + 1, timeoutMs));
        if (identifiesDevice(info)) break;
      }
      this.#last = { info, at: this.#ports.now() };
      return info;
    });
  }
}

function identifiesDevice({ serialNumber, macAddress }: WindowsHardwareInfo): boolean {
  return Boolean(normalizeDeviceSerial(serialNumber) ?? macAddress);
}

async function collectWindowsHardwareInfoOnce(
  { runPowerShell, getNetworkInterfaces, now, log }: CollectionPorts,
  attempt: number,
  timeoutMs: number,
): Promise<{ info: WindowsHardwareInfo; diagnostics: object }> {
  const startedAt = now();
  const describeAttempt = () => ({ attempt, timeoutMs, durationMs: now() - startedAt });
  try {
    const { stdout, stderr } = await runPowerShell(timeoutMs);
    const { serialNumber, model, adapters, ...failures } = parseWindowsHardwareInfo(stdout);
    const macAddress = selectWindowsMacAddress(adapters, getNetworkInterfaces());
    const diagnostics = {
      ...describeAttempt(),
      hasSerialNumber: normalizeDeviceSerial(serialNumber) !== undefined,
      hasModel: model !== '',
      hasMacAddress: macAddress !== '',
      hasStderr: stderr.trim() !== '',
      ...failures,
    };
    log.debug('Windows hardware info collection completed', diagnostics);
    return { info: { serialNumber, model, macAddress }, diagnostics };
  } catch (error) {
    const diagnostics = { ...describeAttempt(), commandFailed: true, error: errorMessage(error) };
    log.debug('Windows hardware info collection attempt failed', diagnostics);
    return { info: emptyInfo, diagnostics };
  }
}

/** Parses the script's JSON object, which a byte-order mark or warnings may surround. */
function parseWindowsHardwareInfo(output: string): ScriptOutput {
  const start = output.indexOf('{');
  const end = output.lastIndexOf('}');
  if (start < 0 || end < start) {
    throw new Error('Windows hardware info output does not contain a JSON object');
  }
  return outputSchema.parse(JSON.parse(output.slice(start, end + 1)));
}

function selectWindowsMacAddress(
  adapters: ScriptOutput['adapters'],
  interfaces: InterfaceTable,
): string {
  const candidates = adapters.map(({ name, description, permanentAddress }) => ({
    device: name,
    label: `${name} ${description}`,
    // Windows writes the address without separators; the other systems use colons.
    mac: (permanentAddress.toLowerCase().match(/[\da-f]{2}/g) ?? []).join(':'),
  }));
  return selectMacAddress(candidates, interfaces);
}
