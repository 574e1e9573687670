import { PanelsTopLeft, RotateCw } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { draftInTask, useDraft } from '#renderer/platform/composer/draft.ts';
import { useMcpAppFrameHost } from '#renderer/platform/conversation/mcp-apps/use-frame-host.ts';
import { useOpenedFrame } from '#renderer/platform/conversation/mcp-apps/use-opened-frame.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import {
  AGENT_TOOL_FINISHED_MESSAGE,
  type McpAppFrame,
} from '#shared/embedded-apps/mcp-app-frames.ts';

/** Shows a page of the task's workbench beside its conversation. */
export default function WorkbenchTab(props: PanelTabProps) {
  const { subChatId, tab, isActive } = props;
  const { workbenches } = useRpc();
  const open = () => workbenches.openView.mutate({ subChatId, viewId: tab.id });
  const { frame, hasFailed, retry } = useOpenedFrame(open, [subChatId, tab.id]);
  if (hasFailed || frame === null) return <Unavailable onRetry={retry} />;
  if (!frame) return <Loading />;
  // A frame that is not displayed draws nothing, and its timers rest.
  return (
    <div className={classNames('min-h-0 flex-1 flex-col', isActive ? 'flex' : 'hidden')}>
      <OpenedView key={frame.routeId} {...props} frame={frame} onRetry={retry} />
    </div>
  );
}

interface OpenedViewProps extends PanelTabProps {
  frame: McpAppFrame;
  onRetry: () => void;
}

function OpenedView({ chat, subChatId, tab, frame, onRetry }: OpenedViewProps) {
  const iframe = useRef<HTMLIFrameElement>(null);
  const panel = useTaskPanel(chat.id);
  const [, setDraft] = useDraft(draftInTask(chat.id, subChatId));
  const suggestText = (text: string): void => {
    setDraft((now) => ({
      ...now,
      text: [now.text, text].filter(Boolean).join('\n'),
      userMessageId: undefined,
    }));
    // The message box is not there while the panel covers the conversation.
    panel.setMaximized(false);
    commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS).catch(() => undefined);
  };
  const { state, connection } = useMcpAppFrameHost(iframe, frame, { subChatId, suggestText });
  const session = usePageSession();
  useEffect(
    () =>
      session.onDesktopEvent('onChatStreamChunk', (event) => {
        if (event.subChatId !== subChatId || event.chunk.type !== 'tool-output-available') return;
        // The agent and the page often work on the same data.
        connection.current?.post({ type: AGENT_TOOL_FINISHED_MESSAGE });
      }),
    [session, subChatId, connection],
  );
  return (
    <>
      {state.status === 'loading' && <Loading />}
      {state.status === 'unavailable' && <Unavailable text={state.message} onRetry={onRetry} />}
      <iframe
        ref={iframe}
        title={tab.title ?? t('workbenchView.title')}
        sandbox="allow-scripts allow-same-origin allow-forms"
        className={classNames(
          'min-h-0 w-full flex-1 border-0',
          // A page reads its size while it starts, so its frame has to have one.
          state.status === 'loading' && 'opacity-0',
          state.status === 'unavailable' && 'hidden',
        )}
      />
    </>
  );
}

function Loading() {
  return (
    <div className="absolute inset-0 flex animate-late items-center justify-center">
      <Spinner />
    </div>
  );
}

function Unavailable({ text, onRetry }: { text?: string; onRetry: () => void }) {
  return (
    <EmptyState
      icon={PanelsTopLeft}
      title={t('workbenchView.title')}
      text={text ?? t('workbenchView.unavailable')}
    >
      <Button icon={RotateCw} onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}
