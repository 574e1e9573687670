import { useAtomValue, useStore } from 'jotai';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useRecordAppUse } from '#renderer/platform/app-views/app-organisation.ts';
import { viewFrames } from '#renderer/platform/app-views/view-frames.ts';
import { ViewSession, type ViewState } from '#renderer/platform/app-views/view-session.ts';
import { bindViewTitle } from '#renderer/platform/app-views/view-title.ts';
import { ViewDrafts } from '#renderer/platform/composer/view-references.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { AppAlert } from '#renderer/platform/embedded-apps/feedback/app-alert.tsx';
import { followAppFeedback } from '#renderer/platform/embedded-apps/feedback/app-feedback.ts';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { openingOf, placeOf } from '#renderer/platform/workbench/panel/view-tabs.ts';
import { ViewProblem } from './view-problem.tsx';

/** The tab of a file is found by the file's name, whatever the application calls its page. */
const fixedTitle = { publish() {}, dispose() {} };

/** Shows a view of an application. The view outlives this component, until its tab is closed. */
export default function ViewTab({ chat, subChatId, tab, isActive }: PanelTabProps) {
  const { identity } = usePageServices();
  const session = usePageSession();
  const store = useStore();
  const panel = useTaskPanel(chat.id);
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const slot = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<ViewSession>();
  const [state, setState] = useState<ViewState>('loading');
  const place = placeOf(tab, chat.id);
  const opening = openingOf(tab);

  const create = useEffectEvent((): ViewSession => {
    const { rpc, scope } = session;
    const { file, ...intent } = opening!;
    return new ViewSession({
      ...(file && {
        async prepare() {
          const { candidate, ...opened } = file;
          const operationId = intent.key ?? '';
          const request = { operationId, contentInstanceId: place, candidate, file: opened };
          await rpc.appFiles.open.mutate({ ...request, isRestored: true });
        },
      }),
      opening: {
        ...intent,
        layoutId: place,
        conversation: { chatId: chat.id, subChatId },
      },
      title: tab.title ?? t('panel.view'),
      procedures: rpc.nkapp,
      drafts: new ViewDrafts(store, scope.identityKey),
      saveUpload: (owner) => (upload) =>
        rpc.chats.saveUpload.mutate({ subChatId: owner, ...upload }),
      focusComposer() {
        panel.setMaximized(false);
        // The composer is not there while the panel covers the conversation.
        commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS).catch(() => undefined);
      },
      bindTitle: () => (file ? fixedTitle : bindViewTitle(panel, { layoutScopeId: chat.id, tab })),
      showFeedback: ({ documentId, appId, appName }, isVisible) =>
        followAppFeedback(documentId, { rpc, app: { id: appId, name: appName }, isVisible }),
      reveal: () => panel.open(tab),
      environment: { theme, locale },
    });
  });

  const isValid = opening !== undefined;
  useLayoutEffect(() => {
    if (!isValid) return undefined;
    viewFrames.follow(identity, session);
    const shown = viewFrames.show(place, slot.current!, create);
    const follow = (): void => setState(shown.getState());
    const stop = shown.onChanged(follow);
    follow();
    setView(shown);
    return () => {
      stop();
      viewFrames.park(place);
    };
  }, [place, isValid, identity, session]);

  useEffect(() => view?.setEnvironment({ theme, locale }), [view, theme, locale]);
  useEffect(
    () => view?.setConversation({ chatId: chat.id, subChatId }),
    [view, chat.id, subChatId],
  );
  useEffect(() => view?.setVisible(isActive), [view, isActive, state]);
  const recordUse = useEffectEvent(useRecordAppUse());
  const appId = opening?.appId;
  useEffect(() => {
    if (isActive && appId !== undefined && state === 'ready') recordUse(appId);
  }, [isActive, appId, state]);

  const hasProblem = !isValid || state === 'failed' || state === 'stopped';
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      {state === 'loading' && isValid && (
        <div className="absolute inset-0 flex animate-late items-center justify-center">
          <Spinner />
        </div>
      )}
      {hasProblem && (
        <ViewProblem
          appId={opening?.appId}
          hasStopped={state === 'stopped'}
          failure={view?.failure}
          onRetry={view?.load}
        />
      )}
      <div
        ref={slot}
        // A view reads its size while it starts, so its frame has to have one.
        className={classNames('flex min-h-0 flex-1 flex-col', state !== 'ready' && 'invisible')}
      />
      {isActive && <AppAlert />}
    </div>
  );
}
