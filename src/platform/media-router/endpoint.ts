export type MediaValues = Record<string, unknown>;
export type MaterialKind = 'image' | 'video' | 'audio';

export interface MediaParameter {
  name: string;
  type: 'string' | 'integer' | 'number' | 'boolean' | 'array' | 'object';
  description: string;
  required?: boolean;
  default?: unknown;
  /** The bounds of a text, in characters. */
  minLength?: number;
  maxLength?: number;
  nullable?: boolean;
}

/** One operation of one model. Its handle is `modelId/action`. */
export interface MediaEndpoint {
  modelId: string;
  action: string;
  provider: string;
  modelName: string;
  description: string;
  inputTypes: readonly ('text' | MaterialKind)[];
  outputType: MaterialKind;
  apiPath: string;
  availableOn: readonly string[];
  /** The member of a finished task that lists its outputs. */
  resultKey: string;
  tags: readonly string[];
  parameters: readonly MediaParameter[];
  /** Returns what is wrong with the values, beyond their types. */
  validateRequest?: (values: MediaValues) => string | undefined;
  /** Nests the values where the service expects that. Without it, they are the body. */
  buildBody?: (values: MediaValues) => MediaValues;
}

/** Names the kind of reference media that each request field carries. */
export const materialKinds: ReadonlyMap<string, MaterialKind> = new Map([
  ['image', 'image'],
  ['images', 'image'],
  ['last_frame_image', 'image'],
  ['mask_image', 'image'],
  ['videos', 'video'],
  ['audios', 'audio'],
]);

type EndpointDetails = Pick<
  MediaEndpoint,
  'description' | 'inputTypes' | 'outputType' | 'parameters'
> &
  Partial<MediaEndpoint>;

export function defineEndpoint(
  modelId: string,
  action: string,
  details: EndpointDetails,
): MediaEndpoint {
  const [provider = '', modelName = ''] = modelId.split('/');
  return {
    modelId,
    action,
    provider,
    modelName,
    apiPath: `/vendors/${provider}/v1/${modelName}/${action}`,
    availableOn: ['nuvikwork-router'],
    resultKey: `${details.outputType}s`,
    tags: [],
    ...details,
  };
}

export function parameter(
  name: string,
  type: MediaParameter['type'],
  description: string,
  rules: Omit<MediaParameter, 'name' | 'type' | 'description'> = {},
): MediaParameter {
  return { name, type, description, ...rules };
}

export function handleOf({ modelId, action }: Pick<MediaEndpoint, 'modelId' | 'action'>): string {
  return `${modelId}/${action}`;
}

export function withoutAbsent(values: MediaValues): MediaValues {
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined));
}
