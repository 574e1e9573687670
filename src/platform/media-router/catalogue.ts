import { buildAudioEndpoints } from './audio-endpoints.ts';
import { handleOf, type MediaEndpoint } from './endpoint.ts';
import { buildNuvikImage3Endpoints, buildOpenImageEndpoints } from './image-endpoints.ts';
import { buildFevo3Endpoint, buildVideoEndpoints } from './video-endpoints.ts';

type Handle = Pick<MediaEndpoint, 'modelId' | 'action'>;

/** A public name of a registered endpoint. */
interface ExposedEndpointSpec
  extends
    Handle,
    Partial<Pick<MediaEndpoint, 'provider' | 'modelName' | 'description' | 'tags' | 'apiPath'>> {
  real: Handle;
}

const registered = [
  ...buildOpenImageEndpoints(),
  ...buildNuvikImage3Endpoints('image-3', 'Image 3', ['nuvikwork-router']),
  ...buildVideoEndpoints('nuvikwork/video-model-a', true),
  ...buildVideoEndpoints('torvane/brisko-1.0', false),
  buildFevo3Endpoint('fevo-3.0'),
  buildFevo3Endpoint('fevo-3.0-prime'),
  ...buildAudioEndpoints(),
];

/** Every endpoint is exposed under its own name. */
const exposedSpecs: ExposedEndpointSpec[] = registered.map(({ modelId, action }) => ({
  modelId,
  action,
  real: { modelId, action },
}));

/** Maps the handles that older skills use to the current ones. */
const legacyHandles = new Map([
  ['nuvikwork/image-model-a/generate', 'nuvikwork/image-model-a/generation'],
  ['nuvikwork/image-model-b/generate', 'nuvikwork/image-model-b/generation'],
]);

export function listExposedEndpoints(): MediaEndpoint[] {
  return exposedSpecs.map(buildExposed);
}

/** Accepts `provider/model/action`, and `provider/model` for a model that has one action. */
export function resolveExposedEndpoint(handle: string): MediaEndpoint {
  const current = legacyHandles.get(handle) ?? handle;
  const [spec, ...others] = exposedSpecs.filter(
    (each) => handleOf(each) === current || each.modelId === current,
  );
  if (!spec) {
    throw new Error(
      `Model endpoint '${handle}' not found. Use 'nuvikwork-router list' to see available models.`,
    );
  }
  if (others.length === 0) return buildExposed(spec);
  const handles = [spec, ...others].map(handleOf).join(', ');
  throw new Error(`Multiple actions found for '${handle}'. Please specify one of: ${handles}`);
}

function buildExposed({ real, ...spec }: ExposedEndpointSpec): MediaEndpoint {
  const endpoint = registered.find((each) => handleOf(each) === handleOf(real));
  if (endpoint) return { ...endpoint, ...spec };
  throw new Error(
    `Exposed alias '${handleOf(spec)}' targets unregistered endpoint '${handleOf(real)}'.`,
  );
}
