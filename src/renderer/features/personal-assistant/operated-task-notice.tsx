import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';

/** Says that the assistant may continue the task, and lets the user take it back. */
export default function OperatedTaskNotice({ subChatId }: { subChatId: string }) {
  const { operationControl } = useRpc();
  const [isHandedOver, setIsHandedOver] = useState(false);
  useSubscription(operationControl.watch, { subChatId }, { onData: setIsHandedOver });
  if (!isHandedOver) return null;
  const takeBack = () => operationControl.takeBack.mutate({ subChatId }).catch(showErrorToast);
  return (
    <Notice
      tone="info"
      action={
        <Button kind="quiet" onClick={() => void takeBack()}>
          {t('personalAssistant.takeBack')}
        </Button>
      }
    >
      {t('personalAssistant.handedOver')}
    </Notice>
  );
}
