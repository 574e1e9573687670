import './page-globals.ts';
import { fileActionsContribution } from '#renderer/features/file-actions/contribution.ts';
import { viewersContribution } from '#renderer/features/viewers/contribution.ts';
import { FileWindow } from '#renderer/features/viewers/file-window.tsx';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { startPage } from './start-page.tsx';

contributionRegistry.register(viewersContribution);
contributionRegistry.register(fileActionsContribution);
void startPage(<FileWindow address={location.search} />);
