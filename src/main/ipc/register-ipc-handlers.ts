import { getFloatingSurfaceOwner } from '#main/lib/apps/surfaces/app-surfaces.ts';
import { registerBroadcasterIpcHandlers } from '#main/lib/chat-sessions/fan-out/identity-completions.ts';
import { registerQuickPickHandlers } from '#main/lib/desktop-presence/quick-pick/quick-pick-handlers.ts';
import { registerWorkbenchCloseHandlers } from '#main/lib/desktop-presence/shortcuts/workbench-close-handlers.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { registerAppHandlers } from './app-handlers.ts';
import { registerFileHandlers } from './file-handlers.ts';
import {
  provideFloatingSurfaceOwner,
  registerFloatingSurfaceHandlers,
} from './floating-surface-handlers.ts';
import { registerHarmonyShareHandlers } from './harmony-share-handlers.ts';
import { registerHarmonyWindowHandlers } from './harmony-window-handlers.ts';
import { registerOldDataHandlers } from './old-data-handlers.ts';
import { registerOperationalContentHandlers } from './operational-content-handlers.ts';
import { registerProfileOverrideHandlers } from './profile-override-handlers.ts';
import { registerStartupAuthorizationHandlers } from './startup-authorization-handlers.ts';
import { registerClipboardHandlers } from './system/clipboard-handlers.ts';
import { registerKnowledgeBaseHandlers } from './system/knowledge-base-handlers.ts';
import { registerObservabilityHandlers } from './system/observability-handlers.ts';
import { registerThemeHandlers } from './system/theme-handlers.ts';
import { registerVadavorLoggingHandlers } from './vadavor-logging-handlers.ts';
import { registerDesktopPerformanceHandlers } from './windows/performance-handlers.ts';
import { registerAllWindowHandlers } from './windows/register-windows.ts';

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
  'oldData',
] as const;

type HandlerModules = Partial<Record<(typeof registrationOrder)[number], () => void>>;

const handlerModules: HandlerModules = {
  app: registerAppHandlers,
  startupAuthorization: registerStartupAuthorizationHandlers,
  desktopPerformance: registerDesktopPerformanceHandlers,
  window: registerAllWindowHandlers,
  file: registerFileHandlers,
  clipboard: registerClipboardHandlers,
  theme: registerThemeHandlers,
  observability: registerObservabilityHandlers,
  knowledgeBase: registerKnowledgeBaseHandlers,
  quickPick() {
    registerQuickPickHandlers();
    registerWorkbenchCloseHandlers();
  },
  profileOverride() {
    registerProfileOverrideHandlers();
    registerOperationalContentHandlers();
  },
  harmonyShare() {
    registerHarmonyShareHandlers();
    registerHarmonyWindowHandlers();
  },
  floatingSurface: () => {
    provideFloatingSurfaceOwner(() => getFloatingSurfaceOwner());
    registerFloatingSurfaceHandlers();
  },
  broadcaster: registerBroadcasterIpcHandlers,
  vadavorLogging: registerVadavorLoggingHandlers,
  oldData: registerOldDataHandlers,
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
