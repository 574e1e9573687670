import { resolveOpenApiDomain } from '#main/lib/config/endpoints/domains.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import type { ProbeTarget, ProbeTargetKind } from '#shared/network-probe.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { healthCheckPath } from '../transport/proxy-transport.ts';

export interface ProbeTargetRequest {
  targets?: ProbeTarget[];
  endpoint?: string;
  /** Limits the product's own targets to these kinds. */
  kinds?: ProbeTargetKind[];
}

interface TargetAddress extends Partial<Pick<ProbeTarget, 'label' | 'requireHttpSuccess'>> {
  kind: ProbeTargetKind;
  url: string;
}

/** Says where the application currently sends its requests. */
export interface RuntimeInfo {
  /** The model gateway's origin. */
  endpoint: string;
  openApiDomain: string;
  fallbackDomains: string[];
  /** The profile's own list, which replaces the default targets. */
  configuredTargets?: readonly TargetAddress[];
  isManaged: (url: URL) => boolean;
}

export function getProbeTargets(request: ProbeTargetRequest, info: RuntimeInfo): ProbeTarget[] {
  if (request.targets) return request.targets;
  if (request.endpoint) return [createProbeTargetFromEndpoint(request.endpoint, info)];
  const service = (kind: ProbeTargetKind, origin: string): TargetAddress => ({
    kind,
    url: origin + healthCheckPath,
  });
  const addresses = info.configuredTargets ?? [
    service('core-api', `https://${info.openApiDomain}`),
    service('infer', info.endpoint),
    ...info.fallbackDomains.map((domain) => service('runtime', `https://${domain}`)),
  ];
  return addresses
    .filter(({ kind }) => request.kinds?.includes(kind) ?? true)
    .filter(({ url }, index, all) => all.findIndex((other) => other.url === url) === index)
    .map((address) => createProbeTarget(address, info));
}

/** Creates a target whose health request goes to the given URL. */
export function createProbeTarget(
  { kind, url, label, requireHttpSuccess = true }: TargetAddress,
  { isManaged }: Pick<RuntimeInfo, 'isManaged'>,
): ProbeTarget {
  const address = new URL(url);
  return {
    id: `${kind}:${address.host}${address.pathname}`,
    label: label ?? address.host,
    kind,
    domain: address.hostname,
    url: address.origin,
    healthCheckPath: address.pathname,
    supportsHttpdns: isManaged(address),
    requireHttpSuccess,
  };
}

function createProbeTargetFromEndpoint(endpoint: string, info: RuntimeInfo): ProbeTarget {
  const isUrl = /^https?:/i.test(endpoint) && URL.canParse(endpoint);
  const url = new URL(healthCheckPath, isUrl ? endpoint : `https://${info.openApiDomain}/`).href;
  const target = createProbeTarget({ kind: 'custom', url, label: 'Custom Endpoint' }, info);
  return { ...target, id: 'custom-endpoint' };
}

/** Returns the addresses of the active deployment. */
export function readDeploymentAddresses() {
  return {
    endpoint: getServiceEndpoints().getModelCatalogEndpoint().origin,
    openApiDomain: resolveOpenApiDomain(),
    configuredTargets: AppProfile.effective?.network?.policy?.probeTargets,
  };
}
