import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProxySetting } from '#shared/proxy-setting.ts';
import { getNetworkRuntime, type NetworkRuntime } from './network-runtime.ts';
import { MainProcessProxy } from './transport/main-process-proxy.ts';

interface ProxySettingDeps {
  environment: NodeJS.ProcessEnv;
  runtime: Pick<NetworkRuntime, 'mode' | 'initialize' | 'setProxy'>;
  mainProcessProxy: MainProcessProxy;
  log: CategoryLogger;
}

/** Nothing can listen on port 0, so requests fail instead of bypassing the chosen proxy. */
const FAIL_CLOSED_MAIN_PROXY_URL = 'http://127.0.0.1:0';

/** Routes this process's requests through the proxy from the setting or the environment. */
export class ProxySettingApplier {
  readonly #deps: ProxySettingDeps;

  constructor(deps: ProxySettingDeps) {
    this.#deps = deps;
  }

  /** Applies the setting. Call it at start-up and after each change. */
  async apply(setting: ProxySetting): Promise<void> {
    const { environment, log, mainProcessProxy, runtime } = this.#deps;
    let proxy: string | undefined;
    try {
      const chosen = chooseProxy(setting, environment);
      ({ runtimeProxyUrl: proxy } = await mainProcessProxy.configureBridge(chosen));
    } catch (error) {
      log.error('Failed to prepare main process proxy', { error: errorMessage(error) });
      proxy = FAIL_CLOSED_MAIN_PROXY_URL;
    }
    if (runtime.mode === 'uninitialized') runtime.initialize({ proxy });
    else runtime.setProxy(proxy);
  }
}

function chooseProxy({ mode, url }: ProxySetting, environment: NodeJS.ProcessEnv) {
  if (mode === 'manual') {
    if (!url) throw new Error('The address of the proxy is missing');
    return url;
  }
  if (mode === 'direct') return undefined;
  for (const name of ['HTTPS_PROXY', 'HTTP_PROXY', 'ALL_PROXY']) {
    const value = environment[name.toLowerCase()] || environment[name];
    // These variables often hold "host:port" without a scheme.
    if (value) return value.includes('://') ? value : `http://${value}`;
  }
  return undefined;
}

let applier: ProxySettingApplier | undefined;

export function getProxySettingApplier(): ProxySettingApplier {
  const log = createCategoryLogger('Proxy');
  applier ??= new ProxySettingApplier({
    environment: process.env,
    runtime: getNetworkRuntime(),
    mainProcessProxy: new MainProcessProxy({ log }),
    log,
  });
  return applier;
}
