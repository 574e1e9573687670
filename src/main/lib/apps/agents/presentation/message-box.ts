import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { createAppServerName } from '../../constants.ts';
import { nkappInstalledDeskComponentCatalog } from '../../views/app-catalogs.ts';
import { inputBoxRequests, type SendOptions } from '../../views/page-requests.ts';
import { createAgentInputBoxOptions } from '../../views/session-views.ts';
import type { SessionHostBindings } from '../sessions/tasks/session-bindings.ts';
import { SessionComposers } from '../sessions/tasks/session-composers.ts';
import type { ViewedConversation } from './active-session.ts';

interface Deps {
  readonly bindings: Pick<SessionHostBindings, 'reference' | 'identity'>;
  readonly viewed: Pick<ViewedConversation, 'read'>;
  readonly requests?: Pick<typeof inputBoxRequests, 'send'>;
}

/** Adds a text to the message that the user is writing in a session of the application. Only the user can send it. */
export async function prefillMessage(
  app: AppScope,
  { sessionId, text }: { readonly sessionId: string; readonly text: string },
  call: Pick<SendOptions, 'signal' | 'deadlineAt' | 'assertCurrent'>,
  { bindings, viewed, requests = inputBoxRequests }: Deps,
): Promise<void> {
  const session = bindings.reference(sessionId);
  if (session?.appId !== app.appId) {
    throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
  }
  const listWindows = () => {
    const shown = viewed.read();
    return shown ? [{ ...shown, role: 'workspace' }] : [];
  };
  const composers = new SessionComposers({
    bindings,
    listWindows,
    listWindowsShowing: (reference) =>
      listWindows()
        .filter(({ subChatId }) => bindings.identity(reference)?.subChatId === subChatId)
        .map(({ webContentsId }) => webContentsId),
    requireView: () => ({}),
  });
  const inputBox = createAgentInputBoxOptions(
    app.appId,
    call.assertCurrent,
    nkappInstalledDeskComponentCatalog,
    requests,
  );
  await inputBox.withSession(() =>
    composers.withTarget({ scope: app, session }, call, async ({ subChatId }, invocation) => {
      const { inputBoxWebContentsId: webContentsId } = invocation;
      if (webContentsId === undefined) {
        const message = 'The conversation is not open in a window';
        throw new AgentCapabilityError('NO_ACTIVE_APP_CONTEXT', message);
      }
      const serverName = createAppServerName(app.appId);
      const request = { serverName, subChatId, payload: { text } };
      await inputBox.request({ ...invocation, ...request, webContentsId });
    }),
  );
}
