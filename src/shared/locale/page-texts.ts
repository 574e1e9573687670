import type { PlainKeyOf, TranslatorOf } from './texts.ts';
import { apiErrorTexts } from './texts/api-errors.ts';
import { authTexts } from './texts/auth.ts';
import { chatTexts } from './texts/chat.ts';
import { commonTexts } from './texts/common.ts';
import { composerTexts } from './texts/composer.ts';
import { connectorTexts } from './texts/connectors.ts';
import { customModelTexts } from './texts/custom-models.ts';
import { homeTexts } from './texts/home.ts';
import { pagesTexts } from './texts/pages.ts';
import { settingsTexts } from './texts/settings.ts';
import { sidebarTexts } from './texts/sidebar.ts';
import { skillsTexts } from './texts/skills.ts';
import { workbenchTexts } from './texts/workbench.ts';

/**
 * The texts that pages show. Pages import only the types from here: the build splits this table into one
 * catalog per language (see `vite.config.ts`).
 */
export const pageTexts = {
  ...apiErrorTexts,
  ...authTexts,
  ...chatTexts,
  ...commonTexts,
  ...composerTexts,
  ...connectorTexts,
  ...customModelTexts,
  ...homeTexts,
  ...pagesTexts,
  ...settingsTexts,
  ...sidebarTexts,
  ...skillsTexts,
  ...workbenchTexts,
};

/** The key of a page text without placeholders, such as the title of a command. */
export type LabelKey = PlainKeyOf<typeof pageTexts>;

export type PageTranslator = TranslatorOf<typeof pageTexts>;
