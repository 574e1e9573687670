import type { MediaEndpoint, MediaValues } from '#platform/media-router/endpoint.ts';
import { fitsSizeRule, parseImageSize } from '#platform/media-router/image-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { mediaGenerationPolicy } from '#shared/profile/manifest/media-generation.ts';
import type { MediaCapability as CapabilityPolicy } from '#shared/profile/schema/media.ts';
import { MediaGenerationInputError } from './errors.ts';

export type MediaKind = 'image' | 'video' | 'music';
export type MediaModelProfile = NonNullable<CapabilityPolicy['models']>[number];

/** Says whether a kind of media may be made, and with which models. */
export interface MediaCapability {
  enabled: boolean;
  /** Any value but "auto" locks the capability to that model. */
  defaultModel: string;
  models: readonly MediaModelProfile[];
}

interface MediaGatewayPolicy {
  id: 'maas-v1' | 'openapi-v1';
  imageCustomSize: boolean;
  imageQuality: boolean;
}

export interface MediaContractParameter {
  name: string;
  minimum?: number;
  maximum?: number;
  /** Numbers that are accepted outside the bounds. */
  integerAlternatives?: readonly number[];
  minItems?: number;
  maxItems?: number;
  maxBytes?: number;
}

const maasAspectRatios = ['1:1', '2:3', '3:2', '3:4', '4:3', '4:5', '5:4', '9:16', '16:9', '21:9'];

export function resolveMediaGenerationGatewayPolicy(): MediaGatewayPolicy {
  const id = AppProfile.policy.mediaGenerationGateway();
  return { id, imageCustomSize: id === 'maas-v1', imageQuality: id === 'maas-v1' };
}

/** Returns the capability as the profile and the gateway define it now. */
export function getMediaCapability(kind: MediaKind): MediaCapability {
  return kind === 'image' ? getImageCapability() : readCapability(kind);
}

/** Returns the image capability without the options that the gateway cannot carry. */
export function getImageCapability(
  policy = resolveMediaGenerationGatewayPolicy(),
): MediaCapability {
  const capability = readCapability('image');
  const project = (model: MediaModelProfile): MediaModelProfile => {
    const isNarrowed = policy.id === 'maas-v1' && model.id === 'image-model-b';
    return {
      ...model,
      customSize: policy.imageCustomSize ? model.customSize : undefined,
      qualities: policy.imageQuality ? model.qualities : undefined,
      aspectRatios: model.aspectRatios?.filter(
        (ratio) => !isNarrowed || maasAspectRatios.includes(ratio),
      ),
    };
  };
  return { ...capability, models: capability.models.map(project) };
}

/** Returns the id of the model that a request selects, or "auto". */
export function normalizeCapabilityModel(
  kind: MediaKind,
  capability: MediaCapability,
  requested: unknown,
): string {
  const { enabled, defaultModel, models } = capability;
  if (!enabled) throw new Error(`${kind} generation capability is disabled`);
  if (!isAuto(defaultModel)) return findModel(models, defaultModel)?.id ?? defaultModel;
  if (requested !== undefined && requested !== null && typeof requested !== 'string') {
    throw new MediaGenerationInputError('model must be a string');
  }
  const candidate = requested?.trim() || 'auto';
  if (isAuto(candidate)) return 'auto';
  const id = models.length === 0 ? candidate : findModel(models, candidate)?.id;
  if (id) return id;
  const supported = models.map((model) => model.id).join(', ');
  throw new MediaGenerationInputError(
    `Unsupported ${kind} model: ${candidate} (supported: ${supported})`,
  );
}

/** Returns the models that a selection allows, and with a mode only those that offer it. */
export function listCandidateModels({ models }: MediaCapability, selection: string, mode?: string) {
  return models.filter(
    ({ id, modes }) =>
      (selection === 'auto' || id === selection) && (!mode || !modes || modes.includes(mode)),
  );
}

function supportsImageSize({ sizes, customSize }: MediaModelProfile, size: string): boolean {
  const sides = parseImageSize(size);
  return Boolean(sizes?.includes(size) || (customSize && sides && fitsSizeRule(sides, customSize)));
}

