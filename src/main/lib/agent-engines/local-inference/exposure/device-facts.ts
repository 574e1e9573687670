import { mkdir, readFile } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { errorCode } from '#shared/errors.ts';
import { isPlainRecord, parseJson } from '#shared/json.ts';
import {
  areDeviceFactsCompleteForRules,
  type DeviceAccessPolicy,
  type DeviceAccessRule,
  type DeviceFactsRecord,
  isMemorySize,
} from '../device-rules.ts';
import { resolveStandaloneWindowsArchitecture } from '../host/device-probe.ts';
import { runStandaloneWindowsCommand } from '../host/windows-command.ts';

/** What the rules for access are matched against. */
export interface DeviceAccessSnapshot {
  facts: DeviceFactsRecord & { gpuNames: readonly string[] };
  /** For each rule of the policy, whether its registry condition holds. */
  registryMatches: readonly boolean[];
}

export type RunWindowsCommand = (
  args: readonly string[],
  timeout: number,
) => Promise<{ stdout: string }>;

interface ProbeDeps {
  environment: NodeJS.ProcessEnv;
  runCommand: RunWindowsCommand;
  runProgram: RunProgram;
  binaryArchitecture: string;
  getMachineArchitecture: () => string;
  getCpuName: () => string | undefined;
  getTotalMemory: () => number;
  /** The facts of this computer, so that later starts need no PowerShell. */
  cacheFile: string;
  onCacheStatus: (status: { status: 'used' | 'missing' | 'outdated' | 'written' }) => void;
}

const factsTimeoutMs = 15_000;
const gpuNamesTimeoutMs = 5000;

const factsScript = `
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$ErrorActionPreference = 'Stop'
$system = Get-CimInstance Win32_ComputerSystem -OperationTimeoutSec 5
$cpu = Get-CimInstance Win32_Processor -OperationTimeoutSec 5 | Select-Object -First 1
$memory = $null
try { $memory = (Get-CimInstance Win32_PhysicalMemory -OperationTimeoutSec 5 | Measure-Object Capacity -Sum).Sum } catch { }
ConvertTo-Json -Compress @{
  manufacturer = $system.Manufacturer; model = $system.Model
  cpuManufacturer = $cpu.Manufacturer; cpuName = $cpu.Name; installedMemoryBytes = $memory
}`;

const gpuNamesScript = `
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$ErrorActionPreference = 'Stop'
$names = @(Get-CimInstance Win32_VideoController -OperationTimeoutSec 2 | ForEach-Object { [string]$_.Name })
ConvertTo-Json -Compress -InputObject $names`;

const factFields = {
  architecture: z.enum(['x64', 'arm64']),
  manufacturer: z.string().max(256),
  model: z.string().max(256),
  cpuManufacturer: z.string().max(128).optional(),
  cpuName: z.string(),
  // JSON has no NaN.
  installedMemoryBytes: z.unknown().transform((value) => (value === null ? Number.NaN : value)),
};
const looseFacts = z.object(factFields);
const strictFacts = z.strictObject(factFields);
const gpuNamesSchema = z.array(z.string());

/**
 * Returns the value as a frozen record of device facts, or undefined if it is none. Strictly, it may have no other
 * fields.
 */
export function isDeviceFactsRecord(
  value: unknown,
  isStrict: boolean,
): Readonly<DeviceFactsRecord> | undefined {
  const { data } = (isStrict ? strictFacts : looseFacts).safeParse(value);
  if (!data) return undefined;
  const { installedMemoryBytes: memory, cpuManufacturer, ...facts } = data;
  const isArm = facts.architecture === 'arm64';
  if (!isArm && !cpuManufacturer?.trim()) return undefined;
  if (!isMemorySize(memory) && !(isArm && Number.isNaN(memory))) return undefined;
  return Object.freeze({
    ...facts,
    ...(cpuManufacturer !== undefined && { cpuManufacturer }),
    installedMemoryBytes: Number(memory),
  });
}

/** Returns the names of the graphics cards, or undefined if Windows does not tell them. */
export async function probeWindowsGpuNames(
  runCommand: RunWindowsCommand,
): Promise<readonly string[] | undefined> {
  try {
    const { stdout } = await runCommand(toArguments(gpuNamesScript), gpuNamesTimeoutMs);
    return Object.freeze(gpuNamesSchema.parse(parseJson(stdout)));
  } catch {
    return undefined;
  }
}

/** Reads what the policy's rules ask about this Windows computer. */
export class DeviceAccessProbe {
  readonly #deps: ProbeDeps;

