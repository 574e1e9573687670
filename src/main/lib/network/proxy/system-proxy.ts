import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { classifyNetworkError } from '../network-error.ts';
import { connectToProxy } from '../transport/tcp-check.ts';
import type { ProxyDiagnostics } from './proxy-diagnostics.ts';
import { readProxyVariables } from './proxy-variables.ts';

export type SystemProxyDecision =
  | { kind: 'direct' }
  | { kind: 'proxy'; proxyUrl: string }
  | { kind: 'fallback'; proxyUrl: string; stage: 'tcp' | 'end-to-end'; error: string };

interface SystemProxyDeps {
  environment: NodeJS.ProcessEnv;
  resolveProxy: (url: string) => Promise<string>;
  /** Returns a URL of the product's services that answers without signing in. */
  getProbeUrl: () => string;
  /** Rejects unless a request for `url` through the proxy gets an answer. */
  testProxy: (proxyUrl: string, url: string, timeoutMs: number) => Promise<void>;
  diagnostics: Pick<ProxyDiagnostics, 'setSystemProxyAnswer'>;
  log: CategoryLogger;
}

const maxAttempts = 3;
const resolveTimeoutMs = 3000;
const retryDelayMs = 200;
const tcpTimeoutMs = 2000;
const endToEndTimeoutMs = 5000;
const secondLookMs = 10_000;

/** Finds the operating system's proxy and checks that it works. */
export class SystemProxy {
  readonly #deps: SystemProxyDeps;

  constructor(deps: SystemProxyDeps) {
    this.#deps = deps;
  }

  /** Returns the system's proxy URL, or undefined if there is none. A system that does not answer changes nothing. */
  async resolveSystemProxyUrl(
    isCurrent: () => boolean,
    inUse?: string,
  ): Promise<string | undefined> {
    const { environment, resolveProxy, getProbeUrl, diagnostics, log } = this.#deps;
    for (let attempt = 1; attempt <= maxAttempts && isCurrent(); attempt += 1) {
      try {
        const answer = await withDeadline(resolveTimeoutMs, () => resolveProxy(getProbeUrl()));
        diagnostics.setSystemProxyAnswer(answer);
        const proxyUrl = parseProxyAnswer(answer);
        // An answer has no room for the credentials that the variables may hold.
        return proxyUrl && (readProxyVariables(environment) ?? proxyUrl);
      } catch (error) {
        const willRetry = attempt < maxAttempts && isCurrent();
        const data = { attempt, maxAttempts, willRetry, error: errorMessage(error) };
        log.warn('Failed to resolve system proxy', data);
        if (willRetry) await delay(retryDelayMs * attempt);
      }
    }
    return inUse;
  }

  /** Of the proxy that is `inUse`, it only checks that it still listens. */
  async resolveUsableSystemProxy(
    isCurrent: () => boolean,
    inUse?: string,
  ): Promise<SystemProxyDecision> {
    const proxyUrl = await this.resolveSystemProxyUrl(isCurrent, inUse);
    if (!proxyUrl || !isCurrent()) return { kind: 'direct' };
    if (proxyUrl === inUse) {
      const isListening = await connectToProxy(proxyUrl, tcpTimeoutMs).then(
        () => true,
        () => false,
      );
      if (isListening) return { kind: 'proxy', proxyUrl };
      // The network can be away for a moment, for example after a sleep, and every program would start anew.
      await delay(secondLookMs);
    }
    const decision = await this.#test(proxyUrl);
    return isCurrent() ? decision : { kind: 'direct' };
  }

  /** Works like `resolveUsableSystemProxy`, and logs why the main process stays direct. */
  async resolveUsableSystemProxyForRuntime(
    isCurrent: () => boolean,
  ): Promise<{ effectiveProxyUrl?: string; proxyApplyError?: string }> {
    const decision = await this.resolveUsableSystemProxy(isCurrent);
    if (decision.kind === 'direct') return {};
    if (decision.kind === 'proxy') return { effectiveProxyUrl: decision.proxyUrl };
    this.reportFallback(decision);
    return { proxyApplyError: `system_proxy_unreachable: ${decision.stage}: ${decision.error}` };
  }

  reportFallback({ stage, error }: Extract<SystemProxyDecision, { kind: 'fallback' }>): void {
    const problem = stage === 'tcp' ? 'System proxy is unreachable' : 'System proxy probe failed';
    const message = `${problem}, falling back to direct main process networking`;
    this.#deps.log.warn(message, { stage, error });
  }

  async #test(proxyUrl: string): Promise<SystemProxyDecision> {
    const { testProxy, getProbeUrl } = this.#deps;
    let stage: 'tcp' | 'end-to-end' = 'tcp';
    try {
      await connectToProxy(proxyUrl, tcpTimeoutMs);
      stage = 'end-to-end';
      await testProxy(proxyUrl, getProbeUrl(), endToEndTimeoutMs);
      return { kind: 'proxy', proxyUrl };
    } catch (failure) {
      const error = classifyNetworkError(failure).rawMessage || `unknown ${stage} failure`;
      return { kind: 'fallback', proxyUrl, stage, error };
    }
  }
}

/** Converts the first entry of an answer such as "PROXY host:8080; DIRECT" to a proxy URL. */
function parseProxyAnswer(answer: string): string | undefined {
  const [first = ''] = answer.split(';');
  const [, type, server] = /^(PROXY|HTTPS|SOCKS[45])\s+(\S+:\d+)$/i.exec(first.trim()) ?? [];
  return type && `${/^socks/i.test(type) ? 'socks5h' : 'http'}://${server}`;
}
