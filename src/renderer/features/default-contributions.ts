import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { authContribution } from './auth/contribution.ts';
import { chatContribution } from './chat/contribution.ts';
import { frameContribution } from './frame/contribution.ts';
import { homeContribution } from './home/contribution.ts';
import { connectorsContribution } from './connectors/contribution.ts';
import { modelsContribution } from './models/contribution.ts';
import { projectsContribution } from './projects/contribution.ts';
import { searchContribution } from './search/contribution.ts';
import { settingsContribution } from './settings/contribution.ts';
import { sidebarContribution } from './sidebar/contribution.ts';
import { skillsContribution } from './skills/contribution.ts';

/** All features of the main window. Their order is that of the entries they add to one place. */
const contributions = [
  frameContribution,
  homeContribution,
  searchContribution,
  sidebarContribution,
  projectsContribution,
  chatContribution,
  modelsContribution,
  settingsContribution,
  skillsContribution,
  connectorsContribution,
  authContribution,
];

export function registerDefaultContributions(): void {
  for (const contribution of contributions) contributionRegistry.register(contribution);
}
