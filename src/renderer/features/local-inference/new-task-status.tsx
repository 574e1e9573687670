import { useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { openLocalModelSetup } from './use-setup.ts';

/** Says whether the model of this device can take a new task. Reading that starts it. */
export default function NewTaskStatus() {
  const { localModelSessions } = useRpc();
  const { data: runtime } = useQuery({
    ...localModelSessions.startForNewTask.queryOptions(),
    // Another task may have taken or released the model meanwhile.
    refetchOnMount: 'always',
    retry: false,
  });
  if (!runtime || runtime.phase === 'starting') {
    return <Status tone="busy">{t('localModel.new.starting')}</Status>;
  }
  if (runtime.phase === 'ready') return <Status tone="ok">{t('localModel.new.ready')}</Status>;
  if (runtime.errorCode === 'LOCAL_MODEL_SESSION_OCCUPIED') {
    return <Status tone="warning">{t('localModel.new.occupied')}</Status>;
  }
  return (
    <>
      <Status tone="error">{t('localModel.new.stopped')}</Status>
      <Button kind="quiet" onClick={openLocalModelSetup}>
        {t('localModel.session.setUp')}
      </Button>
    </>
  );
}
