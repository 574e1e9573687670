import { resolveOpenApiDomain } from '#main/lib/config/endpoints/domains.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getPlatformProvider } from '#main/lib/system/platform/platform-provider.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProxySetting } from '#shared/proxy-setting.ts';
import { getNoProxyValueFromEnvironment, mergeBypassValues } from '../bypass-list.ts';
import { getNetworkRuntime, type NetworkRuntime } from '../network-runtime.ts';
import { type BridgeSummary, MainProcessProxy } from '../transport/main-process-proxy.ts';
import type { ProxySource } from '../transport/proxy-address.ts';
import { healthCheckPath } from '../transport/proxy-transport.ts';
import type { ChromiumProxy } from './chromium-proxy.ts';
import { getProxyDiagnostics, type ProxyDiagnostics } from './proxy-diagnostics.ts';
import { type EffectiveProxy, getEffectiveProxy } from './proxy-snapshot.ts';
import { SystemProxyBypass } from './system-bypass.ts';
import { getSystemProxyResolver, type SystemProxyResolver } from './system-proxy-resolver.ts';
import { SystemProxy, type SystemProxyDecision } from './system-proxy.ts';

export interface ProxyControllerDeps {
  environment: NodeJS.ProcessEnv;
  runtime: Pick<NetworkRuntime, 'mode' | 'initialize' | 'setProxy' | 'holdRequests' | 'testProxy'>;
  effectiveProxy: EffectiveProxy;
  diagnostics: ProxyDiagnostics;
  systemResolver: Pick<SystemProxyResolver, 'resolveProxy' | 'invalidate'>;
  readSystemBypass: () => Promise<string[]>;
  getProbeUrl: () => string;
  log: CategoryLogger;
}

type ControlledBrowser = Pick<ChromiumProxy, 'applyChromiumProxy'> &
  Partial<Pick<ChromiumProxy, 'registerChromiumProxyPartition'>>;

interface AgentRuntimes {
  /** Replaces the programs by new ones, which have the new proxy in their environment. Running work ends first. */
  disposeAgentRuntimesAfterProxyChange: () => Promise<void>;
}

interface MainProcessProxyResult {
  effectiveProxyUrl?: string;
  /** The bridge of a SOCKS proxy, the fail-closed address, or else the effective proxy itself. */
  mainProcessProxyUrl?: string;
  proxyApplyError?: string;
}

interface ProxyChange {
  reason: string;
  /** Ends the log line. */
  label: string;
  isCurrent: () => boolean;
}

/** Nothing can listen on port 0, so requests fail instead of bypassing the chosen proxy. */
const FAIL_CLOSED_MAIN_PROXY_URL = 'http://127.0.0.1:0';
/** Each check starts a program that reads the system's settings. */
const checkIntervalMs = 60_000;
const downCheckIntervalMs = 10_000;

/** Turns the user's setting and the system's configuration into the proxy that the application uses. */
export class ProxyController {
  readonly #deps: ProxyControllerDeps;
  readonly #bridges: MainProcessProxy;
  readonly #system: SystemProxy;
  readonly #systemBypass: SystemProxyBypass;
  readonly #agentRuntimes = new Set<AgentRuntimes>();
  #browser: ControlledBrowser | undefined;
  #generation = 0;
  #mode: ProxySetting['mode'];
  #probe = Promise.resolve();
  #following: Promise<void> | undefined;
  #isSystemProxyDown = false;
  #result: MainProcessProxyResult = {};

