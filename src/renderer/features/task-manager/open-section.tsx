import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

const failures = {
  TASK_MANAGER_CODE_EXPIRED: 'taskManager.codeExpired',
  TASK_MANAGER_CODE_INVALID: 'taskManager.codeInvalid',
  TASK_MANAGER_UNAVAILABLE: 'taskManager.unavailable',
} as const;

/** Opens the task manager, where the deployment has support staff who issue codes for it. */
export default function TaskManagerSection() {
  const { taskManager } = usePageServices().openRpc;
  const { data: isAvailable } = useQuery(taskManager.isAvailable.queryOptions());
  const [isAsking, setIsAsking] = useState(false);
  if (!isAvailable) return null;
  return (
    <SettingsGroup>
      <SettingsRow title={t('taskManager.title')} text={t('taskManager.description')}>
        <Button onClick={() => setIsAsking(true)}>{t('taskManager.enterCode')}</Button>
      </SettingsRow>
      {isAsking && <CodeDialog onClose={() => setIsAsking(false)} />}
    </SettingsGroup>
  );
}

function CodeDialog({ onClose }: { onClose: () => void }) {
  const { taskManager } = usePageServices().openRpc;
  const [code, setCode] = useState('');
  const open = useMutation({ ...taskManager.open.mutationOptions(), onSuccess: onClose });
  return (
    <FormDialog
      title={t('taskManager.title')}
      action={t('taskManager.open')}
      isBusy={open.isPending}
      onSubmit={() => open.mutate({ code })}
      onClose={onClose}
    >
      <TextField
        label={t('taskManager.code')}
        value={code}
        autoComplete="off"
        spellCheck={false}
        error={open.error ? failureText(open.error, failures) : undefined}
        onChange={({ target }) => setCode(target.value)}
      />
    </FormDialog>
  );
}
