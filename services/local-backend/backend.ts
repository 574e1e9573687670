import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { AddressMap } from '#shared/address-map.ts';
import { nonProductionOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { loadCertificates } from './core/certificates.ts';
import { readJsonFile, writePrivateFile } from './core/private-file.ts';
import { listen } from './core/server.ts';
import type { Services, ServicesOptions } from './services.ts';

export interface BackendOptions extends ServicesOptions {
  /** The one of the last start if not given; any other one if that is taken. */
  port?: number;
}

export interface Backend {
  addressMap: AddressMap;
  services: () => Promise<Services>;
  close: () => Promise<void>;
}

const origins = [serviceOrigins, nonProductionOrigins.test, nonProductionOrigins.staging];
const hosts = origins
  .flatMap((group) => Object.values(group))
  .map((origin) => new URL(origin).host);

export function addressMapFile(folder: string): string {
  return path.join(folder, 'address-map.json');
}

/** The map that the last start left in the folder. */
export function readAddressMap(folder: string): AddressMap | undefined {
  return readJsonFile(addressMapFile(folder)) as AddressMap | undefined;
}

/**
 * Opens the port, on which every service answers under every host name, and writes the address map. The
 * port stays the same from start to start, so an application that runs already finds the way again.
 */
export async function startBackend(options: BackendOptions): Promise<Backend> {
  const { folder } = options;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const certificates = await loadCertificates(folder, hosts);

  // Loading the services takes longer than all the rest, so it happens behind the open port.
  let loading: Promise<Services> | undefined;
  const services = (): Promise<Services> => {
    loading ??= import('./services.ts')
      .then(({ createServices }) => createServices(options))
      .catch((error: unknown) => {
        // A damaged file of the folder may be mended before the next request.
        loading = undefined;
        throw error;
      });
    return loading;
  };
  const server = await listen({
    certificates,
    preferredPort: options.port ?? Object.values(readAddressMap(folder)?.hosts ?? {})[0] ?? 0,
    handle: async (request, response, isSecure) => {
      const loaded = await services().catch(() => undefined);
      if (loaded) await loaded.router.handle(request, response, isSecure);
      else response.writeHead(503).end();
    },
  });
  const addressMap = {
    hosts: Object.fromEntries(hosts.map((host) => [host, server.port])),
    certificateAuthority: certificates.authority,
    clientIdentity: certificates.clientIdentity,
  };
  writePrivateFile(addressMapFile(folder), JSON.stringify(addressMap, null, 2));
  return { addressMap, services, close: server.close };
}
