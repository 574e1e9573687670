import { suppressBrowserHabits } from './browser-habits.ts';
import { createDesktopApi } from './desktop-api.ts';

if (window.shell) {
  Object.defineProperty(window, 'desktopApi', { value: createDesktopApi(window.shell) });
}

// Not in a tab of the person's own browser.
if (matchMedia('(display-mode: standalone)').matches) {
  suppressBrowserHabits({ isMac: /mac/i.test(navigator.platform) });
}
