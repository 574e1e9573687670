import { listExposedEndpoints } from '#platform/media-router/catalogue.ts';
import {
  type MediaEndpoint,
  type MediaValues,
  withoutAbsent,
} from '#platform/media-router/endpoint.ts';
import { readParameters } from '#platform/media-router/parameters.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  getMediaCapability,
  listCandidateModels,
  type MediaContractParameter,
  type MediaKind,
  type MediaModelProfile,
  normalizeCapabilityModel,
  supportedImageParameterKeys,
  unsupportedImageParameters,
  validateContractParameters,
} from './capabilities.ts';
import { MediaGenerationInputError } from './errors.ts';

export interface MediaRequest {
  endpoint: MediaEndpoint;
  body: MediaValues;
}

export type IsOffered = (endpoint: MediaEndpoint) => boolean;

const contract: MediaContractParameter[] = [
  { name: 'prompt', maxBytes: 32_000 },
  { name: 'images', minItems: 1, maxItems: 9 },
];

const actionsByMode: Readonly<Record<string, string>> = {
  generate: 'generation',
  edit: 'edit',
  text_to_video: 'text-to-video',
  image_to_video: 'image-to-video',
  first_last_frame_to_video: 'image-to-video',
  reference_images_to_video: 'reference-to-video',
};

/** Turns the arguments of a generation tool into a request to the first allowed model that supports them all. */
export function buildMediaRequest(
  kind: MediaKind,
  input: MediaValues,
  isOffered: IsOffered,
): MediaRequest {
  const { model: requested, output_name: _name, artifact_purpose: _purpose, ...values } = input;
  const capability = getMediaCapability(kind);
  const selection = normalizeCapabilityModel(kind, capability, requested);
  if (values.images !== undefined) values.images = stringArray(values, 'images');
  const violation = validateContractParameters(contract, values);
  if (violation) throw new MediaGenerationInputError(violation);

  const mode = modeOf(kind, values);
  const candidates = listCandidateModels(capability, selection, mode).flatMap((model) => {
    const endpoint = listExposedEndpoints().find(
      (each) =>
        each.modelName === model.id && each.action === actionsByMode[mode] && isOffered(each),
    );
    return endpoint ? { endpoint, unsupported: findUnsupported(kind, model, values) } : [];
  });
  const chosen = candidates.find(({ unsupported }) => unsupported.length === 0);
  if (chosen) {
    const { output_count: n, ...rest } = values;
    return { endpoint: chosen.endpoint, body: toBody(chosen.endpoint, { ...rest, n }) };
  }
  if (!candidates[0])
    throw new MediaGenerationInputError(`No available ${kind} model offers ${mode}`);
  const keys =
    kind === 'image' ? [...supportedImageParameterKeys(capability, selection, mode)] : [];
  const hint =
    keys.length > 0 ? ` (offered: ${keys.join(', ')}; not every model takes all of them)` : '';
  throw new MediaGenerationInputError(
    `Unsupported ${kind} parameters: ${candidates[0].unsupported.join(', ')}${hint}`,
  );
}

function toBody(endpoint: MediaEndpoint, fields: MediaValues): MediaValues {
  try {
    const values = readParameters(endpoint, withoutAbsent(fields));
    return endpoint.buildBody?.(values) ?? values;
  } catch (error) {
    throw new MediaGenerationInputError(errorMessage(error));
  }
}

function modeOf(kind: MediaKind, { images, image, last_frame_image }: MediaValues): string {
  if (kind !== 'video') return images ? 'edit' : 'generate';
  if (images) return 'reference_images_to_video';
  if (last_frame_image) return 'first_last_frame_to_video';
  return image ? 'image_to_video' : 'text_to_video';
}

function findUnsupported(kind: MediaKind, model: MediaModelProfile, values: MediaValues): string[] {
  if (kind !== 'video') return kind === 'image' ? unsupportedImageParameters(model, values) : [];
  const { min = 0, max = Infinity } = model.duration ?? {};
  const support = {
    resolution: model.resolutions?.some((resolution) => resolution === values.resolution),
    aspect_ratio: model.aspectRatioSupported,
    generate_audio: model.generateAudioSupported,
    duration: Number(values.duration) >= min && Number(values.duration) <= max,
  };
  return Object.entries(support).flatMap(([name, isOk]) =>
    values[name] === undefined || isOk ? [] : name,
  );
}

function stringArray(values: MediaValues, key: string): string[] {
  const list = values[key];
  if (!Array.isArray(list) || list.length === 0)
    throw new MediaGenerationInputError(`${key} must be a non-empty array`);
  return list.map((item: unknown) => {
    if (typeof item === 'string' && item.trim()) return item.trim();
    throw new MediaGenerationInputError(`${key} must contain only non-empty strings`);
  });
}
