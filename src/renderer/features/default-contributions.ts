import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { authContribution } from './auth/contribution.ts';
import { frameContribution } from './frame/contribution.ts';
import { homeContribution } from './home/contribution.ts';
import { settingsContribution } from './settings/contribution.ts';
import { sidebarContribution } from './sidebar/contribution.ts';

/** All features of the main window. Their order is that of the entries they add to one place. */
const contributions = [
  frameContribution,
  homeContribution,
  sidebarContribution,
  settingsContribution,
  authContribution,
];

export function registerDefaultContributions(): void {
  for (const contribution of contributions) contributionRegistry.register(contribution);
}
