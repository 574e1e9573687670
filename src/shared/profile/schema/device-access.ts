import * as z from 'zod';
import type { SchemaKit } from './kit.ts';

// oxlint-disable-next-line no-control-regex
const controlCharacter = /[\0-\x1f\x7f]/;

/** Builds the schema of the rules for which machines may run the local model. */
export function buildLocalInferenceDeviceAccessSchema(kit: SchemaKit) {
  const { object, options, integer, text } = kit;
  const deviceText = text
    .trim()
    .min(1)
    .max(256)
    .refine((value) => !controlCharacter.test(value));

  const device = options({
    architecture: z.enum(['x64', 'arm64']),
    gpuFamily: z.literal('nvidia-rtx-spark'),
    manufacturer: deviceText,
    cpuManufacturer: deviceText,
    model: deviceText,
    cpuName: deviceText,
    cpuNamePrefix: deviceText,
    minimumInstalledMemoryGiB: integer(1, 4096),
  })
    .refine(
      ({ gpuFamily, manufacturer, cpuManufacturer, model, cpuName, cpuNamePrefix }) =>
        gpuFamily ?? manufacturer ?? cpuManufacturer ?? model ?? cpuName ?? cpuNamePrefix,
      'A device identifier is required',
    )
    .refine(
      ({ architecture, gpuFamily }) => architecture ?? gpuFamily,
      'Architecture is required for non-GPU rules',
    );

  const registry = object({
    hive: z.enum(['HKLM', 'HKCU']),
    view: z.enum(['64', '32']),
    key: deviceText.refine((key) => !/^\\|[/:]/.test(key)),
    valueName: deviceText,
    equals: z.union([deviceText, integer(0, 0xffff_ffff)]),
  });

  return object({ allow: z.array(object({ device, registry: registry.optional() })).max(16) });
}
