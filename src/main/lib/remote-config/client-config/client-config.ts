import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { availableEditionsModule } from '../app-modes/available-editions.ts';
import { industryAccessModule } from '../app-modes/mode-policy.ts';
import type { ProfileOverrideService } from '../profile-override/profile-override-service.ts';
import { getProfileOverrideService } from '../profile-override/profile-override.ts';
import { ClientConfigAdapterRegistry } from './adapter-registry.ts';
import { connectorsClientConfigAdapter } from './adapters/connectors.ts';
import { embeddedAppsClientConfigAdapter } from './adapters/embedded-apps.ts';
import { enterpriseImChannelModule, imChannelClientConfigAdapter } from './adapters/im-channel.ts';
import { modelTextsClientConfigAdapter } from './adapters/model-texts.ts';
import {
  createProfileOverrideAdapter,
  createStandardSecurityPolicyModule,
} from './adapters/profile-override.ts';
import { recommendedPromptsClientConfigAdapter } from './adapters/recommended-prompts.ts';
import { sensitiveWordsClientConfigAdapter } from './adapters/sensitive-words.ts';
import { standardAuditModule } from './adapters/standard-audit.ts';
import { enterpriseWebPublishingModule } from './adapters/web-publishing.ts';
import { webSignOn } from './adapters/web-sign-on.ts';
import { ClientConfigService } from './client-config-service.ts';
import { ClientConfigDiskCache } from './disk-cache.ts';
import { moduleCacheRepository } from './module-cache.ts';
import { resolveClientConfigSourceStrategies } from './sources/resolve-sources.ts';

const log = createCategoryLogger('ClientConfig');

let service: ClientConfigService | undefined;

export function getClientConfigService(): ClientConfigService {
  return (service ??= new ClientConfigService({
    registry: createAdapterRegistry(getProfileOverrideService()),
    resolveStrategies: resolveClientConfigSourceStrategies,
    cache: new ClientConfigDiskCache({
      directory: path.join(getDeviceUserDataDir(), 'client-config'),
      log,
    }),
    moduleCacheRepository,
    log,
  }));
}

/** Lists the consumers of the client configuration. A new adapter or module adds its line here. */
export function createAdapterRegistry(
  overrides: ProfileOverrideService,
): ClientConfigAdapterRegistry {
  const registry = new ClientConfigAdapterRegistry({ log });
  // Only this adapter can refuse a prepared value, so it goes first and a refusal changes nothing else.
  registry.register(createProfileOverrideAdapter(overrides));
  registry.register(connectorsClientConfigAdapter);
  registry.register(imChannelClientConfigAdapter);
  registry.register(modelTextsClientConfigAdapter);
  registry.register(sensitiveWordsClientConfigAdapter);
  registry.register(recommendedPromptsClientConfigAdapter);
  registry.register(embeddedAppsClientConfigAdapter);
  registry.register(webSignOn);
  registry.registerModule(enterpriseImChannelModule);
  registry.registerModule(enterpriseWebPublishingModule);
  registry.registerModule(createStandardSecurityPolicyModule(overrides));
  registry.registerModule(industryAccessModule);
  registry.registerModule(availableEditionsModule);
  registry.registerModule(standardAuditModule);
  return registry;
}
