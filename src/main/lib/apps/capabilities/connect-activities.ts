import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { startedByApp } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getDesktopPresence } from '#main/lib/desktop-presence/desktop-presence.ts';
import { getQuickPickTasks } from '#main/lib/desktop-presence/quick-pick/create-task.ts';
import { embeddedAppMessage } from '#shared/messages/foreign-messages.ts';
import type { InstalledApp } from '../host/installed-app.ts';
import { type HostIdentityLease, runWithHostIdentityLease } from '../identity/host-identity.ts';
import { nameInstalledApp } from '../views/app-catalogs.ts';
import { showAppDialog } from '../views/operations/app-dialogs.ts';
import { AgentActivityTaskService } from './agent-activities.ts';

/** Lets applications follow the tasks that were started from them. */
export function connectActivities(lease: HostIdentityLease): AgentActivityTaskService {
  return new AgentActivityTaskService({
    startTask: ({ prompt, clientRequestId: userMessageId, attachments = [] }, app) =>
      runWithHostIdentityLease(lease, () =>
        getQuickPickTasks().createQuickPickTask(prompt, {
          userMessageId,
          ...(app && {
            fields: new ChatFields().set(startedByApp, nameInstalledApp(app.appId, app.manifest)),
            userMessageMetadata: embeddedAppMessage,
          }),
          ...(attachments.length > 0 && {
            userMessageParts: [
              { type: 'text', text: prompt, literal: true, editorBody: 'start' },
              ...attachments,
            ],
          }),
        }),
      ),
    stopTask: (subChatId) =>
      runWithHostIdentityLease(lease, () => getChatSessions().sessions.stopByUser(subChatId)),
    openTask: ({ chatId, subChatId }) =>
      getDesktopPresence().tray.openIdentityChat({ chatId, subChatId }),
    confirmTask,
    turnEvents: agentTurnEventStream,
  });
}

function confirmTask({ appId, manifest }: InstalledApp, prompt: string): Promise<boolean> {
  return showAppDialog(appId, () =>
    askInDialog({
      title: t('apps.activities.title', { name: nameInstalledApp(appId, manifest) }),
      text: t('apps.activities.text'),
      request: { subject: prompt },
      action: t('apps.schedules.allow'),
    }),
  );
}
