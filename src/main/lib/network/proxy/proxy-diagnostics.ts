import { buildNoProxySummary, getNoProxyValueFromEnvironment } from '../bypass-list.ts';
import type { BridgeSummary } from '../transport/main-process-proxy.ts';
import { type ProxySummary, summarizeProxy } from '../transport/proxy-address.ts';
import { readProxyVariables } from './proxy-variables.ts';

/** Remembers the latest proxy decisions for diagnostics. It holds no credentials. */
export class ProxyDiagnostics {
  readonly #environment: NodeJS.ProcessEnv;
  #settingMode: string | undefined;
  #mainProxy = summarizeProxy(undefined);
  #bridge: BridgeSummary = { active: false };
  #systemAnswer: string | undefined;
  #sdkProxy: ProxySummary | undefined;

  constructor(environment: NodeJS.ProcessEnv) {
    this.#environment = environment;
  }

  setSettingMode(mode: string): void {
    this.#settingMode = mode;
  }

  setEffectiveMainProxy(proxyUrl: string | undefined, bridge: BridgeSummary): void {
    this.#mainProxy = summarizeProxy(proxyUrl);
    this.#bridge = bridge;
  }

  setSystemProxyAnswer(answer: string): void {
    this.#systemAnswer = answer;
  }

  /** Records the proxy in the environment that the agent's programs were given. */
  setSdkEnvProxy(environment: NodeJS.ProcessEnv): void {
    this.#sdkProxy = summarizeProxy(readProxyVariables(environment));
  }

  getProxyDiagnosticsSnapshot() {
    return {
      setting_mode: this.#settingMode,
      effective_main_proxy: { ...this.#mainProxy, mode: this.#settingMode },
      socks_http_bridge: { ...this.#bridge },
      chromium_resolve_proxy: this.#systemAnswer,
      sdk_env_proxy: {
        ...(this.#sdkProxy ?? summarizeProxy(readProxyVariables(this.#environment))),
      },
      no_proxy: buildNoProxySummary(getNoProxyValueFromEnvironment(this.#environment)),
    };
  }
}

let diagnostics: ProxyDiagnostics | undefined;

export function getProxyDiagnostics(): ProxyDiagnostics {
  diagnostics ??= new ProxyDiagnostics(process.env);
  return diagnostics;
}
