import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { FallbackIPs } from '#main/lib/network/httpdns/httpdns-routing.ts';
import type { NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  network: Pick<NetworkRuntime, 'updateEndpoint' | 'configureFallbackIPs'>;
  getCacheFile: () => string;
  log: CategoryLogger;
}

const cacheSchema = z.object({
  endpoint: z.string(),
  fallbackIpMap: z.record(z.string(), z.array(z.string())),
});

/** Applies the inference endpoint of the user's region, and remembers it for the next start. */
export class RegionEndpoints {
  readonly #deps: Deps;
  readonly #changed = new Emitter<{ previousEndpointId: string | undefined }>();
  readonly onInferEndpointChanged = this.#changed.on;
  #baseUrl: string | undefined;
  #generation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getInferEndpointSnapshot(): { baseUrl?: string; endpointId?: string; generation: number } {
    const baseUrl = this.#baseUrl;
    return { baseUrl, endpointId: baseUrl && new URL(baseUrl).host, generation: this.#generation };
  }

  /** Applies the region API's answer. An address without HTTPS is ignored, but the fallback addresses are not. */
  async updateRegionEndpoints(
    baseUrl: string | undefined,
    fallbackIpMap: FallbackIPs,
  ): Promise<void> {
    const { network, log } = this.#deps;
    const { endpointId: previousEndpointId } = this.getInferEndpointSnapshot();
    if (baseUrl?.startsWith('https://') && URL.canParse(baseUrl)) {
      if (baseUrl !== this.#baseUrl) {
        const { host } = new URL(baseUrl);
        const region = /\b(us|sg|jp)\b/.exec(host)?.[1] ?? 'fixed';
        log.info('Region infer endpoint updated from API', { endpoint: host.slice(-8), region });
        this.#generation += 1;
      }
      this.#baseUrl = baseUrl;
      network.updateEndpoint(baseUrl);
    }
    network.configureFallbackIPs(fallbackIpMap);
    const isEmpty = Object.keys(fallbackIpMap).length === 0;
    log.debug(`Fallback IP map ${isEmpty ? 'cleared in' : 'forwarded to'} NetworkRuntime from API`);
    if (this.#baseUrl) await this.#saveToLocalCache(this.#baseUrl, fallbackIpMap);
    this.#changed.emit({ previousEndpointId });
  }

  /** Applies the answer of an earlier run, unless a new one has arrived. */
  async restore(): Promise<void> {
    const text = await readFile(this.#deps.getCacheFile(), 'utf8').catch(() => '');
    const cached = cacheSchema.safeParse(parseJson(text)).data;
    if (cached && !this.#baseUrl)
      await this.updateRegionEndpoints(cached.endpoint, cached.fallbackIpMap);
  }

  async #saveToLocalCache(endpoint: string, fallbackIpMap: FallbackIPs): Promise<void> {
    try {
      const file = this.#deps.getCacheFile();
      await mkdir(path.dirname(file), { recursive: true });
      await writeFileAtomic(
        file,
        JSON.stringify({ endpoint, fallbackIpMap, updatedAt: Date.now() }, null, 2),
      );
    } catch (error) {
      this.#deps.log.debug('Failed to save region cache', { error: errorMessage(error) });
    }
  }
}
