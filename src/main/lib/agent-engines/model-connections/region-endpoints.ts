import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { ServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import type { NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';

interface Deps {
  endpoints: Pick<ServiceEndpoints, 'setRegionalModelGateway'>;
  network: Pick<NetworkRuntime, 'updateEndpoint' | 'configureFallbackIPs'>;
  /** Returns the file that keeps the latest answer for diagnostics. */
  getCacheFile: () => string;
  /** Called when model requests go to another gateway from now on. */
  onEndpointChanged: () => void;
  log: CategoryLogger;
}

const regionSchema = z.object({
  /** The model gateway of the user's region. One without HTTPS counts as none. */
  endpoint: z
    .string()
    .optional()
    .transform((address) => normalizeHttpsOrigin(address)),
  /** Maps a domain to the addresses to try when it cannot be reached. */
  fallbackIpMap: z.record(z.string(), z.array(z.ipv4())).default({}),
});
type Region = z.output<typeof regionSchema>;

const noRegion: Region = { endpoint: undefined, fallbackIpMap: {} };

const regionGate = defineGate<Region>({
  key: 'models.region',
  defaultValue: noRegion,
  rule: (value) => regionSchema.safeParse(parseIfText(value)).data,
  // After a restart, the region of the last time applies until the service has answered.
  requireConfirmedInitialResponse: false,
  remoteOnly: true,
});

/** Sends model requests to the gateway that the service names for the signed-in user's region. */
export class RegionEndpoints {
  readonly #deps: Deps;
  #endpoint: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Follows the service's answers until disposed. */
  follow(): Dispose {
    const known = regionGate.get();
    if (known !== noRegion) void this.updateRegionEndpoints(known);
    return regionGate.onChange((region) => void this.updateRegionEndpoints(region));
  }

  async updateRegionEndpoints({ endpoint, fallbackIpMap }: Region): Promise<void> {
    const { endpoints, network, onEndpointChanged, log } = this.#deps;
    endpoints.setRegionalModelGateway(endpoint);
    network.updateEndpoint(endpoint ?? '');
    network.configureFallbackIPs(fallbackIpMap);
    if (endpoint !== this.#endpoint) {
      this.#endpoint = endpoint;
      log.info('Region infer endpoint updated', { endpoint });
      onEndpointChanged();
    }
    try {
      const file = this.#deps.getCacheFile();
      await mkdir(path.dirname(file), { recursive: true });
      const record = { endpoint, fallbackIpMap, updatedAt: Date.now() };
      await writeFileAtomic(file, JSON.stringify(record, null, 2));
    } catch (error) {
      log.debug('Failed to save region cache', { error: errorMessage(error) });
    }
  }
}
