import { Contributions } from '#main/lib/chat-sessions/contributions.ts';
import type { IssueReporter } from './server/issue-tools.ts';
import type { WorkspaceModes } from './tasks/session-resolution.ts';

/** What other areas add to the control interface. The first registration of each kind counts. */
export const desktopControlExtensions = {
  workspaceModes: new Contributions<WorkspaceModes>(),
  issueReporters: new Contributions<IssueReporter>(),
};
