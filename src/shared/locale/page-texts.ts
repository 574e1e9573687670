import * as declaredTexts from './declared-texts.ts';
import type { PlainKeyOf, Texts, TranslatorOf } from './texts.ts';
import { accountConnectorTexts } from './texts/account-connectors.ts';
import { accountScreenTexts, accountTexts } from './texts/account.ts';
import { turnAidTexts } from './texts/turn-aids.ts';
import { agentToolTexts } from './texts/agent-tools.ts';
import { apiErrorTexts } from './texts/api-errors.ts';
import { authTexts } from './texts/auth.ts';
import { browserRelayTexts } from './texts/browser-relay.ts';
import { browserTabTexts } from './texts/browser-tabs.ts';
import { channelScreenTexts, channelTexts } from './texts/channels-screens.ts';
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
import { knowledgeBaseScreenTexts, knowledgeBaseTexts } from './texts/knowledge-bases.ts';
import { memoryScreenTexts, memoryTexts } from './texts/memory.ts';
import { networkTexts } from './texts/network.ts';
import { pagesTexts } from './texts/pages.ts';
import { preferenceTexts } from './texts/preferences.ts';
import { quickPickTexts } from './texts/quick-pick.ts';
import { securityCenterScreenTexts, securityCenterTexts } from './texts/security-center.ts';
import { securityTexts } from './texts/security.ts';
import { selfControlQuestionTexts } from './texts/self-control-questions.ts';
import { settingsScreenTexts, settingsTexts } from './texts/settings.ts';
import { sidebarTexts } from './texts/sidebar.ts';
import { mediaTexts } from './texts/media.ts';
import { recordingsScreenTexts, recordingsTexts } from './texts/recordings.ts';
import { scheduledTasksScreenTexts, scheduledTasksTexts } from './texts/scheduled-tasks.ts';
import { skillScreenTexts, skillsTexts } from './texts/skills.ts';
import { pluginsTexts } from './texts/plugins.ts';
import { extensionMarketScreenTexts, extensionMarketTexts } from './texts/extension-market.ts';
import { artifactSpaceScreenTexts, artifactSpaceTexts } from './texts/artifact-space.ts';
import { systemConnectorsTexts } from './texts/system-connectors.ts';
import { taskManagerTexts } from './texts/task-manager.ts';
import { viewerTexts } from './texts/viewers.ts';
import { workbenchTexts } from './texts/workbench.ts';

type Declared = typeof declaredTexts;
/** A feature's tables, by when they are needed. It exports only those that it has. */
type Part = 'pageTexts' | 'screenTexts' | 'mainTexts';
type TablesOf<Name extends Part> = {
  [Feature in keyof Declared]: Declared[Feature] extends Record<Name, infer Table> ? Table : never;
}[keyof Declared];
/** Intersects the members of a union. */
type AllOf<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;

/** Merges the tables that features declare for the same part of the application. */
export function mergeDeclaredTexts<Name extends Part>(name: Name): AllOf<TablesOf<Name>> {
  const features: Partial<Record<Part, Texts>>[] = Object.values(declaredTexts);
  return Object.assign({}, ...features.map((feature) => feature[name])) as AllOf<TablesOf<Name>>;
}

/**
 * The texts that pages show. Pages import only the types from here: the build splits this table into one
 * catalog per language (see `vite.config.ts`).
 */
export const pageTexts = {
  ...mergeDeclaredTexts('pageTexts'),
  ...accountTexts,
  ...agentToolTexts,
  ...turnAidTexts,
  ...apiErrorTexts,
  ...authTexts,
  ...browserTabTexts,
  ...channelTexts,
  ...chatTexts,
  ...commonTexts,
  ...composerTexts,
  ...connectorTexts,
  ...customModelTexts,
  ...engineTexts,
  ...guestTexts,
  ...homeTexts,
  ...knowledgeBaseTexts,
  ...memoryTexts,
  ...pagesTexts,
  ...preferenceTexts,
  ...quickPickTexts,
  ...recordingsTexts,
  ...securityTexts,
  ...securityCenterTexts,
  ...settingsTexts,
  ...sidebarTexts,
  ...fileActionTexts,
  ...scheduledTasksTexts,
  ...skillsTexts,
  ...extensionMarketTexts,
  ...artifactSpaceTexts,
  ...taskManagerTexts,
  ...viewerTexts,
  ...workbenchTexts,
};

/** Long texts of screens that are seldom opened. They load with a screen that is made with `lazyWithTexts`. */
export const lazyPageTexts = {
  ...mergeDeclaredTexts('screenTexts'),
  ...mediaTexts,
  ...marketTexts,
  ...extensionMarketScreenTexts,
  ...accountScreenTexts,
  ...settingsScreenTexts,
  ...securityCenterScreenTexts,
  ...recordingsScreenTexts,
  ...memoryScreenTexts,
  ...systemConnectorsTexts,
  ...accountConnectorTexts,
  ...channelScreenTexts,
  ...artifactSpaceScreenTexts,
  ...knowledgeBaseScreenTexts,
  ...connectorScreenTexts,
  ...browserRelayTexts,
  ...selfControlQuestionTexts,
  ...networkTexts,
  ...pluginsTexts,
  ...scheduledTasksScreenTexts,
  ...skillScreenTexts,
};

type AllPageTexts = typeof pageTexts & typeof lazyPageTexts;

/** The key of a page text without placeholders, such as the title of a command. */
export type LabelKey = PlainKeyOf<AllPageTexts>;

export type PageTranslator = TranslatorOf<AllPageTexts>;
