import type { Texts } from '../texts.ts';

/** Texts of the in-app browser's dialogs. */
export const inAppBrowserTexts = {
  'inAppBrowser.openApplication': {
    en: '{site} wants to open another application. Open it?',
    zh: '{site} 想要打开其他应用，是否打开？',
  },
  'inAppBrowser.openApplication.open': { en: 'Open', zh: '打开' },
} as const satisfies Texts;