  constructor(deps: Partial<ProbeDeps> & Pick<ProbeDeps, 'cacheFile' | 'onCacheStatus'>) {
    this.#deps = {
      environment: process.env,
      runCommand: runStandaloneWindowsCommand,
      runProgram,
      binaryArchitecture: process.arch,
      getMachineArchitecture: os.machine,
      getCpuName: () => os.cpus()[0]?.model,
      getTotalMemory: os.totalmem,
      ...deps,
    };
  }

  /** Returns undefined if the device's facts cannot be read. */
  async read({ allow }: DeviceAccessPolicy): Promise<DeviceAccessSnapshot | undefined> {
    const facts = await this.#readFacts(allow);
    if (!facts) return undefined;
    const needsGpuNames = allow.some(
      ({ device: { gpuFamily, architecture = facts.architecture } }) =>
        gpuFamily && architecture === facts.architecture,
    );
    const [gpuNames = [], registryMatches] = await Promise.all([
      needsGpuNames ? probeWindowsGpuNames(this.#deps.runCommand) : undefined,
      Promise.all(allow.map(({ registry }) => this.#matchesRegistry(registry))),
    ]);
    return { facts: { ...facts, gpuNames }, registryMatches };
  }

  async #readFacts(rules: readonly DeviceAccessRule[]): Promise<DeviceFactsRecord | undefined> {
    const { cacheFile, onCacheStatus } = this.#deps;
    const fingerprint = this.#createFingerprint();
    const cached = await readCache(cacheFile);
    const facts = cached?.fingerprint === fingerprint ? cached.facts : undefined;
    if (facts && areDeviceFactsCompleteForRules(facts, rules)) {
      onCacheStatus({ status: 'used' });
      return facts;
    }
    onCacheStatus({ status: cached ? 'outdated' : 'missing' });
    const { stdout } = await this.#deps.runCommand(toArguments(factsScript), factsTimeoutMs);
    const found = parseJson(stdout);
    if (!isPlainRecord(found)) return undefined;
    const fresh = isDeviceFactsRecord(
      { ...found, architecture: this.#resolveArchitecture() },
      false,
    );
    if (!fresh) return undefined;
    try {
      await mkdir(path.dirname(cacheFile), { recursive: true });
      await writeFileAtomic(cacheFile, JSON.stringify({ fingerprint, facts: fresh }), {
        mode: 0o600,
      });
      onCacheStatus({ status: 'written' });
    } catch {
      // The next start reads the facts again.
    }
    return fresh;
  }

  /** Changes with the hardware, for which other facts hold. */
  #createFingerprint(): string {
    const { getCpuName, getTotalMemory } = this.#deps;
    return sha256Hex(
      JSON.stringify({
        architecture: tryRead(() => this.#resolveArchitecture(), 'unknown'),
        cpuName: tryRead(() => getCpuName()?.trim().toLowerCase() ?? '', ''),
        totalMemoryBytes: tryRead(getTotalMemory, 0),
      }),
    );
  }

  #resolveArchitecture(): string {
    const { environment, binaryArchitecture, getMachineArchitecture } = this.#deps;
    return resolveStandaloneWindowsArchitecture({
      binaryArchitecture,
      machineArchitecture: tryRead(getMachineArchitecture, ''),
      processorArchitecture: environment.PROCESSOR_ARCHITECTURE,
      processorArchitectureWow64: environment.PROCESSOR_ARCHITEW6432,
    });
  }

  async #matchesRegistry(condition: DeviceAccessRule['registry']): Promise<boolean> {
    if (!condition) return true;
    const { hive, view, key, valueName, equals } = condition;
    const { SystemRoot, WINDIR = String.raw`C:\Windows` } = this.#deps.environment;
    const program = path.win32.join(SystemRoot || WINDIR, 'System32', 'reg.exe');
    const args = ['query', `${hive}\\${key}`, '/v', valueName, `/reg:${view}`];
    const options = { timeout: 3000, maxOutput: 64 * 1024 };
    const { exitCode, stdout } = await this.#deps.runProgram(program, args, options);
    if (exitCode !== 0) return false;
    return stdout.split(/\r?\n/).some((line) => {
      const text = line.trim();
      if (!text.toLowerCase().startsWith(valueName.toLowerCase())) return false;
      const [, type, value = ''] =
        /^\s+(REG_\w+)(?:\s+(.*))?$/.exec(text.slice(valueName.length)) ?? [];
      if (typeof equals === 'number') return type === 'REG_DWORD' && Number(value) === equals;
      return type === 'REG_SZ' && value.trim() === equals;
    });
  }
}

async function readCache(
  file: string,
): Promise<{ fingerprint: unknown; facts: DeviceFactsRecord | undefined } | undefined> {
  try {
    const content = parseJson(await readFile(file, 'utf8'));
    if (!isPlainRecord(content)) return undefined;
    return {
      fingerprint: content.fingerprint,
      facts: isDeviceFactsRecord(content.facts, true),
    };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    return { fingerprint: undefined, facts: undefined };
  }
}

function toArguments(script: string): string[] {
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  return ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded];
}

function tryRead<Value>(read: () => Value, fallback: Value): Value {
  try {
    return read();
  } catch {
    return fallback;
  }
}
