import { useAtom, useSetAtom, useStore } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { viewFrames } from '#renderer/platform/app-views/view-frames.ts';
import { hasLaunchAtom, latestTaskAtom } from '#renderer/platform/app-views/window-launch.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { ViewDrafts } from '#renderer/platform/composer/view-references.ts';
import { isUserWriting } from '#renderer/platform/embedded-apps/user-action.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useInheritedViews, useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import {
  listViewTabs,
  placeOf,
  toViewTab,
  viewTabsAtom,
} from '#renderer/platform/workbench/panel/view-tabs.ts';
import {
  APP_INPUT_BOX_RESPONSE,
  APP_VIEWS_RESPONSE,
  type AppCatalogSnapshot,
  type AppInputBoxRequest,
  type AppViewDisplayAnswer,
  type AppViewDisplayRequest,
  type AppViewDisplayResult,
  type InstalledAppEntry,
} from '#shared/apps/views.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** What applications ask of this window. */
type WindowRequest = AppViewDisplayRequest | AppInputBoxRequest;

const log = createPageLogger('AppView');
const report = (error: unknown): void =>
  log.warn('Failed to follow the applications', { error: errorMessage(error) });

/** Offers the views of the installed applications, and shows those that an application opens by itself. */
export default function ViewTabsCompanion({
  chat,
  subChatId,
}: Pick<PanelTabProps, 'chat' | 'subChatId'>) {
  const session = usePageSession();
  const store = useStore();
  const procedures = session.rpc.nkapp;
  const setViewTabs = useSetAtom(viewTabsAtom);
  const panel = useTaskPanel(chat.id);
  const setLatestTask = useSetAtom(latestTaskAtom);
  useInheritedViews(chat);
  const [hasLaunch, setHasLaunch] = useAtom(hasLaunchAtom);

  useSubscription(procedures.installedDeskComponents, undefined, {
    onData: ({ entries }: AppCatalogSnapshot<InstalledAppEntry>) =>
      setViewTabs(listViewTabs(entries)),
    onError: report,
  });
  useSubscription(procedures.windowRequests, undefined, {
    onData: (request: WindowRequest) => void answer(request).catch(report),
    onError: report,
  });

  const isOwnTask = !chat.appId;
  useEffect(() => {
    if (isOwnTask) setLatestTask(chat.id);
  }, [chat.id, isOwnTask, setLatestTask]);

  const takeLaunch = useEffectEvent(async (): Promise<void> => {
    setHasLaunch(false);
    const launch = await session.rpc.apps.getWindowLaunch.query();
    if (!launch) return;
    const { requestId, target } = launch;
    const { appId, viewId, title } = target.entry;
    const tab = toViewTab(appId, { viewId }, title);
    panel.open(tab);
    // Its application may have been updated since.
    const view = viewFrames.get(placeOf(tab, chat.id));
    if (view && ['failed', 'stopped'].includes(view.getState())) view.load();
    await session.rpc.apps.acknowledgeWindowLaunch.mutate({ requestId });
  });
  useEffect(() => {
    if (hasLaunch) takeLaunch().catch(report);
  }, [hasLaunch]);

  async function answer(request: WindowRequest): Promise<void> {
    const { requestId, serverName } = request;
    const isView = request.kind !== 'input-box';
    const kind = isView ? APP_VIEWS_RESPONSE : APP_INPUT_BOX_RESPONSE;
    const send = (result: Partial<AppViewDisplayAnswer>): Promise<unknown> => {
      const sent = { kind, requestId, ok: true, ...result } as const;
      const { subChatId: owner } = request;
      return procedures.answerWindowRequest.mutate({ serverName, subChatId: owner, answer: sent });
    };
    try {
      await send({ value: await (isView ? display(request) : fillMessageBox(request)) });
    } catch (error) {
      await send({ ok: false, error: { code: errorCode(error), message: errorMessage(error) } });
    }
  }

  async function fillMessageBox(request: AppInputBoxRequest): Promise<object> {
    const { requestId, subChatId: wanted, payload } = request;
    // Few applications do this, and every task loads this file.
    const [{ prefilled }, { standardAppText }] = await Promise.all([
      import('#renderer/platform/app-views/composer-input.ts'),
      import('#renderer/platform/app-views/input-content.ts'),
    ]);
    const text = standardAppText([{ type: 'text', text: isRecord(payload) && payload.text }]);
    if (wanted !== subChatId) throw new Error(notOpen);
    await procedures.admitWindowRequest.mutate({ requestId, kind: 'input-box' });
    if (isUserWriting()) throw new Error('The user is writing a message');
    const drafts = new ViewDrafts(store, session.scope.identityKey);
    drafts.change(draftInTask(chat.id, subChatId), (draft) => prefilled(draft, text, 'append'));
    // The message box is not there while the panel covers the conversation.
    panel.setMaximized(false);
    return {};
  }

  async function display(request: AppViewDisplayRequest): Promise<AppViewDisplayResult> {
    const { kind, projection, requestId, subChatId: wanted } = request;
    const { appId, intent, entry, viewInstanceId } = projection;
    if (wanted !== '' && wanted !== subChatId) throw new Error(notOpen);
    const admit = () => procedures.admitWindowRequest.mutate({ requestId, kind: 'view' });
    const tab = toViewTab(appId, intent, entry.title, { viewInstanceId });
    const layoutId = placeOf(tab, chat.id);
    const view = viewFrames.get(layoutId);
    switch (kind) {
      case 'open':
      case 'show': {
        const { input } = intent;
        // A view reads its input when it loads.
        const isOther = view !== undefined && !view.hasInput(input);
        if (isOther && !(await view.prepareClose())) throw new Error(isKept);
        await admit();
        panel.open(tab);
        if (isOther) view.reopen({ input, viewInstanceId }).catch(report);
        return { layoutId };
      }
      case 'close': {
        if (!view) return { closeOutcome: 'stale', changed: false };
        if (!(await view.prepareClose())) return { closeOutcome: 'cancelled', changed: false };
        await admit();
        viewFrames.close(layoutId);
        panel.close(tab);
        return { closeOutcome: 'closed', changed: true };
      }
      case 'presentation':
        return { presentation: view?.presentation ?? hidden };
    }
  }

  return null;
}

const notOpen = 'The conversation is not open in this window';
const isKept = 'The user keeps the open view because of unsaved work';
const hidden = { active: false, visible: false, revision: 1 };
