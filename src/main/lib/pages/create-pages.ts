import { ACCOUNT_CONTEXT_PATH } from '#main/auth/account-service.ts';
import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { RefreshMode } from '#main/lib/remote-config/client-config/lanes/module-lane.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CustomHostnames } from './custom-hostnames.ts';
import { PageAccess } from './page-access.ts';
import { PageAccount } from './page-account.ts';
import { PageDatabases } from './page-databases.ts';
import { PageDirectory } from './page-directory.ts';
import { PageService, type PageSwitches } from './page-service.ts';
import type { PagesClient } from './pages-client.ts';
import { PublishAdmission } from './publish-admission.ts';
import { PublishConfirmation } from './publish-confirmation.ts';
import {
  PagesAutoPublishPreferenceService,
  PagesPublishingPolicyService,
} from './publishing-policy.ts';
import { WorkSessions } from './work-sessions.ts';

interface Deps {
  client: PagesClient;
  switches: PageSwitches;
  approvals: PendingApprovals;
  getCurrentTurnId: (subChatId: string) => string | undefined;
  /** Returns the app mode whose tasks are stored in a session namespace. */
  getModeOfNamespace: (namespace: string) => string;
  refreshPolicy: (mode: RefreshMode, reason: string) => Promise<unknown>;
  log: CategoryLogger;
}

export type Pages = ReturnType<typeof createPages>;

/** Connects the services of this area. */
export function createPages(deps: Deps) {
  const { client, switches } = deps;
  const directory = new PageDirectory(deps);
  const account = new PageAccount({ client, accountContextPath: ACCOUNT_CONTEXT_PATH });
  const policy = new PagesPublishingPolicyService(switches);
  const autoPublish = new PagesAutoPublishPreferenceService();
  const confirmation = new PublishConfirmation({ ...deps, account });
  const service = new PageService({
    ...deps,
    directory,
    policy,
    access: new PageAccess(deps),
    databases: new PageDatabases(deps),
    workSessions: new WorkSessions(deps),
  });
  const services = { client, directory, account, policy, autoPublish, confirmation, service };
  const admission = new PublishAdmission({ ...deps, ...services });
  return { ...services, admission, hostnames: new CustomHostnames(deps) };
}
