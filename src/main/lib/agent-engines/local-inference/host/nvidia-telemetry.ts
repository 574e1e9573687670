import type { DeviceGpu } from '../artifacts/types.ts';

interface NvidiaRow {
  model: string;
  driver: string;
  totalMemory: string;
  freeMemory: string;
}

export const nvidiaSmiArguments = [
  '--query-gpu=name,driver_version,memory.total,memory.free',
  '--format=csv',
] as const;

/** Parses the CSV of the NVIDIA tool, without its header and without accelerators that are no graphics cards. */
export function windowsNvidiaSmiGpuRows(csv: string): NvidiaRow[] {
  return csv.split(/\r?\n/).flatMap((line) => {
    const fields = line.split(',').map((field) => field.trim());
    const [model = '', driver = '', totalMemory = '', freeMemory = ''] = fields;
    const isHeader = model.toLowerCase() === 'name' && driver.toLowerCase() === 'driver_version';
    if (fields.length !== 4 || !model || isHeader || isNeuralProcessor(model)) return [];
    return [{ model, driver, totalMemory, freeMemory }];
  });
}

/** Returns the graphics cards whose memory the NVIDIA tool could read. */
export function parseWindowsNvidiaSmi(csv: string): DeviceGpu[] {
  return windowsNvidiaSmiGpuRows(csv).flatMap(({ model, driver, ...memory }, index) => {
    const memoryBytes = parseMebibytes(memory.totalMemory);
    const availableMemoryBytes = parseMebibytes(memory.freeMemory);
    if (!memoryBytes || availableMemoryBytes === undefined || availableMemoryBytes > memoryBytes) {
      return [];
    }
    return [
      {
        id: `nvidia-${index}`,
        vendor: 'NVIDIA',
        model,
        ...(driver && { driverVersion: driver }),
        memoryBytes,
        availableMemoryBytes,
      },
    ];
  });
}

/**
 * Adds the driver and the memory that the NVIDIA tool reports to the graphics cards that Windows lists. Windows itself
 * cannot report more than 4 GiB.
 */
export function mergeNvidiaTelemetry(
  gpus: readonly DeviceGpu[],
  records: readonly DeviceGpu[],
): DeviceGpu[] {
  const pairs = new Map<DeviceGpu, DeviceGpu>();
  const unused = new Set(records);
  const pair = (gpu: DeviceGpu, record: DeviceGpu): void => {
    pairs.set(gpu, record);
    unused.delete(record);
  };
  const adapters = gpus.filter(
    ({ vendor, model }) => vendor === 'NVIDIA' && !isNeuralProcessor(model),
  );
  for (const gpu of adapters) {
    const name = normalizeModel(gpu.model);
    const record = Array.from(unused).find(({ model }) => normalizeModel(model) === name);
    if (record) pair(gpu, record);
  }
  const [leftGpu, ...otherGpus] = adapters.filter((gpu) => !pairs.has(gpu));
  const [leftRecord, ...otherRecords] = unused;
  if (leftGpu && leftRecord && otherGpus.length + otherRecords.length === 0) {
    pair(leftGpu, leftRecord);
  }
  const merged = gpus.map((gpu) => {
    const record = pairs.get(gpu);
    if (!record) return gpu;
    const { driverVersion = gpu.driverVersion, memoryBytes, availableMemoryBytes } = record;
    return { ...gpu, ...(driverVersion && { driverVersion }), memoryBytes, availableMemoryBytes };
  });
  return [...merged, ...unused];
}

function isNeuralProcessor(model: string): boolean {
  return /\bNPU\b/i.test(model);
}

/** Windows and the tool differ in the maker's name and in trademark signs. */
function normalizeModel(model: string): string {
  return model
    .toLowerCase()
    .replaceAll(/\((?:r|tm)\)|[®™]|\bnvidia\b/g, ' ')
    .trim()
    .replaceAll(/\s+/g, ' ');
}

function parseMebibytes(text: string): number | undefined {
  const [, amount] = /^(\d+)(?:\s*MiB)?$/i.exec(text) ?? [];
  const bytes = Number(amount) * 1024 ** 2;
  return Number.isSafeInteger(bytes) ? bytes : undefined;
}
