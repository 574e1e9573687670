import * as z from 'zod';
import type { SchemaKit } from './kit.ts';

export type MediaCapability = z.output<ReturnType<typeof mediaCapabilityShape>>;

/** Builds the schema of one media capability: its switch, its model and the model registry. */
export function mediaCapabilityShape(kit: SchemaKit) {
  const { object, options, name, flag } = kit;
  const names = z.array(name).min(1);

  const model = object({
    id: name,
    aliases: names.optional(),
    modes: names.optional(),
    sizes: names.optional(),
    customSize: customSize(kit).optional(),
    qualities: names.optional(),
    aspectRatios: names.optional(),
    resolutions: names.optional(),
    outputCountRange: range(kit, 'outputCountRange', 1).optional(),
    outputFormats: names.optional(),
    webSearchSupported: flag.optional(),
    maskImageSupported: flag.optional(),
    aspectRatioSupported: flag.optional(),
    generateAudioSupported: flag.optional(),
    duration: range(kit, 'duration', 0).optional(),
  });

  return options({
    enabled: flag,
    model: name,
    models: z.array(model).min(1).superRefine(checkNames),
  });
}

function range({ object, integer }: SchemaKit, name: string, minimum: number) {
  return object({ min: integer(minimum), max: integer(minimum) }).refine(
    ({ min, max }) => min <= max,
    { path: ['min'], error: `${name}.min 不能大于 ${name}.max` },
  );
}

function customSize({ object, integer }: SchemaKit) {
  return object({
    multipleOf: integer(1),
    maxDimension: integer(1),
    maxAspectRatio: z.number().min(1),
    minPixels: integer(1),
    maxPixels: integer(1),
  })
    .refine(({ minPixels, maxPixels }) => minPixels <= maxPixels, {
      path: ['minPixels'],
      error: 'customSize.minPixels 不能大于 customSize.maxPixels',
    })
    .refine(
      ({ multipleOf, maxDimension, minPixels, maxPixels }) => {
        const largestSide = Math.floor(maxDimension / multipleOf) * multipleOf;
        return largestSide > 0 && minPixels <= largestSide ** 2 && maxPixels >= multipleOf ** 2;
      },
      { path: ['minPixels'], error: 'customSize 的倍数、边长与像素区间无法形成有效尺寸' },
    );
}

/** Checks that ids and aliases are unique regardless of case, because either can select a model. */
function checkNames(
  models: readonly { id: string; aliases?: readonly string[] }[],
  context: z.RefinementCtx,
): void {
  const owners = new Map<string, number>();
  const register = (value: string, owner: number, path: (string | number)[]): void => {
    const key = value.toLowerCase();
    const registered = owners.get(key);
    if (key !== 'auto' && registered === undefined) {
      owners.set(key, owner);
      return;
    }
    const message =
      key === 'auto'
        ? 'auto 是保留的模型选择值，不能作为模型 id 或 alias'
        : `模型 id / alias 与 models[${registered}] 重复`;
    context.addIssue({ code: 'custom', path, message });
  };
  for (const [index, { id, aliases = [] }] of models.entries()) {
    register(id, index, [index, 'id']);
    for (const [position, alias] of aliases.entries()) {
      register(alias, index, [index, 'aliases', position]);
    }
  }
}
