import { createHash, X509Certificate } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { AddressMap } from '#shared/address-map.ts';
import {
  featureOrigins,
  nonProductionOrigins,
  premiumOrigins,
  serviceOrigins,
} from '#shared/profile/origins.ts';
import { loadCertificates } from './core/certificates.ts';
import { readJsonFile, removeUnfinishedWrites, writePrivateFile } from './core/private-file.ts';
import { listen } from './core/server.ts';
import { DiscoverySigner } from './devices/discovery.ts';
import { siteHosts } from './sites.ts';
import type { Services, ServicesOptions } from './services.ts';

export interface BackendOptions extends Omit<ServicesOptions, 'localName'> {
  /** May be a promise, so that a slow lookup does not delay the opening of the port. */
  localName: string | Promise<string>;
  /** Defaults to the port of the previous start. Any free port is used if it is taken. */
  port?: number;
}

export interface Backend {
  addressMap: AddressMap;
  services: () => Promise<Services>;
  close: () => Promise<void>;
}

const origins = [serviceOrigins, premiumOrigins, ...Object.values(nonProductionOrigins)];
const hosts = origins
  .flatMap((group): string[] => Object.values(group))
  .concat(
    featureOrigins.appUpdates,
    featureOrigins.contentNetwork,
    featureOrigins.growth,
    featureOrigins.mcp,
    featureOrigins.upgrade,
  )
  .map((origin) => new URL(origin).host);

/** The agents of background tasks can change these, and put links there. */
export const agentFolders = /[\\/]tasks[\\/][^\\/]+[\\/](?:work|home|user)$/;

export function addressMapFile(folder: string): string {
  return path.join(folder, 'address-map.json');
}

/** Returns the address map that the previous start wrote. */
export function readAddressMap(folder: string): AddressMap | undefined {
  return readJsonFile(addressMapFile(folder)) as AddressMap | undefined;
}

/**
 * Opens the one port that serves all hosts and writes the address map. The port is kept between starts, so that
 * a running application can reconnect.
 */
export async function startBackend(options: BackendOptions): Promise<Backend> {
  const { folder } = options;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const certificates = await loadCertificates(folder, [...hosts, ...siteHosts]);

  // Loading the services is the slowest step, so the port opens first.
  let loading: Promise<Services> | undefined;
  const services = (): Promise<Services> => {
    loading ??= import('./services.ts')
      .then(async ({ createServices }) =>
        createServices({ ...options, localName: await options.localName }),
      )
      .catch((error: unknown) => {
        // The next request tries again, since a damaged state file may have been repaired by then.
        loading = undefined;
        throw error;
      });
    return loading;
  };
  const former = readAddressMap(folder)?.hosts ?? {};
  const sites = await listen({
    certificates,
    preferredPort: former[siteHosts[0]] ?? 0,
    isPublic: true,
    handle: async (request, response, isSecure) => {
      const loaded = await services().catch(() => undefined);
      if (loaded) await loaded.siteRouter.handle(request, response, isSecure);
      else response.writeHead(503).end();
    },
  });
  const server = await listen({
    certificates,
    preferredPort: options.port ?? Object.values(former)[0] ?? 0,
    handle: async (request, response, isSecure) => {
      const loaded = await services().catch(() => undefined);
      if (loaded) await loaded.router.handle(request, response, isSecure);
      else response.writeHead(503).end();
    },
    upgrade: async (request, connection, head) => {
      const loaded = await services().catch(() => undefined);
      if (loaded) loaded.sockets.upgrade(request, connection, head);
      else connection.destroy();
    },
  });
  const close = async (): Promise<void> => {
    const loaded = await loading?.catch(() => undefined);
    await loaded?.close();
    await Promise.all([server.close(), sites.close()]);
  };
  const addressMap = {
    hosts: Object.fromEntries([
      ...hosts.map((host) => [host, server.port]),
      ...siteHosts.map((host) => [host, sites.port]),
    ]),
    sites: { hosts: [...siteHosts], keyDigest: digestKey(certificates.certificate) },
    certificateAuthority: certificates.authority,
    clientIdentity: certificates.clientIdentity,
    gatewayDiscovery: new DiscoverySigner(folder).configuration,
  };
  writePrivateFile(addressMapFile(folder), JSON.stringify(addressMap, null, 2));
  removeUnfinishedWrites(folder, agentFolders).catch(() => {});
  return { addressMap, services, close };
}

function digestKey(certificate: string): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}
