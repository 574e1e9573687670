import os from 'node:os';
import * as z from 'zod';
import { toPowerShellArguments } from '#main/lib/system/platform/powershell.ts';
import { CodedError } from '#shared/errors.ts';
import type { DeviceGpu, DeviceSnapshot, LocalArchitecture } from '../artifacts/types.ts';
import {
  mergeNvidiaTelemetry,
  nvidiaSmiArguments,
  parseWindowsNvidiaSmi,
} from './nvidia-telemetry.ts';
import { runStandaloneWindowsCommand, trustedWindowsExecutables } from './windows-command.ts';

interface ReportedArchitectures {
  /** Of the computer, as the operating system says. */
  machineArchitecture?: string;
  /** Of the running program. */
  binaryArchitecture?: string;
  /** `PROCESSOR_ARCHITECTURE`. */
  processorArchitecture?: string;
  /** `PROCESSOR_ARCHITEW6432`, which only an emulated program has. */
  processorArchitectureWow64?: string;
}

interface ProbeDeps {
  environment: NodeJS.ProcessEnv;
  runCommand: (args: readonly string[], timeout: number) => Promise<{ stdout: string }>;
  getMachineArchitecture: () => string;
  binaryArchitecture: string;
  getFreeMemory: () => number;
}

export interface DeviceProbe {
  inspect(): Promise<DeviceSnapshot>;
}

/** What Windows says about the computer. Values that it does not know are missing. */
interface DeviceDescription {
  osName: string;
  osRelease?: string;
  osVersion?: string;
  cpu: DeviceSnapshot['cpu'];
  gpus: readonly DeviceGpu[];
  memory: { totalBytes?: number };
}

/** PowerShell, the management classes and the NVIDIA tool all take seconds when they are first used. */
const probeTimeoutMs = 30_000;

const probeScript = `
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
function Read-Class($name, $fields) { Get-CimInstance $name -OperationTimeoutSec 10 | Select-Object $fields }
$nvidia = $null
foreach ($tool in $data.nvidiaSmi) {
  if (Test-Path -LiteralPath $tool -PathType Leaf) {
    try { $nvidia = (& $tool $data.nvidiaArguments) -join [Environment]::NewLine } catch { }
    break
  }
}
ConvertTo-Json -Compress -Depth 3 @{
  os = Read-Class Win32_OperatingSystem Caption, Version, BuildNumber
  cpu = Read-Class Win32_Processor Manufacturer, Name, NumberOfCores, NumberOfLogicalProcessors | Select-Object -First 1
  gpu = @(Read-Class Win32_VideoController Name, VideoProcessor, PNPDeviceID, AdapterRAM, DriverVersion)
  physicalMemory = @(Read-Class Win32_PhysicalMemory Capacity)
  system = Read-Class Win32_ComputerSystem TotalPhysicalMemory
  nvidia = $nvidia
}`;

const text = z.string().trim().min(1).optional().catch(undefined);
const amount = z.coerce.number().positive().optional().catch(undefined);
/** PowerShell writes a list of one as that one record. */
const listOf = <Item extends z.ZodType>(item: Item) =>
  z
    .unknown()
    .optional()
    .transform((value) => (Array.isArray(value) ? value : [value]).filter(Boolean))
    .pipe(z.array(item));

const probeSchema = z.object({
  os: z.object({ Caption: text, Version: text, BuildNumber: text }).nullish(),
  cpu: z
    .object({
      Manufacturer: text,
      Name: text,
      NumberOfCores: amount,
      NumberOfLogicalProcessors: amount,
    })
    .nullish(),
  gpu: listOf(
    z.object({
      Name: text,
      VideoProcessor: text,
      PNPDeviceID: text,
      AdapterRAM: amount,
      DriverVersion: text,
    }),
  ),
  physicalMemory: listOf(z.object({ Capacity: amount })),
  system: z.object({ TotalPhysicalMemory: amount }).nullish(),
  nvidia: text,
});

/** The oldest Windows that the runtimes support: Windows 11 on ARM64, and version 2004 of Windows 10 on x64. */
const minimumBuilds = { arm64: 22_000, x64: 19_041 } as const;

/** Returns the probe that finds out which model this Windows computer can run. */
export function createWindowsDeviceProbe(overrides: Partial<ProbeDeps> = {}): DeviceProbe {
  const deps: ProbeDeps = {
    environment: process.env,
    runCommand: runStandaloneWindowsCommand,
    getMachineArchitecture: os.machine,
    binaryArchitecture: process.arch,
    getFreeMemory: os.freemem,
    ...overrides,
  };
  return {
    async inspect() {
      const { environment, binaryArchitecture } = deps;
      const { nvidiaSmi } = trustedWindowsExecutables(environment);
      const data = { nvidiaSmi, nvidiaArguments: nvidiaSmiArguments };
      const args = toPowerShellArguments(probeScript, data);
      const { stdout } = await deps.runCommand(args, probeTimeoutMs);
      const { osName, osRelease, osVersion, ...hardware } = parseWindowsDeviceProbe(stdout);
      const architecture = assertSupportedWindowsHost({
        architecture: resolveStandaloneWindowsArchitecture({
          machineArchitecture: deps.getMachineArchitecture(),
          binaryArchitecture,
          processorArchitecture: environment.PROCESSOR_ARCHITECTURE,
          processorArchitectureWow64: environment.PROCESSOR_ARCHITEW6432,
        }),
        osRelease: osRelease ?? '',
      });
      return {
        ...hardware,
        os: {
          platform: 'win32',
          architecture,
          name: osName,
          ...(osRelease && { release: osRelease }),
          ...(osVersion && { build: osVersion }),
        },
        memory: { ...hardware.memory, availableBytes: deps.getFreeMemory() },
      };
    },
  };
}

