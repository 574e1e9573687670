import { mergeDeclaredTexts } from './merge-declared-texts.ts';
import type { PlainKeyOf, TranslatorOf } from './texts.ts';
import { accountConnectorTexts } from './texts/account-connectors.ts';
import { accountTexts } from './texts/account.ts';
import { turnAidTexts } from './texts/turn-aids.ts';
import { apiErrorTexts } from './texts/api-errors.ts';
import { authTexts } from './texts/auth.ts';
import { browserRelayTexts } from './texts/browser-relay.ts';
import { browserTabTexts } from './texts/browser-tabs.ts';
import { channelTexts } from './texts/channels-screens.ts';
import { chatTexts } from './texts/chat.ts';
import { commonTexts } from './texts/common.ts';
import { composerTexts } from './texts/composer.ts';
import { connectorScreenTexts } from './texts/connector-screen.ts';
import { connectorTexts } from './texts/connectors.ts';
import { marketTexts } from './texts/market.ts';
import { customModelTexts } from './texts/custom-models.ts';
import { engineTexts } from './texts/engines.ts';
import { fileActionTexts } from './texts/file-actions.ts';
import { guestTexts } from './texts/guests.ts';
import { homeTexts } from './texts/home.ts';
import { memoryTexts } from './texts/memory.ts';
import { networkTexts } from './texts/network.ts';
import { pagesTexts } from './texts/pages.ts';
import { preferenceTexts } from './texts/preferences.ts';
import { quickPickTexts } from './texts/quick-pick.ts';
import { securityCenterTexts } from './texts/security-center.ts';
import { securityTexts } from './texts/security.ts';
import { selfControlQuestionTexts } from './texts/self-control-questions.ts';
import { settingsTexts } from './texts/settings.ts';
import { sidebarTexts } from './texts/sidebar.ts';
import { mediaTexts } from './texts/media.ts';
import { recordingsTexts } from './texts/recordings.ts';
import { scheduledTasksTexts } from './texts/scheduled-tasks.ts';
import { skillsTexts } from './texts/skills.ts';
import { pluginsTexts } from './texts/plugins.ts';
import { extensionMarketTexts } from './texts/extension-market.ts';
import { artifactSpaceTexts } from './texts/artifact-space.ts';
import { systemConnectorsTexts } from './texts/system-connectors.ts';
import { taskManagerTexts } from './texts/task-manager.ts';
import { updateTexts } from './texts/updates.ts';
import { viewerTexts } from './texts/viewers.ts';
import { workbenchTexts } from './texts/workbench.ts';

/**
 * The texts that pages show. Pages import only the types from here: the build gives each screen a file with the texts
 * that its code names (see `scripts/page-text-files.ts`).
 */
export const pageTexts = {
  ...mergeDeclaredTexts('pageTexts'),
  ...accountConnectorTexts,
  ...accountTexts,
  ...apiErrorTexts,
  ...artifactSpaceTexts,
  ...authTexts,
  ...browserRelayTexts,
  ...browserTabTexts,
  ...channelTexts,
  ...chatTexts,
  ...commonTexts,
  ...composerTexts,
  ...connectorScreenTexts,
  ...connectorTexts,
  ...customModelTexts,
  ...engineTexts,
  ...extensionMarketTexts,
  ...fileActionTexts,
  ...guestTexts,
  ...homeTexts,
  ...marketTexts,
  ...mediaTexts,
  ...memoryTexts,
  ...networkTexts,
  ...pagesTexts,
  ...pluginsTexts,
  ...preferenceTexts,
  ...quickPickTexts,
  ...recordingsTexts,
  ...scheduledTasksTexts,
  ...securityCenterTexts,
  ...securityTexts,
  ...selfControlQuestionTexts,
  ...settingsTexts,
  ...sidebarTexts,
  ...skillsTexts,
  ...systemConnectorsTexts,
  ...taskManagerTexts,
  ...turnAidTexts,
  ...updateTexts,
  ...viewerTexts,
  ...workbenchTexts,
};

/** The key of a page text without placeholders, such as the title of a command. */
export type LabelKey = PlainKeyOf<typeof pageTexts>;

export type PageTranslator = TranslatorOf<typeof pageTexts>;
