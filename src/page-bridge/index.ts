import { isBrowserKey, suppressBrowserHabits } from '#shared/browser-habits.ts';
import { Bridge } from './bridge.ts';
import { createDesktopApi } from './desktop-api.ts';
import { exposeDesktopApi } from './expose.ts';

if (window.shell) {
  exposeDesktopApi((revocations) => createDesktopApi(new Bridge(window.shell, revocations)));
}

// A tab in the user's own browser keeps its usual behaviour.
if (matchMedia('(display-mode: standalone)').matches) {
  suppressBrowserHabits({ isMac: /mac/i.test(navigator.platform), isBrowserKey });
}
