import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { AppUpdateStateType } from '#shared/updates/update-state.ts';
import { appUpdateStateAtom } from './update-state.ts';

/** Tools for those who build the application, in copies that run from its source code. */
export default function DebugTools() {
  const isDisabled = useAtomValue(appUpdateStateAtom)?.type === AppUpdateStateType.Disabled;
  if (!isDisabled) return null;
  const leaveSettings = () => void mainNavigation.navigate({ type: 'new-chat' });
  return (
    <SettingsGroup title={t('debugTools.title')}>
      <DeepLinkRunnerRow onCloseSettings={leaveSettings} />
      <ReflectionRow />
      <ProjectMigrationRow />
      <ClearChatsRow />
    </SettingsGroup>
  );
}

function DeepLinkRunnerRow({ onCloseSettings }: { onCloseSettings: () => void }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <SettingsRow title={t('debugDeepLink.title')}>
      <Button onClick={() => setIsOpen(true)}>{t('debugDeepLink.open')}</Button>
      {isOpen && (
        <DeepLinkDialog
          onClose={() => setIsOpen(false)}
          onRun={() => {
            setIsOpen(false);
            onCloseSettings();
          }}
        />
      )}
    </SettingsRow>
  );
}

function DeepLinkDialog({ onClose, onRun }: { onClose: () => void; onRun: () => void }) {
  const { debug } = useRpc();
  const [link, setLink] = useState('');
  const run = useMutation({
    ...debug.runDeepLink.mutationOptions(),
    onSuccess: (isSupported) => {
      if (isSupported) onRun();
    },
  });
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('debugDeepLink.title')}
      footer={
        <Button
          kind="primary"
          disabled={!link.trim()}
          isBusy={run.isPending}
          onClick={() => run.mutate({ link })}
        >
          {t('debugDeepLink.run')}
        </Button>
      }
    >
      <TextField
        label={t('debugDeepLink.link')}
        value={link}
        error={run.data === false ? t('debugDeepLink.unsupported') : undefined}
        onChange={({ target }) => {
          run.reset();
          setLink(target.value);
        }}
      />
    </Dialog>
  );
}

function ReflectionRow() {
  const { awareness } = useRpc();
  const queryClient = useQueryClient();
  const run = useMutation({
    ...awareness.runReflection.mutationOptions(),
    onSuccess(result) {
      if (result.success) {
        const status = `memory=${result.memoryResult.status}, user=${result.userResult.status}`;
        toast.success(t('awareness.reflectionDebugCompleted', { status }));
      } else {
        toast.error(t('awareness.reflectionDebugFailed', { error: result.error }));
      }
      void queryClient.invalidateQueries(awareness.getNudgeLogs.queryFilter());
      void queryClient.invalidateQueries(awareness.getNudgeStats.queryFilter());
    },
  });
  return (
    <SettingsRow title={t('awareness.reflectionDebug')}>
      <Button isBusy={run.isPending} onClick={() => run.mutate()}>
        {t('awareness.reflectionDebug.run')}
      </Button>
    </SettingsRow>
  );
}

function ProjectMigrationRow() {
  const { debug } = useRpc();
  const queryClient = useQueryClient();
  const reset = useMutation({
    ...debug.resetProjectMigration.mutationOptions(),
    async onSuccess({ status, removedProjectCount: projectCount, restoredTaskCount: chatCount }) {
      await queryClient.invalidateQueries();
      if (status === 'rolled-back')
        toast.success(t('debugProjectMigration.success', { projectCount, chatCount }));
      else toast.info(t('debugProjectMigration.alreadyReset'));
    },
  });
  return (
    <SettingsRow title={t('debugProjectMigration.title')} text={t('debugProjectMigration.text')}>
      <Button isBusy={reset.isPending} onClick={() => reset.mutate()}>
        {t('debugProjectMigration.reset')}
      </Button>
    </SettingsRow>
  );
}

function ClearChatsRow() {
  const { debug } = useRpc();
  const queryClient = useQueryClient();
  const [title, text] = [
    t('debugDataManagement.clearChats'),
    t('debugDataManagement.clearChats.text'),
  ];
  const action = t('debugDataManagement.clearChats.action');
  const clear = useMutation({
    ...debug.clearChats.mutationOptions(),
    async onSuccess() {
      // Every list of tasks has changed.
      await queryClient.invalidateQueries();
      toast.success(t('debugDataManagement.clearChatsSuccess'));
    },
  });
  const ask = async (): Promise<void> => {
    if (await confirm({ title, text, action, isDangerous: true })) clear.mutate();
  };
  return (
    <SettingsRow title={title} text={text}>
      <Button kind="danger" isBusy={clear.isPending} onClick={() => void ask()}>
        {action}
      </Button>
    </SettingsRow>
  );
}
