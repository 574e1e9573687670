import type { ProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import type { ProxyDiagnostics } from '#main/lib/network/proxy/proxy-diagnostics.ts';
import { describeProxy, proxyEndpoint } from '#main/lib/network/transport/proxy-address.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProxySetting } from '#shared/proxy-setting.ts';
import type { Environment } from './variables.ts';

interface Deps {
  readSetting: () => ProxySetting;
  controller: Pick<ProxyController, 'resolveUsableSystemProxy'>;
  diagnostics: Pick<ProxyDiagnostics, 'setSdkEnvProxy'>;
  log: CategoryLogger;
}

interface SdkProxyDecision {
  source: 'devizovev-manual' | 'devizovev-system' | 'direct';
  proxyUrl?: string;
}

/** Returns the proxy for an agent SDK that opens its own connections, and records it for diagnostics. */
export async function getDovriAgentSdkProxyOption(deps: Deps): Promise<string | undefined> {
  const { source, proxyUrl } = await getSdkProxyDecisionFromDevizOvevSetting(deps);
  const names = ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy'];
  const env = proxyUrl ? Object.fromEntries(names.map((name) => [name, proxyUrl])) : {};
  deps.diagnostics.setSdkEnvProxy(env);
  deps.log.info(
    'Resolved Dovri Agent SDK proxy option',
    buildSdkProxyDiagnosticsSummary(env, source, proxyUrl),
  );
  return proxyUrl;
}

async function getSdkProxyDecisionFromDevizOvevSetting(deps: Deps): Promise<SdkProxyDecision> {
  const { readSetting, controller, log } = deps;
  const { mode, url } = readSetting();
  if (mode === 'manual' && url) return { source: 'devizovev-manual', proxyUrl: url };
  if (mode && mode !== 'system') return { source: 'direct' };

  const isCurrent = (): boolean => readSetting().mode === mode && readSetting().url === url;
  const probed = await controller.resolveUsableSystemProxy(isCurrent);
  if (!isCurrent()) return getSdkProxyDecisionFromDevizOvevSetting(deps);
  if (probed.kind === 'proxy') return { source: 'devizovev-system', proxyUrl: probed.proxyUrl };
  if (probed.kind === 'fallback') {
    log.warn('System proxy is unusable, falling back to direct SDK networking', {
      source: 'devizovev-system',
      fallback: 'direct',
      reason: 'system_proxy_unreachable',
      stage: probed.stage,
      proxyUrl: URL.canParse(probed.proxyUrl) ? describeProxy(new URL(probed.proxyUrl)) : undefined,
    });
  }
  return { source: 'direct' };
}

/** The summary holds no user name or password. */
function buildSdkProxyDiagnosticsSummary(
  env: Environment,
  source: SdkProxyDecision['source'],
  proxyUrl = '',
) {
  const has = (name: string): boolean => Boolean(env[name] || env[name.toUpperCase()]);
  const url = URL.canParse(proxyUrl) ? new URL(proxyUrl) : undefined;
  return {
    http_proxy_present: has('http_proxy'),
    https_proxy_present: has('https_proxy'),
    all_proxy_present: has('all_proxy'),
    source,
    ...(url && { scheme: url.protocol.slice(0, -1), ...proxyEndpoint(url) }),
  };
}
