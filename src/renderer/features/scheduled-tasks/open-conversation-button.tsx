import { useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface AutomationRun {
  sessionId: string | undefined;
  deviceId: string;
  scope: unknown;
}

interface OpenConversationButtonProps {
  run: AutomationRun;
  /** Asks the automation service where the run's conversation is. */
  resolveAutomationConversation: (run: AutomationRun) => Promise<{ kind: string }>;
  onOpenChat: (chatId: string) => void;
}

/** Opens the conversation of an automation run, once a fresh check has found it on this computer. */
export function OpenConversationButton(props: OpenConversationButtonProps) {
  const { run, resolveAutomationConversation, onOpenChat } = props;
  const { sessionId } = run;
  const { data, error, isFetching, isFetchedAfterMount, isSuccess } = useQuery({
    queryKey: ['automation.resolveDesktopConversation', run],
    queryFn: () => resolveAutomationConversation(run),
    retry: false,
    gcTime: 0,
    refetchOnMount: 'always',
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
  });
  const isChecking = !error && (isFetching || !isFetchedAfterMount);
  const isAvailable = !isChecking && isSuccess && data.kind === 'local';
  const label = isAvailable
    ? 'cron.runLogs.detail.viewConversation'
    : 'cron.runLogs.detail.conversationElsewhere';
  return (
    <Button
      size="small"
      disabled={!sessionId || !isAvailable}
      isBusy={isChecking}
      onClick={() => sessionId && onOpenChat(sessionId)}
    >
      {t(isChecking ? 'cloudConversation.loading' : label)}
    </Button>
  );
}
