import { useAtomValue, useStore } from 'jotai';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useRecordAppUse } from '#renderer/platform/app-views/app-organisation.ts';
import { viewFrames } from '#renderer/platform/app-views/view-frames.ts';
import {
  ViewSession,
  type ViewSessionOptions,
  type ViewState,
} from '#renderer/platform/app-views/view-session.ts';
import { ViewDrafts } from '#renderer/platform/composer/view-references.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { AppAlert } from '#renderer/platform/embedded-apps/feedback/app-alert.tsx';
import {
  type ConversationControls,
  followAppFeedback,
} from '#renderer/platform/embedded-apps/feedback/app-feedback.ts';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import { ViewerToolbar } from '#renderer/platform/viewers/toolbar/viewer-toolbar.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { openingOf } from '#renderer/platform/workbench/panel/view-tabs.ts';
import type { AppViewConversation } from '#shared/apps/views.ts';
import { ViewProblem } from './view-problem.tsx';

export interface AppViewProps {
  /** Names the place for this window and for the main process. */
  place: string;
  /** Undefined if what was stored cannot be read. */
  opening: ReturnType<typeof openingOf>;
  title: string;
  /** The conversation beside the view. */
  conversation: AppViewConversation | undefined;
  /** False while the user cannot see the view. */
  isActive: boolean;
  /** False while the conversation is hidden. */
  isConversationVisible?: boolean;
  /** What the view may do with its surroundings. It is kept as long as the view. */
  host: Pick<ViewSessionOptions, 'bindTitle' | 'showComposer' | 'reveal'> & ConversationControls;
}

function releasesFile(opening: AppViewProps['opening']): boolean {
  const { candidate } = opening?.file ?? {};
  const lifecycle = candidate?.target === 'nkapp-view' ? candidate.fileLifecycle : undefined;
  return lifecycle?.externalOpen === 'prepare-save-and-close';
}

/** Shows a view of an application. The view outlives this component, until its place is closed. */
export function AppView(props: AppViewProps) {
  const { place, opening, title, conversation, isActive, host } = props;
  const { isConversationVisible = true } = props;
  const { identity } = usePageServices();
  const session = usePageSession();
  const store = useStore();
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const slot = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<ViewSession>();
  const [state, setState] = useState<ViewState>('loading');

  const create = useEffectEvent((): ViewSession => {
    const { rpc, scope } = session;
    const { file, ...intent } = opening!;
    const { openTask, startConversation, resizeConversation, ...surroundings } = host;
    return new ViewSession({
      ...surroundings,
      ...(file && {
        async prepare() {
          const { candidate, ...opened } = file;
          const operationId = intent.key ?? '';
          const request = { operationId, contentInstanceId: place, candidate, file: opened };
          await rpc.appFiles.open.mutate({ ...request, isRestored: true });
        },
      }),
      opening: { ...intent, layoutId: place, conversation },
      title,
      procedures: rpc.nkapp,
      drafts: new ViewDrafts(store, scope.identityKey),
      saveUpload: (owner) => (upload) =>
        rpc.chats.saveUpload.mutate({ subChatId: owner, ...upload }),
      showFeedback: ({ documentId, appId, appName }, isVisible) =>
        followAppFeedback(documentId, {
          rpc,
          app: { id: appId, name: appName },
          isVisible,
          openTask,
          startConversation,
          resizeConversation,
        }),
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
  const { chatId, subChatId } = conversation ?? {};
  const bind = useEffectEvent(() => view?.setConversation(conversation));
  useEffect(() => bind(), [view, chatId, subChatId]);
  useEffect(() => view?.setVisible(isActive), [view, isActive, state]);
  useEffect(
    () => view?.setConversationVisible(isConversationVisible),
    [view, isConversationVisible],
  );
  const recordUse = useEffectEvent(useRecordAppUse());
  const appId = opening?.appId;
  useEffect(() => {
    if (isActive && appId !== undefined && state === 'ready') recordUse(appId);
  }, [isActive, appId, state]);

  useEffect(() => {
    if (!view || !isActive) return undefined;
    return commandRegistry.register(RENDERER_COMMANDS.VIEW_RELOAD, view.reload, {
      title: 'panel.view.reload',
      shortcut: 'mod+shift+r',
    });
  }, [view, isActive]);

  const hasProblem = !isValid || state === 'failed' || state === 'stopped';
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      {opening?.file && view?.fileHeader && (
        <ViewerToolbar
          file={{ ...opening.file, name: title }}
          host={view.fileHeader}
          pages={undefined}
        />
      )}
      {state === 'loading' && isValid && (
        <div className="absolute inset-0 flex animate-late items-center justify-center">
          <Spinner />
        </div>
      )}
      {hasProblem && (
        <ViewProblem
          appId={opening?.appId}
          hasStopped={state === 'stopped'}
          releasesFile={releasesFile(opening)}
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
