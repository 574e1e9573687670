import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { ConfigService } from './config-service.ts';
import { resolveConfigServiceParams } from './service-params.ts';
import { createValueCache } from './value-cache.ts';

let service: ConfigService | undefined;

export function getConfigService(): ConfigService {
  const log = createCategoryLogger('ConfigService');
  return (service ??= new ConfigService({
    accounts: getAuthManagerV2(),
    registry: getGateRegistry(),
    resolveParams: resolveConfigServiceParams,
    resolveConfigServiceClientVersion: getApplicationVersion,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    cache: createValueCache(log),
    log,
  }));
}
