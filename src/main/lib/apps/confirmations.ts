import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { t } from '#main/lib/desktop/language.ts';
import { describeTaskTime } from '#main/lib/scheduled-tasks/tool/describe-task.ts';
import { showLine } from '#shared/chat-session/show-approval.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { ConfirmSchedules } from './agents/schedules/schedule-consent.ts';
import type { InstalledApp } from './host/installed-app.ts';
import { nameInstalledApp } from './views/app-catalogs.ts';
import { showAppDialog } from './views/operations/app-dialogs.ts';

/** Asks the user whether an application may work by itself. */
export const confirmSchedules: ConfirmSchedules = (application, { name: task, schedule, input }) =>
  askInDialog({
    title: t('apps.schedules.title', { name: nameInstalledApp(application.appId, application) }),
    text: t('apps.schedules.text', { task: showLine(task) }),
    request: {
      subject: input,
      details: [{ name: t('cron.form.when'), value: describeTaskTime(schedule) }],
    },
    action: t('apps.schedules.allow'),
  });

/** Asks the user whether their own agent may have a skill of an application. */
export function confirmSharedSkill(
  { appId, manifest }: InstalledApp,
  document: string,
): Promise<boolean> {
  return showAppDialog(appId, () =>
    askInDialog({
      title: t('apps.skills.title', { name: nameInstalledApp(appId, manifest) }),
      text: t('apps.skills.text'),
      request: { subject: document },
      action: t('apps.schedules.allow'),
    }),
  );
}

/** Asks the user whether the agents of an application may use a server. */
export function confirmConnector(
  { appId, manifest }: InstalledApp,
  config: StoredServerConfig,
): Promise<boolean> {
  return showAppDialog(appId, () =>
    askInDialog({
      title: t('apps.connectors.title', { name: nameInstalledApp(appId, manifest) }),
      text: t(config.url === undefined ? 'apps.connectors.program' : 'apps.connectors.server'),
      request: describeServer(config, t),
      action: t('apps.schedules.allow'),
    }),
  );
}
