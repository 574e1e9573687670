import { isRecord } from '#shared/json.ts';
import {
  defineEndpoint,
  type MediaEndpoint,
  type MediaParameter,
  type MediaValues,
  parameter,
} from './endpoint.ts';

const maxNegativePrompt = 500;
const maxSeed = 2_147_483_647;
const extendFields = ['enabled', 'thinking', 'mode'];
const extendModes = ['agent', 'direct'];

const prompt = parameter('prompt', 'string', 'What the image shows', {
  required: true,
  maxLength: 32_000,
});
const images = parameter(
  'images',
  'array',
  'The images to edit, as a JSON list of HTTPS URLs, data URIs or paths',
  {
    required: true,
  },
);

const commonParameters = [
  prompt,
  parameter(
    'negative_prompt',
    'string',
    `Text describing what to avoid (max ${maxNegativePrompt} characters)`,
    {
      maxLength: maxNegativePrompt,
    },
  ),
  parameter(
    'size',
    'string',
    'Output size as "width*height" (e.g. "1024*1024"). Omit to let the model pick a resolution from the prompt. ' +
      'Area 512*512-2048*2048, aspect ratio 1:8-8:1. Sets the billing tier.',
  ),
  parameter(
    'n',
    'integer',
    'Number of images to generate (1-6); billed per image actually returned',
    { default: 1 },
  ),
  parameter(
    'seed',
    'integer',
    `Random seed for reproducibility (0-${maxSeed}); omit for a random seed`,
  ),
  parameter('prompt_extend', 'object', 'Lets the model rewrite the prompt: {"enabled":true}', {
    nullable: true,
  }),
];

export function buildNuvikImage3Endpoints(
  modelName: string,
  label: string,
  availableOn: readonly string[],
): MediaEndpoint[] {
  const common = { outputType: 'image', availableOn } as const;
  return [
    defineEndpoint(`torvane/${modelName}`, 'generation', {
      ...common,
      description: `${label} Text-to-Image: generate images from text prompts, up to 6 per request`,
      inputTypes: ['text'],
      parameters: commonParameters,
      validateRequest: (values) => validateImage3Request('generation', values),
    }),
    defineEndpoint(`torvane/${modelName}`, 'edit', {
      ...common,
      description: `${label} Image editing: edit 1-3 reference images from a text prompt`,
      inputTypes: ['text', 'image'],
      parameters: [...commonParameters, images],
      validateRequest: (values) => validateImage3Request('edit', values),
    }),
  ];
}

export function buildOpenImageEndpoints(): MediaEndpoint[] {
  const parameters = [
    prompt,
    parameter('size', 'string', '"auto" or WIDTHxHEIGHT'),
    parameter('quality', 'string', '"low", "medium", "high" or "auto"'),
    parameter('n', 'integer', 'Number of images to generate (1-4)', { default: 1 }),
    parameter('output_format', 'string', '"png", "jpeg" or "webp"'),
  ];
  const mask = parameter(
    'mask_image',
    'string',
    'An image whose transparent area is the one to change',
  );
  return [
    ...buildImagePair('nuvikwork/image-model-a', parameters, [mask], validateImageSize),
    ...buildImagePair('nuvikwork/image-model-b', [
      prompt,
      parameter('aspect_ratio', 'string', 'Such as "1:1" or "16:9"'),
      parameter('resolution', 'string', '"1K", "2K" or "4K"'),
      parameter('web_search', 'boolean', 'Enable web search grounding for the prompt', {
        default: false,
      }),
    ]),
  ];
}

function buildImagePair(
  modelId: string,
  parameters: MediaParameter[],
  editParameters: MediaParameter[] = [],
  validateRequest?: MediaEndpoint['validateRequest'],
): MediaEndpoint[] {
  const common = { outputType: 'image', validateRequest } as const;
  return [
    defineEndpoint(modelId, 'generation', {
      ...common,
      description: 'Generate images from a text prompt',
      inputTypes: ['text'],
      parameters,
    }),
    defineEndpoint(modelId, 'edit', {
      ...common,
      description: 'Edit images from a text prompt',
      inputTypes: ['text', 'image'],
      parameters: [...parameters, images, ...editParameters],
    }),
  ];
}

function validateImage3Request(action: string, values: MediaValues): string | undefined {
  const {
    n = 1,
    seed = 0,
    images: given = [''],
  } = values as { n?: number; seed?: number; images?: unknown[] };
  if (n < 1 || n > 6) return '--n must be between 1 and 6';
  if (seed < 0 || seed > maxSeed) return `--seed must be between 0 and ${maxSeed}`;
  if (given.length < 1 || given.length > 3) return '--images requires 1 to 3 images';
  return validatePromptExtend(action, values.prompt_extend);
}

function validatePromptExtend(action: string, value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) {
    return (
      `Parameter 'prompt_extend' must be a JSON object like {"enabled":true,"thinking":true}; ` +
      'omit it (or pass null) to keep the default, which is rewriting and thinking off.'
    );
  }
  const unknown = Object.keys(value).find((field) => !extendFields.includes(field));
  if (unknown)
    return `Unknown field 'prompt_extend.${unknown}'. Allowed fields: ${extendFields.join(', ')}.`;
  const notBoolean = ['enabled', 'thinking'].find(
    (field) => field in value && typeof value[field] !== 'boolean',
  );
  if (notBoolean) return `Parameter 'prompt_extend.${notBoolean}' must be a boolean.`;
  const mode = 'mode' in value ? String(value.mode) : 'direct';
  if (!extendModes.includes(mode)) {
    return `Invalid value for 'prompt_extend.mode': '${mode}'. Valid choices: ${extendModes.join(', ')}`;
  }
  if (mode !== 'agent' || action !== 'edit') return undefined;
  return `Parameter 'prompt_extend.mode' cannot be 'agent' for the edit action: agent rewriting is text-to-image only. Use "direct".`;
}

function validateImageSize({ size = 'auto' }: MediaValues): string | undefined {
  if (size === 'auto') return undefined;
  const dimensions = parseImageSize(String(size));
  if (!dimensions) return '--size must be auto or WIDTHxHEIGHT';
  const rule = {
    multipleOf: 16,
    maxDimension: 3840,
    maxAspectRatio: 3,
    minPixels: 655_360,
    maxPixels: 8_294_400,
  };
  if (fitsSizeRule(dimensions, rule)) return undefined;
  return '--size requires multiples of 16, sides <=3840, aspect ratio 1:3..3:1 and 655360..8294400 pixels';
}

export function parseImageSize(size: string): number[] | undefined {
  return /^[1-9]\d*x[1-9]\d*$/.test(size) ? size.split('x').map(Number) : undefined;
}

export function fitsSizeRule(
  sides: readonly number[],
  rule: Record<
    'multipleOf' | 'maxDimension' | 'maxAspectRatio' | 'minPixels' | 'maxPixels',
    number
  >,
): boolean {
  const [short, long] = [Math.min(...sides), Math.max(...sides)];
  return (
    sides.every((side) => side % rule.multipleOf === 0) &&
    long <= Math.min(rule.maxDimension, short * rule.maxAspectRatio) &&
    short * long >= rule.minPixels &&
    short * long <= rule.maxPixels
  );
}
