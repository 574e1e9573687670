import type { PlainKeyOf, TranslatorOf } from './texts.ts';
import { accountTexts } from './texts/account.ts';
import { turnAidTexts } from './texts/turn-aids.ts';
import { agentToolTexts } from './texts/agent-tools.ts';
import { apiErrorTexts } from './texts/api-errors.ts';
import { authTexts } from './texts/auth.ts';
import { chatTexts } from './texts/chat.ts';
import { commonTexts } from './texts/common.ts';
import { composerTexts } from './texts/composer.ts';
import { connectorTexts } from './texts/connectors.ts';
import { marketTexts } from './texts/market.ts';
import { customModelTexts } from './texts/custom-models.ts';
import { engineTexts } from './texts/engines.ts';
import { fileActionTexts } from './texts/file-actions.ts';
import { homeTexts } from './texts/home.ts';
import { knowledgeBaseTexts } from './texts/knowledge-bases.ts';
import { memoryTexts } from './texts/memory.ts';
import { networkTexts } from './texts/network.ts';
import { pagesTexts } from './texts/pages.ts';
import { publishedPagesTexts } from './texts/published-pages.ts';
import { preferenceTexts } from './texts/preferences.ts';
import { securityCenterTexts } from './texts/security-center.ts';
import { securityTexts } from './texts/security.ts';
import { settingsTexts } from './texts/settings.ts';
import { sidebarTexts } from './texts/sidebar.ts';
import { mediaTexts } from './texts/media.ts';
import { recordingsTexts } from './texts/recordings.ts';
import { scheduledTasksTexts } from './texts/scheduled-tasks.ts';
import { skillsTexts } from './texts/skills.ts';
import { pluginsTexts } from './texts/plugins.ts';
import { extensionMarketTexts } from './texts/extension-market.ts';
import { artifactSpaceTexts } from './texts/artifact-space.ts';
import { viewerTexts } from './texts/viewers.ts';
import { workbenchTexts } from './texts/workbench.ts';

/**
 * The texts that pages show. Pages import only the types from here: the build splits this table into one
 * catalog per language (see `vite.config.ts`).
 */
export const pageTexts = {
  ...accountTexts,
  ...agentToolTexts,
  ...turnAidTexts,
  ...apiErrorTexts,
  ...authTexts,
  ...chatTexts,
  ...commonTexts,
  ...composerTexts,
  ...connectorTexts,
  ...marketTexts,
  ...customModelTexts,
  ...engineTexts,
  ...homeTexts,
  ...knowledgeBaseTexts,
  ...memoryTexts,
  ...networkTexts,
  ...pagesTexts,
  ...publishedPagesTexts,
  ...preferenceTexts,
  ...recordingsTexts,
  ...securityTexts,
  ...securityCenterTexts,
  ...settingsTexts,
  ...sidebarTexts,
  ...mediaTexts,
  ...fileActionTexts,
  ...scheduledTasksTexts,
  ...skillsTexts,
  ...pluginsTexts,
  ...extensionMarketTexts,
  ...artifactSpaceTexts,
  ...viewerTexts,
  ...workbenchTexts,
};

/** The key of a page text without placeholders, such as the title of a command. */
export type LabelKey = PlainKeyOf<typeof pageTexts>;

export type PageTranslator = TranslatorOf<typeof pageTexts>;
