import { useQuery } from '@tanstack/react-query';
import { AppWindow, SquarePen, X } from 'lucide-react';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import type { Attachment } from '#renderer/platform/composer/draft.ts';
import { useFileDrop } from '#renderer/platform/composer/use-file-drop.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import {
  useIdentityReading,
  usePageServices,
  useRpc,
} from '#renderer/platform/identity/page-context.ts';
import { PageSessionProvider } from '#renderer/platform/identity/page-session-provider.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { AppView } from './app-view.tsx';
import { validateTaskFileDrop } from './floating-surface/file-drop.ts';
import { FloatingTaskInput } from './floating-surface/floating-task-input.tsx';

/** Shows the view of an application in a small window that floats over the desktop. */
export function FloatingViewPage() {
  const { identity } = usePageServices();
  const reading = useIdentityReading();
  const { scope } = identity;
  const isSignedIn = reading.kind === 'known' && reading.account.loggedIn;
  if (!isSignedIn || !scope) return null;
  return (
    <PageSessionProvider key={scope.activationId}>
      <FloatingView />
    </PageSessionProvider>
  );
}

type Operation =
  | 'ready'
  | 'move'
  | 'openPrimaryView'
  | 'openTaskInput'
  | 'closeTaskInput'
  | 'setPointerPassthrough';

/** Returns whether the window has followed. It closes with its application, and then nothing is left to control. */
async function control(operation: Operation, payload: object = {}): Promise<boolean> {
  const request = { capability: 'ui.surface', operation, payload };
  try {
    await getDesktopApi().invokeFloatingSurface?.(request);
    return true;
  } catch {
    return false;
  }
}

function FloatingView() {
  const { data: shown } = useQuery({
    ...useRpc().apps.getFloatingView.queryOptions(),
    // The page may be faster than the process that has opened its window.
    retry: 10,
    retryDelay: 200,
  });
  return shown ? <ShownView shown={shown} /> : null;
}

type Shown = NonNullable<Awaited<ReturnType<RpcApi['apps']['getFloatingView']['query']>>>;

function ShownView({ shown }: { shown: Shown }) {
  const { appId, viewId, surfaceId } = shown;
  useEffect(() => void control('ready'), []);
  const [isWriting, setIsWriting] = useState(false);
  const [prompt, setPrompt] = useState('');
  const [attachments, setAttachments] = useState<readonly Attachment[]>([]);
  const [isRefused, setIsRefused] = useState(false);
  const name = useAppName()(shown);
  const openInput = async (): Promise<void> =>
    setIsWriting(await control('openTaskInput', { activityId: surfaceId }));
  /** Begins a task with the files, or adds them to the one that the user is writing. */
  const takeFiles = async (files: readonly File[]): Promise<void> => {
    const all = await validateTaskFileDrop(files, attachments).catch(() => undefined);
    setIsRefused(!all);
    if (!all) return;
    setAttachments(all);
    if (!isWriting) await openInput();
  };
  const isDropTarget = useFileDrop((files) => void takeFiles(files));
  const endInput = (): void => {
    setIsWriting(false);
    setIsRefused(false);
    // Closing the input lets clicks through, but this window is opaque.
    void control('setPointerPassthrough', { ignore: false });
  };
  const clearInput = (): void => {
    endInput();
    setPrompt('');
    setAttachments([]);
  };
  const closeInput = async (): Promise<void> => {
    if (await control('closeTaskInput')) endInput();
  };
  return (
    <main className="flex h-dvh flex-col border border-line-strong bg-raised">
      <TitleBar
        name={name}
        isWriting={isWriting}
        onToggleInput={() => void (isWriting ? closeInput() : openInput())}
      />
      <AppView
        place={`surface:${appId}/${surfaceId}`}
        opening={{ appId, viewId }}
        title={name}
        conversation={undefined}
        isActive
        host={{
          bindTitle: () => ({ publish() {}, dispose() {} }),
          reveal() {},
          showComposer() {},
          openTask: ({ chatId }) => void getDesktopApi().openMainWindowWithChat?.({ chatId }),
        }}
      />
      {(isDropTarget || isRefused) && (
        <p
          role="status"
          className={classNames(
            'px-3 py-2 text-small',
            isDropTarget ? 'bg-accent-soft' : 'bg-warning-soft text-warning',
          )}
        >
          {t(isDropTarget ? 'nkapps.surface.drop' : 'nkapps.surface.refused')}
        </p>
      )}
      {isWriting && (
        <div className="p-2">
          <FloatingTaskInput
            prompt={prompt}
            onWrite={setPrompt}
            attachments={attachments}
            onRemoveAttachment={(removed) =>
              setAttachments(attachments.filter((each) => each !== removed))
            }
            onSent={clearInput}
          />
        </div>
      )}
    </main>
  );
}

interface TitleBarProps {
  name: string;
  isWriting: boolean;
  onToggleInput: () => void;
}

function TitleBar({ name, isWriting, onToggleInput }: TitleBarProps) {
  const drag = useDrag();
  return (
    <div className="flex h-8 shrink-0 cursor-grab touch-none items-center px-1" {...drag}>
      {/* The window stands among those of other programs, so the user has to see whose it is. */}
      <span className="min-w-0 flex-1 truncate px-1 text-small text-muted">{name}</span>
      <IconButton
        size="small"
        icon={SquarePen}
        label={t('quickPick.label')}
        aria-expanded={isWriting}
        onClick={onToggleInput}
      />
      <IconButton
        size="small"
        icon={AppWindow}
        label={t('nkapps.surface.open')}
        onClick={() => void control('openPrimaryView')}
      />
      <IconButton
        size="small"
        icon={X}
        label={t('common.close')}
        onClick={() => void getDesktopApi().closeWindow?.()}
      />
    </div>
  );
}

/** Returns handlers that move the window with the pointer. */
function useDrag() {
  const start = useRef<{ x: number; y: number }>(undefined);
  const move = ({ screenX, screenY }: PointerEvent, isFinished: boolean): void => {
    if (!start.current) return;
    const { x, y } = start.current;
    void control('move', { deltaX: screenX - x, deltaY: screenY - y, isFinished });
    if (isFinished) start.current = undefined;
  };
  return {
    onPointerDown(event: PointerEvent) {
      if ((event.target as Element).closest('button')) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      start.current = { x: event.screenX, y: event.screenY };
    },
    onPointerMove: (event: PointerEvent) => move(event, false),
    onPointerUp: (event: PointerEvent) => move(event, true),
    onPointerCancel: (event: PointerEvent) => move(event, true),
  };
}
