import { lookup } from 'node:dns/promises';
import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import type { ProbeStep, ProbeTarget } from '#shared/network-probe.ts';
import type { NetworkRuntime } from '../network-runtime.ts';
import { isPublicIPv4 } from '#platform/sandbox-network/private-address.ts';
import { NETWORK_DIAGNOSTICS_OPERATION } from '../request-options.ts';
import { readSecurityGatewayBlockMessage } from '../security-gateway.ts';
import {
  bridgeFailureHeader,
  describeProxy,
  parseProxyUrl,
  proxyEndpoint,
} from '../transport/proxy-address.ts';
import { connectTcp } from '../transport/tcp-check.ts';
import { type StepOptions, type StepOutcome, timeStep } from './time-step.ts';

export interface ProbeStepDeps {
  runtime: Pick<NetworkRuntime, 'getFetch' | 'describeHost' | 'resolveHttpdns'>;
  getProxyUrl: () => string | undefined;
}

/** Marks the requests whose failures must not start another probe. */
export const NETWORK_PROBE_OPERATION = 'network_probe';

const channel = 'business_proxy_http';

/** Runs the single steps of a probe. None of them rejects. */
export class ProbeSteps {
  readonly #deps: ProbeStepDeps;

  constructor(deps: ProbeStepDeps) {
    this.#deps = deps;
  }

  /** Runs every step for one target, in the order in which a request depends on them. */
  async runAll(target: ProbeTarget, options: StepOptions): Promise<ProbeStep[]> {
    const url = new URL(target.url);
    const isProxied = Boolean(this.#deps.getProxyUrl()) && !this.#describe(url).bypassesProxy;
    const [proxyTcp, systemDns, httpdns] = await Promise.all([
      this.runProxyTcpStep(options),
      this.runSystemDnsStep(url, options),
      target.supportsHttpdns ? this.runHttpdnsStep(url, options) : undefined,
    ]);
    const [proxyFetch, ping] = await Promise.all([
      this.runProxyE2EStep(url, options),
      this.runPingStep(target, options),
    ]);
    return [
      { ...proxyTcp, required: isProxied },
      { ...proxyFetch, required: isProxied },
      // A proxy resolves names itself, and HTTP-DNS or a fallback address may replace the system's answer.
      { ...systemDns, required: !isProxied && !ping.details?.transportResponded },
      ...(httpdns ? [{ ...httpdns, required: false }] : []),
      { ...ping, required: true },
    ];
  }

  runProxyTcpStep(options: StepOptions): Promise<ProbeStep> {
    return timeStep('proxy_tcp_connect', options, async (signal) => {
      const proxyUrl = this.#deps.getProxyUrl();
      if (!proxyUrl) return skipped('no_proxy');
      const proxy = parseProxyUrl(proxyUrl);
      const { host, port } = proxyEndpoint(proxy);
      await connectTcp(host, port, options.timeoutMs, signal);
      return { success: true, details: { proxy: describeProxy(proxy), host, port } };
    });
  }

  /** Any response of the target proves that the proxy carries traffic. */
  runProxyE2EStep(url: URL, options: StepOptions): Promise<ProbeStep> {
    return timeStep('proxy_e2e_fetch', options, async (signal) => {
      const proxyUrl = this.#deps.getProxyUrl();
      if (!proxyUrl) return skipped('no_proxy');
      if (this.#describe(url).bypassesProxy) return skipped('bypassed');
      const { status } = await this.#send('HEAD', url, { ...options, signal });
      const proxy = describeProxy(parseProxyUrl(proxyUrl));
      return { success: true, details: { status, proxy, channel, transportResponded: true } };
    });
  }

  runSystemDnsStep(url: URL, options: StepOptions): Promise<ProbeStep> {
    return timeStep('system_dns', options, async () => {
      if (this.#describe(url).isMapped) return skipped('address_map');
      const hostname = url.hostname.replace(/^\[|\]$/g, '');
      const found = await lookup(hostname, { all: true });
      const details = {
        hostname,
        addressCount: found.length,
        addresses: found.map(({ address }) => address),
        families: Array.from(new Set(found.map(({ family }) => family))),
        cancellationLimit: '系统 DNS 查询不能中止，取消后丢弃迟到结果。',
      };
      if (found.length > 0) return { success: true, details };
      return { success: false, category: 'client.dns.system_failed', details };
    });
  }

  runHttpdnsStep({ hostname }: URL, options: StepOptions): Promise<ProbeStep> {
    return timeStep('httpdns_resolve', options, async () => {
      const answer = await this.#deps.runtime.resolveHttpdns(hostname, options.timeoutMs);
      const { addresses, source: ipSource, ...state } = answer;
      const ips = addresses.filter(isPublicIPv4);
      const details = { hostname, ...state, ipCount: ips.length, ips, ipSource };
      if (!answer.configured) {
        return { success: false, category: 'client.httpdns.credentials_missing', details };
      }
      if (ips.length > 0) return { success: true, details };
      return { success: false, category: 'client.httpdns.resolve_failed', details };
    });
  }

  runPingStep(target: ProbeTarget, options: StepOptions): Promise<ProbeStep> {
    return timeStep('ping_endpoint', options, async (signal) => {
      const url = new URL(target.healthCheckPath, target.url);
      const { ok, status } = await this.#send('HEAD', url, { ...options, signal });
      const details = {
        url: sanitizeLogUrl(url),
        status,
        channel,
        transportResponded: true,
        interpretation: 'HTTP 响应表示传输可达；未签名 Jupa 拒绝不能判断上传 Policy 是否有效。',
      };
      const block = status === 403 && (await this.#readBlockMessage(url, { ...options, signal }));
      if (block) {
        const category = 'client.security_gateway.blocked';
        return { success: false, category, error: block, details };
      }
      if (ok || !target.requireHttpSuccess) return { success: true, details };
      const category = status >= 500 ? 'server.http.5xx' : 'server.http.4xx';
      return { success: false, category, error: `HTTP ${status}`, details };
    });
  }

  /** Asks again with GET, because a response to HEAD has no page to recognise the gateway by. */
  async #readBlockMessage(url: URL, options: StepOptions) {
    const { timeoutMs, signal } = options;
    const response = await this.#send('GET', url, options);
    const deadlineMs = Date.now() + timeoutMs;
    return readSecurityGatewayBlockMessage(response, { deadlineMs, signal });
  }

  async #send(
    method: string,
    url: URL,
    { signal, suppressAutoProbe }: StepOptions,
  ): Promise<Response> {
    const response = await this.#deps.runtime.getFetch()(url, {
      method,
      signal,
      redirect: 'manual',
      [NETWORK_DIAGNOSTICS_OPERATION]: suppressAutoProbe ? NETWORK_PROBE_OPERATION : undefined,
    });
    if (response.headers.has(bridgeFailureHeader)) {
      throw new Error('The SOCKS proxy did not open the connection');
    }
    return response;
  }

  #describe(url: URL) {
    return this.#deps.runtime.describeHost(url);
  }
}

function skipped(reason: string): StepOutcome {
  return { success: true, details: { skipped: true, reason } };
}
