import { Maximize2, Minimize2, RotateCw } from 'lucide-react';
import { type RefObject, useLayoutEffect, useRef } from 'react';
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
import type { McpAppView } from './mcp-app-view.ts';
import { useMcpAppFrameHost } from './use-frame-host.ts';

interface McpAppCardProps {
  subChatId: string;
  toolCallId: string;
}

/** Shows the view that belongs to a tool call. Shows nothing if the call has none. */
export default function McpAppCard({ subChatId, toolCallId }: McpAppCardProps) {
  const { embed } = useRpc();
  const { slot, view, state, displayMode, retry } = useMcpAppFrameHost({
    place: `${subChatId}/${toolCallId}`,
    subChatId,
    open: () => embed.openMcpAppFrame.mutate({ subChatId, toolCallId }),
    suggestText: useSuggestText(),
    // An enlarged view would cover the question that the user has to answer first.
    isUserAsked: useConversationState(({ interactions }) => interactions.length > 0),
  });
  const { opened, document: shown, height } = state;
  const isLarge = displayMode === 'fullscreen';
  const isOwn = opened?.serverName === selfControlConnectorName;
  const card = useTopLayer(isLarge);
  return (
    <figure
      ref={card}
      // The tool call and its result are shown in any case.
      hidden={!opened}
      onKeyDown={(event) => {
        if (!isLarge || event.key !== 'Escape') return;
        // Esc would otherwise stop the running turn too.
        event.preventDefault();
        view?.setDisplayMode('inline');
      }}
      className={classNames(
        'flex flex-col overflow-hidden border-line bg-canvas text-ink',
        isLarge ? 'm-0 h-dvh max-h-none w-dvw max-w-none' : 'my-2 rounded-card border',
      )}
    >
      {view && opened?.followsInteractions && (
        <InteractionMirror key={opened.routeId} view={view} opened={opened} />
      )}
      <figcaption className="flex items-center gap-2 py-1 pr-1 pl-3 text-small text-muted">
        <span className="min-w-0 flex-1 truncate">
          {isOwn
            ? t('chat.step.changeApp')
            : `${opened?.tool.title ?? opened?.tool.name} · ${opened?.displayServerName}`}
        </span>
        {shown.status !== 'unavailable' && (
          // A view whose own script has failed looks like any other, and stays so while it is kept.
          <IconButton icon={RotateCw} label={t('workbench.reload')} onClick={retry} />
        )}
        <IconButton
          icon={isLarge ? Minimize2 : Maximize2}
          label={t(isLarge ? 'chat.mcpApp.shrink' : 'chat.mcpApp.enlarge')}
          onClick={() => view?.setDisplayMode(isLarge ? 'inline' : 'fullscreen')}
        />
      </figcaption>
      {shown.status === 'unavailable' && <ViewProblem message={shown.message} onRetry={retry} />}
      {shown.status === 'loading' && (
        <div className="px-3 pb-3">
          <Spinner />
        </div>
      )}
      <div
        ref={slot}
        style={isLarge ? undefined : { height }}
        className={classNames(
          'flex flex-col',
          isLarge && 'min-h-0 flex-1',
          // A hidden frame must keep its size, which the view reads while it starts.
          shown.status === 'loading' && 'opacity-0',
          shown.status === 'unavailable' && 'hidden',
        )}
      />
    </figure>
  );
}

function InteractionMirror({ view, opened }: { view: McpAppView; opened: McpAppFrame }): null {
  const { serverName, routeId } = opened;
  useInteractionMirror({
    iframeRef: useRef(view.frame),
    enabled: opened.followsInteractions,
    serverName,
    routeId,
    isAlive: () => view.connection?.isAlive === true,
    deliver: (interactions) => view.connection?.sendInteractions(interactions),
  });
  return null;
}

/** Returns the ref of an element that covers the window while it is large. It stays in its place in the document. */
function useTopLayer(isLarge: boolean): RefObject<HTMLElement | null> {
  const card = useRef<HTMLElement>(null);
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
  return card;
}

function ViewProblem({ message, onRetry }: { message: string; onRetry: () => void }) {
  return (
    <div role="alert" className="flex items-center gap-3 px-3 pb-3 text-muted">
      <span className="flex-1">{message}</span>
      <Button icon={RotateCw} onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </div>
  );
}
