import { Maximize2, Minimize2, RotateCw } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { selfControlConnectorName } from '#shared/app-connectors/self-control-tools.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';
import { useConversationState, useSuggestText } from '../conversation/use-conversation.ts';
import { useInteractionMirror } from './interaction-mirror.ts';
import { useMcpAppFrameHost } from './use-frame-host.ts';
import { useOpenedFrame } from './use-opened-frame.ts';

interface McpAppCardProps {
  subChatId: string;
  toolCallId: string;
}

/** Shows the view that belongs to a tool call. Shows nothing if the call has none. */
export default function McpAppCard({ subChatId, toolCallId }: McpAppCardProps) {
  const { embed } = useRpc();
  const open = () => embed.openMcpAppFrame.mutate({ subChatId, toolCallId });
  const { frame, retry } = useOpenedFrame(open, [subChatId, toolCallId]);
  // The tool call and its result are shown in any case.
  if (!frame) return null;
  return <OpenView key={frame.routeId} frame={frame} subChatId={subChatId} onRetry={retry} />;
}

interface OpenViewProps {
  frame: McpAppFrame;
  subChatId: string;
  onRetry: () => void;
}

function OpenView({ frame, subChatId, onRetry }: OpenViewProps) {
  const card = useRef<HTMLElement>(null);
  const iframe = useRef<HTMLIFrameElement>(null);
  // An enlarged view would cover the question that the user has to answer first.
  const isUserAsked = useConversationState(({ interactions }) => interactions.length > 0);
  const place = { subChatId, isUserAsked, suggestText: useSuggestText() };
  const host = useMcpAppFrameHost(iframe, frame, place);
  const { state, height, displayMode, setDisplayMode, connection } = host;
  useInteractionMirror({
    iframeRef: iframe,
    enabled: frame.followsInteractions,
    serverName: frame.serverName,
    routeId: frame.routeId,
    isAlive: () => connection.current?.isAlive === true,
    deliver: (interactions) => connection.current?.sendInteractions(interactions),
  });
  const isLarge = displayMode === 'fullscreen';
  const title = frame.tool.title ?? frame.tool.name;
  const isOwn = frame.serverName === selfControlConnectorName;

  useLayoutEffect(() => {
    const element = card.current;
    if (!isLarge || !element) return undefined;
    // The top layer covers the window without moving the frame in the document, which would reload it.
    element.popover = 'manual';
    element.showPopover();
    return () => {
      element.hidePopover();
      element.popover = null;
    };
  }, [isLarge]);

  return (
    <figure
      ref={card}
      onKeyDown={(event) => {
        if (!isLarge || event.key !== 'Escape') return;
        // Esc would otherwise stop the running turn too.
        event.preventDefault();
        setDisplayMode('inline');
      }}
      className={classNames(
        'flex flex-col overflow-hidden border-line bg-canvas text-ink',
        isLarge ? 'm-0 h-dvh max-h-none w-dvw max-w-none' : 'my-2 rounded-card border',
      )}
    >
      <figcaption className="flex items-center gap-2 py-1 pr-1 pl-3 text-small text-muted">
        <span className="min-w-0 flex-1 truncate">
          {isOwn ? t('chat.step.changeApp') : `${title} · ${frame.displayServerName}`}
        </span>
        <IconButton
          icon={isLarge ? Minimize2 : Maximize2}
          label={t(isLarge ? 'chat.mcpApp.shrink' : 'chat.mcpApp.enlarge')}
          onClick={() => setDisplayMode(isLarge ? 'inline' : 'fullscreen')}
        />
      </figcaption>
      {state.status === 'unavailable' && (
        <div role="alert" className="flex items-center gap-3 px-3 pb-3 text-muted">
          <span className="flex-1">{state.message}</span>
          <Button icon={RotateCw} onClick={onRetry}>
            {t('common.retry')}
          </Button>
        </div>
      )}
      {state.status === 'loading' && (
        <div className="px-3 pb-3">
          <Spinner />
        </div>
      )}
      <iframe
        ref={iframe}
        title={title}
        sandbox="allow-scripts allow-same-origin allow-forms"
        style={isLarge ? undefined : { height }}
        className={classNames(
          'w-full border-0',
          isLarge && 'min-h-0 flex-1',
          // A hidden frame must keep its size, which the view reads while it starts.
          state.status === 'loading' && 'opacity-0',
          state.status === 'unavailable' && 'hidden',
        )}
      />
    </figure>
  );
}