/** Returns the architecture. Throws if the local model does not support this computer. */
export function assertSupportedWindowsHost(host: {
  architecture: string;
  osRelease: string;
}): LocalArchitecture {
  const { architecture, osRelease } = host;
  if (architecture !== 'arm64' && architecture !== 'x64') {
    throw unsupported(
      `This standalone command requires an x64 or ARM64 Windows host; got ${architecture}`,
    );
  }
  const [, , build = ''] = osRelease.split('.');
  const minimum = minimumBuilds[architecture];
  if (!/^\d+$/.test(build) || Number(build) < minimum) {
    const system = architecture === 'arm64' ? 'Windows 11' : 'Windows 10';
    throw unsupported(`${system} build ${minimum} or newer is required for ${architecture}`);
  }
  return architecture;
}

/** Parses the probe's JSON. Throws if it is none. */
export function parseWindowsDeviceProbe(json: string): DeviceDescription {
  // PowerShell may begin with a byte-order mark.
  const probe = probeSchema.parse(JSON.parse(json.replace(/^\uFEFF/, '')));
  const { os: system, cpu, physicalMemory, nvidia } = probe;
  const gpus = probe.gpu.map((gpu, index): DeviceGpu => {
    const model = gpu.Name ?? gpu.VideoProcessor ?? `GPU ${index + 1}`;
    return withoutMissing({
      id: gpu.PNPDeviceID,
      vendor: inferVendor(model, gpu.PNPDeviceID),
      model,
      memoryBytes: gpu.AdapterRAM,
      driverVersion: gpu.DriverVersion,
    });
  });
  const records = nvidia ? parseWindowsNvidiaSmi(nvidia) : [];
  const installed = physicalMemory.reduce((sum, { Capacity = 0 }) => sum + Capacity, 0);
  return withoutMissing({
    osName: system?.Caption ?? 'Windows',
    osRelease: system?.Version,
    osVersion: system?.BuildNumber,
    cpu: withoutMissing({
      manufacturer: cpu?.Manufacturer,
      model: cpu?.Name,
      physicalCores: cpu?.NumberOfCores,
      logicalCores: cpu?.NumberOfLogicalProcessors,
    }),
    gpus: records.length > 0 ? mergeNvidiaTelemetry(gpus, records) : gpus,
    memory: withoutMissing({ totalBytes: installed || probe.system?.TotalPhysicalMemory }),
  });
}

/** Returns the computer's architecture, also for an x64 program that an ARM64 computer emulates. */
export function resolveStandaloneWindowsArchitecture(
  reported: ReportedArchitectures,
): LocalArchitecture | 'unknown' {
  const machine = normalizeArchitecture(reported.machineArchitecture);
  const binary = normalizeArchitecture(reported.binaryArchitecture);
  const processor = normalizeArchitecture(reported.processorArchitecture);
  const wow64 = normalizeArchitecture(reported.processorArchitectureWow64);
  if (machine === 'arm64') return 'arm64';
  if (machine === 'x64') return binary === 'x64' && wow64 === 'arm64' ? 'arm64' : 'x64';
  const others = [binary, processor, wow64];
  return (['arm64', 'x64'] as const).find((name) => others.includes(name)) ?? 'unknown';
}

function normalizeArchitecture(name = ''): LocalArchitecture | undefined {
  const lower = name.trim().toLowerCase();
  if (['arm64', 'aarch64'].includes(lower)) return 'arm64';
  return ['x64', 'amd64', 'x86_64'].includes(lower) ? 'x64' : undefined;
}

const vendors = [
  { vendor: 'NVIDIA', names: /\b(?:nvidia|geforce|quadro)\b/i, pciId: '10DE' },
  { vendor: 'Intel', names: /\bintel\b/i, pciId: '8086' },
  { vendor: 'AMD', names: /\b(?:amd|ati|radeon)\b/i, pciId: '1002' },
  { vendor: 'Qualcomm', names: /\b(?:qualcomm|adreno)\b/i, pciId: '17CB' },
];

function inferVendor(model: string, deviceId = ''): string | undefined {
  const id = deviceId.toUpperCase();
  const known =
    vendors.find(({ names }) => names.test(model)) ??
    vendors.find(({ pciId }) => id.startsWith(`PCI\\VEN_${pciId}&`));
  return known?.vendor;
}

function withoutMissing<Value extends object>(value: Value): Value {
  const present = Object.entries(value).filter(([, field]) => field !== undefined);
  return Object.fromEntries(present) as Value;
}

function unsupported(message: string): CodedError {
  return new CodedError('DEVICE_PROBE_FAILED', { message });
}
