import { describe, expect, it } from 'vitest';
import type { CategoryLogger } from '#shared/logger.ts';
import { silentLogger } from '#shared/logger.ts';
import { toRequestBytes } from '../../worker-kit/proxied-fetch.ts';
import { createAddressMap } from '../cloud.ts';
import {
  createIdentityNetworkClient,
  routeMsalNetworkThroughProxy,
} from './identity-network-client.ts';
import { probeLoginAuthority403, recordRequestEvidence } from './request-evidence.ts';
import { type WorkerFetch, WorkerNetwork } from './worker-network.ts';

const authority = 'https://login.microsoftonline.com/common/oauth2/v2.0/token';

describe('the worker network', () => {
  it.each([
    ['  ', { source: 'direct', mode: 'direct', hasProxy: false }],
    ['http://proxy.example:8080', { mode: 'http', hasProxy: true, scheme: 'http' }],
    ['https://proxy.example:8443', { mode: 'http', hasProxy: true, scheme: 'https' }],
    ['socks5://proxy.example:1080', { mode: 'socks', hasProxy: true, scheme: 'socks5' }],
  ])('applies the proxy "%s"', async (proxyUrl, applied) => {
    const network = new WorkerNetwork(createAddressMap(undefined));
    const snapshot = { source: 'system', proxyUrl, reason: 'start' };
    expect(await network.applyMicrosoft365WorkerProxy(snapshot, silentLogger)).toEqual({
      success: true,
      source: 'system',
      ...applied,
    });
    expect(network.generation).toBe(1);
  });

  it('refuses an invalid proxy and a stand-in on another machine', async () => {
    const network = new WorkerNetwork(createAddressMap(undefined));
    const snapshot = { source: 'manual', proxyUrl: 'ftp://proxy.example' };
    await expect(network.applyMicrosoft365WorkerProxy(snapshot, silentLogger)).rejects.toThrow(
      'PROXY_URL_INVALID',
    );
    expect(() => createAddressMap('http://stand-in.example')).toThrow('must name this machine');
  });

  it('sends text, forms, bytes and blobs through SOCKS, and nothing else', async () => {
    const message = 'Unsupported Microsoft 365 SOCKS request body type';
    const bodies = ['预算', new Blob(['预算']), new TextEncoder().encode('预算')];
    for (const body of bodies) {
      expect(Buffer.from((await toRequestBytes(body, message))!).toString()).toBe('预算');
    }
    await expect(toRequestBytes({} as never, message)).rejects.toThrow(message);
  });
});

describe('the network client of the identity library', () => {
  it('turns an unreadable answer into an error that the library understands', async () => {
    const html = new Response('<h1>Bad gateway</h1>', { status: 502, headers: { Via: 'proxy' } });
    const client = createIdentityNetworkClient(async () => html);
    expect(await client.sendPostRequestAsync(authority)).toEqual({
      status: 502,
      headers: { via: 'proxy', 'content-type': 'text/plain;charset=UTF-8' },
      body: {
        error: 'server_error',
        error_description: [
          'A server error occured.',
          'Http status code: 502',
          'Http status message: Unknown',
          'Headers: {"content-type":"text/plain;charset=UTF-8","via":"proxy"}',
        ].join('\n'),
      },
    });
  });

  it('gives up after the time-out', async () => {
    const hanging: WorkerFetch = (_url, init) =>
      new Promise((_resolve, reject) => {
        init?.signal?.addEventListener('abort', () => reject(init.signal?.reason));
      });
    const client = createIdentityNetworkClient(hanging);
    await expect(client.sendGetRequestAsync(authority, {}, 5)).rejects.toThrow(
      'Request time out after 5ms',
    );
  });

  it('is left out if the library has no configuration', () => {
    const warnings: string[] = [];
    const log: CategoryLogger = { ...silentLogger, warn: (message) => void warnings.push(message) };
    const network = { fetch, generation: 0 };
    expect(routeMsalNetworkThroughProxy({}, network, log)).toBe(false);
    expect(warnings).toHaveLength(1);
    const manager = { configuration: { system: {} } };
    expect(routeMsalNetworkThroughProxy(manager, network, log)).toBe(true);
    const installed = { ...manager.configuration.system };
    expect(routeMsalNetworkThroughProxy(manager, network, log)).toBe(true);
    expect(manager.configuration.system).toEqual(installed);
  });
});

describe('the diagnosis of a 403', () => {
  function createClient(canProbe: boolean) {
    const network = { generation: 1 };
    const client = {
      sendGetRequestAsync: async () => ({ status: 403, headers: {}, body: {} }),
      sendPostRequestAsync: async () => ({ status: 403, headers: {}, body: {} }),
    };
    recordRequestEvidence(client, { getGeneration: () => network.generation, canProbe });
    const send = client.sendGetRequestAsync as unknown as (url: string) => Promise<unknown>;
    const probes: string[] = [];
    const options = {
      getGeneration: () => network.generation,
      isCurrent: () => true,
      deadlineMs: 1000,
      fetch: async (url: string) => {
        probes.push(url);
        return new Response('', { status: 403, headers: { Server: 'Gatekeeper' } });
      },
    };
    return { network, send, probes, options };
  }

  const refused = new Error('refused');

  it('asks the authority again without the query', async () => {
    const { send, probes, options } = createClient(true);
    const operation = async (): Promise<never> => {
      await send(`${authority}?code=secret`);
      throw refused;
    };
    expect(await probeLoginAuthority403(operation, options)).toEqual({
      ok: false,
      error: refused,
      evidence: {
        host: 'login.microsoftonline.com',
        status: 403,
        isFromMicrosoft: false,
        server: 'Gatekeeper',
      },
    });
    expect(probes).toEqual([authority]);
  });

  it.each([
    [
      'two requests overlapped',
      true,
      async (send: () => Promise<unknown>) => {
        await Promise.all([send(), send()]);
      },
    ],
    [
      'the proxy changed',
      true,
      async (send: () => Promise<unknown>, change: () => void) => {
        await send();
        change();
      },
    ],
    ['probing is off', false, async (send: () => Promise<unknown>) => send()],
  ])('gives up if %s', async (_case, canProbe, work) => {
    const { network, send, probes, options } = createClient(canProbe);
    const operation = async (): Promise<never> => {
      await work(
        () => send(authority),
        () => {
          network.generation++;
        },
      );
      throw refused;
    };
    expect(await probeLoginAuthority403(operation, options)).toEqual({ ok: false, error: refused });
    expect(probes).toEqual([]);
  });

  it('asks nobody but the login authorities', async () => {
    const { send, probes, options } = createClient(true);
    const operation = async (): Promise<never> => {
      await send('https://elsewhere.example/token');
      throw refused;
    };
    expect(await probeLoginAuthority403(operation, options)).toEqual({ ok: false, error: refused });
    expect(probes).toEqual([]);
  });
});