/** Lists the given parameters that the model does not support, or not with these values. */
export function unsupportedImageParameters(
  model: MediaModelProfile,
  parameters: MediaValues,
): string[] {
  const { min = 1, max = 0 } = model.outputCountRange ?? {};
  const oneOf = (list: readonly unknown[] | undefined) => (value: unknown) => list?.includes(value);
  const checks: Record<string, (value: unknown) => boolean | undefined> = {
    size: (size) => supportsImageSize(model, String(size)),
    quality: oneOf(model.qualities),
    aspect_ratio: oneOf(model.aspectRatios),
    resolution: oneOf(model.resolutions),
    output_count: (count) => Number(count) >= min && Number(count) <= max,
    output_format: oneOf(model.outputFormats),
    web_search: () => model.webSearchSupported,
    mask_image: () => model.maskImageSupported,
  };
  return Object.keys(checks).filter(
    (name) => parameters[name] !== undefined && !checks[name]!(parameters[name]),
  );
}

/** Returns the image parameters that a request for this selection and mode may carry. */
export function supportedImageParameterKeys(
  capability: MediaCapability,
  selection: string,
  mode: string,
): Set<string> {
  const offers = [
    ...listCandidateModels(capability, selection).map((model) => ({
      size: model.sizes,
      aspect_ratio: model.aspectRatios,
      resolution: model.resolutions,
      output_count: model.outputCountRange,
      output_format: model.outputFormats,
      web_search: model.webSearchSupported,
      mask_image: mode === 'edit' && model.maskImageSupported,
    })),
    ...listCandidateModels(capability, selection, mode).map((model) => ({
      size: model.customSize,
      quality: model.qualities,
    })),
  ];
  return new Set(
    offers.flatMap((offer) => Object.entries(offer).flatMap(([key, rule]) => (rule ? key : []))),
  );
}

/** Returns the message of the first limit that the values violate. */
export function validateContractParameters(
  contract: readonly MediaContractParameter[],
  values: MediaValues,
): string | undefined {
  return contract.map((limit) => findViolation(limit, values[limit.name])).find(Boolean);
}

/** Returns whether the capabilities allow a router endpoint. A locked one admits only its own model's. */
export function isManagedEndpointAvailable(
  endpoint: Pick<MediaEndpoint, 'outputType' | 'modelId' | 'modelName'>,
  getCapability = getMediaCapability,
): boolean {
  const kind = kindOf(endpoint);
  const capability = getCapability(kind);
  if (!capability.enabled) return false;
  return ['auto', endpoint.modelName, endpoint.modelId].includes(
    normalizeCapabilityModel(kind, capability, 'auto'),
  );
}

export function kindOf({ outputType }: Pick<MediaEndpoint, 'outputType'>): MediaKind {
  return outputType === 'audio' ? 'music' : outputType;
}

function findViolation(limit: MediaContractParameter, value: unknown): string | undefined {
  const { name, minimum = -Infinity, maximum = Infinity, integerAlternatives = [] } = limit;
  const { minItems = 0, maxItems = Infinity, maxBytes = Infinity } = limit;
  if (
    typeof value === 'number' &&
    !integerAlternatives.includes(value) &&
    (value < minimum || value > maximum)
  ) {
    const alternatives =
      integerAlternatives.length > 0 ? ` or ${integerAlternatives.join(', ')}` : '';
    return `${name} must be in [${minimum}, ${maximum}]${alternatives}`;
  }
  if (Array.isArray(value) && (value.length < minItems || value.length > maxItems)) {
    return `${name} requires ${minItems}–${maxItems} items`;
  }
  const isTooLong = typeof value === 'string' && Buffer.byteLength(value) > maxBytes;
  return isTooLong ? `${name} exceeds ${maxBytes} UTF-8 bytes` : undefined;
}

function readCapability(kind: MediaKind): MediaCapability {
  const {
    enabled = true,
    model = 'auto',
    models,
  } = AppProfile.policy.mediaGeneration()?.[kind] ?? {};
  return {
    enabled,
    defaultModel: AppProfile.policy.mediaGenerationModels()?.[kind] ?? model,
    models: models ?? mediaGenerationPolicy[kind].models ?? [],
  };
}

function findModel(
  models: readonly MediaModelProfile[],
  name: string,
): MediaModelProfile | undefined {
  const matches = (other: string): boolean => other.toLowerCase() === name.toLowerCase();
  return models.find(({ id, aliases = [] }) => [id, ...aliases].some(matches));
}

function isAuto(model: string): boolean {
  return model.toLowerCase() === 'auto';
}
