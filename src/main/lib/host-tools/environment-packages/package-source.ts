import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { type EnvironmentPackage, packageAnswerSchema } from '#shared/agent-services.ts';
import { parseJson } from '#shared/json.ts';
import { isPlainAddress } from '#shared/profile/urls.ts';

interface Deps {
  /** Calls the product's own service. */
  services: {
    getOffer: () => Promise<{ hasPackages: boolean }>;
    findPackage: PackageSource['findPackage'];
  };
  /** Returns the address of the organisation's own mirror, if it has one. */
  getMirrorUrl: () => string | undefined;
  fetch: typeof globalThis.fetch;
}

interface PackageSource {
  isEnabled: () => Promise<boolean>;
  findPackage: (query: string, signal: AbortSignal) => Promise<EnvironmentPackage | null>;
}

const maxAnswerBytes = 64 * 1024;
const timeoutMs = 15_000;

/**
 * Finds packages on the organisation's mirror, or with the product's service if there is no mirror. A mirror without HTTPS
 * offers nothing. It gets no credentials.
 */
export function createPackageSource({ services, getMirrorUrl, fetch }: Deps): PackageSource {
  const isUsable = (mirror: string): boolean => isPlainAddress(mirror, { path: true });
  return {
    async isEnabled() {
      const mirror = getMirrorUrl();
      return mirror === undefined ? (await services.getOffer()).hasPackages : isUsable(mirror);
    },
    async findPackage(query, signal) {
      const mirror = getMirrorUrl();
      if (mirror === undefined) return services.findPackage(query, signal);
      if (!isUsable(mirror)) throw new Error('The address of the package mirror must use HTTPS');
      const response = await fetch(`${mirror.replace(/(?<!\/)\/+$/, '')}/packages?${query}`, {
        signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
      });
      if (!response.ok) throw new Error(`The package mirror answered with ${response.status}`);
      const body = Buffer.from(await readBoundedBody(response, maxAnswerBytes)).toString();
      const { data } = packageAnswerSchema.safeParse(parseJson(body));
      if (!data) throw new Error('The package mirror sent no usable answer');
      return data.package;
    },
  };
}
