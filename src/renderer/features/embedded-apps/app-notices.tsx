import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { openConnector } from '#renderer/platform/connectors/open-connector.ts';
import { refreshConnectorMarkets } from '#renderer/platform/connectors/refresh-markets.ts';
import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { refreshResources } from '#renderer/platform/market-frames/refresh-queries.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import {
  type ConsentQuestion,
  EMBEDDED_APP_CONNECTOR_OPEN_EVENT,
  EMBEDDED_APP_SKILL_NAVIGATE_EVENT,
  type WorkbenchNotice,
} from '#shared/embedded-apps/workbench-notices.ts';

interface AppNoticesProps {
  route: string;
  title: string;
  /** Called when the application is no longer available. */
  onWithdrawn: () => void;
}

/** Does what a web application asks of the window, and asks the user before it changes something. */
export function AppNotices({ route, title, onWithdrawn }: AppNoticesProps) {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const [questions, setQuestions] = useState<readonly ConsentQuestion[]>([]);

  const receive = async (notice: WorkbenchNotice): Promise<void> => {
    switch (notice.type) {
      case 'questions':
        setQuestions(notice.questions);
        return;
      case 'withdrawn':
        onWithdrawn();
        return;
      case 'changed':
        if (notice.resource === 'connectors') await refreshConnectorMarkets(queryClient, rpc.mcp);
        else await refreshResources(queryClient, rpc, notice.resource);
        return;
      case 'new-task':
        await commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, notice.text);
        return;
      case EMBEDDED_APP_CONNECTOR_OPEN_EVENT:
        openConnector(notice.intent);
        return;
      case EMBEDDED_APP_SKILL_NAVIGATE_EVENT: {
        const { tab, detailSkillId: id } = notice;
        mainNavigation.navigate(
          id ? { type: 'skills', source: 'installed', id } : { type: 'skills', tab },
        );
      }
    }
  };
  useSubscription(
    rpc.embeddedApps.notices,
    { route },
    {
      onData: (notice: WorkbenchNotice) => void receive(notice).catch(showErrorToast),
      onError: showErrorToast,
    },
  );

  const [question] = questions;
  if (!question) return null;
  const { id, kind, subject } = question;
  return (
    <ConfirmDialog
      key={id}
      question={{
        title: t(`embeddedApps.ask.${kind}`, { app: title, subject }),
        text: [describeSites(question), t('embeddedApps.ask.text')].filter(Boolean).join(' '),
        action: t(`embeddedApps.ask.${kind}.action`),
        isUnexpected: true,
        isDangerous: kind === 'remove-skill' || kind === 'remove-plugin',
        answer(isAgreed) {
          setQuestions((open) => open.filter((one) => one.id !== id));
          rpc.embeddedApps.answerQuestion.mutate({ id, isAgreed }).catch(showErrorToast);
        },
      }}
    />
  );
}

function describeSites({ kind, sites }: ConsentQuestion): string {
  if (!sites) return '';
  if (kind === 'install-connector') return t('embeddedApps.ask.connectorRuns', { sites });
  return kind === 'save-connector'
    ? t('embeddedApps.ask.connectorSite', { sites })
    : t('embeddedApps.ask.skillSource', { sites });
}