  constructor(deps: ProxyControllerDeps) {
    this.#deps = deps;
    this.#bridges = new MainProcessProxy(deps);
    this.#systemBypass = new SystemProxyBypass(deps.readSystemBypass);
    this.#system = new SystemProxy({
      ...deps,
      resolveProxy: deps.systemResolver.resolveProxy,
      testProxy: (proxyUrl, url, timeoutMs) => deps.runtime.testProxy(proxyUrl, url, timeoutMs),
    });
  }

  /** Returns the HTTP proxy and the bypass list that requests currently use. */
  get route(): { proxyUrl?: string; noProxy?: string } {
    const { noProxy } = this.#deps.effectiveProxy.current;
    return { proxyUrl: this.#result.mainProcessProxyUrl, noProxy };
  }

  /** Returns the outcome of the last change, once the system proxy has been probed. */
  async whenSettled(): Promise<MainProcessProxyResult> {
    await this.#probe;
    return this.#result;
  }

  registerAgentRuntimes(runtimes: AgentRuntimes): Dispose {
    this.#agentRuntimes.add(runtimes);
    return () => void this.#agentRuntimes.delete(runtimes);
  }

  /** Makes the browser follow each setting that is applied from now on. */
  registerBrowser(browser: ControlledBrowser): void {
    this.#browser = browser;
  }

  /** Makes a storage partition of the browser follow the proxy as well. */
  async registerChromiumProxyPartition(partition: string): Promise<void> {
    await this.#browser?.registerChromiumProxyPartition?.(partition);
  }

  resolveUsableSystemProxy(isCurrent: () => boolean): Promise<SystemProxyDecision> {
    return this.#system.resolveUsableSystemProxy(isCurrent);
  }

  /** Whether the system names the proxy, which may then be another one in each network. */
  get followsSystem(): boolean {
    return this.#mode === 'system';
  }

  /** Takes up the proxy that the system names now, or none if it does not work. Requests do not wait for that. */
  async followSystemProxy(): Promise<void> {
    this.#following ??= this.#takeUpSystemProxy().finally(() => (this.#following = undefined));
    await this.#following;
  }

  /** Looks regularly for a change of the system's settings or the end of its proxy, until disposed. */
  watchSystemProxy(): Dispose {
    let timer: NodeJS.Timeout;
    const plan = (): void => {
      const intervalMs = this.#isSystemProxyDown ? downCheckIntervalMs : checkIntervalMs;
      timer = setTimeout(() => void this.followSystemProxy().finally(plan), intervalMs).unref();
    };
    plan();
    return () => clearTimeout(timer);
  }

  /**
   * Applies the setting. In the "system" mode it returns while the proxy is still being probed. Requests, and the
   * probe itself, wait for `ready`.
   */
  async apply(
    { mode = 'system', url = '' }: ProxySetting,
    reason = 'setting',
    ready = Promise.resolve(),
  ): Promise<void> {
    const { diagnostics, effectiveProxy, runtime, systemResolver } = this.#deps;
    const change = { reason, label: reason, isCurrent: this.#startGeneration() };
    const before = effectiveProxy.current.proxyUrl;
    this.#mode = mode;
    diagnostics.setSettingMode(mode);
    systemResolver.invalidate();
    if (mode !== 'system') void this.#systemBypass.refreshSystemProxyBypass(mode);
    // A manual address that can no longer be decrypted is empty, and so fails closed like any invalid one.
    await this.applyEffectiveMainProxy(mode === 'manual' ? url : undefined, mode, change);
    if (!change.isCurrent()) return;
    if (mode === 'system') this.scheduleSystemProxyProbe(reason, ready);
    else runtime.holdRequests(ready);
    await this.#applyToBrowser(mode);
    if (effectiveProxy.current.proxyUrl !== before) await this.#restartEngines();
  }

  /** Probes the system proxy in the background and switches to it if it works. Requests wait for the result. */
  scheduleSystemProxyProbe(reason: string, ready: Promise<void>): void {
    const { runtime, log } = this.#deps;
    const isCurrent = this.#startGeneration();
    const probed = ready
      .then(() => this.#probeSystemProxy(reason, isCurrent))
      .catch((error: unknown) => {
        if (isCurrent()) log.error('Failed to complete async system proxy probe', error);
        return false;
      });
    this.#probe = probed.then((hasSwitched) => {
      if (hasSwitched && isCurrent()) void this.#restartEngines();
    });
    runtime.holdRequests(this.#probe);
  }

  /** Prepares the proxy, publishes it and routes this process through it. Returns {} if overtaken. */
  async applyEffectiveMainProxy(
    proxyUrl: string | undefined,
    source: ProxySource,
    { reason, label, isCurrent }: ProxyChange,
  ): Promise<MainProcessProxyResult> {
    const { diagnostics, effectiveProxy, environment, log } = this.#deps;
    const { bridge, ...prepared } = await this.#resolveMainProcessProxy(proxyUrl);
    if (!isCurrent()) {
      log.debug('Ignoring stale prepared proxy result');
      return {};
    }
    // A SOCKS proxy has a bridge, which only this process needs.
    const effectiveProxyUrl =
      (!prepared.proxyApplyError && proxyUrl) || prepared.mainProcessProxyUrl;
    const inherited = getNoProxyValueFromEnvironment(environment);
    const noProxy = mergeBypassValues(inherited, this.#systemBypass.value) || undefined;
    diagnostics.setEffectiveMainProxy(effectiveProxyUrl, bridge);
    const snapshot = { source, proxyUrl: effectiveProxyUrl, noProxy };
    effectiveProxy.updateEffectiveProxySnapshot(snapshot, reason);
    this.#applyMainProcessProxy(prepared.mainProcessProxyUrl, source, label);
    this.#result = { effectiveProxyUrl, ...prepared };
    return this.#result;
  }

  /** Makes all earlier changes stale, and returns the test of whether this one still is the latest. */
  #startGeneration(): () => boolean {
    const generation = ++this.#generation;
    return () => generation === this.#generation;
  }

  async #takeUpSystemProxy(): Promise<void> {
    const { effectiveProxy, systemResolver } = this.#deps;
    await this.#probe;
    if (!this.followsSystem) return;
    const generation = this.#generation;
    const isCurrent = (): boolean => generation === this.#generation;
    const { proxyUrl: inUse } = effectiveProxy.current;
    systemResolver.invalidate();
    const decision = await this.#system.resolveUsableSystemProxy(isCurrent, inUse);
    const usable = decision.kind === 'proxy' ? decision.proxyUrl : undefined;
    if (!isCurrent()) return;
    this.#isSystemProxyDown = decision.kind === 'fallback';
    if (usable === inUse) return;
    if (decision.kind === 'fallback') this.#system.reportFallback(decision);
    await this.#systemBypass.refreshSystemProxyBypass('system');
    const change = { reason: 'system-proxy-changed', label: 'system-proxy-changed', isCurrent };
    await this.applyEffectiveMainProxy(usable, 'system', change);
    if (isCurrent()) await this.#restartEngines();
  }

  /** Returns whether the application switched to the system proxy. */
  async #probeSystemProxy(reason: string, isCurrent: () => boolean): Promise<boolean> {
    const [result] = await Promise.all([
      this.#system.resolveUsableSystemProxyForRuntime(isCurrent),
      this.#systemBypass.refreshSystemProxyBypass('system'),
    ]);
    if (!isCurrent()) {
      this.#deps.log.debug('Ignoring stale system proxy probe result');
      return false;
    }
    if (!result.effectiveProxyUrl) {
      this.#result = { ...this.#result, ...result };
      return false;
    }
    await this.applyEffectiveMainProxy(result.effectiveProxyUrl, 'system', {
      reason: 'system-proxy-probed',
      label: `${reason} (async system probe)`,
      isCurrent,
    });
    return true;
  }

  async #resolveMainProcessProxy(
    proxyUrl: string | undefined,
  ): Promise<MainProcessProxyResult & { bridge: BridgeSummary }> {
    try {
      const { runtimeProxyUrl, bridge } = await this.#bridges.configureBridge(proxyUrl);
      return { mainProcessProxyUrl: runtimeProxyUrl, bridge };
    } catch (failure) {
      const error = errorMessage(failure);
      const failClosed = proxyUrl !== undefined;
      this.#deps.log.error('Failed to prepare main process proxy', { error, failClosed });
      if (!failClosed) return { proxyApplyError: error, bridge: { active: false } };
      return {
        mainProcessProxyUrl: FAIL_CLOSED_MAIN_PROXY_URL,
        proxyApplyError: error,
        bridge: { active: false, error: 'start_failed' },
      };
    }
  }

  #applyMainProcessProxy(proxy: string | undefined, source: ProxySource, label: string): void {
    const { runtime, log } = this.#deps;
    // Only a system proxy is bypassed when it is down, and the fail-closed address must never be.
    const proxySource = proxy === FAIL_CLOSED_MAIN_PROXY_URL ? 'manual' : source;
    if (runtime.mode === 'uninitialized') runtime.initialize({ proxy, proxySource });
    else runtime.setProxy(proxy, proxySource);
    log.info(`Main process networking is ${proxy ? 'proxied' : 'direct'}: ${label}`);
  }

  async #applyToBrowser(mode: ProxySource): Promise<void> {
    const { proxyUrl, noProxy } = this.#deps.effectiveProxy.current;
    try {
      await this.#browser?.applyChromiumProxy({ mode, proxyUrl, noProxy });
    } catch (error) {
      this.#deps.log.warn('Failed to apply the proxy to the browser', error);
    }
  }

  async #restartEngines(): Promise<void> {
    for (const runtimes of this.#agentRuntimes) {
      try {
        await runtimes.disposeAgentRuntimesAfterProxyChange();
      } catch (error) {
        this.#deps.log.warn('Failed to restart programs after a proxy change', error);
      }
    }
  }
}

let controller: ProxyController | undefined;

export function getProxyController(): ProxyController {
  controller ??= new ProxyController({
    environment: process.env,
    runtime: getNetworkRuntime(),
    effectiveProxy: getEffectiveProxy(),
    diagnostics: getProxyDiagnostics(),
    systemResolver: getSystemProxyResolver(),
    readSystemBypass: () => getPlatformProvider().getSystemProxyBypass(),
    getProbeUrl: () => `https://${resolveOpenApiDomain()}${healthCheckPath}`,
    log: createCategoryLogger('Proxy'),
  });
  return controller;
}
