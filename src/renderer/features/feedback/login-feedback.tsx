import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { errorMessage } from '#shared/errors.ts';
import { LoginFeedbackEntry } from './feedback-host.tsx';

const log = createPageLogger('Feedback');

/** Lets somebody who cannot sign in ask for help. */
export function LoginFeedback() {
  const { auth } = usePageServices().openRpc;
  const isOffered = useQuery(auth.isFeedbackOffered.queryOptions()).data;
  if (!isOffered) return null;
  return (
    <>
      <LoginFeedbackButton />
      <LoginFeedbackEntry startup />
    </>
  );
}

interface LoginFeedbackButtonProps {
  disabled?: boolean;
  showHistory?: boolean;
}

function LoginFeedbackButton({ disabled = false, showHistory = false }: LoginFeedbackButtonProps) {
  const [isOpening, setIsOpening] = useState(false);
  const open = async (): Promise<void> => {
    setIsOpening(true);
    try {
      await commandRegistry.execute(RENDERER_COMMANDS.FEEDBACK_OPEN, {
        source: 'login',
        showHistory,
      });
    } catch (error) {
      log.warn('Failed to open feedback dialog', { error: errorMessage(error) });
    } finally {
      setIsOpening(false);
    }
  };
  return (
    <Button kind="quiet" size="small" disabled={disabled || isOpening} onClick={() => void open()}>
      {t('feedback.button.label')}
    </Button>
  );
}
