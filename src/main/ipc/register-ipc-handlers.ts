import { registerBroadcasterIpcHandlers } from '#main/lib/chat-sessions/fan-out/identity-completions.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { registerAppHandlers } from './app-handlers.ts';
import { registerFileHandlers } from './file-handlers.ts';
import { registerProfileOverrideHandlers } from './profile-override-handlers.ts';
import { registerStartupAuthorizationHandlers } from './startup-authorization-handlers.ts';
import { registerVadavorLoggingHandlers } from './vadavor-logging-handlers.ts';

const registrationOrder = [
  'app',
  'startupAuthorization',
  'desktopPerformance',
  'window',
  'materialObservation',
  'file',
  'clipboard',
  'quickPick',
  'theme',
  'git',
  'observability',
  'canvasWebsiteView',
  'deskComponentView',
  'inAppBrowser',
  'knowledgeBase',
  'embeddedApp',
  'homepageRecommendedPrompts',
  'profileOverride',
  'industryEditions',
  'harmonyShare',
  'floatingSurface',
  'broadcaster',
  'vadavorLogging',
] as const;

type HandlerModules = Partial<Record<(typeof registrationOrder)[number], () => void>>;

const handlerModules: HandlerModules = {
  app: registerAppHandlers,
  startupAuthorization: registerStartupAuthorizationHandlers,
  file: registerFileHandlers,
  profileOverride: registerProfileOverrideHandlers,
  broadcaster: registerBroadcasterIpcHandlers,
  vadavorLogging: registerVadavorLoggingHandlers,
};

let isRegistered = false;

/**
 * Installs the handler modules in order, once per process and before any page loads. A module that fails is
 * logged and does not keep the later ones from being installed.
 */
export function registerIpcHandlers(
  modules = handlerModules,
  log: Pick<CategoryLogger, 'error'> = createCategoryLogger('DesktopApi'),
): void {
  if (isRegistered) return;
  isRegistered = true;
  for (const name of registrationOrder) {
    try {
      modules[name]?.();
    } catch (error) {
      log.error('Failed to register desktop API handlers', { name, error: errorMessage(error) });
    }
  }
}
