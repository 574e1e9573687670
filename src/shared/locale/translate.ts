import { apiErrorTexts } from './texts/api-errors.ts';
import { authTexts } from './texts/auth.ts';
import { chatTexts } from './texts/chat.ts';
import { chatSessionTexts } from './texts/chat-session.ts';
import { commonTexts } from './texts/common.ts';
import { composerTexts } from './texts/composer.ts';
import { connectorTexts } from './texts/connectors.ts';
import { desktopTexts } from './texts/desktop.ts';
import { entryTexts } from './texts/entry.ts';
import { localServicesTexts } from './texts/local-services.ts';
import { pagesTexts } from './texts/pages.ts';
import { permissionsTexts } from './texts/permissions.ts';
import { settingsTexts } from './texts/settings.ts';
import { shellTexts } from './texts/shell.ts';
import { sidebarTexts } from './texts/sidebar.ts';
import { skillsTexts } from './texts/skills.ts';
import { workbenchTexts } from './texts/workbench.ts';

const texts = {
  ...apiErrorTexts,
  ...authTexts,
  ...chatTexts,
  ...chatSessionTexts,
  ...commonTexts,
  ...composerTexts,
  ...connectorTexts,
  ...desktopTexts,
  ...entryTexts,
  ...localServicesTexts,
  ...pagesTexts,
  ...permissionsTexts,
  ...settingsTexts,
  ...shellTexts,
  ...sidebarTexts,
  ...skillsTexts,
  ...workbenchTexts,
};

export type TextKey = keyof typeof texts;

/** The text in the language of the interface; every language but Chinese reads English so far. */
export function translate(
  language: string,
  key: TextKey,
  values: Record<string, string | number> = {},
): string {
  const text = texts[key][language.toLowerCase().startsWith('zh') ? 'zh' : 'en'];
  return text.replaceAll(/\{(\w+)\}/g, (whole, name: string) => String(values[name] ?? whole));
}
