import {
  defineEndpoint,
  type MediaEndpoint,
  type MediaParameter,
  type MediaValues,
  parameter,
} from './endpoint.ts';

const imageSources = 'HTTP(S) URL, data: URI, or local file path (auto-converted to base64)';
const webSearch = parameter('web_search', 'boolean', 'Enable web search grounding for the prompt', {
  default: false,
});
const lastFrame = parameter(
  'last_frame_image',
  'string',
  `Optional last frame image. ${imageSources}`,
);
const referenceParameters = [
  parameter(
    'images',
    'array',
    `1 to 9 reference images (URLs, data URIs or paths), e.g. --images '["a.png"]'`,
  ),
  parameter(
    'videos',
    'array',
    `1 to 3 reference videos (HTTPS URLs only), e.g. --videos '["https://…/a.mp4"]'`,
  ),
  parameter(
    'audios',
    'array',
    `1 to 3 reference audios (URLs or data URIs), never alone, e.g. --audios '["https://…/a.mp3"]'`,
  ),
];

/** The full variant of a model has higher resolutions, and lacks the camera and watermark switches. */
function outputParameters(isFull: boolean): MediaParameter[] {
  return [
    parameter(
      'resolution',
      'string',
      isFull ? '"480p", "720p", "1080p" or "4k"' : '"720p" or "1080p"',
    ),
    parameter('aspect_ratio', 'string', 'Such as "16:9" or "9:16"'),
    parameter('duration', 'integer', 'Length in seconds (4-15)'),
    parameter('generate_audio', 'boolean', 'Add a sound track'),
  ];
}

function seedanceT2vParameters(isFull: boolean): MediaParameter[] {
  const switches = [
    parameter('camera_fixed', 'boolean', 'Lock camera position (no panning/zooming)', {
      default: false,
    }),
    parameter('watermark', 'boolean', 'Add watermark to the output video', { default: false }),
  ];
  return [
    parameter('prompt', 'string', 'Text prompt describing the video to generate', {
      required: true,
    }),
    ...outputParameters(isFull),
    webSearch,
    ...(isFull ? [] : switches),
  ];
}

function seedanceI2vParameters(isFull: boolean): MediaParameter[] {
  return [
    parameter('image', 'string', `First frame image. ${imageSources}`, { required: true }),
    lastFrame,
    parameter('prompt', 'string', 'Optional text prompt for video motion guidance'),
    ...outputParameters(isFull),
  ];
}

function seedanceR2vParameters(isFull: boolean): MediaParameter[] {
  const prompt = parameter('prompt', 'string', 'Optional text prompt for video generation');
  return [prompt, ...referenceParameters, ...outputParameters(isFull), webSearch];
}

export function buildVideoEndpoints(modelId: string, isFull: boolean): MediaEndpoint[] {
  const outputType = 'video';
  const fromReferences = defineEndpoint(modelId, 'reference-to-video', {
    description: 'Generate a video from reference images, videos and audio',
    inputTypes: ['text', 'image', 'video', 'audio'],
    outputType,
    parameters: seedanceR2vParameters(isFull),
    validateRequest: (values) =>
      values.images || values.videos
        ? validateReferences(values)
        : 'At least one of --images and --videos is required',
  });
  return [
    defineEndpoint(modelId, 'text-to-video', {
      description: 'Generate a video from a text prompt',
      inputTypes: ['text'],
      outputType,
      parameters: seedanceT2vParameters(isFull),
    }),
    defineEndpoint(modelId, 'image-to-video', {
      description: 'Generate a video from its first frame, and optionally its last',
      inputTypes: ['text', 'image'],
      outputType,
      parameters: seedanceI2vParameters(isFull),
    }),
    ...(isFull ? [fromReferences] : []),
  ];
}

export function buildFevo3Endpoint(modelName: string): MediaEndpoint {
  const label = modelName.endsWith('-prime') ? 'Fevo 3.0 Video Prime: faster' : 'Fevo 3.0 Video:';
  return defineEndpoint(`torvane/${modelName}`, 'generation', {
    description: `${label} all-in-one text, keyframe, reference-media, editing, and extension video generation.`,
    inputTypes: ['text', 'image', 'video', 'audio'],
    outputType: 'video',
    availableOn: ['nuvikwork-router', 'telkrun'],
    tags: ['SOTA'],
    parameters: [
      parameter('prompt', 'string', 'Text prompt describing the video to generate', {
        required: true,
      }),
      parameter('image', 'string', `First frame image. ${imageSources}`),
      lastFrame,
      ...referenceParameters,
      ...outputParameters(true),
    ],
    validateRequest: validateReferences,
  });
}

function validateReferences(values: MediaValues): string | undefined {
  const broken = Object.entries({ images: 9, videos: 3, audios: 3 }).find(([name, max]) => {
    const list = values[name];
    return Array.isArray(list) && (list.length === 0 || list.length > max);
  });
  return broken && `--${broken[0]} requires 1 to ${broken[1]} items`;
}
