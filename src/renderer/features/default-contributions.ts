import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { accountContribution } from './account/contribution.ts';
import { appConnectorsContribution } from './app-connectors/contribution.ts';
import { appsContribution } from './apps/contribution.ts';
import { appModesContribution } from './app-modes/contribution.ts';
import { appViewsContribution } from './app-views/contribution.ts';
import { artifactSpaceContribution } from './artifact-space/contribution.ts';
import { authContribution } from './auth/contribution.ts';
import { chatContribution } from './chat/contribution.ts';
import { dashboardsContribution } from './dashboards/contribution.ts';
import { dataImportContribution } from './data-import/contribution.ts';
import { demoTasksContribution } from './demo-tasks/contribution.ts';
import { desktopPresenceContribution } from './desktop-presence/contribution.ts';
import { embeddedAppsContribution } from './embedded-apps/contribution.ts';
import { featureAnnouncementsContribution } from './feature-announcements/contribution.ts';
import { feedbackContribution } from './feedback/contribution.ts';
import { fileActionsContribution } from './file-actions/contribution.ts';
import { frameContribution } from './frame/contribution.ts';
import { guideContribution } from './guide/contribution.ts';
import { homeContribution } from './home/contribution.ts';
import { imChannelsContribution } from './im-channels/contribution.ts';
import { inAppBrowserContribution } from './in-app-browser/contribution.ts';
import { knowledgeBasesContribution } from './knowledge-bases/contribution.ts';
import { closeTabContribution } from './close-tab/contribution.ts';
import { connectorsContribution } from './connectors/contribution.ts';
import { hasLocalModel, localModelContribution } from './local-inference/contribution.ts';
import { mediaContribution } from './media/contribution.ts';
import { modelsContribution } from './models/contribution.ts';
import { memoryContribution } from './memory/contribution.ts';
import { networkContribution } from './network/contribution.ts';
import { notificationCenterContribution } from './notification-center/contribution.ts';
import { onboardingContribution } from './onboarding/contribution.ts';
import { pagesContribution } from './pages/contribution.ts';
import { partnersContribution } from './partners/contribution.ts';
import { personalAssistantContribution } from './personal-assistant/contribution.ts';
import { phoneContribution } from './phone/contribution.ts';
import { pluginsContribution } from './plugins/contribution.ts';
import { promotionContribution } from './promotion/contribution.ts';
import { projectsContribution } from './projects/contribution.ts';
import { campaignBarContribution } from './campaign-bar/contribution.ts';
import { rewardsContribution } from './rewards/contribution.ts';
import { cloudTasksContribution } from './cloud-tasks/contribution.ts';
import { scheduledTasksContribution } from './scheduled-tasks/contribution.ts';
import { brandMemoryContribution } from './brand-memory/contribution.ts';
import { shopsContribution } from './shops/contribution.ts';
import { referenceKitsContribution } from './reference-kits/contribution.ts';
import { screenCaptureContribution } from './screen-capture/contribution.ts';
import { searchContribution } from './search/contribution.ts';
import { securityContribution } from './security/contribution.ts';
import { virtualMachineContribution } from './virtual-machine/contribution.ts';
import { selfControlContribution } from './self-control/contribution.ts';
import { settingsContribution } from './settings/contribution.ts';
import { sidebarContribution } from './sidebar/contribution.ts';
import { skillsContribution } from './skills/contribution.ts';
import { sleepContribution } from './sleep/contribution.ts';
import { spacesContribution } from './spaces/contribution.ts';
import { standardWebContribution } from './standard-web/contribution.ts';
import { slidesTemplatesContribution } from './slides-templates/contribution.ts';
import { soundsContribution } from './sounds/contribution.ts';
import { turnFeedbackContribution } from './answer-feedback/contribution.ts';
import { usageReportsContribution } from './usage-reports/contribution.ts';
import { turnRecordingsContribution } from './turn-recordings/contribution.ts';
import { voiceContribution } from './voice/contribution.ts';
import { workbenchesContribution } from './workbenches/contribution.ts';
import { webSearchContribution } from './web-search/contribution.ts';
import { updatesContribution } from './updates/contribution.ts';
import { fileWindowsContribution, viewersContribution } from './viewers/contribution.ts';
import { systemConnectorsContribution } from './system-connectors/contribution.ts';
import { taskManagerContribution } from './task-manager/contribution.ts';

/** All features of the main window. Their order is that of the entries they add to one place. */
const contributions = [
  frameContribution,
  closeTabContribution,
  homeContribution,
  searchContribution,
  sidebarContribution,
  projectsContribution,
  chatContribution,
  viewersContribution,
  fileWindowsContribution,
  inAppBrowserContribution,
  standardWebContribution,
  appViewsContribution,
  embeddedAppsContribution,
  fileActionsContribution,
  scheduledTasksContribution,
  dashboardsContribution,
  referenceKitsContribution,
  brandMemoryContribution,
  shopsContribution,
  cloudTasksContribution,
  skillsContribution,
  pluginsContribution,
  appsContribution,
  voiceContribution,
  workbenchesContribution,
  connectorsContribution,
  appConnectorsContribution,
  systemConnectorsContribution,
  selfControlContribution,
  imChannelsContribution,
  phoneContribution,
  artifactSpaceContribution,
  personalAssistantContribution,
  partnersContribution,
  knowledgeBasesContribution,
  spacesContribution,
  // Its section of the models page stands above that of the engines, which few people need.
  mediaContribution,
  modelsContribution,
  ...(hasLocalModel ? [localModelContribution] : []),
  slidesTemplatesContribution,
  networkContribution,
  usageReportsContribution,
  turnRecordingsContribution,
  memoryContribution,
  settingsContribution,
  guideContribution,
  sleepContribution,
  desktopPresenceContribution,
  taskManagerContribution,
  soundsContribution,
  screenCaptureContribution,
  securityContribution,
  virtualMachineContribution,
  pagesContribution,
  notificationCenterContribution,
  webSearchContribution,
  featureAnnouncementsContribution,
  updatesContribution,
  appModesContribution,
  authContribution,
  accountContribution,
  onboardingContribution,
  promotionContribution,
  rewardsContribution,
  dataImportContribution,
  campaignBarContribution,
  demoTasksContribution,
  feedbackContribution,
  turnFeedbackContribution,
];

export function registerDefaultContributions(): void {
  for (const contribution of contributions) contributionRegistry.register(contribution);
}
