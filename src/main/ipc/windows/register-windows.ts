import { registerFeedbackScreenshotHandler } from './feedback-screenshot.ts';
import { registerWindowHoverRegionHandlers } from './hover-regions.ts';
import { registerNotificationPermissionGuidanceIpc } from './notification-permission-handlers.ts';
import { registerWindowHandlers } from './window-handlers.ts';

/** Installs everything that pages may ask of their window. */
export function registerAllWindowHandlers(): void {
  registerWindowHandlers();
  registerWindowHoverRegionHandlers();
  registerFeedbackScreenshotHandler();
  registerNotificationPermissionGuidanceIpc();
}
