import { type LucideIcon, RotateCw } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { draftInTask, useDraft } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import {
  AGENT_TOOL_FINISHED_MESSAGE,
  type McpAppFrame,
} from '#shared/embedded-apps/mcp-app-frames.ts';
import { useMcpAppFrameHost } from './use-frame-host.ts';
import type { OpenedFrame } from './use-opened-frame.ts';

interface McpAppTabProps extends PanelTabProps {
  opened: OpenedFrame;
  title: string;
  icon: LucideIcon;
  /** Tells the user why the view cannot be opened. */
  problem: string;
}

/** Shows a view in a tab beside the conversation that it belongs to. */
export function McpAppTab(props: McpAppTabProps) {
  const { opened, problem, isActive } = props;
  const { frame, failure } = opened;
  if (failure !== undefined || frame === null) return <Unavailable {...props} text={problem} />;
  if (!frame) return <Loading />;
  // A frame that is not displayed draws nothing, and its timers rest.
  return (
    <div className={classNames('min-h-0 flex-1 flex-col', isActive ? 'flex' : 'hidden')}>
      <OpenedView key={frame.routeId} {...props} frame={frame} />
    </div>
  );
}

function OpenedView({ frame, ...props }: McpAppTabProps & { frame: McpAppFrame }) {
  const { chat, subChatId, tab, title } = props;
  const iframe = useRef<HTMLIFrameElement>(null);
  const [, setDraft] = useDraft(draftInTask(chat.id, subChatId));
  const suggestText = (text: string): void => {
    setDraft((now) => ({
      ...now,
      text: [now.text, text].filter(Boolean).join('\n'),
      userMessageId: undefined,
    }));
    commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS).catch(() => undefined);
  };
  const { state, connection } = useMcpAppFrameHost(iframe, frame, { subChatId, suggestText });
  const session = usePageSession();
  useEffect(
    () =>
      session.onDesktopEvent('onChatStreamChunk', (event) => {
        if (event.subChatId !== subChatId || event.chunk.type !== 'tool-output-available') return;
        // The agent and the view often work on the same data.
        connection.current?.post({ type: AGENT_TOOL_FINISHED_MESSAGE });
      }),
    [session, subChatId, connection],
  );
  return (
    <>
      {state.status === 'loading' && <Loading />}
      {state.status === 'unavailable' && <Unavailable {...props} text={state.message} />}
      <iframe
        ref={iframe}
        title={tab.title ?? title}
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

type UnavailableProps = Pick<McpAppTabProps, 'icon' | 'title' | 'opened'> & { text: string };

function Unavailable({ icon, title, text, opened }: UnavailableProps) {
  return (
    <EmptyState icon={icon} title={title} text={text}>
      <Button icon={RotateCw} onClick={opened.retry}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}
