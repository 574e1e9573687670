import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ImChannelServices } from './im-channel-services.ts';

/** Offers the messaging channels to agents until disposed. Their code loads with the first call. */
export function provideImChannelServices(getServices: () => Promise<ImChannelServices>): Dispose {
  return registerCapabilityFamily(async () => {
    const [{ ImChannelCapabilities }, { createWecomBotCreation }] = await Promise.all([
      import('./channel-capabilities.ts'),
      import('./wecom-bot-service.ts'),
    ]);
    return new ImChannelCapabilities({
      getServices,
      wecomBots: createWecomBotCreation(),
      registrationSource: 'NUVIK_WORK',
      appVersion: getApplicationVersion(),
      t,
      log: createCategoryLogger('SelfControl'),
    });
  });
}
