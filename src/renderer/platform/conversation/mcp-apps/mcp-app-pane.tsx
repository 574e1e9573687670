import { type LucideIcon, RotateCw } from 'lucide-react';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { AGENT_TOOL_FINISHED_MESSAGE } from '#shared/embedded-apps/mcp-app-frames.ts';
import { useMcpAppFrameHost, type ViewPlace } from './use-frame-host.ts';

export interface McpAppPaneProps extends ViewPlace {
  /** Names the view where it cannot be shown. */
  problemTitle: string;
  icon: LucideIcon;
  /** Tells the user why the view cannot be opened. */
  describeFailure: (failure: unknown) => string;
}

/** Fills its place with a view. */
export function McpAppPane({ problemTitle, icon, describeFailure, ...place }: McpAppPaneProps) {
  const { slot, view, state, retry } = useMcpAppFrameHost(place);
  const { subChatId } = place;
  const session = usePageSession();
  useEffect(
    () =>
      session.onDesktopEvent('onChatStreamChunk', (event) => {
        if (event.subChatId !== subChatId || event.chunk.type !== 'tool-output-available') return;
        // The agent and the view often work on the same data.
        view?.connection?.post({ type: AGENT_TOOL_FINISHED_MESSAGE });
      }),
    [session, subChatId, view],
  );
  const { opened, failure, document: shown } = state;
  const isMissing = failure !== undefined || opened === null;
  const stopped = shown.status === 'unavailable' ? shown.message : undefined;
  const problem = isMissing ? describeFailure(failure) : stopped;
  const isLoading = problem === undefined && shown.status === 'loading';
  return (
    <>
      {isLoading && (
        <div className="absolute inset-0 flex animate-late items-center justify-center">
          <Spinner />
        </div>
      )}
      {problem !== undefined && (
        <EmptyState icon={icon} title={problemTitle} text={problem}>
          <Button icon={RotateCw} onClick={retry}>
            {t('common.retry')}
          </Button>
        </EmptyState>
      )}
      <div
        ref={slot}
        className={classNames(
          'flex min-h-0 flex-1 flex-col',
          // A page reads its size while it starts, so its frame has to have one.
          isLoading && 'opacity-0',
          problem !== undefined && 'hidden',
        )}
      />
    </>
  );
}
